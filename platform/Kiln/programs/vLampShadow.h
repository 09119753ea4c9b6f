#pragma once
#include <Kiln/programs/vMaterialProgram.h>
#include <Kiln/vShadowMaps.h>

#include <cstdint>
#include <vector>

// Where a lamp's light arrives, for the texels of a pass.
class vLampShadow {
public:
    // The lamp's maps. view: of the camera that the pass has
    vLampShadow(const std::vector<vShadowMaps::Map>& maps, const vCamera::Matrix& view);

    bool IsEmpty() const { return m_Sides.empty(); }
    uint32_t GetLamp() const { return m_Sides.front().m_Map->GetLamp(); }
    void SetStrength(float strength) { m_Strength = strength; }
    // How much of it arrives at those places in the camera's space that are open.
    void Shade(vShadowMap::Places& places) const;

private:
    struct Side {
        vShadowMap::Placement m_Placement;  // from the camera's space
        vShadowMaps::Map m_Map;
    };

    std::vector<Side> m_Sides;
    float m_Strength = 1;  // 0: all of the light arrives
};
