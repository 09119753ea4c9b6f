/*
 * Decides which algorithms a group of passes uses, and from these which maps it needs. An input
 * object gathers the host's support, window and environment once, then a row of steps each fills
 * part of the algorithm properties, some also the frame's quality, its ray tracing properties and
 * target names. The steps share that state and read what earlier ones wrote, so their order
 * matters: stereo comes before what depends on it, and ray tracing late, since it switches off
 * what others switched on. The required maps are computed last from the outcome.
 */
#include "factory/vNEAlgorithmDecisions.h"

#include <Anvil/vCapabilitiesManager.h>
#include <Anvil/vRasterizerManager.h>
#include <Anvil/vRenderEngineConfig.h>
#include <Arbor/CustomPassManager.h>
#include <Arbor/Kel3DViewpoint.h>
#include <Arbor/KelRurAlgo.h>
#include <Arbor/KelRurBaseEnv.h>
#include <Arbor/KelRurInfiniteEnvironment.h>
#include <Arbor/KelSupport.h>
#include <Arbor/KelVisuSettings.h>
#include <Arbor/l_KelSupport.h>
#include <OndixKernel/vLog.h>
#include <Plinth/KelGraphicWindow.h>
#include <Plinth/RurImmersiveData.h>
#include <Plinth/RurMultipipeData.h>

#include <algorithm>
#include <cmath>
#include <cstdio>

#include "vNESettings.h"
#include "viewdata/vNEShadows.h"

// What the steps read of the host. What it doesn't have is there, but empty.
struct vNEAlgorithmDecisions::vInput {
    // Holds references and plain pointers into the support, so it must not outlive the call that
    // makes it.
    vInput(KelSupport& support, bool dynamic, bool hasRayTracedEffects)
        : m_Support(support),
          m_Letter(*support.GetLetter()),
          m_Window(KelSysDynamicCast<KelGraphicWindow>(&support)),
          m_Dynamic(dynamic),
          m_HasRayTracedEffects(hasRayTracedEffects) {
        if (const KelRurInfiniteEnvironment* const environment = m_Letter.GetResultInfEnv()) {
            m_Environment = environment;
            // An environment without data leaves m_Data pointing to the empty default, so the
            // steps can read it without asking whether there is an environment.
            m_Data = environment->GetData() ? environment->GetData() : m_Data;
        }
    }

    bool IsActivated(KelRurAlgo::Type algo) const { return m_Letter.IsAlgoActivated(algo) != 0; }
    const RurImmersiveData* GetImmersiveData() const {
        return m_Window ? m_Window->GetImmersiveData() : nullptr;
    }

    static const KelRurInfiniteEnvironment& GetNoEnvironment() {
        // Static, because the inputs keep pointers to it and its data after the call.
        static const KelRurInfiniteEnvironment s_None;
        return s_None;
    }

    KelSupport& m_Support;
    const l_KelSupport& m_Letter;
    const KelGraphicWindow* m_Window;  // null when the support is none
    bool m_Dynamic;
    bool m_HasRayTracedEffects;
    const KelRurInfiniteEnvironment* m_Environment = &GetNoEnvironment();
    const KelRurInfiniteEnvironmentExtendedData* m_Data = GetNoEnvironment().GetData();
};

namespace {

bool IsSupported(vCapabilitiesManager::Algorithm algorithm) {
    // Without a capabilities manager nothing counts as supported.
    const vCapabilitiesManager* const capabilities = vCapabilitiesManager::GetInstance();
    return capabilities && capabilities->IsAlgorithmSupported(algorithm);
}

// The stereo modes of headsets.
bool IsHMD(uint32_t stereoMode) {
    // Relies on the headset modes being numbered last, from StereoHeadset up.
    return stereoMode >= vNEAlgoProperties::StereoHeadset;
}
bool HasOneDisplayAnEye(uint32_t stereoMode) {
    return IsHMD(stereoMode) && stereoMode != vNEAlgoProperties::StereoInnerDisplays;
}

// Whether the effect looks at what lies behind transparent elements.
bool NeedsTransparentDepth(const KelRurHighlightRenderingData& highlight) {
    return highlight.m_PoliteOn == 1 || highlight.m_AdvancedPoliteOn == 1;
}

}  // namespace

