#pragma once
#include <cstdint>

// Settings of ray-traced ambient occlusion; 32-bit words in the order in which the shaders take them.
struct RurRTAOInfo {
    enum Flags : uint32_t {
        eRestartEveryFrame = 1,
        eHashMapView = 2,
        eUseMask = 4,
        eDebugReflections = 8,
        eLegacyRayOrigin = 16
    };

    uint32_t m_Filter = 1;
    uint32_t m_ResultPrecision = 0;  // 0 half, 1 full float
    uint32_t m_DisplayCells = 0;
    float m_FilterValues[2] = {6.0f, 5.0f};
    uint32_t m_DebugHashSlot = 0;
    uint32_t m_MinSamplesPerCell = 1000;
    float m_DynamicAccumulation = 0.15f;
    float m_MotionDecay = 0.1f;
    float m_AmbientFactor = 0.0f;
    uint32_t m_Flags = 0;
};

// Settings of ray-traced reflections.
struct RurRTReflectionsInfo {
    uint32_t m_Specular = 0;
    uint32_t m_Reserved = 0;
    float m_MaxRoughness = 0.6f;
};

// What the host's own ray tracer contributes to a support's frames.
struct KelRurRayTracingProperties {
    struct Motion {
        uint32_t m_Raster = 0;
        uint32_t m_FilterMode = 0;  // 0 nearest, 1 linear; with others nothing is drawn
    };

    uint32_t m_Mode = 0;  // 0 off, 1 hybrid, 2 full
    Motion m_Static;
    Motion m_Dynamic;
    uint32_t m_Ground = 0;
    uint32_t m_PostProcessing = 0;
    uint32_t m_Compositing = 0;
    uint32_t m_PremultipliedAlpha = 0;
    uint32_t m_InvertY = 0;
    uint32_t m_DynamicComposition = 0;
    uint32_t m_WeightedResults = 0;
};
