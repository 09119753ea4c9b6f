/*
 * Translates the frame's settings into shader options, filters and bindings of scene passes.
 * _SetSceneEffectOptions assembles the full set for the scene's elements,
 * _SetCustomPassSceneOptions a smaller one for custom passes, and _SetHighlightPassOptions little
 * more than clipping and samples; the remaining setters are mostly their building blocks. Most
 * options are set just when their feature is on, so a shader sees an absent option as off. The
 * bound maps are names in m_Targets, which must have been filled before. Global options pushed by
 * the caller also count: they tell whether a pass writes colour.
 */
#include "scenepasses/vNEScenePassOptions.h"

#include <Arbor/CustomPassDesc.h>
#include <Arbor/KelRurAlgo.h>
#include <Arbor/KelSupport.h>
#include <Arbor/KelVisuSettings.h>
#include <Arbor/l_KelSupport.h>

#include <algorithm>

#include "techniques/vNELighting.h"
#include "techniques/vNEShadowMaps.h"

using EBinding = vNEEffectPass::EBinding;
using ELocation = vNEFrameTargets::ELocation;

void vNEScenePassOptions::_SetSceneEffectOptions(vNEPassRenderSceneGraph& pass, KelSupport& support,
                                                 vNEFilter::EType filter, bool addFilter) {
    // Skin and alpha-tested elements are the ones lit from both sides. The filter decides this
    // even when addFilter is false and the caller chooses the elements itself.
    _SetLightingOptions(pass, support,
                        filter == vNEFilter::EType::Skin || filter == vNEFilter::EType::AlphaTest);
    if (addFilter) {
        pass.AddFilter(filter);
    }
    // A default that the capping branch below may replace with None, so it has to be set first.
    pass.m_Sort = "StateSort";
    _SetElementOptions(pass, support);
    _SetGPUSectionProfileOptions(pass);
    vNEShadowMaps shadows(m_Frame);
    if (m_Algo.CloudShadows) {
        shadows._SetCloudShadowOptions(pass);
    }
    if (m_Algo.ShadowMaps) {
        shadows._BindShadowMaps(pass);
    }
    // Passes that write only depth or positions have no colour to put effects on.
    if (!m_Passes.HasGlobalShaderOption("ZOnly") && !m_Passes.HasGlobalShaderOption("OutputWorldPosOnly")) {
        // vNEGBufferPasses pushes these two options around its drawings, so this method serves
        // prepass and colour passes without a parameter of its own.
        if (m_Algo.RequiredMaps[vNERequiredMap::GPUPickingMap]) {
            pass.SetRequireGPUPicking();
        }
        _SetRayTracingOptions(pass);
    }
    _SetSampleOption(pass, m_Algo.MSAASamples);
    if (m_Algo.Decals) {
        // Decals take normals, texture coordinates and depth from what the scene has already
        // written. With more than one sample the depth comes from the multisampled map.
        _Bind(pass, m_Targets.m_Outputs[ELocation::eNormal], "DecalNormalMap");
        _Bind(pass, m_Targets.m_Outputs[ELocation::eUV], "DecalUVMap");
        _Bind(pass, m_Algo.MSAASamples > 1 ? m_Targets.m_SceneDepthMSAA : m_Targets.m_SceneDepth,
              "DecalZMap");
    }
    // Those of a device that needs no maps for them come with the parts, too.
    if (m_Settings.m_DecalEnabled) {
        pass.AddFilter(vNEFilter::EType::Decal);
    }
    if (m_Algo.MultiColorCapping) {
        // The quality option and the unsorted order belong to the capping pass itself, while the
        // capping maps below are bound for other passes, too. Callers that want none of this
        // switch MultiColorCapping off for a while, as _DrawSolids does.
        if (m_State.m_MultiColorCappingPass && m_Algo.MultiColorCappingQuality) {
            pass.SetShaderOption("USE_MULTICOLOR_CAPPING", 1);
            pass.m_Sort = "None";
        }
        _SetCappingOptions(pass);
    }
    if (!m_Targets.m_ProfilingData.empty()) {
        m_Resources._Bind(pass, m_Targets.m_ProfilingData, EBinding::UnorderedBuffer, "ProfilingData");
        pass.SetShaderOption("PROFILING_STATS", 1);
    }
    if (m_Algo.OcclusionCulling) {
        pass.SetRequireOcclusion();
    }
    // Set even when the mode is 0, unlike the options around it. The close-up option is a negative
    // one and appears when the feature is off.
    pass.SetShaderOption("FLAKES_PERFORMANCE_MODE", static_cast<uint16_t>(m_Algo.FlakesPerformanceMode));
    if (!m_Algo.FlakesCloseUp) {
        pass.SetShaderOption("SO_FLAKES_CLOSEUP_OFF", 1);
    }
}

