/*
 * Draws the transparent elements and, if the frame requires them, a depth map that includes them
 * and a motion map derived from it. A single pass description travels through the steps: options
 * and technique are set first, the chosen transparency method then draws with it and may alter it,
 * and the depth step may reuse it. m_Technique and m_DepthImage carry choices between these steps,
 * so their order is fixed. The depth comes either from an image that the transparent passes write
 * as they draw or from drawing the elements once more.
 */
#include "scenepasses/vNETransparency.h"

#include <Arbor/KelSupport.h>
#include <Arbor/l_KelSupport.h>
#include <Trowel/KelChecks.h>

#include "generation/vNEPostEffects.h"
#include "generation/vNESceneDepthOptions.h"
#include "generation/vNETargetCopies.h"
#include "scenepasses/vNEAuxiliaryMaps.h"
#include "scenepasses/vNEDecalTransparency.h"
#include "scenepasses/vNEOrderIndependentTransparency.h"
#include "scenepasses/vNEScenePassOptions.h"
#include "techniques/vNEShadowMaps.h"

using EBinding = vNEEffectPass::EBinding;
using EFilter = vNEFilter::EType;
using ELocation = vNEFrameTargets::ELocation;

void vNETransparency::_GenerateTransparency(KelSupport& support) {
    // The guards span the whole method because _SetOptions and the weighted method attach colour
    // buffers at the first two locations.
    const vNEFBOLocationGuard roughness(m_Frame, ELocation::eF0Roughness);
    const vNEFBOLocationGuard reflection(m_Frame, ELocation::eIBLReflection);
    const vNEFBOLocationGuard motion(m_Frame, ELocation::eMotionVector);

    vNEDecalTransparency decals(m_Frame);
    // The initialisation runs only if the frame has decals, and its result decides who draws: on
    // false, the elements take the ordinary path through _Draw.
    const bool hasDecals = m_Algo.Decals && decals._GenerateDecalTransparencyInit();
    const bool needsZMap = m_Algo.RequiredMaps[vNERequiredMap::ZMapWithTransparency];
    // Settled before _SetOptions, which binds the image if there is one. Assigning an empty name
    // otherwise also tells _GenerateZMapWithTransparency to draw the elements again.
    m_DepthImage = needsZMap && m_Algo.TransparentDepthTarget ? _DeclareDepthImage() : std::string();

    vNEPassRenderSceneGraph pass;
    // Options come before the technique: they may attach more colour buffers, and _SetTechnique
    // then asks whether there are several targets.
    _SetOptions(pass, support);
    _SetTechnique(pass);
    if (hasDecals) {
        decals._GenerateDecalTransparency(pass);
    } else {
        _Draw(support, pass);
    }

    if (needsZMap) {
        _GenerateZMapWithTransparency(pass);
    }
    if (m_Algo.RequiredMaps[vNERequiredMap::MotionVectorMap] &&
        m_Algo.HasViewMode(eKelViewTransparent | eKelViewTranslucent)) {
        _GenerateMotionMap(m_Targets.m_ZMapWithTransparency,
                           m_FrameBuffers.GetCurrentFBO().GetDepthStencilTarget());
    }
}

// An image of integers, which many fragments can write at once, filled with the depth of the scene.
std::string vNETransparency::_DeclareDepthImage() {
    vNEPassSystemTextureDesc desc = m_FrameBuffers._DescribeLikeCurrentFBO(vTextureFormat::R32UI);
    desc.m_Access = vNEPassSystemTextureDesc::ReadWrite;
    const std::string image =
        m_Resources._AcquireRenderTarget("ZMapWithTransparUINT" + m_Targets.m_MSAASuffix, desc);
    vNEPassRenderFullscreen pass;
    pass.m_MaterialName =
        _ChooseMaterial("PostEffect_ConvertFloatToUint", "PostEffect_ConvertFloatToUint_MS");
    // The input is read from the current frame buffer, so this has to precede the push below,
    // which makes one without depth current.
    pass.AddInput(m_FrameBuffers.GetCurrentFBO().GetDepthStencilTarget());
    const vNEScope fbo = m_FrameBuffers._PushFBO(image, {}, 1);
    m_Passes._ClearColor({1, 1, 1, 1});
    m_Passes._AddPass(pass);
    return image;
}