void vNEAlgorithmDecisions::_ComputeAlgoProperties(KelSupport& support, bool dynamic,
                                                   bool hasRayTracedEffects) {
    // The properties start afresh, so a step that leaves early or sets nothing leaves the
    // defaults, not the values of the group before.
    m_Algo = {};
    const vInput input(support, dynamic, hasRayTracedEffects);
    // The argument asks for the quality of the static state, hence the negation.
    m_Frame.m_Quality = input.m_Letter.GetCurrentQuality(!dynamic);
    m_Algo.ViewMode = static_cast<uint32_t>(support.ViewMode(-1));

    _DecideStereo(input);
    _DecideColors(input);
    _DecideOcclusionAndReflections(input);
    _DecideSamples(input);
    _DecideMotionBlur(input);
    _DecideResolution();
    _DecideShadows(input);
    _DecideShading(input);
    _DecideCloudShadows(input);
    _DecideTransparency(input);
    _DecideHighlight(input);
    _DecideGround(input);
    _DecideDepth(input);
    _DecideClipping(input);
    _DecideRayTracedEffects(input);
    _DecideDebugBVH(input);
    // Has to follow the shadow, ground, occlusion, colour and effect steps, because it takes back
    // some of their results.
    _DecideRayTracing(input);
    _DecideOcclusionCulling();

    // The pass maps are merged in _ComputeRequiredMaps, so this must be set before.
    if (m_Frame.m_CustomPasses && m_Frame.m_CustomPasses->IsNormalMapNeeded()) {
        m_Frame.m_CustomPassMaps.set(vNERequiredMap::NormalMap);
    }
    _ComputeRequiredMaps();
}

void vNEAlgorithmDecisions::_DecideStereo(const vInput& input) {
    // The index is the host's mode, the value ours: modes 1 and 2 both give 1, 9 and 10 give 5, 11
    // gives 6, 13 gives 8. Mode 1002 is handled apart, and an unknown one is logged and keeps the
    // default.
    static constexpr std::array<uint8_t, 14> s_Modes = {0, 1, 1, 2, 2, 3, 3, 4, 4, 5, 5, 6, 7, 8};
    int hostMode = 0;
    input.m_Support.GetStereoMode(&hostMode, nullptr);
    if (hostMode >= 0 && hostMode < static_cast<int>(s_Modes.size())) {
        m_Algo.StereoMode = s_Modes[static_cast<size_t>(hostMode)];
    } else if (hostMode == 1002) {
        m_Algo.StereoMode = 9;
    } else {
        ONK::LogDefault(4, "unknown stereo mode in %s", "l_vNEPassSystemFactory::_ComputeAlgoProperties");
    }

    const bool hasSensors = input.m_Letter.GetSensorMode() != 0;
    if (IsHMD(m_Algo.StereoMode)) {
        const RurImmersiveData* const immersive = input.GetImmersiveData();
        m_Algo.XRMode = immersive && immersive->IsOpenXRActivated() ? vNEAlgoProperties::XROpenXR
                                                                    : vNEAlgoProperties::XROther;
        const vRenderEngineConfigManager* const manager = vRenderEngineConfigManager::GetInstance();
        if (manager && manager->GetConfig() && manager->GetConfig()->GetSLIMode() == 1) {
            // Added as a bit to the XR mode, which is why later steps test it with a mask instead
            // of comparing.
            m_Algo.XRMode |= vNEAlgoProperties::XRSLI;
        }
        m_Algo.SensorUpdate = hasSensors;
        m_Algo.SaveZ = false;
    } else if (hasSensors) {
        // Multipipe data is looked up for slave windows alone; in the other cases the support's
        // sensor data is what decides.
        const RurMultipipeData* const multipipe =
            m_Settings.m_WindowType == vNEPassSystemFactory::vWindow::eSlaveGraphicWindow && input.m_Window
                ? input.m_Window->GetMultipipeData()
                : nullptr;
        m_Algo.SensorUpdate =
            (multipipe && multipipe->GetSensorSynchronisation() != 0) || input.m_Letter.GetSensorData();
    }
    // Two bits stand for two GPUs, one bit for one. The mask with s_SLIVR clears those it does not
    // contain.
    m_Passes.m_GPUMask = vRasterizerManager::s_SLIVR & (m_Algo.XRMode & vNEAlgoProperties::XRSLI ? 3u : 1u);
}

