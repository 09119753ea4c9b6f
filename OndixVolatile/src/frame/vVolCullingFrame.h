#pragma once
#include <Arbor/KelReference.h>
#include <Arbor/KelViewpoint.h>
#include <Kiln/vCamera.h>
#include <Kiln/vPushContext.h>
#include <Kiln/vRecyclePool.h>
#include <OndixBase/vVolCacheOfDestroyedElements.h>
#include <OndixKernel/vPointers.h>

#include <cstdint>
#include <exception>
#include <map>
#include <memory>

class KelSupport;
class vNEViewpointRenderData;
class vNode3D;

// The host's viewpoints that are culled and drawn for one camera. Each may be missing.
struct vVolCameraViewpoints {
    KelReference<KelViewpoint> m_Main;
    KelReference<KelViewpoint> m_Highlight;
    KelReference<KelViewpoint> m_PreHighlight;
    KelReference<KelViewpoint> m_OnTop;
};

// One render request of one viewpoint, copied so that it can be culled on the worker thread and drawn later
// while the viewpoint goes on. The culling system makes it; whoever culls, draws or hands it on holds it.
// Written on the main thread only, and not while its culling task runs.
class vVolCullingFrame final : public ONK::vSmartPtrObject {
public:
    using CameraMap = std::map<ONK::vRefPtr<vCamera>, vVolCameraViewpoints>;

    // Null when memory runs out.
    static ONK::vSmartPtr<vVolCullingFrame> Create(bool compiledReps);

    // Copies what the context says and has the context go on with the copies. The node's filters choose the
    // cameras that get viewpoints of their own. keepsMarks: the selected parts aren't culled.
    void Fill(vRecyclePoolRef<vPushContext> context, KelSupport* support, KelViewpoint* viewpoint,
              const vNode3D* node, bool keepsMarks = false);

    uint64_t GetId() const { return m_Id; }
    bool HasCompiledReps() const { return m_CompiledReps; }
    static uint64_t GetLiveCount() { return s_LiveCount; }

    vRecyclePoolRef<vPushContext> m_PushContext;
    CameraMap m_Cameras;
    std::unique_ptr<vNEViewpointRenderData> m_RenderData;
    KelReference<KelViewpoint> m_MainViewpoint;
    // Keeps what the host destroys meanwhile readable.
    ONK::vSmartPtr<vVolCacheOfDestroyedElements> m_DestroyedElements;
    // What the host threw while it culled. The host gets it when the frame is to be drawn.
    std::exception_ptr m_CullingError;

private:
    explicit vVolCullingFrame(bool compiledReps);
    ~vVolCullingFrame() override;

    // Gives the viewpoint of the clone when this call made it.
    KelViewpoint* _CloneMainCamera(vDisplayList& pass, KelSupport* support, KelViewpoint* viewpoint,
                                   const vNode3D* node);
    void _AddListViewpoints(vVolCameraViewpoints& viewpoints, const KelSupport* support) const;
    void _CloneCamera(vDisplayList& pass, KelSupport* support, KelViewpoint* viewpoint, const vNode3D* node);

    ONK::vRefPtr<vCamera> m_MainCamera;                              // the clone
    std::map<const vCamera*, ONK::vRefPtr<vCamera>> m_CameraClones;  // by source camera
    const bool m_CompiledReps;
    bool m_KeepsMarks = false;
    const uint64_t m_Id;

    static uint64_t s_NextId;
    static uint64_t s_LiveCount;
};
