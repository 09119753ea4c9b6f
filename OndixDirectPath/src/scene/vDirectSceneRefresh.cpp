/*
 * Keeps the stamp by which visibility results are told apart from frame to frame; the refresh
 * calls do nothing.
 */
#include "culling/vDirectCS.h"
#include "scene/vDirectScene.h"

void vDirectScene::RefreshCompilableReps(const vNEAppearance& /*appearance*/, int32_t /*index*/) {}

void vDirectScene::DirtifyNodes(uint8_t /*flags*/) {}

void vDirectScene::RefreshScene(const vNEAppearance& /*appearance*/, vNEViewpointRenderData& /*renderData*/) {
}

void vDirectScene::RefreshSceneVisibility(vNEViewpointRenderData& /*renderData*/, int32_t /*index*/) {}

void vDirectScene::NextVisibilityFrame() {
    constexpr uint16_t neverCurrent = 0xFFFF;
    // After 65534 comes the reserved 65535, so old stamps are cleared before restarting at 1, or
    // ancient ones would match again.
    if (++m_VisibilityStamp == neverCurrent) {
        m_CullingSystem->ClearVisibilityStamps();
        m_WorldRecords.ResetStamps();
        m_VisibilityStamp = 1;
    }
}
