/*
 * Records order-independent transparency as two drawings of the same elements and a full-screen
 * resolve. _GenerateOIT keeps the settings in members, which the helpers read, then declares the
 * images, copies the outputs that shaders will write, and clears. _SortDepths and _SortColors
 * share one pass description and must run in this order, with a barrier between them. Afterwards
 * the copied outputs go back to the frame and the resolve blends the fragments over the picture.
 * _CopyOutputs appends to m_Outputs, so an object is meant for one call of _GenerateOIT.
 */
#include "scenepasses/vNEOrderIndependentTransparency.h"

#include <Arbor/KelSupport.h>
#include <Arbor/l_KelSupport.h>

#include <algorithm>

#include "generation/vNESceneDepthOptions.h"
#include "generation/vNETargetCopies.h"
#include "scenepasses/vNETransparency.h"

using EBinding = vNEEffectPass::EBinding;
using ELocation = vNEFrameTargets::ELocation;

void vNEOrderIndependentTransparency::_GenerateOIT(KelSupport& support, vNEPassRenderSceneGraph& pass,
                                                   bool colored) {
    const RurOITSettings settings = support.GetLetter()->GetOITSettings();
    m_IsColored = colored;
    m_HasTail = settings.m_TailMode == 1;
    m_FragmentCount = static_cast<uint16_t>(settings.m_LayerCount);
    // Views share one image, with their layers one after another: 8 fragments and 2 views need 16
    // layers. A slice count of 0 is treated as 1 and leaves 8. m_FragmentCount stays the number
    // for one pixel of one view.
    const uint32_t layerCount =
        settings.m_LayerCount * std::max(m_FrameBuffers.GetCurrentFBO().GetMultiviewSliceCount(), 1u);
    _DeclareImages(layerCount);
    _CopyOutputs();
    _ClearImages(layerCount);

    // Stays empty when there is neither a tail nor multisampling. The drawings then use the
    // current frame buffer, and the resolve gets no accumulation.
    vNETransparency::vAccumulation accumulation;
    if (m_HasTail) {
        accumulation = vNETransparency(m_Frame)._PushAccumulation();
    } else if (m_Algo.MSAASamples > 1) {
        // The passes write images; the multisampled picture is for the resolve alone.
        accumulation.m_Color = m_Resources._AcquireRenderTarget(
            "WA_ColorAccumulation" + m_Targets.m_MSAASuffix,
            m_FrameBuffers._DescribeLikeCurrentFBO(m_FrameBuffers._GetColorFormat(0)));
        accumulation.m_FBO = m_FrameBuffers._PushFBO(
            accumulation.m_Color, m_FrameBuffers.GetCurrentFBO().GetDepthStencilTarget(), m_Algo.MSAASamples);
        m_Passes._ClearColor({0, 0, 0, 0});
    }
    // Must agree with the same option on the resolve and with the format chosen in _DeclareImages,
    // because it tells how many words a stored colour has.
    if (m_Algo.HDRMode != 0) {
        pass.SetShaderOption("OIT_HDR", 1);
    }
    std::string technique = "Default";
    vNESceneDepthOptions(m_Frame)._AppendPolygonOffsetSuffix(technique);
    pass.SetEffect("WeightedAverage", technique, "Default");
    _SortDepths(pass);
    // The second drawing reads the depths that the first wrote as an image. Image writes are not
    // ordered between passes by themselves, so the barrier has to stand here.
    m_Passes._AddPass(vNEPassBarrier(vNEPassBarrier::ShaderImageAccess, "OIT Shader Image Access Barrier"));
    _SortColors(pass);
    // Ended by hand, since accumulation lives on for its map names. The resolve below must draw
    // into the picture and take its name from the frame buffer that is current again.
    accumulation.m_FBO.End();
    // Makes the image writes visible to the texture reads of the resolve.
    m_Passes._AddPass(vNEPassBarrier(vNEPassBarrier::TextureFetch, "OIT Fetch Barrier"));
    m_Passes._AddTextureBarrier("OIT Texture Barrier");
    _RestoreOutputs();

    // The guards keep these outputs away from the resolve, which covers the whole screen and would
    // otherwise overwrite what _RestoreOutputs has just put back.
    const vNEFBOLocationGuard picking(m_Frame, ELocation::eGPUPicking);
    const vNEFBOLocationGuard roughness(m_Frame, ELocation::eF0Roughness);
    const vNEFBOLocationGuard reflection(m_Frame, ELocation::eIBLReflection);
    vNEPassRenderFullscreen resolve;
    resolve.m_MaterialName = colored ? "PostEffect_ResolveOITColored" : "PostEffect_ResolveOIT";
    // The order of inputs is part of the contract with the material: fragments, depths, picture,
    // then the two extra images when colored. The tail's colour and depth follow, as fourth and
    // fifth input without colour and as sixth and seventh with it.
    resolve.AddInput(m_Colors.front());
    resolve.AddInput(m_Depths);
    resolve.AddInput(m_FrameBuffers._GetColorBufferName(0));
    std::for_each(m_Colors.begin() + 1, m_Colors.end(),
                  [&](const std::string& image) { resolve.AddInput(image); });
    if (m_Algo.HDRMode != 0) {
        resolve.SetShaderOption("OIT_HDR", 1);
    }
    resolve.SetShaderOption("OIT_MAX_LIST", m_FragmentCount);
    if (m_Algo.MSAASamples > 1) {
        resolve.SetShaderOption("IS_MSAA", static_cast<uint16_t>(m_Algo.MSAASamples));
    }
    if (settings.m_DebugFlag != 0) {
        // Shifted by one, so that layer 0 gives the value 1.
        resolve.SetShaderOption("OIT_DEBUG_LAYER", static_cast<uint16_t>(settings.m_DebugLayer + 1));
    }
    if (colored) {
        resolve.SetShaderOption("OIT_FRESNEL", 1);
    }
    if (m_HasTail) {
        resolve.AddInput(accumulation.m_Color);
        resolve.AddInput(accumulation.m_Depth);
        resolve.SetShaderOption("OIT_TAIL_WA", 1);
    }
    if (!accumulation.m_Color.empty()) {
        // For effects that know no images: there the elements were blended.
        resolve.SetTexture("WA_ColorAccumulation", accumulation.m_Color);
    }
    m_Passes._AddPass(resolve);
}

