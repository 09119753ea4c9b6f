#pragma once
#include <Kiln/vPassThroughContext.h>

#include <cstdint>
#include <memory>

class vCamera;
struct vCameraBuildData;

// Registry of how each type of camera follows the root views of a pass-through context. Filled by the engine
// before the renderer module starts; kept for the process.
class vPassThroughFactory {
public:
    // Null for a camera that keeps its own matrices.
    using UpdaterFactory = vPassThroughContext::CameraViewsUpdater* (*)(vPassThroughContext&,
                                                                        const vCameraBuildData&);

    static void RegisterCameraViewsSemantic(uint32_t cameraType, UpdaterFactory factory);
    static UpdaterFactory FindCameraViewsSemantic(uint32_t cameraType);  // null when not registered

    static void ConfigureMatrixSet(vPassThroughContext::MatrixSet& set, const vCamera& camera);

    // When the context draws with a pass-through context: the index of its camera in the request, and the
    // camera's eye, -1 without one. Else nothing is written.
    static bool IsInPassThroughMode(const vSemanticContext& context, uint32_t& viewIndex, int8_t& eye);

    // Contexts of headsets driven by the renderer itself. There are none here.
    static std::shared_ptr<vPassThroughContext> CreateOpenVRHMDContext(
        const double* interaction, double jitterX, double jitterY, const double* nearFar, uint32_t rootViews,
        uint32_t viewsPerPass, uint8_t modeFlag);
    static std::shared_ptr<vPassThroughContext> CreateDebugViveContext(uint32_t rootViews,
                                                                       uint32_t viewsPerPass, bool modeFlag);
};

// Last frame's matrices of a viewpoint's root views. Outlives the contexts, which come and go.
class vPassThroughPrevMatrices : public ONK::vRefPtrObject {
public:
    static vPassThroughPrevMatrices* CreateInstance(uint32_t views);

    uint32_t GetViewsCount() const { return m_Views; }

private:
    explicit vPassThroughPrevMatrices(uint32_t views) : m_Views(views) {}

    uint32_t m_Views;
};