void vNEAlgorithmDecisions::_DecideColors(const vInput& input) {
    const KelRurInfiniteEnvironment& environment = *input.m_Environment;
    const RurQualityData& quality = m_Frame.m_Quality;
    if (quality.m_BloomAllowed && environment.GetBloomType() != 0) {
        m_Algo.Bloom = true;
        m_Algo.BloomParameters = std::to_array(quality.m_BloomLimits);
    }
    m_Algo.AutoExposure = environment.GetExposureType() == 2 || environment.GetExposureType() == 3;
    m_Algo.Media = environment.GetMediaType() != 0;
    const uint32_t hdrMode = environment.GetHDRMode(1);
    // Host modes 2 and 3 become 1 and 2, the others 0.
    m_Algo.HDRMode = hdrMode == 2 || hdrMode == 3 ? hdrMode - 1 : 0;
    m_Algo.HDROutput = input.IsActivated(KelRurAlgo::eHDROutput);
    // HDR output can't go without an HDR mode, so 0 is raised to 1.
    if (m_Algo.HDROutput && m_Algo.HDRMode == 0) {
        m_Algo.HDRMode = 1;
    }
    // This looks at the environment's bloom type and not at m_Algo.Bloom, so colour processing
    // stays on when the quality refuses the bloom.
    m_Algo.ColorProcessing = environment.GetToneMappingType() != 0 || environment.GetVignettingType() != 0 ||
                             environment.GetExposureType() != 0 || environment.GetBloomType() != 0 ||
                             input.m_Data->m_ColorProcessing != 0;
    m_Algo.SkyLighting = environment.GetSkyLightingType() != 0;
    m_Algo.DepthOfField = quality.m_DepthOfFieldAllowed && environment.GetDOFType() != 0;
    KelRurEffectData effect;
    // What counts is whether the environment has an effect; its data is dropped.
    m_Algo.EnvironmentEffect = SUCCEEDED(environment.GetEffectData(0, effect));
}

void vNEAlgorithmDecisions::_DecideOcclusionAndReflections(const vInput& input) {
    const RurQualityData& quality = m_Frame.m_Quality;
    const KelRurGlobalLightingEnvExtendedData& lighting = input.m_Data->m_GlobalLighting;
    if (!m_Algo.HasViewMode(eKelViewHiddenLines | eKelViewWireframe)) {
        m_Algo.SSAO = quality.m_AOAllowed && lighting.GetSSAOData();
        m_Algo.VoxelAO = lighting.GetVoxelAOData() != nullptr;
    }
    KelRurSSRData reflections;
    if (input.m_Environment->GetReflectedLightingType() == 1 &&
        SUCCEEDED(input.m_Environment->GetReflectedLightingData(reflections))) {
        // Changes the data in place according to the quality, so the flags must be read after it.
        RurCustomizeReflections::DegradeScreenSpaceReflections(
            reflections, RurCustomizeReflections::Quality::eHalfScale, quality.m_GroundReflectionLevel == 2,
            quality.m_ObjectReflectionLevel == 2);
        m_Algo.SSROnGround = reflections.m_Ground != 0;
        m_Algo.SSROnObjects = reflections.m_Objects != 0;
        m_Algo.SSR = m_Algo.SSROnGround || m_Algo.SSROnObjects;
        m_Algo.SSRTemporal = m_Algo.SSR && reflections.m_Temporal;
    }
}

