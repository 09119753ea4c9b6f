#pragma once
#include <Anvil/vDrawProgram.h>
#include <Anvil/vSoftwareDevice.h>
#include <Kiln/vCamera.h>

#include <array>
#include <cstdint>
#include <memory>

// What a lamp sees in one direction: the nearest surface in each texel, as the plane that it lies in. So
// faces don't shade themselves, however they lie to the lamp, and shadows begin where parts touch.
class vShadowMap {
public:
    template <class Value>
    using Each = vDrawProgram::Texels::Each<Value>;
    using Placement = std::array<float, 16>;

    // Takes a layer of a depth texture, from the first texel on: those in the rectangle. camera: that it was
    // drawn with
    void Read(uint32_t lamp, uint32_t texture, uint32_t layer, const vCamera& camera,
              const vSoftwareDevice::Rectangle& changed);

    uint32_t GetLamp() const { return m_Lamp; }  // its number among those with shadows
    // From the world to texels and depths of the map.
    const vCamera::Matrix& GetPlacement() const { return m_Placement; }

    // Texels of a picture, some of which the lamp may light.
    struct Places {
        const Each<float>* m_Positions;  // three arrays in a row
        const Each<float>* m_Normals;    // so, too, in the same space
        uint32_t m_Count;
        Each<float> m_Light;     // that arrives, from 0 to 1; the edges of shadows are soft
        Each<int32_t> m_IsOpen;  // 0 for those that needn't be looked at, or not in further maps; else -1
    };
    // Takes away what doesn't arrive, and tells whether some places are still open. placement: from the space
    // of the positions to the map
    bool Shade(const Placement& placement, Places& places) const;

private:
    struct Texel {
        float m_Depth;
        float m_SlopeX;  // by how much it changes to the next column
        float m_SlopeY;
        // Of the surfaces in this texel and around it: what lies behind all of them is dark. Negative where
        // some lie before this one, else what doesn't lie behind it is lit.
        float m_Farthest;
    };
    // The places of a group in the map.
    struct Group {
        Each<float> m_X;
        Each<float> m_Y;
        Each<float> m_Depth;
        // Of the surfaces that have the places: by how much their depths change to the next column and row.
        // Only beside edges
        std::array<Each<float>, 2> m_Slopes;
        // The texel where a place may lie at the edge of a shadow; negative: it doesn't
        Each<int32_t> m_Edges;
        bool m_HasEdges;
        bool m_IsAnyOpen;
    };

    void _ReadTexels(uint32_t texture, uint32_t layer, float tolerance,
                     const vSoftwareDevice::Rectangle& changed);
    // Finds what one texel tells.
    void _FindLight(const Placement& placement, Places& places, Group& group) const;
    void _FindSoftLight(Places& places, Group& group) const;

    uint32_t m_Lamp = 0;
    uint32_t m_Size = 0;  // texels along a side
    vCamera::Matrix m_Placement;
    bool m_IsPerspective = false;
    float m_TexelDepth = 0;  // by how much the depth changes along the length of a texel, where w is 1
    std::unique_ptr<Texel[]> m_Texels;
};
