/*
 * Takes no clipping input: the call that sets planes answers with a null list of ids, and the
 * collecting and purging calls leave their arguments untouched. Callers have to cope with that
 * null.
 */
#include "scene/vDirectScene.h"

const std::vector<uint32_t>* vDirectScene::SetClippingPlanes(uint32_t /*count*/, const float* /*points*/,
                                                             const float* /*normals*/) {
    return nullptr;
}

void vDirectScene::CollectClippingPlanes(vNEViewpointRenderData& /*renderData*/) {}

void vDirectScene::CollectClippingSpheres(vNEViewpointRenderData& /*renderData*/) {}

void vDirectScene::PurgeClippingVolumes(vNEClippingVolumeCache& /*cache*/) {}

void vDirectScene::CollectClippingVolumes(vNEClipMatrixSet& /*matrices*/) {}

void vDirectScene::CollectClippingCurves(vNEViewpointRenderData& /*renderData*/) {}