void vNEAlgorithmDecisions::_DecideSamples(const vInput& input) {
    const RurQualityData& quality = m_Frame.m_Quality;
    const uint32_t downsampling = input.m_Letter.GetDownsamplingInfo().m_Mode;
    // DLSS on a machine without it falls back to no downsampling at all, and then the antialiasing
    // below applies again.
    const bool isAvailable =
        downsampling != RurDownsamplingInfo::eDLSS || IsSupported(vCapabilitiesManager::eDLSSAlgorithm);
    m_Algo.DownsamplingMode = isAvailable ? downsampling : RurDownsamplingInfo::eNone;
    m_Algo.FXAAQuality = quality.m_FXAAQuality;
    // DLSS smooths by itself.
    if (m_Algo.DownsamplingMode != RurDownsamplingInfo::eDLSS) {
        m_Algo.PostAAMode = quality.m_PostAntiAliasingMode;
        m_Algo.PerSampleAO = quality.m_PerSampleAO != 0;
        if (!input.IsActivated(KelRurAlgo::eOneSample)) {
            // At least one and at most eight samples: 0 becomes 1, and 16 becomes 8.
            m_Algo.MSAASamples = std::clamp(quality.m_MSAASampleCount, 1u, 8u);
        }
    }
    // Four samples give _MSAAx4, a single one an empty suffix.
    m_Targets.m_MSAASuffix =
        m_Algo.MSAASamples > 1 ? "_MSAAx" + std::to_string(m_Algo.MSAASamples) : std::string();
}

void vNEAlgorithmDecisions::_DecideMotionBlur(const vInput& input) {
    static constexpr float s_NoBlur = 0.005f;  // seconds
    for (KelViewpoint* const viewpoint : input.m_Support.GetListOfViewpoint()) {
        // The list ends at its first null entry.
        if (!viewpoint) {
            break;
        }
        const auto* const viewpoint3D = KelSysDynamicCast<Kel3DViewpoint>(viewpoint);
        if (viewpoint3D && viewpoint3D->IsMain3DViewpoint()) {
            m_Algo.ShutterSpeed = viewpoint3D->GetShutterSpeed();
            // Blur starts more than 0.001 away from 0.005 on either side: 0.0055 gives none, 0.02
            // and 0.002 do.
            m_Algo.MotionBlur = std::abs(m_Algo.ShutterSpeed - s_NoBlur) > 0.001f;
            break;
        }
    }
    // Comes after the viewpoints so that the environment's blur prevails, including its shutter
    // speed.
    if (input.m_Environment->GetMotionBlurType() == 1) {
        m_Algo.MotionBlur = true;
        input.m_Environment->GetMotionBlurData(m_Algo.ShutterSpeed);
    }
}

void vNEAlgorithmDecisions::_DecideResolution() {
    const auto& [width, height] = m_Settings.m_RenderResolution;
    // DLSS counts as a difference even when both sizes are equal.
    m_Algo.ResolutionDiffers = m_Settings.m_ViewportSize != m_Settings.m_RenderResolution ||
                               m_Algo.DownsamplingMode == RurDownsamplingInfo::eDLSS;
    m_Targets.m_ResolutionSuffix.clear();
    if (m_Algo.ResolutionDiffers) {
        char suffix[64];
        // %g drops the decimals of whole numbers: 1920 by 1080 gives _Res-1920x1080.
        std::snprintf(suffix, sizeof suffix, "_Res-%gx%g", width, height);
        m_Targets.m_ResolutionSuffix = suffix;
    }
}

void vNEAlgorithmDecisions::_DecideShadows(const vInput& input) {
    RurQualityData& quality = m_Frame.m_Quality;
    // The quality of moving frames counts for both groups.
    m_Algo.TransparentShadows = input.m_Letter.GetCurrentQuality(false).m_TransparentShadows != 0;
    // Without shadow data the remaining shadow properties keep their defaults; transparent shadows
    // are decided already.
    if (!m_Frame.m_Shadows) {
        return;
    }
    const vNEShadows& shadows = *m_Frame.m_Shadows;
    m_Algo.ShadowMapSize = shadows.m_ShadowMapSize;
    // A maximum of 0 means no limit; otherwise 4096 with a maximum of 2048 becomes 2048.
    if (quality.m_MaxShadowMapSize != 0) {
        m_Algo.ShadowMapSize = std::min(m_Algo.ShadowMapSize, quality.m_MaxShadowMapSize);
    }
    if (IsSupported(vCapabilitiesManager::eShadowMaps)) {
        const bool hasLights = shadows.m_MainViewLightCount != 0;
        m_Algo.ShadowMaps = hasLights && quality.m_ShadowMapsAllowed;
        // A negative index means that no light is cascaded.
        m_Algo.CascadedShadows = shadows.m_CascadedLightIndex >= 0;
        const uint32_t mode = input.m_Data->m_SunShadowMode;
        // Mode 1 needs lights in the main view, mode 2 ground shadows of its own; otherwise the
        // mode stays at its default.
        if (quality.m_GroundShadowsAllowed &&
            ((mode == 1 && hasLights) || (mode == 2 && shadows.m_GroundShadowCount != 0))) {
            m_Algo.GroundShadowMode = mode;
        }
    }
    // Ground shadows without shadow maps: the flag is cleared in the frame's quality, so whatever
    // reads that later sees it too.
    if (!m_Algo.ShadowMaps && m_Algo.GroundShadowMode != 0) {
        quality.m_ShadowFlag = 0;
    }
}

