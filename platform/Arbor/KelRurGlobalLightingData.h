#pragma once
#include <Abacus/KelMatrices.h>
#include <Arbor/IRurTexture.h>
#include <Arbor/KelRurColor.h>
#include <Spindle/KelString.h>

#include <array>
#include <cstdint>

// How the environment lights the scene as a whole: occlusion, reflections, light of the sky and of the air.

// Screen-space ambient occlusion: corners, gaps and holes are darker. Seen with RurQualityData::m_AOAllowed,
// whatever the m_ViewerType. Pictures follow the radius, the values from m_Color to m_SlotAngle and, in mode
// 1, the resolution. The others change nothing, but that the modes 2 and 3 are empty with an m_InterleaveSize
// above 1. Edges aren't darkened: around a part's foot they look like a ring of light, unless they are black
// (RurSGAttributesFeature::eColorAndBlackEdges).
struct KelRurSSAOData {
    bool m_RadiusRelative = true;  // the radii are percentages, m_Radius of the picture's height
    float m_Radius = 6.0f;
    bool m_AdaptiveRadius = false;
    float m_RadiusMax = 0.0f;
    int32_t m_RadiusPixelMax = 0;
    float m_RadiusMin = 0.0f;
    int32_t m_RadiusPixelMin = 0;

    KelRurColor m_Color;
    float m_Contrast = 1.0f;
    float m_Power = 1.0f;
    float m_Attenuation = 0.0f;  // more: what lies farther away darkens less
    float m_SlotAngle = 0.0f;    // degrees; what rises less above a surface doesn't darken it

    uint32_t m_Quality = 0;
    uint32_t m_InterleaveSize = 1;  // divides the pixel radii in the modes 2 and 3
    uint32_t m_HBAO = 0;            // 1: horizon-based
    uint32_t m_LinearAO = 0;        // 1: by another formula, which looks the same
    uint32_t m_SamplingDirections = 0;

    uint32_t m_BlurMode = 0;
    bool m_Smoothing = false;
    uint32_t m_SmoothingSampleCount = 0;
    float m_EdgeDetectionZRatio = 0.0f;
    float m_EdgeDetectionNormalRatio = 0.0f;
    float m_EdgeDetectionZStrength = 0.0f;

    uint32_t m_Mode = 0;  // 0 full resolution, 1 scaled, 2 de-interleaved, 3 the same in layers
    float m_ResolutionScale = 1.0f;
    bool m_LinearDepth = false;
    bool m_WriteDeltaZ = false;

    uint32_t GetNumAOSamplingDir() const { return m_SamplingDirections; }
};

// High-quality ambient occlusion.
struct KelRurHQAOData {
    float m_Radius = 0.0f;
    float m_Power = 1.0f;

    bool operator==(const KelRurHQAOData&) const = default;
};

// Ambient occlusion by cones traced through a voxel image of the scene.
struct KelRurVoxelAOData {
    uint32_t m_VoxelSize = 64;  // edge in voxels
    uint32_t m_VoxelMipLevels = 6;
    uint32_t m_RadiusRelative = 0;
    uint32_t m_StepCount = 0;
    uint32_t m_MipmapMode = 0;          // 0 to 3
    uint32_t m_VoxelisationMethod = 0;  // 0 plain, 1 with derivatives, 2 conservative
    uint32_t m_SeparateMap = 0;         // 1: a map of its own when the target has several samples
    uint32_t m_SceneBox = 0;            // 1: the voxels cover the scene's box
    uint32_t m_AlwaysUpdate = 0;

    bool m_Debug = false;
    uint32_t m_DebugMip = 0;
    bool m_DebugDepthTest = false;
    uint32_t m_DebugVoxelisationDirection = 0;  // 0 none, else the direction + 1
    uint32_t m_DebugColorMode = 0;
    uint32_t m_DebugDirection = 0;  // 0 none, else the direction + 1

    KelRurColor m_Color;
    float m_ColorAlpha = 0.0f;
    float m_Power = 0.0f;
    float m_Radius = 0.0f;
    float m_OffsetMultiplier = 0.0f;
    float m_ConeHalfAngle = 0.0f;  // degrees
    float m_AngleFactor = 0.0f;
    float m_DistanceMultiplier = 0.0f;
    float m_StartDistanceMultiplier = 0.0f;
    float m_AOMin = 0.0f;
    float m_AOMax = 0.0f;
    float m_DebugAlpha = 0.0f;
    float m_OcclusionReference = 0.0f;

