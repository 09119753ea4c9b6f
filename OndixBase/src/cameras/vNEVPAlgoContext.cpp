/*
 * For each root view, runs the host's algorithm on the bounding sphere given at construction,
 * builds a camera from a valid result and writes its matrices into the view's latest state. Both
 * kinds of algorithm go through the same Update; the overloads of SetCamera choose the conversion,
 * from frustum planes with a world matrix or from finished view and projection matrices.
 */
#include "cameras/vNEVPAlgoContext.h"

#include <Kiln/vCamera.h>
#include <Kiln/vPassThroughFactory.h>
#include <OndixKernel/vProfiler.h>

#include <algorithm>
#include <utility>

#include "cameras/vNECameraFrustum.h"

namespace {

using vMatrix = vCamera::Matrix;

void SetCamera(vCamera& camera, const vNECameraViewInfo& info, const IVVPMatrixAlgo::Result& result) {
    SetCameraFromFrustum(
        camera, info,
        {result.m_Left, result.m_Right, result.m_Bottom, result.m_Top, result.m_Near, result.m_Far,
         result.m_ProjectionType == 1 ? 1u : 0u, vMatrix(result.m_WorldMatrix)});
}

void SetCamera(vCamera& camera, const vNECameraViewInfo&, const IVVPViewProjMatrixAlgo::Result& result) {
    SetCameraFromViewProj(camera, vMatrix(result.m_ViewMatrix), vMatrix(result.m_ProjMatrix));
}

}  // namespace

template <typename Algo>
vNEVPAlgoContext<Algo>::vNEVPAlgoContext(const vNECameraViewInfo& info, const Kel3DBoundingSphere& bounds,
                                         vAlgos algos, bool isSinglePass, uint8_t modeFlag)
    // Only one pass follows the algorithms, so what it draws at once is all there is.
    : vPassThroughUnsafeContext(isSinglePass ? 2 : 1, isSinglePass ? 2 : 1),
      m_Algos(std::move(algos)),
      m_ViewInfo(info),
      m_Bounds(bounds),
      m_ModeFlag(modeFlag) {}

template <typename Algo>
uint8_t vNEVPAlgoContext<Algo>::Update() {
    static const auto s_Scope = ONK::Profiler::RegisterName("IVVPUpdateContext");
    const ONK::Profiler::vProfiler2 scope(s_Scope);
    InvalidateCameras();
    const KelMathPoint& center = m_Bounds.GetCenter();
    const IVVPSphere sphere{{center.x, center.y, center.z}, m_Bounds.GetRadius()};
    // The shorter list decides: with one root view and two algorithms, only the first algorithm is
    // computed.
    const size_t count = std::min<size_t>(GetRootViewsCount(), m_Algos.size());
    for (size_t i = 0; i < count; ++i) {
        if (!m_Algos[i]) {
            continue;
        }
        typename Algo::Result result;
        m_Algos[i]->Compute(result, sphere);
        // After an invalid result the view isn't written, just as for an empty algorithm.
        if (result.IsValid()) {
            const ONK::vRefPtr<vCamera> camera = vCamera::CreateInstance();
            SetCamera(*camera, m_ViewInfo, result);
            BaseToLatest& view = GetRootView(static_cast<uint32_t>(i));
            vPassThroughFactory::ConfigureMatrixSet(view.m_Latest, *camera);
            // Has to come after the write to m_Latest, so that the transition takes in the new
            // matrices.
            view.UpdateTransition();
        }
    }
    return m_ModeFlag;
}

// The header declares these two as extern and the members are defined only here, so a further
// algorithm type needs its own line and its own SetCamera.
template class vNEVPAlgoContext<IVVPMatrixAlgo>;
template class vNEVPAlgoContext<IVVPViewProjMatrixAlgo>;
