/*
 * Builds the scene-graph passes that draw the ground: its color pass, a depth prepass, its part of
 * the ray-tracing G-buffer and further layers. Each public method returns at once if the ground is
 * not activated; otherwise it pushes a pass filter, fills in a pass, and sends it through
 * _AddGroundPass, mostly with a technique named by _GetTechnique. The scopes and guards are
 * locals, so what they push ends with the method. Shadows, mirror image and hash-grid results are
 * only bound here, by the names in m_Targets, which must be set by then.
 */
#include "techniques/vNEGroundPasses.h"

#include <Arbor/KelRurInfiniteEnvironment.h>
#include <Arbor/KelSupport.h>
#include <Arbor/l_KelSupport.h>

#include "model/vNEPassSwitches.h"
#include "techniques/vNELighting.h"
#include "techniques/vNEShadowLayers.h"
#include "techniques/vNEShadowMaps.h"

namespace {

using EBinding = vNEEffectPass::EBinding;
using ELocation = vNEFrameTargets::ELocation;

constexpr uint32_t s_RasterOnly = 2;  // of m_Algo.RasterMode
// With other values of m_Algo.GroundZPrepass, _GenerateGround adds no prepass of its own.
constexpr uint32_t s_PrepassBeforeGround = 2;
constexpr int s_AllWireframe = 1;

}  // namespace

void vNEGroundPasses::_GenerateGround(KelSupport& support) {
    if (!m_Algo.GroundActivation) {
        return;
    }
    // Runs before the guards and the filter below, since the prepass pushes a filter and a frame
    // buffer of its own and drops both when it returns.
    if (m_Algo.GroundZPrepass == s_PrepassBeforeGround) {
        _GenerateGroundZPrepass();
    }
    // The guards need names: as locals they last until the method ends and so cover the
    // attachments and the pass.
    const vNEFBOLocationGuard picking(m_Frame, ELocation::eGPUPicking);
    const vNEFBOLocationGuard roughness(m_Frame, ELocation::eF0Roughness);
    const vNEFBOLocationGuard reflection(m_Frame, ELocation::eIBLReflection);
    // Reflections on the ground need its roughness and reflection as extra outputs, but only if
    // both switches are on.
    if (m_Algo.SSR && m_Algo.SSROnGround) {
        m_FrameBuffers._AttachColorBufferAt(ELocation::eF0Roughness);
        m_FrameBuffers._AttachColorBufferAt(ELocation::eIBLReflection);
    }
    const vNEScope filter = m_Stacks._PushPassFilterType(vNEPassSwitches::eGround);

    vNEPassRenderSceneGraph pass;
    pass.m_Sort = "None";
    pass.AddFilter(vNEFilter::EType::Ground);
    // Normals are only put out if the current frame buffer has a buffer to take them.
    if (m_FrameBuffers.m_Stack.HasColorBuffer(ELocation::eNormal)) {
        pass.SetShaderOption("OutputNormalMap_WithAlpha", 1);
    }
    if (m_Algo.RasterMode == s_RasterOnly) {
        _SetShadows(pass);
    }
    vNELighting(m_Frame)._SetLightingOptions(pass, support, true);
    if (m_Algo.GroundMirror) {
        m_Resources._Bind(pass, m_Targets.m_MirrorMap, EBinding::RenderTarget, "mirrorMapTex");
        pass.SetShaderOption("GROUND_MIRRORING", 1);
        pass.SetShaderOption("MirrorMapAccess", 1);
    }
    // A pass that puts out nothing but positions does no shading and has no use for occlusion or
    // shadows.
    if (!m_Passes.HasGlobalShaderOption("OutputWorldPosOnly")) {
        _SetHashGridResults(pass);
    }
    // Hidden lines win over wireframe, and wireframe wins over the usual technique.
    if (m_Algo.HasViewMode(eKelViewHiddenLines)) {
        _AddGroundPass(pass, _GetTechnique("GroundNoZTest", false));
    } else if (support.GetWireframeMode() == s_AllWireframe) {
        _AddGroundPass(pass, "Wireframe");  // has no variants
    } else {
        _AddGroundPass(pass, _GetTechnique("GroundWriteZ", m_Algo.VoxelAO));
    }
}