void vNEAlgorithmDecisions::_DecideShading(const vInput& input) {
    const RurQualityData& quality = m_Frame.m_Quality;
    // Needs the stereo mode decided before; picking is left out in stereo.
    m_Algo.GPUPicking = input.m_Letter.IsGPUPickingActivated() && m_Algo.StereoMode == 0;
    m_Algo.VRS = quality.m_VRSMode == 1 || quality.m_VRSMode == 2;
    // Quality modes 1 and 2 become shading rates 0 and 1. A rate of 0 thus says nothing about
    // whether VRS is on.
    m_Algo.VRSShadingRate = m_Algo.VRS ? quality.m_VRSMode - 1 : 0;
    m_Algo.SinglePassStereo =
        IsSupported(vCapabilitiesManager::eSinglePassStereo) && input.m_Letter.GetSinglePassStereoRequest();
    m_Algo.Lighting = input.IsActivated(KelRurAlgo::eLighting);
    m_Algo.Fog = input.m_Letter.IsFogOn();
    m_Algo.BackFaceCulling = static_cast<uint32_t>(KelGetBackFaceCullingMode());
    m_Algo.FlakesPerformanceMode = quality.m_FlakesPerformanceMode;
    m_Algo.FlakesCloseUp = quality.m_FlakesCloseUp != 0;
    m_Algo.SparseTextures = input.IsActivated(KelRurAlgo::eSparseTextures);
    m_Algo.TechViz = input.m_Letter.IsTechvizEnabled();
    m_Algo.Decals =
        !m_Settings.IsMobile() && m_Settings.m_DecalEnabled && IsSupported(vCapabilitiesManager::eDecals);
}

void vNEAlgorithmDecisions::_DecideCloudShadows(const vInput& input) {
    KelString file;
    input.m_Environment->GetGenericParameter().GetParamTexture("CloudShadowMap", file);
    // An environment without such a texture leaves the name empty, and then nothing is declared.
    if (!file.empty()) {
        m_Targets.m_Lighting.m_CloudShadowMap = m_Resources._DeclareTextureFile("CloudShadowMap", file, true);
        m_Algo.CloudShadows = true;
    }
}

void vNEAlgorithmDecisions::_DecideTransparency(const vInput& input) {
    m_Algo.TransparencyMode = input.m_Support.GetTransparencyMode();
    const bool isOrderIndependent = m_Algo.TransparencyMode == 4 || m_Algo.TransparencyMode == 6;
    if (isOrderIndependent && !IsSupported(vCapabilitiesManager::eOrderIndependentTransparency)) {
        // The order-independent modes 4 and 6 turn into 2 on machines that lack them.
        m_Algo.TransparencyMode = 2;
    }
    // Reads the single pass stereo that _DecideShading set.
    m_Algo.TransparentDepthTarget =
        IsSupported(vCapabilitiesManager::eTransparentDepth) && !m_Algo.SinglePassStereo;
    m_Algo.TransparentInZMap =
        input.m_Letter.GetRequestTranspInZMap() || m_Algo.HasViewMode(eKelViewWireframeOnMesh);
}