void vNEOrderIndependentTransparency::_DeclareImages(uint32_t layerCount) {
    // Images have a single sample and one slice per layer, whatever the current frame buffer has.
    const auto declare = [&](const std::string& name, vTextureFormat::Type format) {
        vNEPassSystemTextureDesc desc = m_FrameBuffers._DescribeLikeCurrentFBO(format);
        desc.m_Access = vNEPassSystemTextureDesc::ReadWrite;
        desc.m_SampleCount = 1;
        desc.m_Depth = layerCount;
        return m_Resources._AcquireRenderTarget(name, desc);
    };
    const bool isHDR = m_Algo.HDRMode != 0;
    // The word count is part of the image names, so a name stands for one format: OITFragments2 is
    // RG32UI, OITFragments1 is R32UI.
    const char* const words = isHDR ? "2" : "1";  // of 32 bits, that a colour takes
    const vTextureFormat::Type format = isHDR ? vTextureFormat::RG32UI : vTextureFormat::R32UI;
    // _SortColors pairs these entries with its parameter names by index, and the resolve expects
    // the fragments in front.
    m_Colors = {declare(std::string("OITFragments") + words, format)};
    if (m_IsColored) {
        m_Colors.push_back(declare(std::string("OITFrenels") + words, format));
        m_Colors.push_back(declare(std::string("Attenuations") + words, format));
    }
    m_Depths = declare("OITDepths", vTextureFormat::R32UI);
}