// Suffixes are added in a fixed order, as the result must match a technique of the effect:
// "GroundWriteZ" without offset and with several targets becomes "GroundWriteZ.NoPolyOff.MRT". It
// looks at the current frame buffer, so call it after any push.
std::string vNEGroundPasses::_GetTechnique(std::string name, bool withoutPolygonOffset) const {
    if (withoutPolygonOffset) {
        name += ".NoPolyOff";
    }
    if (m_FrameBuffers._IsMRT()) {
        name += ".MRT";
    }
    return name;
}

void vNEGroundPasses::_AddGroundPass(vNEPassRenderSceneGraph& pass, std::string technique) {
    pass.SetEffect("NESceneEffectEx", std::move(technique), "Default");
    // Each pass of this class comes through here, so that all of them write and test depth on the
    // same scale.
    if (m_Algo.LogDepth) {
        pass.SetShaderOption("LogDepth", 1);
    }
    m_Passes._AddPass(pass);
}

void vNEGroundPasses::_SetShadows(vNEPassRenderSceneGraph& pass) {
    // Mode 1 reads the shadow maps themselves, mode 2 the maps that were projected onto the
    // ground. Other modes, or mode 2 without shadow data, bind nothing.
    if (m_Algo.GroundShadowMode == 1) {
        vNEShadowMaps(m_Frame)._BindShadowMaps(pass);
    } else if (m_Algo.GroundShadowMode == 2 && m_Frame.m_Shadows) {
        _SetGroundShadows(pass);
    }
}

// m_Frame.m_Shadows must not be null; _SetShadows checks it. With three ground shadows, one of
// them from a point light, the options say 2 for NonPointGroundShadows and 1 for
// PointGroundShadows.
void vNEGroundPasses::_SetGroundShadows(vNEPassRenderSceneGraph& pass) {
    const vNEShadows& shadows = *m_Frame.m_Shadows;
    const auto set = [&pass](const char* name, size_t value = 1) {
        pass.SetShaderOption(name, static_cast<uint16_t>(value));
    };
    if (m_Algo.TransparentShadows) {
        set("TransparentShadow");
    }
    // The shader reads the ground map through two parameters, and both get the same one.
    for (const char* const parameter : {"shadowMapTex", "shadowMapTex2"}) {
        m_Resources._Bind(pass, m_Targets.m_Shadows.m_Ground, EBinding::RenderTarget, parameter);
    }
    if (m_Algo.CascadedShadows && shadows.m_Settings.m_CascadeCount > 1) {
        set("NB_CASCADES", shadows.m_Settings.m_CascadeCount);
    }
    set("GROUND_FIRST_SHADOW", shadows.m_FirstGroundLightIndex);
    set("NonPointGroundShadows", shadows.m_GroundShadowCount - shadows.m_GroundPointLightCount);
    set("PointGroundShadows", shadows.m_GroundPointLightCount);

    // One point light is enough to need an array, because its six cube faces take six layers of
    // the ground map.
    const bool severalLayers = shadows.m_GroundShadowCount >= 2 || shadows.m_GroundPointLightCount > 0;
    if (shadows.m_Lights.size() >= 2 || shadows.m_GroundPointLightCount > 0) {
        set("MultiShadow", std::min(shadows.m_Lights.size(), s_MaxShadowLightCount));
        if (severalLayers) {
            set("MultiGroundShadow", shadows.m_GroundShadowCount);
            m_Resources._Bind(pass, m_Targets.m_Shadows.m_Buffer, EBinding::UnorderedBuffer, "ShadowBuffer");
        }
    }
    if (severalLayers) {
        set("GROUND_SHADOW_ARRAY");
    }
    set("GROUND_SHADOW");
}

