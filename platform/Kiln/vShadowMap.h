#pragma once
#include <Anvil/vDrawProgram.h>
#include <Kiln/vCamera.h>

#include <array>
#include <cstdint>
#include <vector>

// What a lamp sees in one direction: the nearest surface in each texel, as the plane that it lies in. So
// faces don't shade themselves, however they lie to the lamp, and shadows begin where parts touch.
class vShadowMap {
public:
    template <class Value>
    using Each = vDrawProgram::Texels::Each<Value>;
    using Placement = std::array<float, 16>;

    // The layer of a depth texture, from the first texel on. camera: that it was drawn with
    vShadowMap(uint32_t lamp, uint32_t texture, uint32_t layer, const vCamera& camera);

    uint32_t GetLamp() const { return m_Lamp; }  // its number among those with shadows
    // From the world to texels and depths of the map.
    const vCamera::Matrix& GetPlacement() const { return m_Placement; }

    // Texels of a picture, some of which the lamp may light.
    struct Places {
        const Each<float>* m_Positions;  // three arrays in a row
        uint32_t m_Count;
        Each<float> m_Light;     // that arrives, from 0 to 1; the edges of shadows are soft
        Each<int32_t> m_IsOpen;  // 0 for those that needn't be looked at, or not in further maps; else -1
    };
    // Takes away what doesn't arrive. placement: from the space of the positions to the map
    void Shade(const Placement& placement, Places& places) const;

private:
    // The places of a group in the map, and what is known of them at once.
    struct Group {
        Each<float> m_X;
        Each<float> m_Y;
        Each<float> m_Depth;
        Each<int32_t> m_IsInside;
        Each<float> m_Light;
        Each<int32_t> m_IsAtEdge;  // of a shadow, perhaps
    };

    void _CompareTexels(float tolerance);
    void _FindPlaces(const Placement& placement, Places& places, Group& group) const;
    void _FindLight(uint32_t count, Group& group) const;
    float _GetSoftLight(float x, float y, float depth) const;

    uint32_t m_Lamp;
    uint32_t m_Size = 0;  // texels along a side
    vCamera::Matrix m_Placement;
    float m_TexelDepth = 0;  // by how much the depth changes along the length of a texel, where w is 1
    std::vector<float> m_Depths;
    std::vector<uint32_t> m_Slopes;  // to the next column and row, the upper halves of two floats
};
