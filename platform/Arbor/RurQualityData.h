#pragma once
#include <Arbor/RurCustomizeQuality.h>

#include <cstdint>

// Rendering quality that the host chose for a support: one record for still frames, one for frames in motion.
// A view that has drawn follows what it changes there after KelSupport::SetUpdatePassAlgoFlag(1).
struct RurQualityData {
    // anti-aliasing
    uint32_t m_MSAASampleCount = 1;  // smooths nothing: see m_SupersamplingMode
    uint8_t m_PerSampleAO = 0;
    uint32_t m_PostAntiAliasingMode = 0;  // 1 FXAA: smooth edges in little time; 2 TAA, which smooths nothing
    uint32_t m_FXAAQuality = 0;           // 0 to 3: how far it follows an edge, 16 to 128 pixels
    uint32_t m_SupersamplingMode = 0;     // 1: 4 samples, 2: 16 samples
    // Of the main view's scene over the picture
    float GetSupersamplingScale() const {
        return m_SupersamplingMode == 1 ? 2.0f : m_SupersamplingMode == 2 ? 4.0f : 1.0f;
    }

    // ambient occlusion
    // Of the environment's m_SSAO; also the switch of the reduced and of the dual quality
    uint8_t m_AOAllowed = 0;
    uint32_t m_AOMode = 0;  // 2, 3
    uint8_t m_AOWithIBL = 0;

    // shadows
    uint8_t m_ShadowMapsAllowed = 0;  // see RurShadowSettings::m_Technique
    uint8_t m_GroundShadowsAllowed = 0;
    uint32_t m_MaxShadowMapSize = 0;   // 0: no limit; 512: parts move among lamps in less time
    uint8_t m_TransparentShadows = 0;  // changes nothing: glass throws none
    uint8_t m_RayTracedShadow = 0;
    uint8_t m_ShadowFlag = 0;  // cleared in the copy that describes a frame

    // reflections, of which only those in the ground are seen
    uint32_t m_ReflectionMode = 0;         // 1, 2, 3
    uint32_t m_GroundReflectionLevel = 0;  // 1 and 2 enable; see KelRurPlaneEnvData::m_Reflection
    uint32_t m_ObjectReflectionLevel = 0;  // 2 enables
    RurCustomizeReflections::Quality::Mode m_SSRQualityMode =
        RurCustomizeReflections::Quality::eResolveJitter;
    uint32_t m_HashGridLevel = 0;  // 1: larger table
    uint8_t m_SpecularReflections = 0;

    // effects, of which only those of KelRurDOFShaderData are drawn
    uint8_t m_DepthOfFieldAllowed = 0;
    uint8_t m_BloomAllowed = 0;
    float m_BloomLimits[4] = {};  // level count, blur iterations, blur size, Gaussian level

    // drawing: neither pictures nor times follow these two, nor m_VRSMode
    uint8_t m_OcclusionCulling = 0;
    uint8_t m_OptimizedRendering = 0;
    uint8_t m_MulticolorCapping = 0;
    // Any of these three vetoes the polygon offset.
    uint32_t m_LogDepth = 0;
    uint32_t m_FragmentDepthOffset = 0;
    uint8_t m_ZFightRemoval = 0;
    uint32_t m_VRSMode = 0;  // 0, 1, 2
    uint32_t m_FlakesPerformanceMode = 0;
    uint8_t m_FlakesCloseUp = 0;
    uint8_t m_Flags = 0;  // bit 0 of the dynamic record: the ground stays still

    bool operator==(const RurQualityData&) const = default;
};

// How a support draws at a lower resolution and scales the picture up.
struct RurDownsamplingInfo {
    enum EMode : uint32_t { eNone, eLanczos, ePlainDraw, eBlit, eDLSS };

    uint32_t m_Mode = eNone;
    float m_ScaleFactor = 1.0f;
    uint32_t m_DLSSValue = 0;
    bool m_Sharpness = false;
    uint32_t m_DLSSMode = 0;

    // 1 automatic, 2 to 5 from best quality to best performance, 6 custom
    uint32_t GetDLSSMode() const { return m_DLSSMode; }
    // The mode, 2 to 5, that the automatic one stands for at this size: the larger the picture, the faster.
    static uint32_t ComputeDLSSAutoMode(uint32_t width, uint32_t height);
};