    uint32_t GetVoxelSize() const { return m_VoxelSize; }
    uint32_t GetVoxelMipLevels() const { return m_VoxelMipLevels; }
};

// Screen-space reflections.
struct KelRurSSRData {
    uint32_t m_Enable = 0;
    // What remains of it at the support's quality; RurCustomizeReflections writes them.
    uint32_t m_Objects = 0;
    uint32_t m_Ground = 0;
    uint32_t m_Mirror = 0;

    float m_DepthDiscontinuity = 0.0f;
    float m_RayMarchingPrecision = 0.0f;
    float m_RayZBias = 0.0f;

    uint32_t m_Blur = 0;
    uint32_t m_MaxBlurLevels = 0;
    uint32_t m_MaxRayCastWidth = 0;  // 0: no limit
    uint32_t m_MaxRayCastHeight = 0;
    uint32_t m_LowResolutionDivisor = 0;
    bool m_Hierarchy = false;
    bool m_Temporal = false;
    bool m_RayBasedReprojection = false;
    bool m_ResolveJitter = false;
};

// What both kinds of image-based lighting have in common.
struct KelRurIBLBaseData {
    float m_SpecularScaleFactor = 1.0f;
    float m_DiffuseScaleFactor = 1.0f;
    Kel4x4Matrix m_Orientation;

    // The picture can be corrected as if it surrounded the scene at a finite distance.
    uint32_t m_DefaultCorrection = 0;
    std::array<float, 3> m_CorrectionSizes = {};
    Kel4x4Matrix m_Projection;
    uint32_t m_ShapeMode = 0;
    uint32_t m_CenterMode = 0;  // 1, 2, others
    float m_Height = 0.0f;

    KelString m_ImageName;
};

// Lighting by ready-made pictures. A texture wins over its file name.
struct KelRurIBLData : KelRurIBLBaseData {
    IRurTexturePtr m_DiffuseTexture;
    KelString m_DiffuseFileName;
    IRurTexturePtr m_SpecularTexture;
    KelString m_SpecularFileName;
};

// Lighting by pictures that the engine filters from a source.
struct KelRurProceduralIBLData : KelRurIBLBaseData {
    uint32_t m_SourceKind = 0;       // 0 latitude-longitude image, 1 cube map, 2 the scene's background
    IRurTexturePtr m_SourceTexture;  // wins over the image name
    std::array<double, 3> m_CapturePosition = {};
    uint32_t m_DiffuseMapSize = 0;
    uint32_t m_DiffuseSampleCount = 0;
    uint32_t m_SpecularMapSize = 0;
    uint32_t m_SpecularSampleCount = 0;
    float m_ClampValue = 0.0f;
    bool m_Filtered = false;
    uint8_t m_Changed = 0;  // set by the host, cleared by who has taken note

    // Frames over which the filtering is spread when drawing is deferred, at least 1.
    uint32_t ComputeDiffuseDeferredNumStep() const;
    uint32_t ComputeSpecularDeferredNumStep() const;
    // Number of roughness levels, 2 to 5.
    uint32_t ComputeSpecularMipLevel() const;
};

// Light scattered by the atmosphere. A texture wins over its name.
struct KelRurMediaSkyScatteringData {
    uint32_t m_ReflectedLightAttenuation = 0;
    float m_AtmosphereHeight = 0.0f;
    float m_SunScatteringIntensity = 0.0f;
    float m_SunMieBoost = 0.0f;
    float m_HM = 0.0f;
    std::array<float, 3> m_BetaM = {};
    float m_MieG = 0.0f;
    float m_HR = 0.0f;
    std::array<float, 3> m_BetaR = {};
    float m_AverageGroundReflectance = 0.0f;
    float m_ReflectedLightFactor = 0.0f;
    float m_InScatteredLightFactor = 0.0f;
    float m_InScatteredLightSaturationFix = 0.0f;
    float m_InScatteredLightHueFix = 0.0f;
    KelRurColorf m_NightHazeColor;
    float m_NightHazeSkyIntensity = 0.0f;
    float m_NightHazeSkyPower = 0.0f;
    float m_NightHazeFogIntensity = 0.0f;
    IRurTexturePtr m_TransmittanceTexture;
    KelString m_TransmittanceName;
    IRurTexturePtr m_IrradianceTexture;
    KelString m_IrradianceName;
    IRurTexturePtr m_InscatterTexture;
    KelString m_InscatterName;
};
