/*
 * Turns places in the camera's space into shares of a lamp's light by asking the lamp's maps in
 * turn.
 */
#include "Kiln/programs/vLampShadow.h"

vLampShadow::vLampShadow(const std::vector<vShadowMaps::Map>& maps, const vCamera::Matrix& view) {
    vCamera::Matrix toWorld;
    // Without an inverse no side is added, so IsEmpty() holds and vLighting leaves the shadow out.
    if (!vCamera::Matrix::Invert(toWorld, view)) {
        return;
    }
    for (const vShadowMaps::Map& map : maps) {
        vCamera::Matrix placement;
        vCamera::Matrix::MultiplyAB(placement, map->GetPlacement(), toWorld);
        m_Sides.push_back({vProgramMath::ToFloats(placement), map});
    }
}

// The first map that has a place counts: cascades begin with the finest.
void vLampShadow::Shade(vShadowMap::Places& places) const {
    places.m_Light.fill(1);
    for (const Side& side : m_Sides) {
        if (!side.m_Map->Shade(side.m_Placement, places)) {
            break;
        }
    }
    if (m_Strength != 1) {
        for (float& light : places.m_Light) {
            // At strength 0.5 a light of 0.2 becomes 1 - 0.5 * 0.8 = 0.6.
            light = 1 - m_Strength * (1 - light);
        }
    }
}