void vNEScenePassOptions::_SetCustomPassSceneOptions(vNEPassRenderSceneGraph& pass, KelSupport& support) {
    if (m_Algo.OcclusionCulling) {
        pass.SetRequireOcclusion();
    }
    // Custom passes ask for double-sided lighting whatever they draw. Filters and sorting stay as
    // the caller set them.
    _SetLightingOptions(pass, support, true);
    _SetElementOptions(pass, support);
    vNEShadowMaps shadows(m_Frame);
    if (m_Algo.CloudShadows) {
        shadows._SetCloudShadowOptions(pass);
    }
    _SetSampleOption(pass, m_Algo.MSAASamples);
    if (m_Algo.RequiredMaps[vNERequiredMap::GPUPickingMap]) {
        pass.SetRequireGPUPicking();
    }
    // Applies when logarithmic depth is used without the general fragment depth offset.
    if (m_Algo.LogDepth && !m_Algo.FragmentDepthOffset) {
        pass.SetShaderOption("FragmentDepthOffsetForLogZ", 1);
    }
    if (m_Algo.ShadowMaps) {
        shadows._BindShadowMaps(pass);
    }
}

void vNEScenePassOptions::_SetHighlightPassOptions(vNEPassRenderSceneGraph& pass) {
    pass.m_Sort = "None";
    _SetClippingOptions(pass);
    if (m_Algo.LogDepth) {
        pass.SetShaderOption("LogDepth", 1);
    }
    if (m_Algo.GroundClipping) {
        pass.SetShaderOption("GroundClipping", 1);
    }
    // Highlights may go to a target with its own sample count, so the count comes from the current
    // frame buffer and not from the settings.
    _SetSampleOption(pass, m_FrameBuffers.GetCurrentFBO().GetSize().m_SampleCount);
}

void vNEScenePassOptions::_SetElementOptions(vNEPassRenderSceneGraph& pass, const KelSupport& support) {
    _SetSurfaceOptions(pass, support);
    if (m_Algo.VRS) {
        pass.EnableVRS(m_Algo.VRSShadingRate);
    }
}

void vNEScenePassOptions::_SetSurfaceOptions(vNEPassRenderSceneGraph& pass, const KelSupport& support) {
    _SetClippingOptions(pass);
    if (m_Algo.LogDepth) {
        pass.SetShaderOption("LogDepth", 1);
    }
    if (m_Algo.GroundClipping) {
        pass.SetShaderOption("GroundClipping", 1);
    }
    if (m_Algo.Fog) {
        pass.SetShaderOption("Fog", 1);
    }
    if (support.GetLetter()->IsAlgoActivated(KelRurAlgo::eLowLightBlack)) {
        pass.SetShaderOption("LowLight_Black", 1);
    }
}

void vNEScenePassOptions::_SetLightingOptions(vNEPassRenderSceneGraph& pass, KelSupport& support,
                                              bool doubleSided) {
    vNELighting(m_Frame)._SetLightingOptions(pass, support, false);
    // Three conditions meet here: the caller's wish, active lighting and the global two-sided
    // mode. If one fails, the option stays unset.
    if (doubleSided && m_Algo.Lighting && KelGetTwoSideLightingMode() != 0) {
        pass.SetShaderOption("DoubleSidedLighting", 1);
    }
}

