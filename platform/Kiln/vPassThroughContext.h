#pragma once
#include <Kiln/vSemanticContext.h>
#include <OndixKernel/vPointers.h>
#include <OndixMath/vTMatrix44.h>

#include <cstdint>
#include <memory>
#include <mutex>
#include <utility>
#include <vector>

class vPassThroughPrevMatrices;
class vPassThroughUnsafeContext;
template <class T>
class vRecyclePoolRef;

// Latest matrices of every root view, for displays that move on while a frame is made: headsets, walls of
// several pipes, sensors. The viewpoint holds it; the renderer calls Update once before the culling of each
// request.
class vPassThroughContext : public std::enable_shared_from_this<vPassThroughContext> {
public:
    struct MatrixSet {
        using Matrix = ONK::vTMatrix44<double>;
        Matrix m_View;
        Matrix m_InverseView;
        Matrix m_TransposedInverseView;
        Matrix m_Projection;
        Matrix m_InverseProjection;
        Matrix m_TransposedInverseProjection;
    };

    // One view as the camera was computed (base), as this frame shows it (latest), and the way between.
    struct BaseToLatest {
        // Its view leads from the base's eye space to the latest one.
        void UpdateTransition();

        MatrixSet m_Base;
        MatrixSet m_Latest;
        MatrixSet m_Transition;
    };

    // Derives the views of one camera from the root views.
    class CameraViewsUpdater {
    public:
        virtual ~CameraViewsUpdater() = default;
        virtual void Update(std::vector<BaseToLatest>& output, const std::vector<BaseToLatest>& input) = 0;
        // Called by the one who no longer needs it.
        virtual void DeleteThis() { delete this; }
    };

    // Shared by several cameras and never deleted.
    class StaticCameraViewsUpdater : public CameraViewsUpdater {
    public:
        void DeleteThis() override {}
    };

    // viewsPerPass: how many views one pass draws at once
    vPassThroughContext(uint32_t rootViews, uint32_t viewsPerPass);
    vPassThroughContext(const vPassThroughContext&) = delete;
    vPassThroughContext& operator=(const vPassThroughContext&) = delete;

    virtual ~vPassThroughContext();
    virtual void ApplyOnFirstRender() {}
    virtual uint8_t Update() = 0;  // the mode flag
    virtual vPassThroughUnsafeContext* GetUnsafe() { return nullptr; }
    virtual uint32_t GetStereoLayout() = 0;  // 1 for a stereo pair
    // Called when the views of all cameras have to be derived again. None are kept here.
    virtual void InvalidateCameras() {}

    uint32_t GetRootViewsCount() const { return static_cast<uint32_t>(m_RootViews.size()); }
    BaseToLatest& GetRootView(uint32_t i) { return m_RootViews[i]; }
    uint32_t GetViewsPerPass() const { return m_ViewsPerPass; }

    void SetPreviousMatricesObject(vPassThroughPrevMatrices* matrices);
    vPassThroughPrevMatrices* GetPreviousMatricesObject() const { return m_PreviousMatrices.Get(); }

private:
    std::vector<BaseToLatest> m_RootViews;
    uint32_t m_ViewsPerPass;
    ONK::vRefPtr<vPassThroughPrevMatrices> m_PreviousMatrices;
};

// A pass-through context whose constant buffers are filled again after the culling, from the push context of
// the frame that is being drawn.
class vPassThroughUnsafeContext : public vPassThroughContext {
public:
    using vPassThroughContext::vPassThroughContext;

    vPassThroughUnsafeContext* GetUnsafe() override { return this; }

    // Keeps the push context until the next one comes. The caller holds this context meanwhile, because the
    // push context lets go of it. A template, because only the callers know push contexts.
    template <class PushContext>
    void SetPushContext(vRecyclePoolRef<PushContext> context) {
        PushContext* const target = context.operator->();
        if (target != nullptr) {
            // It may come from an earlier request, whose pass-through context it would keep, and that one the
            // push context before it, and so on.
            target->m_PassThrough = std::shared_ptr<vPassThroughContext>(std::shared_ptr<void>(), this);
        }
        auto semantics = target != nullptr ? vSemanticContext::CreateFromPushContext(target) : nullptr;
        _SetFrame(std::make_shared<vRecyclePoolRef<PushContext>>(std::move(context)), std::move(semantics));
    }

    // What the callbacks read for one camera of the push context; an empty one without push context or
    // camera. It stays until the next push context comes. The camera already stands for its swap chain and
    // eye.
    const vSemanticContext& GetSemanticContext(uint32_t view, uint8_t swapchain, int32_t eye);

private:
    void _SetFrame(std::shared_ptr<void> pushContext, ONK::vRefPtr<vSemanticContext> semantics);

    std::mutex m_Mutex;  // constant buffers are filled by several workers
    std::shared_ptr<void> m_PushContext;
    ONK::vRefPtr<vSemanticContext> m_Semantics;
    std::vector<ONK::vRefPtr<vSemanticContext>> m_Views;  // by camera, made on first use
};