void vNETransparency::_SetOptions(vNEPassRenderSceneGraph& pass, KelSupport& support) {
    if (m_Algo.OcclusionCulling) {
        pass.SetRequireOcclusion();
    }
    if (m_Algo.RequiredMaps[vNERequiredMap::ZMapAccess]) {
        const std::string& zMap = vNEAuxiliaryMaps(m_Frame)._DeclareZMapCopy();
        // The copy is made here only if the frame doesn't list ZMapCopy among its required maps.
        // The binding below is the same either way.
        if (!m_Algo.RequiredMaps[vNERequiredMap::ZMapCopy]) {
            vNETargetCopies(m_Frame)._CopyDepthBufferTo(zMap);
        }
        m_Resources._Bind(pass, zMap, EBinding::RenderTarget, "pzefxZMap");
        pass.SetShaderOption("ZMapAccess", 1);
    }
    pass.AddFilter(EFilter::Transparent);
    if (m_Settings.m_DecalEnabled) {
        pass.AddFilter(EFilter::Decal);
    }
    // The host's own mode: the frame's may have been replaced.
    pass.m_Sort = support.GetTransparencyMode() == eUnsorted ? "None" : "BackToFront";

    vNEScenePassOptions options(m_Frame);
    options._SetLightingOptions(pass, support, true);
    options._SetSurfaceOptions(pass, support);
    options._SetGPUSectionProfileOptions(pass);
    vNEShadowMaps shadows(m_Frame);
    if (m_Algo.CloudShadows) {
        shadows._SetCloudShadowOptions(pass);
    }
    if (m_Algo.ShadowMaps) {
        shadows._BindShadowMaps(pass);
        // Transparent elements cast these shadows, they don't receive them.
        pass.RemoveShaderOption("TransparentShadow");
    }
    if (m_Algo.MSAASamples > 1) {
        pass.SetShaderOption("IS_MSAA", static_cast<uint16_t>(m_Algo.MSAASamples));
    }
    if (m_Frame.m_RTX.m_TransparentScreenSpaceReflections) {
        m_FrameBuffers._AttachColorBufferAt(ELocation::eF0Roughness);
        m_FrameBuffers._AttachColorBufferAt(ELocation::eIBLReflection);
    }
    if (m_Algo.RequiredMaps[vNERequiredMap::GPUPickingMap]) {
        pass.SetRequireGPUPicking();
    }
    // While the pass draws, its fragments also write their depth into the image, which spares a
    // second drawing of the elements for the depth map.
    if (!m_DepthImage.empty()) {
        m_Resources._Bind(pass, m_DepthImage, EBinding::Image, "transparDepth");
        pass.SetShaderOption("WriteDepth", 1);
    }
}

void vNETransparency::_SetTechnique(vNEPassRenderSceneGraph& pass) {
    // Kept in a member because a method may give the pass another effect, as the weighted one
    // does, and the depth step needs this name back. The parts join in a fixed order:
    // "Transparent.CCW", the polygon offset suffix, then ".MRT".
    m_Technique = m_Algo.StandardWinding ? "Transparent" : "Transparent.CCW";
    vNESceneDepthOptions(m_Frame)._AppendPolygonOffsetSuffix(m_Technique);
    if (m_FrameBuffers._IsMRT()) {
        m_Technique += ".MRT";
    }
    if (m_Algo.LogDepth && !m_Algo.FragmentDepthOffset) {
        pass.SetShaderOption("FragmentDepthOffsetForLogZ", 1);
    }
    pass.SetEffect("NESceneEffectEx", m_Technique, "Default");
}

