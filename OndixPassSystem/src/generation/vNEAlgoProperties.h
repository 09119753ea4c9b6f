#pragma once
#include <Arbor/KelViewMode.h>
#include <array>
#include <bitset>
#include <cstdint>

// The maps that the scene's passes must write because later passes read them. Those from ZMapCopy on come in
// the order of the G-buffer's outputs; where an output has a map, both have the same number.
struct vNERequiredMap {
    enum EType : uint32_t {
        ZMap = 0,
        ZMapWithTransparency = 1,
        ZMapAccess = 2,  // transparent passes read the depth
        ZMapCopy = 3,    // a copy that effects can read while the scene is drawn
        NormalMap = 5,
        NormalMapHDR = 6,
        UVMap = 7,
        GPUPickingMap = 8,
        IBLReflexionMap = 9,
        F0RoughnessMap = 10,
        VoxelMap = 11,
        MotionVectorMap = 12,
        WorldPosMap = 13,
        WorldPosTranspMap = 14,
        Count = 20,
    };
};
using vNERequiredMaps = std::bitset<vNERequiredMap::Count>;

// Which algorithms the technique group in work uses. vNEAlgorithmDecisions fills it at the start of each
// group; all other generators read it and never ask the host again. One that draws a scene within the scene
// changes it for that time and restores it with a vNESavedValue.
struct vNEAlgoProperties {
    // Whether one of the bits is set.
    bool HasViewMode(uint32_t bits) const { return (ViewMode & bits) != 0; }

    // Outputs of the frame
    uint32_t ViewMode = 0;  // KelViewMode
    uint32_t MSAASamples = 1;
    bool PerSampleAO = false;
    bool Bloom = false;
    bool AutoExposure = false;
    uint32_t HDRMode = 0;    // 0 no HDR colour buffer, else the kind of its format, see _GetColorFormat
    bool HDROutput = false;  // the HDR colour buffer is what the frame gives
    bool ColorProcessing = false;

    // Occlusion and reflections
    bool SSAO = false;
    bool VoxelAO = false;
    bool SSR = false;
    bool SSROnGround = false;
    bool SSROnObjects = false;
    bool SSRTemporal = false;

    // Shadows
    bool ShadowMaps = false;
    uint32_t GroundShadowMode = 0;  // 1 from the lights that cast onto the scene, 2 from those of the ground
    bool TransparentShadows = false;
    uint32_t ShadowMapSize = 0;
    bool CascadedShadows = false;

    // Background and ground
    bool Background = true;
    bool BackgroundTransparent = false;  // cleared in place of drawn
    bool GroundActivation = false;
    bool MotionBlur = false;
    float ShutterSpeed = 0.0f;    // seconds
    uint32_t GroundZPrepass = 0;  // 0 none, else its kind
    bool GroundZTestBefore = false;
    bool GroundZTestAfter = false;
    bool GroundClipping = false;
    bool GroundMirror = false;

    // Scene
    bool Lighting = true;
    bool SkyLighting = false;
    uint32_t TransparencyMode = 1;
    bool Highlight = false;
    bool HighlightZMapWithTransparency = false;
    bool PreHighlight = false;
    bool GPUPickingImage = true;
    bool SaveZ = true;
    bool StandardWinding = true;  // not so in a mirror
    bool DepthOfField = false;
    bool EnvironmentEffect = false;
    uint32_t MirrorLevel = 0;
    bool Media = false;
    bool LogDepth = false;
    bool ForceZ = false;
    bool Fog = false;
    bool SectioningAllowed = true;
    static constexpr uint32_t ClippingVolConic = 8;  // the bit that only views in perspective have
    uint32_t ClippingVolAllowed = 14;                // bits, as the shaders take them
    bool CurveClippingAllowed = true;
    bool MultiColorCapping = true;
    bool MultiColorCappingQuality = true;
    uint32_t BackFaceCulling = 0;  // the host's mode
    bool Decals = false;
    bool ZPrepass = false;
    bool ZFightRemoval = false;

    // Ray tracing
    bool RayTracedEffects = false;  // some that read the ray-tracing G-buffer
    bool RayTracing = false;        // by the host's ray tracer

    // Devices and quality
    bool TechViz = false;
    bool SensorUpdate = false;
    std::array<float, 4> BloomParameters{};  // limits: levels, blur iterations, blur size, Gaussian level
    bool SparseTextures = false;
    bool SparseTextureSync = true;
    uint32_t FlakesPerformanceMode = 0;
    bool FlakesCloseUp = false;
    bool OcclusionCulling = false;
    bool FragmentDepthOffset = false;
    bool RayTracingShaders = false;
    bool SinglePassStereo = false;
    enum ELargeAsmStep : uint32_t {
        LargeAsmNone,
        LargeAsmInit,
        LargeAsmDraw,
        LargeAsmFinal,
        LargeAsmComposition,
    };
    uint32_t LargeAsmStep = LargeAsmNone;
    bool CloudShadows = false;
    bool DebugBVH = false;
    bool GPUPicking = false;
    uint32_t GPUSectionProfile = 0;  // 0 off, 1 with an additional pass, 2 within the scene's passes
    bool VRS = false;
    uint32_t VRSShadingRate = 0;
    bool PersistentNormalMap = false;
    bool TransparentRTSSR = false;
    enum EStereoMode : uint32_t {
        StereoMono,
        StereoOutputs,  // each eye has an output of its own
        StereoGray,     // to be seen through coloured glasses, this one and the next three
        StereoColor,
        StereoHalfColor,
        StereoOptimized,
        StereoSideBySide,
        StereoHeadset,
        StereoInnerDisplays,  // a headset with two displays an eye
        StereoHeadsetSideBySide,
    };
    uint32_t StereoMode = StereoMono;
    uint32_t RasterMode = 2;  // 0 ray tracing only, 1 both, 2 rasterisation only
    enum EXRMode : uint32_t { XROther = 1, XROpenXR = 2, XRSLI = 4 };
    uint32_t XRMode = 0;             // bits
    bool ResolutionDiffers = false;  // the scene is drawn at another resolution than the output
    uint32_t DownsamplingMode = 0;   // RurDownsamplingInfo::EMode
    uint32_t PostAAMode = 0;         // 0 none, 1 FXAA, 2 TAA
    uint32_t FXAAQuality = 1;        // 0 fast to 3 extreme

    vNERequiredMaps RequiredMaps;
    bool TransparentInZMap = false;
    bool TransparentDepthTarget = true;  // transparent depth has a target of its own
};
