#pragma once
#include <array>
#include <cstdint>

// One light as a record of the shaders' light arrays, in the camera's space. The engine's semantics write
// them. Its shadow maps begin with the layer; -1: it has none.
namespace vLightRecords {

using Float3 = std::array<float, 3>;

// In place of the layer for a light that shades the ground alone, and back: parts find no maps there.
constexpr int32_t GetGroundLayer(int32_t layer) {
    return -2 - layer;
}

struct PointLight {
    Float3 m_Position;
    float m_Intensity;
    Float3 m_Color;
    int32_t m_ShadowLayer;
    Float3 m_Attenuation;
};
struct DirectionalLight {
    Float3 m_Direction;  // towards the light
    float m_Power;
    Float3 m_Color;
    int32_t m_ShadowLayer;
};
struct SpotLight {
    Float3 m_Color;
    float m_Intensity;
    Float3 m_Position;
    float m_CosPhi;
    Float3 m_Direction;  // towards the light
    float m_CosTheta;
    Float3 m_Attenuation;
    int32_t m_ShadowLayer;
};

}  // namespace vLightRecords
