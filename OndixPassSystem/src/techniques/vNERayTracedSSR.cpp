/*
 * Traces reflections from the pixels of the picture, smooths them over time and draws them onto
 * it. For opaque surfaces _GenerateRTXSSR runs the whole chain: the vector map feeds the rays,
 * their output feeds the temporal filter, and the filtered history feeds the draw. The ray and
 * draw steps can also be called for transparent surfaces, which have an output of their own. The
 * opaque output and its position map must already be declared in m_Targets.m_Reflections.
 */
#include "techniques/vNERayTracedSSR.h"

#include <Arbor/KelSupport.h>
#include <Arbor/l_KelSupport.h>

#include "generation/vNEPostEffects.h"
#include "techniques/vNEReflectionPasses.h"

using ELocation = vNEFrameTargets::ELocation;

void vNERayTracedSSR::_GenerateRTXSSR(KelSupport& support, bool dynamic) {
    if (!m_Frame.m_RTX.m_ScreenSpaceReflections) {
        return;
    }
    // Held until the draw has been added, as the steps below use the maps it is built from.
    const vNEReflectionMapsScope maps(m_Frame);
    _ComputeVectors(support, dynamic);
    _GenerateRTSSRRaygen(support, false);
    // The filter runs while the argument is evaluated, so its passes come before the draw.
    _GenerateSSRRTDraw(_FilterOverTime(dynamic), false);
}

// Leaves the map's name in m_Targets.m_Reflections.m_Vectors, where the opaque ray pass picks it
// up. The roughness limit comes from the settings of the letter.
void vNERayTracedSSR::_ComputeVectors(const KelSupport& support, bool dynamic) {
    RurRTReflectionsInfo info;
    support.GetLetter()->GetRTReflectionsSettings(info);
    vNEReflectionPasses passes(m_Frame);
    vNEPassRenderFullscreen pass = passes._MakeVectorPass();
    pass.SetTexture("positionsNormalMap", m_Targets.m_Outputs[ELocation::eWorldPosition]);
    pass.SetLiveValue("u_MaxRoughness", info.m_MaxRoughness);
    pass.SetShaderOption("SO_RTSSR", 1);
    if (dynamic) {
        pass.SetShaderOption("SO_BRDF_BIAS", 1);
    }
    passes._RenderVectors(pass, "ReflVectMap");
}

// The shared filter ends by copying its result into the history. The returned target therefore
// holds the reflections of this frame, already blended, and serves as the previous frame next
// time.
std::string vNERayTracedSSR::_FilterOverTime(bool dynamic) {
    vNEReflectionPasses passes(m_Frame);
    const std::string history = passes._DeclareHistory();
    vNEPostEffectDesc desc;
    desc.SetTexture("CurrentFrame", m_Targets.m_Reflections.m_Output);
    desc.SetTexture("MotionVectorMap", m_Targets.m_Outputs[ELocation::eMotionVector]);
    if (m_FrameBuffers.GetCurrentFBO().GetSize().m_SampleCount > 1) {
        desc.m_Options.emplace_back("SSR_MSAA");
    }
    if (dynamic) {
        desc.m_Options.emplace_back("SO_DYNAMIC");
    }
    passes._FilterOverTime(desc, history);
    // The draw reads the history right after it has been written.
    m_Passes._AddTextureBarrier("RTX-SSR temporal");
    return history;
}

// Opaque rays start from the stored position map and read the computed vectors. Transparent ones
// start from their own positions and have no vector map, so the option must agree with the
// textures bound.
void vNERayTracedSSR::_GenerateRTSSRRaygen(KelSupport& support, bool transparent) {
    if (!_IsActive()) {
        return;
    }
    vNEReflectionTargets& targets = m_Targets.m_Reflections;
    // Only the transparent output is acquired here; the opaque one has to exist by now.
    if (transparent) {
        vNEPassSystemTextureDesc desc = m_FrameBuffers._DescribeLikeCurrentFBO(vTextureFormat::RGBA32F);
        desc.m_Access = vNEPassSystemTextureDesc::ReadWrite;
        desc.m_Context = vNEPassSystemContext::PassSystemRuntimePersistent;
        targets.m_TransparentOutput =
            m_Resources._AcquireRenderTarget("ReflectionsOutputTransp" + m_Targets.m_MSAASuffix, desc);
    }
    vNEReflectionPasses passes(m_Frame);
    vNEPassTraceRays pass = passes._MakeRayPass(
        "PostEffect_RTSSR_Raygen",
        transparent ? m_Targets.m_Outputs[ELocation::eWorldPositionTransparent] : targets.m_PositionMap,
        transparent ? targets.m_TransparentOutput : targets.m_Output);
    if (transparent) {
        pass.SetTexture("gBufferAdditionalDataTransp",
                        m_Targets.m_Outputs[ELocation::eAdditionalDataTransparent]);
        pass.SetShaderOption("SO_TRANSP_REFLECTIONS", 1);
    } else {
        pass.SetTexture("reflVectData", targets.m_Vectors);
        pass.SetTexture("gBufferAdditionalData", m_Targets.m_Outputs[ELocation::eAdditionalData]);
    }
    passes._BindScene(pass, support);
    pass.SetShaderOption("RTX_SSR", 1);
    m_Passes._AddPass(pass);
}

// The caller chooses the map: the filtered history for opaque surfaces. The option for
// transparency must match the way that map was traced.
void vNERayTracedSSR::_GenerateSSRRTDraw(const std::string& reflections, bool transparent) {
    if (!_IsActive()) {
        return;
    }
    vNEPostEffectDesc desc;
    desc.m_MaterialName = "PostEffect_SSR_RTDraw";
    desc.SetTexture("s_EyeMap", "EyeMap");
    desc.SetTexture("ReflRadianceMap", reflections);
    desc.SetTexture("IBLSpecContribMap", m_Targets.m_Outputs[ELocation::eIBLReflection]);
    desc.SetTexture("s_NormalMap", "NormalMap");
    desc.SetTexture("F0RoughnessMap", m_Targets.m_Outputs[ELocation::eF0Roughness]);
    // Follows the buffer being drawn to: 4 samples turn the option on, 1 leaves it off.
    if (m_FrameBuffers.GetCurrentFBO().GetSize().m_SampleCount > 1) {
        desc.m_Options.emplace_back("SSR_MSAA");
    }
    if (transparent) {
        desc.m_Options.emplace_back("SO_TRANSP_REFLECTIONS");
    }
    vNEPostEffects(m_Frame)._ApplyPostEffect(desc, true);
}

// Either switch is enough, because the ray and draw steps serve both kinds of surface and are told
// by argument which one is meant.
bool vNERayTracedSSR::_IsActive() const {
    return m_Frame.m_RTX.m_ScreenSpaceReflections || m_Frame.m_RTX.m_TransparentScreenSpaceReflections;
}