void vNEAlgorithmDecisions::_DecideHighlight(const vInput& input) {
    // Kind 0 is the highlight, kind 1 the pre-highlight; hasLines in _DecideDepth uses the same
    // numbers.
    const KelRurHighlightRenderingData highlight = input.m_Letter.GetHighlightRendering(0);
    const KelRurHighlightRenderingData preHighlight = input.m_Letter.GetHighlightRendering(1);
    const bool isOn = KelGetHighlightActivation() != 0;
    m_Algo.Highlight = isOn && highlight.IsActivated() && !input.IsActivated(KelRurAlgo::eNoHighlight);
    m_Algo.PreHighlight =
        isOn && preHighlight.IsActivated() && !input.IsActivated(KelRurAlgo::eNoPreHighlight);
    const RurImmersiveData* const immersive = input.GetImmersiveData();
    // With one display for each eye the immersive data replaces the decision above altogether,
    // even one that highlighting is off.
    if (immersive && HasOneDisplayAnEye(m_Algo.StereoMode)) {
        m_Algo.Highlight = immersive->IsHighlightActivated();
        m_Algo.PreHighlight = immersive->IsPreHighlightActivated();
    }
    // Tests the final flags, so it must come after the headset's say.
    m_Algo.HighlightZMapWithTransparency = (m_Algo.Highlight && NeedsTransparentDepth(highlight)) ||
                                           (m_Algo.PreHighlight && NeedsTransparentDepth(preHighlight));
}

void vNEAlgorithmDecisions::_DecideGround(const vInput& input) {
    // Set before the early return, so a ground without reflection gets these three as well.
    m_Algo.GroundActivation = true;
    m_Algo.GroundZTestBefore = true;
    m_Algo.GroundZTestAfter = true;
    const KelRurPlaneEnvExtendedData& plane = input.m_Data->m_Planes[0];
    if (plane.m_Active == 0 || plane.m_Reflection == 0) {
        return;
    }
    m_Algo.GroundMirror = m_Frame.m_Quality.m_GroundReflectionLevel != 0 && plane.m_MirrorCoefficient > 0.0f;
    if (plane.IsPrePassZNecessary()) {
        // A kind of 0 gives 1, other kinds 2; without a needed prepass the default stays.
        m_Algo.GroundZPrepass = plane.m_PrePassZKind == 0 ? 1 : 2;
    }
}

void vNEAlgorithmDecisions::_DecideDepth(const vInput& input) {
    // Static, so the setting is read at the first call and later changes have no effect.
    static const bool s_ForceZFightRemoval = vNESettings::StartsWith("RurForceZFightRemoval", '1');
    const RurQualityData& quality = m_Frame.m_Quality;
    m_Algo.LogDepth = quality.m_LogDepth == 1 && m_Stacks._IsConicProjection();
    m_Algo.ZFightRemoval = s_ForceZFightRemoval || quality.m_ZFightRemoval != 0;
    // Z-fight removal excludes the offset, so it must be decided on the line before.
    m_Algo.FragmentDepthOffset = quality.m_FragmentDepthOffset == 1 && !m_Algo.ZFightRemoval;
    m_Algo.ZPrepass = input.IsActivated(KelRurAlgo::eDepthPrepass);

    const auto hasLines = [&](int kind) {
        const KelRurPoliteData polite = input.m_Letter.GetHighlightRendering(kind).m_PoliteData;
        return polite.m_Line != 0 || polite.m_Marker != 0;
    };
    // Uses the result of _DecideHighlight, which has to run earlier.
    m_Algo.PersistentNormalMap =
        m_Algo.FragmentDepthOffset && m_Algo.HighlightZMapWithTransparency && (hasLines(0) || hasLines(1));
}

void vNEAlgorithmDecisions::_DecideClipping(const vInput& input) {
    static const bool s_AdditionalPass = vNESettings::IsPresent("RurGPUSectionProfileAdditionalPass");
    if (m_Algo.StereoMode != 0) {
        m_Algo.SectioningAllowed = false;
        if (!m_Stacks._IsConicProjection()) {
            // Clears the conic bit alone and leaves the other clipping volumes as they are.
            m_Algo.ClippingVolAllowed &= ~vNEAlgoProperties::ClippingVolConic;
        }
    }
    m_Algo.MultiColorCapping =
        !HasOneDisplayAnEye(m_Algo.StereoMode) && IsSupported(vCapabilitiesManager::eMultiColorCapping);
    m_Algo.MultiColorCappingQuality = m_Algo.MultiColorCapping && m_Frame.m_Quality.m_MulticolorCapping;
    if (input.m_Letter.GetGPUSectionProfileActivation() != 0) {
        m_Algo.GPUSectionProfile = s_AdditionalPass ? 1 : 2;
    }
}

