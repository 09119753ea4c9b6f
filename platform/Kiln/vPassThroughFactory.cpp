/*
 * Keeps a process-wide table from camera type to updater factory, and derives from a camera what a
 * pass-through draw needs: matrices with their inverses and transposes, its index in the request
 * and its eye. Registration and lookup share one map without a lock, so registration has to be
 * finished before other threads look up. The creators of headset contexts return null, so callers
 * have to cope with getting none.
 */
#include "Kiln/vPassThroughFactory.h"

#include <algorithm>
#include <map>

#include "Kiln/vCamera.h"
#include "Kiln/vSemanticContext.h"

namespace {

std::map<uint32_t, vPassThroughFactory::UpdaterFactory>& GetFactories() {
    // Allocated and not freed, so the map stays usable while other statics are built or destroyed.
    static auto& s_Factories = *new std::map<uint32_t, vPassThroughFactory::UpdaterFactory>;
    return s_Factories;
}

}  // namespace

void vPassThroughFactory::RegisterCameraViewsSemantic(uint32_t cameraType, UpdaterFactory factory) {
    // A later registration of the same type replaces the earlier one.
    GetFactories()[cameraType] = factory;
}

vPassThroughFactory::UpdaterFactory vPassThroughFactory::FindCameraViewsSemantic(uint32_t cameraType) {
    const auto found = GetFactories().find(cameraType);
    return found == GetFactories().end() ? nullptr : found->second;
}

void vPassThroughFactory::ConfigureMatrixSet(vPassThroughContext::MatrixSet& set, const vCamera& camera) {
    using Matrix = vPassThroughContext::MatrixSet::Matrix;
    set.m_View = camera.m_View;
    set.m_InverseView = camera.m_InverseView;
    Matrix::Transpose(set.m_TransposedInverseView, set.m_InverseView);
    set.m_Projection = camera.m_Projection;
    // The inverse has to be computed before its transpose, which reads it.
    Matrix::Invert(set.m_InverseProjection, set.m_Projection);
    Matrix::Transpose(set.m_TransposedInverseProjection, set.m_InverseProjection);
}

bool vPassThroughFactory::IsInPassThroughMode(const vSemanticContext& context, uint32_t& viewIndex,
                                              int8_t& eye) {
    if (context.m_PassThrough == nullptr) {
        return false;
    }
    const auto& cameras = context.m_MainCameras;
    const auto found = std::find(cameras.begin(), cameras.end(), context.m_Camera);
    // A camera that is not in the list gets index 0.
    viewIndex = found == cameras.end() ? 0 : static_cast<uint32_t>(found - cameras.begin());
    const bool hasEye = context.m_Camera != nullptr && context.m_Camera->m_Eye != 0;
    eye = hasEye ? static_cast<int8_t>(context.m_Camera->m_Eye) : int8_t{-1};
    return true;
}

std::shared_ptr<vPassThroughContext> vPassThroughFactory::CreateOpenVRHMDContext(const double*, double,
                                                                                 double, const double*,
                                                                                 uint32_t, uint32_t,
                                                                                 uint8_t) {
    return nullptr;
}

std::shared_ptr<vPassThroughContext> vPassThroughFactory::CreateDebugViveContext(uint32_t, uint32_t, bool) {
    return nullptr;
}

vPassThroughPrevMatrices* vPassThroughPrevMatrices::CreateInstance(uint32_t views) {
    return new vPassThroughPrevMatrices(views);
}
