/*
 * Traces reflection rays from the world positions into an output texture, and combines the colours
 * of the dynamic passes with those of the static group. The output has to be declared before the
 * rays are traced, because the ray pass takes both the positions and the output from
 * m_Targets.m_Reflections. The dynamic colours pass from one call of _DrawRayTracerOutput to
 * another through a persistent target for each eye slot.
 */
#include "techniques/vNERayTracedReflections.h"

#include <Arbor/KelSupport.h>
#include <Arbor/l_KelSupport.h>

#include "generation/vNETargetCopies.h"
#include "model/vNEPassSystemEffectSets.h"
#include "techniques/vNEReflectionPasses.h"

namespace {

// Replaces the radius of the ambient occlusion, whose shaders are used here.
constexpr float s_RayLength = 5000.0f;

}  // namespace

// Either kind of reflection is enough, since the screen-space rays use the same positions and
// output.
void vNERayTracedReflections::_DeclareReflectionsOutput(KelSupport&) {
    if (!m_Frame.m_RTX.m_Reflections && !m_Frame.m_RTX.m_ScreenSpaceReflections) {
        return;
    }
    vNEReflectionTargets& targets = m_Targets.m_Reflections;
    targets.m_PositionMap = m_Targets.m_Outputs[vNEFrameTargets::ELocation::eWorldPosition];
    vNEPassSystemTextureDesc desc = m_FrameBuffers._DescribeLikeCurrentFBO(vTextureFormat::RGBA32F);
    // The ray shader writes to it as a texture, not as an attachment of a frame buffer.
    desc.m_Access = vNEPassSystemTextureDesc::ReadWrite;
    desc.m_Context = vNEPassSystemContext::PassSystemRuntimePersistent;
    targets.m_Output = m_Resources._AcquireRenderTarget("ReflectionsOutput" + m_Targets.m_MSAASuffix, desc);
    m_Passes._ClearTarget(targets.m_Output);
}

// Needs the full reflections switch; the screen-space one alone makes an output but no pass here.
// The second argument has no effect.
void vNERayTracedReflections::_GenerateRTReflectionsRaygen(KelSupport& support, bool) {
    if (!m_Frame.m_RTX.m_Reflections) {
        return;
    }
    const vNEReflectionTargets& targets = m_Targets.m_Reflections;
    vNEReflectionPasses passes(m_Frame);
    vNEPassTraceRays pass =
        passes._MakeRayPass("PostEffect_Reflections_Raygen", targets.m_PositionMap, targets.m_Output);
    passes._BindScene(pass, support);
    // The shaders are those of the ambient occlusion, but its set of data sources has another radius.
    pass.m_Parameters.SetParamValue("aoRadius", s_RayLength, KelRurParameters::s_Constant);
    pass.m_Parameters.SetParamValue("aoPower", 1.0f, KelRurParameters::s_Constant);
    pass.SetShaderOption("SO_REFLECTIONS", 1);
    m_Passes._AddPass(pass);
}

// Acquires the target once and then gives the stored name while its slot is filled. The right eye
// has slot 1; the left eye and a picture without stereo use slot 0.
const std::string& vNERayTracedReflections::_DeclareDynamicColor() {
    const bool isRight = m_State.m_Eye == vNEFrameState::eRight;
    std::string& color = m_Targets.m_Reflections.m_RayTracerColor[isRight];
    if (color.empty()) {
        const char* const suffix = isRight ? "_Right" : m_State.m_Eye == vNEFrameState::eLeft ? "_Left" : "";
        vNEPassSystemTextureDesc desc =
            m_FrameBuffers._DescribeLikeCurrentFBO(m_FrameBuffers._GetColorFormat(0));
        desc.m_Context = vNEPassSystemContext::PassSystemRuntimePersistent;
        color = m_Resources._AcquireRenderTarget("RayTracing_DynamicColorMap" + std::string(suffix), desc);
    }
    return color;
}

// The dynamic call only stores the current colours. The static call draws them together with its
// own, so it must come after the dynamic call to get the colours of the same frame; else it reads
// those kept from before.
void vNERayTracedReflections::_DrawRayTracerOutput(KelSupport& support, bool dynamic) {
    if (!m_Algo.RayTracing || support.GetLetter()->GetRayTracingProperties().m_DynamicComposition == 0) {
        return;
    }
    // Declared ahead of the branch, so the static call has a valid name even when no dynamic call
    // went before.
    const std::string& dynamicColor = _DeclareDynamicColor();
    vNETargetCopies copies(m_Frame);
    if (dynamic) {
        copies._CopyColorBufferTo(dynamicColor);
        return;
    }
    // The pass draws into the current buffer and can't read from it at the same time, so it reads
    // this copy.
    const vNETemporaryTarget color(m_Resources.m_Pool,
                                   m_FrameBuffers._DescribeLikeCurrentFBO(m_FrameBuffers._GetColorFormat(0)));
    copies._CopyColorBufferTo(color.GetName());
    vNEPassRenderFullscreen pass;
    pass.m_MaterialName = "PostEffect_RayTracer_DrawMap";
    pass.m_InstanceTechnique = "Replace";
    vNEPassSystemEffectSets::FillDrawMapParameters(pass.m_Parameters, pass.m_DataSourceName, 1, false,
                                                   m_State.m_Eye);
    pass.SetTexture("s_SourceTex", color.GetName());
    pass.SetTexture("s_SourceTex_Dynamic", dynamicColor);
    m_Passes._AddPass(pass);
}