void vNETransparency::_Draw(KelSupport& support, vNEPassRenderSceneGraph& pass) {
    // The two sorted modes and the unsorted one are drawn alike; the order of elements was already
    // set in _SetOptions. A value without a case, such as 3, is reported and, if the check
    // returns, drawn in this way too.
    switch (m_Algo.TransparencyMode) {
        default:
            // Unknown to the frame or not: the parts are to be seen.
            CheckFailure__("Not an handled case for transparency");
            [[fallthrough]];
        case eSorted:
        case eSortedToo:
        case eUnsorted:
            m_Passes._AddPass(pass);
            // The pass itself is changed, so it comes back to the caller as an edge pass.
            // _AddWithEdges works on a copy for those who need theirs unchanged.
            _TurnIntoEdgePass(pass);
            m_Passes._AddPass(pass);
            break;
        case eWeightedAverage:
            _DrawWeightedAverage(pass);
            break;
        case eOrderIndependent:
        case eColored:
            vNEOrderIndependentTransparency(m_Frame)._GenerateOIT(support, pass,
                                                                  m_Algo.TransparencyMode == eColored);
            break;
    }
}

void vNETransparency::_TurnIntoEdgePass(vNEPassRenderSceneGraph& pass) {
    // Without clearing the filters first, the elements themselves would be drawn a second time.
    // Options other than the two below stay as they were.
    pass.ClearFilters();
    pass.AddFilter(EFilter::TransparentEdge);
    pass.SetShaderOption("ClippingPlaneShift", 1);
    pass.RemoveShaderOption("StdLighting");
}

void vNETransparency::_AddWithEdges(const vNEPassRenderSceneGraph& pass) {
    m_Passes._AddPass(pass);
    vNEPassRenderSceneGraph edges = pass;
    _TurnIntoEdgePass(edges);
    m_Passes._AddPass(edges);
}

// The frame buffer stays pushed for as long as the returned structure holds its scope, so the
// caller must end that scope before it draws into the scene again.
vNETransparency::vAccumulation vNETransparency::_PushAccumulation() {
    const std::string& suffix = m_Targets.m_MSAASuffix;
    vAccumulation accumulation;
    accumulation.m_Color = m_Resources._AcquireRenderTarget(
        "WA_ColorAccumulation" + suffix, m_FrameBuffers._DescribeLikeCurrentFBO(vTextureFormat::RGBA16F));
    accumulation.m_Depth = m_Resources._AcquireRenderTarget(
        "WA_DepthAccumulation" + suffix, m_FrameBuffers._DescribeLikeCurrentFBO(vTextureFormat::R16F));
    // The scene's own depth is attached, so solids still hide the transparent elements behind
    // them.
    accumulation.m_FBO = m_FrameBuffers._PushFBO(
        accumulation.m_Color, m_FrameBuffers.GetCurrentFBO().GetDepthStencilTarget(), m_Algo.MSAASamples);
    // Attached before the clear so that both sums start at 0.
    m_FrameBuffers._AttachColorBufferAt(ELocation::eDepthWA, accumulation.m_Depth);
    m_Passes._ClearColor({0, 0, 0, 0});
    return accumulation;
}

void vNETransparency::_DrawWeightedAverage(vNEPassRenderSceneGraph& pass) {
    vAccumulation accumulation = _PushAccumulation();
    // After the clear: these keep what the solids wrote.
    if (m_Algo.RequiredMaps[vNERequiredMap::GPUPickingMap]) {
        m_FrameBuffers._AttachColorBufferAt(ELocation::eGPUPicking);
    }
    if (m_Frame.m_RTX.m_TransparentScreenSpaceReflections) {
        m_FrameBuffers._AttachColorBufferAt(ELocation::eF0Roughness);
        m_FrameBuffers._AttachColorBufferAt(ELocation::eIBLReflection);
    }
    pass.SetShaderOption("WeightedAverage", 1);
    std::string technique = "Default";
    // The weighted effect has its own technique names, so the suffix is worked out again from
    // "Default" and m_Technique is left alone.
    vNESceneDepthOptions(m_Frame)._AppendPolygonOffsetSuffix(technique);
    pass.SetEffect("WeightedAverage", technique, "Default");
    m_Passes._AddPass(pass);
    _TurnIntoEdgePass(pass);
    m_Passes._AddPass(pass);
    // Ended by hand, since the sums are now read as textures and the result belongs in the scene's
    // frame buffer, which becomes current again here.
    accumulation.m_FBO.End();

    vNEPostEffectDesc desc;
    desc.m_MaterialName = "WeightedAverageFinal";
    // With more than one sample the accumulation targets are multisampled too, which calls for the
    // other technique.
    desc.m_InstanceTechnique = m_Algo.MSAASamples > 1 ? "PostProcess_MS" : "PostProcess";
    desc.SetTexture("WA_ColorAccumulation", accumulation.m_Color);
    desc.SetTexture("WA_DepthAccumulation", accumulation.m_Depth);
    vNEPostEffects(m_Frame)._ApplyPostEffect(desc, true);
}

