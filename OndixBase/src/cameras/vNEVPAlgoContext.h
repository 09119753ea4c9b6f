#pragma once
#include <Arbor/KelBoundingElement.h>
#include <Kiln/vPassThroughContext.h>
#include <Lintel/IVVPAlgos.h>

#include <vector>

#include "cameras/vNECameraViewInfo.h"

// Asks the host's virtual-reality algorithms, one per root view, for the latest place of the viewer's eyes.
// The viewpoint makes one for each request while its support is driven by such algorithms.
template <typename Algo>
class vNEVPAlgoContext final : public vPassThroughUnsafeContext {
public:
    using vAlgos = std::vector<std::shared_ptr<Algo>>;

    // An empty algorithm leaves its view as it is.
    vNEVPAlgoContext(const vNECameraViewInfo& info, const Kel3DBoundingSphere& bounds, vAlgos algos,
                     bool isSinglePass, uint8_t modeFlag);

    uint8_t Update() override;
    uint32_t GetStereoLayout() override { return m_Algos.size() < 3 ? 1 : 2; }

private:
    vAlgos m_Algos;
    vNECameraViewInfo m_ViewInfo;
    Kel3DBoundingSphere m_Bounds;
    uint8_t m_ModeFlag;
};

using vNEVPMatrixAlgoContext = vNEVPAlgoContext<IVVPMatrixAlgo>;
using vNEVPViewProjMatrixAlgoContext = vNEVPAlgoContext<IVVPViewProjMatrixAlgo>;
extern template class vNEVPAlgoContext<IVVPMatrixAlgo>;
extern template class vNEVPAlgoContext<IVVPViewProjMatrixAlgo>;
