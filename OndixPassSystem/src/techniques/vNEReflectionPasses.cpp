/*
 * Supplies the building blocks of the reflection techniques: a pass for reflection vectors, a
 * filter over time and the frame of a ray pass. The functions that make a pass only return it, so
 * the caller can complete it before it is added. For the filter the caller first declares the
 * history and then hands its name back, together with the current reflections. The vector map is
 * shared through m_Targets.m_Reflections.m_Vectors.
 */
#include "techniques/vNEReflectionPasses.h"

#include "generation/vNEPostEffects.h"
#include "generation/vNETargetCopies.h"
#include "model/vNEPassSwitches.h"
#include "techniques/vNELighting.h"
#include "techniques/vNEShadowMaps.h"

using ELocation = vNEFrameTargets::ELocation;

// As large as the current buffer but with one sample and one layer, so even with 4 samples in the
// scene there is a single value for each pixel.
vNEPassSystemTextureDesc vNEReflectionPasses::_DescribeMap(vTextureFormat::Type format) const {
    vNEPassSystemTextureDesc desc = m_FrameBuffers._DescribeLikeCurrentFBO(format);
    desc.m_SampleCount = 1;
    desc.m_Depth = 1;
    return desc;
}

// Sample counts of 0 and 1 both mean the plain depth. Both choices are members, so the returned
// reference stays valid after the call.
const std::string& vNEReflectionPasses::_GetDepthMap() const {
    return m_Algo.MSAASamples >= 2 ? m_Targets.m_SceneDepthMSAA : m_Targets.m_SceneDepth;
}

// Call it while the scene's buffer is still current: the sample count is read here, and
// _RenderVectors later pushes a buffer with one sample. The caller still has to add the positions
// and its own options.
vNEPassRenderFullscreen vNEReflectionPasses::_MakeVectorPass() {
    vNEPassRenderFullscreen pass;
    pass.m_MaterialName = "PostEffect_SSR_ComputeReflVect";
    pass.m_InstanceTechnique = "PostProcess";
    pass.SetTexture("pixelIndexBuffer", m_Resources._DeclareUnorderedBuffer("pixelIndexBuffer", {4}));
    pass.SetTexture("s_ZMap", _GetDepthMap());
    pass.SetTexture("s_NormalMap", m_Targets.m_Outputs[ELocation::eNormal]);
    pass.SetTexture("F0RoughnessMap", m_Targets.m_Outputs[ELocation::eF0Roughness]);
    if (m_FrameBuffers.GetCurrentFBO().GetSize().m_SampleCount > 1) {
        const auto samples = static_cast<uint16_t>(m_Algo.MSAASamples);
        pass.SetShaderOption("SO_MSAA", 1);
        pass.SetShaderOption("MSAA", samples);
        pass.SetShaderOption("NORMAL_Z_MSAA", samples);
    }
    if (m_Algo.LogDepth) {
        pass.SetShaderOption("LOG_DEPTH", 1);
    }
    if (m_Stacks._IsConicProjection()) {
        pass.SetShaderOption("PROJECTION_CONIC", 1);
    }
    return pass;
}

// Stores the target's name for the ray pass, then draws the vectors into it.
void vNEReflectionPasses::_RenderVectors(const vNEPassRenderFullscreen& pass, const std::string& target) {
    std::string& vectors = m_Targets.m_Reflections.m_Vectors;
    vectors = m_Resources._AcquireRenderTarget(target, _DescribeMap(vTextureFormat::RGBA32F));
    {
        // The braces pop the buffer before the barriers, so the map is no longer a target when the
        // rays read it.
        const vNEScope fbo = m_FrameBuffers._PushFBO(vectors, {}, 1);
        m_Passes._AddPass(pass);
    }
    m_Passes._AddTextureBarrier("Compute reflection vect");
    m_Passes._AddShaderBarrier("Barrier: PostEffect_SSR_ComputeReflVect");
}