void vNEOrderIndependentTransparency::_CopyOutputs() {
    // The copy starts with the output's present content, so pixels that no transparent element
    // touches come back unchanged. The name serves both as resource name and as shader parameter;
    // its pointer is kept, so it has to be a literal.
    const auto copy = [&](uint32_t location, const char* name, vTextureFormat::Type format,
                          vNEPassSystemContext context) {
        vNEPassSystemTextureDesc desc = m_FrameBuffers._DescribeLikeCurrentFBO(format);
        desc.m_Access = vNEPassSystemTextureDesc::ReadWrite;
        desc.m_SampleCount = 1;
        desc.m_Context = context;
        const std::string image = m_Resources._AcquireRenderTarget(name, desc);
        vNETargetCopies(m_Frame)._BlitTarget(m_Targets.m_Outputs[location], image);
        m_Outputs.push_back({location, name, image});
    };
    if (m_Algo.RequiredMaps[vNERequiredMap::GPUPickingMap]) {
        copy(ELocation::eGPUPicking, "OITGPUPickingMap", vTextureFormat::R32UI,
             vNEPassSystemContext::SharedTemporary);
    }
    if (m_Frame.m_RTX.m_TransparentScreenSpaceReflections) {
        copy(ELocation::eIBLReflection, "OITIBLReflexionMap", vTextureFormat::RGBA32F,
             vNEPassSystemContext::PassSystemRuntimePersistent);
        copy(ELocation::eF0Roughness, "OITF0RoughnessMap", vTextureFormat::RGBA32F,
             vNEPassSystemContext::PassSystemRuntimePersistent);
    }
}

void vNEOrderIndependentTransparency::_RestoreOutputs() {
    for (const vOutputCopy& output : m_Outputs) {
        // The reverse of the copy made in _CopyOutputs, once both drawings are done.
        vNETargetCopies(m_Frame)._BlitTarget(output.m_Image, m_Targets.m_Outputs[output.m_Location]);
    }
}

void vNEOrderIndependentTransparency::_ClearImages(uint32_t layerCount) {
    // All layers at once, whatever view they belong to.
    const vNEMultiviewSinglePassGuard singleViews(m_Frame);
    const vNEFBOLocationGuard picking(m_Frame, ELocation::eGPUPicking);
    for (const std::string& image : m_Colors) {
        // A layered frame buffer lets one clear reach the slices of an image together.
        const vNEScope fbo = m_FrameBuffers._PushLayeredFBO(image, {}, 1);
        m_Passes._ClearAll({0, 0, 0, 0}, 1.0f, 0);
    }
    // The local size grows as the viewport scale shrinks: a scale of 1 gives 16, a scale of 0.5
    // gives 32.
    const float threads = 16.0f / m_FrameBuffers._GetViewportScale(2);
    vNEPassComputeShader clear;
    clear.m_MaterialName = "PostEffect_ClearOIT";
    // Takes the layers of all views, not m_FragmentCount, as the compute pass clears the whole
    // depth image.
    clear.SetShaderOption("NB_LAYER", static_cast<uint16_t>(layerCount));
    clear.AddInput(m_Depths);
    clear.m_LocalSize = {threads, threads, 1};
    m_Passes._AddPass(clear);
}

void vNEOrderIndependentTransparency::_SortDepths(vNEPassRenderSceneGraph& pass) {
    pass.SetShaderOption("OIT", 1);
    pass.SetShaderOption("OIT_MAX_LIST", m_FragmentCount);
    pass.SetShaderOption("OIT_SORT_DEPTH", 1);
    pass.m_Sort = "FrontToBack";
    m_Resources._Bind(pass, m_Depths, EBinding::Image, "semaphoreImg");
    for (const vOutputCopy& output : m_Outputs) {
        m_Resources._Bind(pass, output.m_Image, EBinding::Image, output.m_Parameter);
    }
    if (m_Frame.m_RTX.m_TransparentScreenSpaceReflections) {
        pass.SetShaderOption("SO_IBL_ROUGH_ReflMap", 1);
    }
    vNETransparency(m_Frame)._AddWithEdges(pass);
    // Just this option is taken back. The list length, the depth image and the output copies stay
    // set on the pass, and _SortColors relies on them.
    pass.RemoveShaderOption("OIT_SORT_DEPTH");
}

void vNEOrderIndependentTransparency::_SortColors(vNEPassRenderSceneGraph& pass) {
    static constexpr std::array s_Parameters = {"accumulateColor", "accumulateFresnel", "attenuations"};
    if (m_HasTail) {
        pass.SetShaderOption("OIT_TAIL_WA", 1);
    }
    pass.SetShaderOption(m_IsColored ? "OIT_SORT_COLOR_AND_FRESNEL" : "OIT_SORT_COLOR", 1);
    // There are one or three colour images, so the index stays within s_Parameters.
    for (size_t i = 0; i < m_Colors.size(); ++i) {
        m_Resources._Bind(pass, m_Colors[i], EBinding::Image, s_Parameters[i]);
    }
    vNETransparency(m_Frame)._AddWithEdges(pass);
}