void vNEAlgorithmDecisions::_DecideRayTracedEffects(const vInput& input) {
    vNEPassSystemFactory::RTXAlgoProperties& rtx = m_Frame.m_RTX;
    // The reference writes into the frame, so resetting it first keeps the effects of the group
    // before from showing through.
    rtx = {};
    if (input.m_HasRayTracedEffects) {
        rtx = input.m_Dynamic ? m_Settings.m_RTXDynamic : m_Settings.m_RTXStatic;
    }
    if (m_Algo.SinglePassStereo && m_Algo.StereoMode != 0 &&
        (m_Algo.XRMode & vNEAlgoProperties::XRSLI) == 0) {
        // The grid belongs to one view, and here two are drawn at once.
        rtx.m_HashGridAO = rtx.m_HashGridShadows = rtx.m_HashGridAOWithIBL = false;
    }
    m_Algo.TransparentRTSSR = rtx.m_TransparentScreenSpaceReflections;
    m_Algo.RayTracingShaders =
        rtx.m_Reflections || rtx.m_ScreenSpaceReflections || rtx.m_TransparentScreenSpaceReflections;
    m_Targets.m_AccelerationStructure.clear();
    if (!rtx.m_AmbientOcclusion) {
        return;
    }
    if (IsSupported(vCapabilitiesManager::eRayTracing)) {
        m_Targets.m_AccelerationStructure = "AO_BVH";
        if (rtx.m_HashGridAO || rtx.m_HashGridAOWithIBL) {
            // The hash grid delivers the ambient occlusion here, so the two other kinds decided
            // earlier are switched off.
            m_Algo.SSAO = false;
            m_Algo.VoxelAO = false;
        }
    } else if (!KelRurBaseEnv::IsNotAnQTS()) {
        // Test runs skip what their machine can't draw.
        KelExit(0);
    }
}

void vNEAlgorithmDecisions::_DecideDebugBVH(const vInput& input) {
    static constexpr std::array s_Passes = {"Debug_BVH", "No_Hit_Group", "Debug_MaterialID"};
    const RurDebugBVHInfo debug = input.m_Letter.GetDebugBVH();
    m_Targets.m_DebugBVHPass.clear();
    m_Targets.m_DebugBVHFlag = debug.m_Dump;
    if (debug.m_On == 0) {
        return;
    }
    m_Algo.DebugBVH = true;
    m_Algo.Highlight = false;
    // Replaces the name set for ambient occlusion, which is why this step comes after
    // _DecideRayTracedEffects.
    m_Targets.m_AccelerationStructure = "DEBUG_BVH";
    // A mode beyond the table leaves the pass name empty though debugging stays on. Mode 1,
    // No_Hit_Group, does not ask for ray tracing shaders by itself.
    if (debug.m_Mode < s_Passes.size()) {
        m_Targets.m_DebugBVHPass = s_Passes[debug.m_Mode];
        m_Algo.RayTracingShaders = m_Algo.RayTracingShaders || debug.m_Mode != 1;
    }
}

void vNEAlgorithmDecisions::_DecideRayTracing(const vInput& input) {
    const KelRurRayTracingProperties& properties = input.m_Letter.GetRayTracingProperties();
    if (!input.m_Letter.IsRayTracingActivated() || (properties.m_Mode != 1 && properties.m_Mode != 2)) {
        return;
    }
    m_Algo.RayTracing = true;
    // With raster kept for this state, static or dynamic, the decisions of the earlier steps
    // stand.
    if ((input.m_Dynamic ? properties.m_Dynamic : properties.m_Static).m_Raster != 0) {
        return;
    }
    m_Algo.ShadowMaps = false;
    m_Algo.GroundMirror = false;
    m_Algo.SSAO = false;
    m_Algo.VoxelAO = false;
    m_Algo.SSR = false;
    m_Algo.SSRTemporal = false;
    m_Algo.DepthOfField = false;
    m_Algo.Media = false;
    // Members not named return to their defaults; the old value is read before the assignment, so
    // the specular shadows survive.
    m_Frame.m_RTX = {.m_SpecularShadows = m_Frame.m_RTX.m_SpecularShadows};
    m_Algo.TransparentRTSSR = false;
    if (properties.m_Ground == 0) {
        m_Algo.GroundActivation = false;
        m_Algo.Background = false;
    }
    if (properties.m_PostProcessing == 0) {
        m_Algo.HDRMode = 0;
        m_Algo.Bloom = false;
        m_Algo.ColorProcessing = false;
    }
    m_Algo.RasterMode = properties.m_Mode == 1 ? 1 : 0;
    // Mode 1 sets a raster mode and forces the depth prepass; mode 2 leaves the prepass as it was
    // decided.
    m_Algo.ZPrepass = m_Algo.ZPrepass || properties.m_Mode == 1;
}