void vNEScenePassOptions::_SetRayTracingOptions(vNEPassRenderSceneGraph& pass) {
    const vNEPassSystemFactory::RTXAlgoProperties& rtx = m_Frame.m_RTX;
    // The roughness output is attached, but neither kind of screen-space reflection is there to
    // use it.
    if (m_FrameBuffers.m_Stack.HasColorBuffer(ELocation::eF0Roughness) && !m_Algo.SSROnObjects &&
        !rtx.m_ScreenSpaceReflections) {
        pass.SetShaderOption("DiscardF0RoughPixel", 1);
    }
    if (rtx.m_Reflections) {
        pass.SetShaderOption("SO_REFLECTIONS", 1);
        _Bind(pass, m_Targets.m_Reflections.m_Output, "reflectionsOutput");
    }
    // What follows depends on the hash grid. Specular shadows alone, without one of these three
    // features, set nothing and bind no map.
    if (!rtx.m_HashGridAO && !rtx.m_HashGridShadows && !rtx.m_HashGridAOWithIBL) {
        return;
    }
    const vNEHashGridState& hashGrid = m_Targets.m_HashGrid;
    pass.SetShaderOption("SO_HRTAO", 1);
    _Bind(pass, hashGrid.m_Output[0], "RTAOOutput");
    if (hashGrid.m_ResultsAsArrays) {
        pass.SetShaderOption("SO_HRTAO_AS_ARRAY", 1);
    }
    // The variant with image-based lighting includes plain occlusion: m_HashGridAOWithIBL alone
    // sets both this option and the next.
    if (rtx.m_HashGridAO || rtx.m_HashGridAOWithIBL) {
        pass.SetShaderOption("SO_HRTAO_ENABLE_AO", 1);
    }
    if (rtx.m_HashGridAOWithIBL) {
        pass.SetShaderOption("SO_HRTAO_ENABLE_AO_IBL", 1);
    }
    if (rtx.m_SpecularShadows) {
        pass.SetShaderOption("SO_HRTAO_ENABLE_SPECULAR_SHADOWS", 1);
        _Bind(pass, hashGrid.m_GlossyOutput[0], "RTAOGlossyOutput");
    }
    if (rtx.m_HashGridShadows) {
        pass.SetShaderOption("SO_HRTAO_SHADOWS_COUNT", static_cast<uint16_t>(hashGrid.m_ShadowSlotCount));
    }
}

void vNEScenePassOptions::_SetClippingOptions(vNEPassRenderSceneGraph& pass) {
    if (m_Algo.SectioningAllowed) {
        pass.SetShaderOption("SectioningAllowed", 1);
    }
    if (m_Algo.ClippingVolAllowed != 0) {
        pass.SetShaderOption("ClippingVolAllowed", static_cast<uint16_t>(m_Algo.ClippingVolAllowed));
    }
    // The permission is not enough; without data the buffer's name is empty and there is nothing
    // to bind.
    if (m_Algo.CurveClippingAllowed && !m_Targets.m_CurveClippingData.empty()) {
        pass.SetShaderOption("CurveClippingAllowed", 1);
        m_Resources._Bind(pass, m_Targets.m_CurveClippingData, EBinding::TextureBuffer, "curveClippingData");
    }
}

void vNEScenePassOptions::_SetCappingOptions(vNEPassRenderSceneGraph& pass) {
    const vNEPassSystemFBO& fbo = m_FrameBuffers.GetCurrentFBO();
    const std::string& depth = fbo.GetDepthStencilTarget();
    // Describes a view of the current depth target that reads its stencil part, limited to one
    // slice and one mip level. It takes the context of the texture it looks into, and its name
    // contains that texture's name, so different depth targets get different views.
    vNEPassSystemTextureDesc stencil = m_FrameBuffers._DescribeLikeCurrentFBO(m_Settings.m_DepthFormat);
    stencil.m_Depth = 1;
    stencil.m_ViewOf = depth;
    stencil.m_ViewSliceCount = 1;
    stencil.m_ViewMipCount = 1;
    stencil.m_DepthStencilTextureMode = vNEPassSystemTextureDesc::Stencil;
    stencil.m_Context = m_Resources.m_Pool.GetContext(depth);
    _Bind(pass, m_Resources._AcquireRenderTarget("StencilViewOf" + depth, stencil), "pzefxStencilMap");

    const auto& maps = m_Targets.m_CappingMaps;
    // The capping maps are used together or not at all. If one is missing, the stencil view stays
    // bound but CappingFromPassSystem is not set.
    if (std::ranges::any_of(maps, &std::string::empty)) {
        return;
    }
    static constexpr std::array s_Parameters = {"capDataMap", "capColorMap", "capNormalMap"};
    // Maps and parameter names are paired by index, so the order of m_CappingMaps has to match,
    // and it must not hold more entries than there are names.
    for (size_t i = 0; i < maps.size(); ++i) {
        m_Resources._Bind(pass, maps[i], EBinding::Image, s_Parameters[i]);
    }
    if (m_Algo.RequiredMaps[vNERequiredMap::GPUPickingMap]) {
        pass.SetShaderOption("OutputGPUPicking", 1);
        m_Resources._Bind(pass, m_Targets.m_GPUPickingCappingMap, EBinding::Image, "GPUPickingCappingMap");
    }
    pass.SetShaderOption("CappingFromPassSystem", 1);
    _SetSampleOption(pass, fbo.GetSize().m_SampleCount);
}