// The target must outlive the frame, since the next one reads it. Its clear has a filter type of
// its own: run as an ordinary clear in each frame, it would erase the history before the filter
// could use it.
std::string vNEReflectionPasses::_DeclareHistory() {
    vNEPassSystemTextureDesc desc = _DescribeMap(m_FrameBuffers._GetColorFormat(0));
    desc.m_Context = vNEPassSystemContext::PassSystemRuntimePersistent;
    const std::string history = m_Resources._AcquireRenderTarget("PreviousFrame", desc);
    const vNEScope filter = m_Stacks._PushPassFilterType(vNEPassSwitches::eHistoryReset);
    m_Passes._ClearTarget(history);
    return history;
}

// Blends the current reflections with the history. The description is taken by value, so the
// additions made here don't reach the caller's copy.
void vNEReflectionPasses::_FilterOverTime(vNEPostEffectDesc desc, const std::string& history) {
    // The history is read by the filter and can't be its target too, so the result goes here
    // first.
    const std::string output =
        m_Resources._AcquireRenderTarget("temporalOutput", _DescribeMap(m_FrameBuffers._GetColorFormat(0)));
    desc.m_MaterialName = "PostEffect_SSR_TemporalFiltering";
    desc.SetTexture("PreviousFrame", history);
    desc.SetTexture("s_ZMap", "ZMap");
    {
        const vNEScope fbo = m_FrameBuffers._PushFBO(output, {}, 1);
        vNEPostEffects(m_Frame)._ApplyPostEffect(desc, false);
    }
    // From here on the history holds this frame's result, which _FilterOverTime of the caller
    // relies on when it returns that name.
    vNETargetCopies(m_Frame)._CopyTarget(output, history);
}

// The output is named twice, as the result of the pass and as the texture that the shader writes
// to; the two must agree. With 8 samples IS_MSAA is 8, with 1 it stays unset.
vNEPassTraceRays vNEReflectionPasses::_MakeRayPass(const char* material, const std::string& positions,
                                                   const std::string& output) const {
    vNEPassTraceRays pass(m_Targets.m_AccelerationStructure, m_Algo.RayTracingShaders);
    pass.m_PushMaterials = true;
    pass.m_RaytraceOutput = output;
    pass.m_MaterialName = material;
    pass.m_InstanceTechnique = "Default";
    pass.SetTexture("positionNormals", positions);
    pass.SetTexture("reflectionsOutput", output);
    if (m_Algo.MSAASamples > 1) {
        pass.SetShaderOption("IS_MSAA", static_cast<uint16_t>(m_Algo.MSAASamples));
    }
    return pass;
}

// Gives the rays the scene options that material passes get, so that hits can be lit. Shadow maps
// are bound only when the frame has them.
void vNEReflectionPasses::_BindScene(vNEPassTraceRays& pass, KelSupport& support) {
    vNELighting(m_Frame)._SetMaterialPassSceneOptions(support, pass);
    if (m_Algo.ShadowMaps) {
        vNEShadowMaps(m_Frame)._BindShadowMapParameters(pass);
    }
}

// Takes the names as they are at this moment, so the outputs must be declared before the scope is
// opened. The depth is chosen by the same rule as in _GetDepthMap; keep the two alike, or the
// passes would read another map than the one held here.
vNEReflectionMapsScope::vNEReflectionMapsScope(vNEFrame& frame)
    : m_Depth(frame, frame.m_Algo.MSAASamples >= 2 ? frame.m_Targets.m_SceneDepthMSAA
                                                   : frame.m_Targets.m_SceneDepth),
      m_Normal(frame, frame.m_Targets.m_Outputs[ELocation::eNormal]),
      m_IBLReflection(frame, frame.m_Targets.m_Outputs[ELocation::eIBLReflection]),
      m_F0Roughness(frame, frame.m_Targets.m_Outputs[ELocation::eF0Roughness]),
      m_MotionVector(frame, frame.m_Targets.m_Outputs[ELocation::eMotionVector]) {}
