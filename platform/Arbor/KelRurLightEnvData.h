#pragma once
#include <Abacus/KelMathTypes.h>
#include <Arbor/KelRurColor.h>

#include <cstdint>

// Shadows of a light of the environment, such as its sun. They need what a Kel3DLightSourceRep's need.
struct KelRurLightEnvData {
    uint32_t m_Shadow = 0;
    uint32_t m_ShadowTarget = 2;  // 0 ground, 1 scene, 2 both
    uint32_t m_DualQuality = 0;
    // Texels a side. The largest size counts for the maps of all lights, and for the six of each lamp that
    // shines all around; a texel takes over 20 bytes. May be 0.
    uint32_t m_ShadowMapSize = 1024;
    uint32_t m_ShadowGroundMapSize = 1024;
    bool m_CascadedShadowMap = false;  // into RurShadowSettings::m_CascadeCount maps, finer near the eye
    float m_GroundBlurSize = 0.0f;     // these two change nothing
    uint32_t m_GroundBlurMode = 0;     // 1 linear, 2 quadratic
    uint8_t m_ShadowIntensity = 255;   // on the ground, with the m_SunShadowMode 2
    KelMathDirectionf m_Direction;     // towards the light

    bool operator==(const KelRurLightEnvData&) const = default;

    uint32_t GetShadowMapSize() const { return m_ShadowMapSize; }
    uint32_t GetShadowGroundMapSize() const { return m_ShadowGroundMapSize; }
    bool IsCascadedShadowMapActivated() const { return m_CascadedShadowMap; }
};

// A light of the environment.
struct KelRurLightEnvExtendedData : KelRurLightEnvData {
    uint32_t m_Type = 0;  // 2: moves with the viewer
    uint32_t m_ColorOn = 0;
    KelRurColor m_Color;
    // Multiply each other.
    float m_Intensity = 0.0f;
    float m_IntensityFactor = 1.0f;
    float m_Angle = 0.0f;

    bool operator==(const KelRurLightEnvExtendedData&) const = default;
};