void vNEGroundPasses::_SetHashGridResults(vNEPassRenderSceneGraph& pass) {
    const vNEPassSystemFactory::RTXAlgoProperties& rtx = m_Frame.m_RTX;
    const vNEHashGridState& hashGrid = m_Targets.m_HashGrid;
    // Specular shadows alone do not get past this check; they only add to one of these three.
    if (!rtx.m_HashGridAO && !rtx.m_HashGridShadows && !rtx.m_HashGridAOWithIBL) {
        return;
    }
    const auto set = [&pass](const char* name, uint32_t value = 1) {
        pass.SetShaderOption(name, static_cast<uint16_t>(value));
    };
    if (m_Algo.MSAASamples > 1) {
        set("IS_MSAA");
    }
    set("SO_HRTAO");
    set("HASH_SLOT_COUNT", hashGrid.m_SlotCount);
    // The option carries the number of slots, not just a switch: 4 slots give the value 4.
    if (hashGrid.m_ResultsAsArrays) {
        set("SO_HRTAO_AS_ARRAY", hashGrid.m_SlotCount);
    }
    if (rtx.m_HashGridShadows) {
        set("SO_HRTAO_SHADOWS_COUNT", hashGrid.m_ShadowSlotCount);
    }
    if (rtx.m_HashGridAO || rtx.m_HashGridAOWithIBL) {
        set("SO_HRTAO_ENABLE_AO");
    }
    if (rtx.m_HashGridAOWithIBL) {
        set("SO_HRTAO_ENABLE_AO_IBL");
    }
    if (rtx.m_SpecularShadows) {
        set("SO_HRTAO_ENABLE_SPECULAR_SHADOWS");
        m_Resources._Bind(pass, hashGrid.m_GlossyOutput[0], EBinding::RenderTarget, "RTAOGlossyOutput");
    }
    // Occlusion and shadows share this output, so it is bound whichever of the three switches is
    // on.
    m_Resources._Bind(pass, hashGrid.m_Output[0], EBinding::RenderTarget, "RTAOOutput");
}

void vNEGroundPasses::_GenerateGroundZPrepass() {
    if (!m_Algo.GroundActivation) {
        return;
    }
    const vNEScope filter = m_Stacks._PushPassFilterType(vNEPassSwitches::eGround);
    // Taken before the push, which replaces the current frame buffer. The new one has no color
    // target and shares this depth, so the ground's depth lands where the scene is tested against
    // it.
    const std::string depth = m_FrameBuffers.GetCurrentFBO().GetDepthStencilTarget();
    const vNEScope fbo = m_FrameBuffers._PushFBO({}, depth, 1);
    vNEPassRenderSceneGraph pass;
    pass.AddFilter(vNEFilter::EType::Ground);
    pass.SetShaderOption("ZOnly", 1);
    // The same technique as in the usual color pass, offset included, so that the depths of both
    // agree.
    _AddGroundPass(pass, _GetTechnique("GroundWriteZ", m_Algo.VoxelAO));
}

void vNEGroundPasses::_GenerateGroundWriteZ() {
    if (!m_Algo.GroundActivation || !m_Algo.RayTracedEffects) {
        return;
    }
    const vNEPassSystemFactory::RTXAlgoProperties& rtx = m_Frame.m_RTX;
    // These effects work from the position of the ground. A polygon offset would shift its depth,
    // so a single one of them is enough to choose the variant without it.
    const bool isExact = m_Algo.VoxelAO || rtx.m_ScreenSpaceReflections || rtx.m_AmbientOcclusion ||
                         rtx.m_HashGridAO || rtx.m_HashGridShadows || rtx.m_HashGridAOWithIBL ||
                         rtx.m_Reflections;
    const vNEScope filter = m_Stacks._PushPassFilterType(vNEPassSwitches::eGround);
    vNEPassRenderSceneGraph pass;
    pass.AddFilter(vNEFilter::EType::Ground);
    _AddGroundPass(pass, _GetTechnique("GroundWriteZ", isExact));
}

void vNEGroundPasses::_GenerateGroundZPass(KelSupport& support, uint32_t passFilterType,
                                           vNEFilter::EType filter) {
    using vData = KelRurInfiniteEnvironmentExtendedData;
    if (!m_Algo.GroundActivation) {
        return;
    }
    const vNEFBOLocationGuard picking(m_Frame, ELocation::eGPUPicking);
    const vNEScope passFilter = m_Stacks._PushPassFilterType(passFilterType);
    vNEPassRenderSceneGraph pass;
    pass.m_Sort = "None";
    pass.AddFilter(filter);
    vNELighting(m_Frame)._SetLightingOptions(pass, support, false);
    if (m_Algo.HasViewMode(eKelViewHiddenLines)) {
        _AddGroundPass(pass, _GetTechnique("GroundNoZTest", false));
        // The flag for the polygon offset is not looked at with hidden lines.
        return;
    }
    const KelRurInfiniteEnvironment* const environment = support.GetLetter()->GetResultInfEnv();
    const vData* const data = environment ? environment->GetData() : nullptr;
    // If the environment or its data are missing, the offset stays on.
    const bool noOffset = data && (data->m_Flags & vData::eNoGroundPolygonOffset) != 0;
    _AddGroundPass(pass, _GetTechnique("GroundOnlyZTest", noOffset));
}
