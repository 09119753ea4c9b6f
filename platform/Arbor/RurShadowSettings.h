#pragma once
#include <cstdint>

// Shadow settings of a support. The engine's shadow description keeps a copy of the whole record.
// Pictures follow m_Technique, m_CascadeCount and the culling modes alone.
struct RurShadowSettings {
    struct Rasterization {
        uint32_t m_CullingMode = 0;  // 0 none, 1 back, 2 front; others leave it to the material
        float m_DepthBias[8] = {};
        float m_SlopeFactor[8] = {};
    };

    uint8_t m_PCFSampleCount = 0;
    uint32_t m_SamplingPattern = 0;  // 1 Poisson, 2 optimized
    uint8_t m_PCFGPUBias = 0;
    uint8_t m_ESMMaxDepth = 0;
    uint8_t m_ESMPrecomputedMap = 0;
    uint32_t m_PCSSBlockerPoissonSet = 0;
    uint32_t m_PCSSFilterPoissonSet = 0;
    uint8_t m_PCSSOccluderDebug = 0;
    uint8_t m_PCSSGPUBias = 0;
    uint32_t m_CascadeCount = 1;  // of lights with KelRurLightEnvData::m_CascadedShadowMap alone
    uint8_t m_CascadeDebug = 0;
    uint16_t m_LastCascadeFading = 0;
    // 0: no shadows, 1 PCF, 2 ESM, 3 PCSS; all look like PCF. Lamps need their m_Shadow, and the view
    // RurQualityData::m_ShadowMapsAllowed. A ground needs m_GroundShadowsAllowed and the environment's
    // m_SunShadowMode, too.
    uint32_t m_Technique = 0;

    uint32_t m_DepthMapFormatMode = 0;  // 0 D24, 1 the default depth format, others D32F
    uint8_t m_ZOnly = 0;
    uint8_t m_LinearZ = 0;
    uint8_t m_ShadowBox = 0;
    uint32_t m_ESMSampleCount = 0;
    uint8_t m_ESMMipmaps = 0;
    uint32_t m_ESMKernelSize = 0;

    Rasterization m_PCFRasterization[2];
    Rasterization m_ESMRasterization;
    Rasterization m_PCSSRasterization[2];

    // Handed on to the render data as they are.
    uint32_t m_RenderWords[6] = {};
    uint32_t m_RenderBlocks[2][8] = {};
    uint8_t m_RenderFlags[2] = {};
};