void vNETransparency::_GenerateZMapWithTransparency(vNEPassRenderSceneGraph& pass) {
    vNEPassSystemTextureDesc desc = m_FrameBuffers._DescribeLikeCurrentFBO(m_Settings.m_DepthFormat);
    desc.m_Context = vNEPassSystemContext::PassSystemRuntimePersistent;
    m_Targets.m_ZMapWithTransparency =
        m_Resources._AcquireRenderTarget("ZMapWithTranspar" + m_Targets.m_MSAASuffix, desc);
    // Read before either push below, because both replace the current depth target with the new
    // map.
    const std::string sceneDepth = m_FrameBuffers.GetCurrentFBO().GetDepthStencilTarget();
    if (m_DepthImage.empty()) {
        // Without an image, the map starts as a copy of the scene's depth and the transparent
        // elements are drawn over it.
        const vNEScope fbo = m_FrameBuffers._PushFBO({}, m_Targets.m_ZMapWithTransparency, 1);
        vNETargetCopies(m_Frame)._BlitToCurrentFBO(sceneDepth);
        // After the sorted and weighted methods the pass is left filtering edges alone, so the
        // filters are rebuilt to cover the elements and their edges. The effect is set again for
        // the same reason.
        pass.ClearFilters();
        pass.AddFilter(EFilter::Transparent);
        pass.AddFilter(EFilter::TransparentEdge);
        pass.SetEffect("NESceneEffectEx", m_Technique, "ForceZ");
        m_Passes._AddPass(pass);
        return;
    }
    // The image was written by fragments of the transparent passes; the barrier orders those
    // writes before the conversion reads them.
    m_Passes._AddPass(vNEPassBarrier(vNEPassBarrier::ShaderImageAccess, "ZMap With Transparency Barrier"));
    const vNEScope fbo = m_FrameBuffers._PushFBO({}, m_Targets.m_ZMapWithTransparency, 1);
    // No copy of the scene's depth is needed on this path: _DeclareDepthImage already put it into
    // the image, so the conversion brings both.
    m_Passes._ClearDepth(1.0f);
    vNEPassRenderFullscreen convert;
    convert.m_MaterialName =
        _ChooseMaterial("PostEffect_ConvertUintToDepth", "PostEffect_ConvertUintToDepth_MS");
    convert.AddInput(m_DepthImage);
    m_Passes._AddPass(convert);
}

// Where transparent elements hide the scene, the motion is that of their depth.
void vNETransparency::_GenerateMotionMap(const std::string& zMapWithTransparency,
                                         const std::string& referenceDepth) {
    vNEPassRenderFullscreen pass;
    pass.m_MaterialName = "PostEffect_GenerateMotionMap";
    pass.SetTexture("s_ZMapReference", referenceDepth);
    pass.SetTexture("s_ZMap", zMapWithTransparency);
    // Only the motion target is attached; both depths are inputs here, and the pass needs none of
    // its own.
    const vNEScope fbo = m_FrameBuffers._PushFBO(m_Targets.m_Outputs[ELocation::eMotionVector], {}, 1);
    if (m_Algo.MSAASamples > 1) {
        pass.SetShaderOption("NORMAL_Z_MSAA", 1);
        pass.SetShaderOption("MSAA",
                             static_cast<uint16_t>(m_FrameBuffers.GetCurrentFBO().GetSize().m_SampleCount));
    }
    // The shader has to know how depth was encoded and, below, which projection was used, as it
    // works from depth values alone.
    if (m_Algo.LogDepth) {
        pass.SetShaderOption("LOG_DEPTH", 1);
    }
    if (m_Stacks._IsConicProjection()) {
        pass.SetShaderOption("PROJECTION_CONIC", 1);
    }
    m_Passes._AddPass(pass);
}