void vNEScenePassOptions::_SetGPUSectionProfileOptions(vNEPassRenderSceneGraph& pass) {
    // Mode 2 is the one that computes the profile while the scene is drawn, in a geometry stage;
    // other modes add nothing here.
    if (m_Algo.GPUSectionProfile != 2) {
        return;
    }
    m_Resources._Bind(pass, m_Targets.m_GPUSectionProfileData, EBinding::UnorderedBuffer,
                      "GPUSectionProfileData");
    pass.SetShaderOption("UseGeometryStage", 1);
    pass.SetShaderOption("GPUSectionProfile", 1);
    pass.SetShaderOption("ComputeSectionProfileInGS_SinglePass", 1);
}

void vNEScenePassOptions::_SetDepthOffsetOptions(vNEPassRenderSceneGraph& pass) {
    if (!m_Algo.FragmentDepthOffset) {
        return;
    }
    if (m_Stacks._IsConicProjection()) {
        pass.SetShaderOption("PROJECTION_CONIC", 1);
    }
    pass.SetShaderOption("UseFragmentDepthOffset", 24);
    _SetSupersamplingOption(pass);
    // The offset reads the scene's normals, so the normal output must be declared before a pass
    // that uses this.
    _Bind(pass, m_Targets.m_Outputs[ELocation::eNormal], "DepthOffsetNormalMap");
}

void vNEScenePassOptions::_SetAntiAliasingOptions(vNEPassRenderSceneGraph& pass) {
    if (KelGetAntiAliasingMode() > 0) {
        _SetSampleOption(pass, m_Algo.MSAASamples);
        _SetSupersamplingOption(pass);
    }
}

void vNEScenePassOptions::_SetSupersamplingOption(vNEPassRenderSceneGraph& pass) const {
    const uint32_t mode = m_Frame.m_Quality.m_SupersamplingMode;
    if (mode == 1 || mode == 2) {
        // Mode 1 stands for 4 samples and mode 2 for 16. Other modes leave the option unset.
        pass.SetShaderOption("IS_SSAA", mode == 1 ? 4 : 16);
    }
}

void vNEScenePassOptions::_SetSampleOption(vNEPassRenderSceneGraph& pass, uint32_t samples) const {
    // A count of 0 or 1 does not remove an option set earlier. _SetCappingOptions can therefore
    // replace the value of _SetSceneEffectOptions with a larger count, but not switch it off.
    if (samples > 1) {
        pass.SetShaderOption("IS_MSAA", static_cast<uint16_t>(samples));
    }
}

void vNEScenePassOptions::_Bind(vNEPassRenderSceneGraph& pass, const std::string& target,
                                const char* parameter) {
    m_Resources._Bind(pass, target, EBinding::RenderTarget, parameter);
}

void vNEScenePassOptions::_ApplyCustomPassClear(const CustomPassClearDesc& desc) {
    // The flags are tested independently: colour and depth together add two clears and leave the
    // stencil as it was.
    const uint32_t flags = desc.GetClearFlags();
    if (flags & CustomPassClearDesc::eColor) {
        m_Passes._ClearColor(desc.GetClearColor());
    }
    if (flags & CustomPassClearDesc::eDepth) {
        m_Passes._ClearDepth(desc.GetClearDepth());
    }
    if (flags & CustomPassClearDesc::eStencil) {
        m_Passes._ClearStencil(static_cast<int32_t>(desc.GetClearStencil()));
    }
}