void vNEAlgorithmDecisions::_DecideOcclusionCulling() {
    // The instance can be used without a null test, because IsSupported has already returned false
    // if there is none. With SLI a further feature is required.
    m_Algo.OcclusionCulling = m_Frame.m_Quality.m_OcclusionCulling &&
                              IsSupported(vCapabilitiesManager::eOcclusionCulling) && !m_State.m_IsTile &&
                              ((m_Algo.XRMode & vNEAlgoProperties::XRSLI) == 0 ||
                               vCapabilitiesManager::GetInstance()->IsFeatureSupported(
                                   vCapabilitiesManager::eOcclusionCullingWithSLI));
}

void vNEAlgorithmDecisions::_ComputeRequiredMaps() {
    using enum vNERequiredMap::EType;
    const vNEPassSystemFactory::RTXAlgoProperties& rtx = m_Frame.m_RTX;
    vNERequiredMaps& maps = m_Algo.RequiredMaps;
    maps.reset();
    // Adds maps and never removes one, so several conditions can ask for the same map in whatever
    // order.
    const auto require = [&maps](bool condition, std::initializer_list<vNERequiredMap::EType> required) {
        for (const auto map : required) {
            maps[map] = maps[map] || condition;
        }
    };
    // Plain ambient occlusion and specular shadows are not among these, so on their own they ask
    // for no position map.
    m_Algo.RayTracedEffects = rtx.m_ScreenSpaceReflections || rtx.m_HashGridAO || rtx.m_HashGridShadows ||
                              rtx.m_HashGridAOWithIBL || rtx.m_Reflections ||
                              rtx.m_TransparentScreenSpaceReflections;

    require(true, {ZMap, ZMapAccess});
    require(m_Algo.TransparentInZMap || m_Algo.HighlightZMapWithTransparency, {ZMapWithTransparency});
    require(m_Algo.LogDepth && m_Algo.ZFightRemoval, {ZMapCopy});
    require(m_Algo.Decals, {NormalMapHDR, UVMap});
    require(m_Algo.GPUPicking, {GPUPickingMap});
    require(
        m_Algo.PostAAMode == 2 || m_Algo.DownsamplingMode == RurDownsamplingInfo::eDLSS || m_Algo.MotionBlur,
        {MotionVectorMap});
    require(m_Algo.SSAO || m_Algo.VoxelAO || m_Algo.FragmentDepthOffset, {NormalMap});
    require(m_Algo.VoxelAO, {VoxelMap});
    require(m_Algo.RayTracedEffects, {WorldPosMap, NormalMap});
    require(m_Algo.SSR, {IBLReflexionMap, F0RoughnessMap, NormalMapHDR});
    require(m_Algo.SSR && m_Algo.SSRTemporal, {MotionVectorMap});
    require(rtx.m_ScreenSpaceReflections, {IBLReflexionMap, F0RoughnessMap, MotionVectorMap});
    require(rtx.m_TransparentScreenSpaceReflections, {WorldPosTranspMap, IBLReflexionMap, F0RoughnessMap});

    vNERequiredMaps others = m_Frame.m_CustomPassMaps;
    // The effect's maps count when the environment really has an effect.
    if (m_Algo.EnvironmentEffect) {
        others |= m_Frame.m_CustomEffectMaps;
    }
    others.reset(ZMap).reset(ZMapAccess);
    maps |= others;

    // These two look at the merged maps, so they also serve custom passes: one that asks for
    // NormalMapHDR alone gets NormalMap as well.
    require(maps[NormalMapHDR], {NormalMap});
    require(maps[MotionVectorMap] && m_Algo.HasViewMode(eKelViewTransparent | eKelViewTranslucent),
            {ZMapWithTransparency});
    // Of the group before.
    m_Targets.m_ZMapCopy.clear();
}
