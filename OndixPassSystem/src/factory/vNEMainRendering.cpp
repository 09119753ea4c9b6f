/*
 * Draws a view's picture in two stages, the scene and the post-processing, and runs the ones whose
 * bits are set. The scene stage acquires the targets, pushes their frame buffers and leaves them
 * on the stack; the post stage works its way down until the caller's buffer is on top, then draws
 * the highlights and the on-top passes straight into that. m_Names carries the targets' names
 * between the steps, and m_IsResolved tells whether the picture already has one sample per pixel.
 * A call for the post stage alone relies on buffers pushed earlier and on names that fit them.
 */
#include "factory/vNEMainRendering.h"

#include <Anvil/vCapabilitiesManager.h>
#include <Arbor/CustomPassManager.h>
#include <Arbor/KelRurAlgo.h>
#include <Arbor/KelRurInfiniteEnvironment.h>
#include <Arbor/KelRurSupportRayTracer.h>
#include <Arbor/KelSupport.h>
#include <Arbor/l_KelSupport.h>

#include <algorithm>

#include "factory/vNEOutputScaling.h"
#include "generation/vNEMapDrawing.h"
#include "generation/vNETargetCopies.h"
#include "scenepasses/vNE3DScene.h"
#include "scenepasses/vNEClippingPasses.h"
#include "scenepasses/vNECustomPasses.h"
#include "scenepasses/vNEOcclusion.h"
#include "scenepasses/vNEScenePasses.h"
#include "techniques/vNEAntiAliasing.h"
#include "techniques/vNEBloom.h"
#include "techniques/vNEColorProcessing.h"
#include "techniques/vNECustomPostEffects.h"
#include "techniques/vNEDepthOfField.h"
#include "techniques/vNEExposure.h"
#include "techniques/vNEHighlight.h"
#include "techniques/vNERayTracedReflections.h"

using vTechnique = vNEPassSystemFactory::vTechnique;

// The frame buffers of a view, from the caller's up. Each step of the post stage works on the top one and
// pops it when it has brought the picture one further down:
//
//     the caller's
//     one of the output's size, when the scene is drawn at another resolution
//     one of single samples: LDR, or HDR when that is what the frame gives
//     multisampled LDR, when there is multisampling and the above is LDR
//     HDR, multisampled or not, when there is HDR and the above are LDR or of single samples

void vNEMainRendering::_GenerateMainRendering(KelSupport& support, bool dynamic, uint32_t stages,
                                              const vTargetNames& targets) {
    // HDR colours need an HDR buffer, whatever the environment says.
    const vNESavedValue hdrMode(m_Algo.HDRMode,
                                std::max(m_Algo.HDRMode, static_cast<uint32_t>(m_Algo.HDROutput)));
    _Prepare(support);
    vNEScope colorMode;
    if (support.GetLetter()->IsAlgoActivated(KelRurAlgo::eSRGB)) {
        colorMode = m_Stacks._PushColorMode(1);
    }
    const std::string& suffix = m_Targets.m_MSAASuffix;
    // The suffix keeps a multisampled target apart from its single-sampled partner. Names given by
    // the caller are used as they are.
    m_Names = stages & eGivenTargets
                  ? targets
                  : vTargetNames{"ColorBufferLDR",          "ColorBufferHDR", "ColorBufferLDR" + suffix,
                                 "ColorBufferHDR" + suffix, "ZMap",           "ZMap" + suffix};
    // Without multisampling there is nothing to resolve, so _ResolveSamples returns at once.
    // Otherwise _ProcessColors may still set this when its pass does the resolving.
    m_IsResolved = !_IsMultisampled();

    if (stages & eScene) {
        _WidenCulling(support);
        // The output's buffer has to lie below those of the scene, and its colour and depth take
        // their size from the caller's buffer, which is still on top here.
        if (m_Algo.ResolutionDiffers) {
            _PushOutputFBO();
        }
        _AcquireSceneTargets();
        _PushSceneFBOs();
        vNE3DScene(m_Frame)._Generate3DScene(support, dynamic ? vTechnique::eDynamic : vTechnique::eStatic);
    }
    // A call for the scene alone ends here, with its frame buffers still on the stack for the post
    // stage to pop.
    if (!(stages & ePost)) {
        return;
    }

    vNEDepthOfField(m_Frame)._GenerateDepthOfField(support);
    _MeasureAndGlow(support);
    // Only TAA gets the single-sampled copy. The name is held in a local because both the scaling
    // and the smoothing further down need it.
    const std::string motionVectors = m_Algo.PostAAMode == vNEAntiAliasing::eTAA
                                          ? _ResolveMotionVectors()
                                          : m_Targets.m_Outputs[vNEFrameTargets::ELocation::eMotionVector];
    _ProcessColors(support);
    vNECustomPasses(m_Frame)._InjectCustomPasses(support, vNECustomPasses::eAfterColorProcessing);
    vNECustomPostEffects(m_Frame)._ApplySceneCustomPostEffects(1);
    // From here on the top buffer has one sample per pixel, whichever way _ProcessColors went.
    _ResolveSamples();
    if (m_Algo.ResolutionDiffers) {
        // Takes off the suffix that _PushOutputFBO left in place, so that targets acquired from
        // the scaling onwards no longer carry the scene resolution's name.
        m_Resources.m_Pool.PopSuffix();
        vNEOutputScaling(m_Frame)._ScaleToOutput(support, motionVectors);
    }
    vNEColorProcessing(m_Frame)._CorrectColors(support);
    vNEAntiAliasing(m_Frame)._SmoothPicture(motionVectors);
    vNERayTracedReflections(m_Frame)._DrawRayTracerOutput(support, dynamic);
    _CopyToRayTracingOutput();
    _DrawPreviewBars(support);
    _SaveSpriteColorAndDepth(support);
    // Ended by hand, before the function returns: the copy to the caller and all that is drawn
    // over it run in the colour mode that was set before this call.
    colorMode.End();
    // Has to come before _CopyToCaller, which pops the colour buffer that is named here.
    if (m_Algo.XRMode == 0 && m_Algo.OcclusionCulling && m_Algo.StereoMode == 0 &&
        !m_Targets.m_OcclusionDepth[0].empty()) {
        vNEOcclusion(m_Frame)._AddOcclusionPass(support, m_FrameBuffers._GetColorBufferName(0),
                                                vNEOcclusion::eMono, m_Stacks._GetCurrentCamera());
    }
    _CopyToCaller();

    if (m_Algo.RasterMode == 0 && (m_Algo.Highlight || m_Algo.PreHighlight)) {
        // The ray tracer cuts its scene by itself, but not what lies over it.
        vNEClippingPasses(m_Frame)._GenerateSectionAndClipping();
    }
    vNEHighlight highlight(m_Frame);
    highlight._GenerateHighlight(support, vNEHighlight::eHighlight);
    highlight._GenerateHighlight(support, vNEHighlight::ePreHighlight);
    vNEScenePasses(m_Frame)._GenerateOnTopPasses(support);
}

void vNEMainRendering::_Prepare(KelSupport& support) {
    if (support.GetLetter()->IsProfilingOn()) {
        m_Targets.m_ProfilingData = m_Resources._DeclareUnorderedBuffer("ProfilingSSBO", {.m_Size = 4});
    }
    const vCapabilitiesManager* const capabilities = vCapabilitiesManager::GetInstance();
    bool isSupported = false;
    // The format is asked for last, once both pointers are known to be set. A negative result
    // leaves the custom passes' default formats as they were, since isSupported then says nothing.
    if (capabilities && m_Frame.m_CustomPasses &&
        capabilities->IsImageFormatSupported(vTextureFormat::D24_S8, isSupported) >= 0) {
        m_Frame.m_CustomPasses->UpdateDefaultFormats(support, isSupported);
    }
}

// Names the target the scene is drawn into, which is also the top one after _PushSceneFBOs: HDR
// with 4 samples gives m_HDRMSAA, LDR with single samples gives m_LDR.
const std::string& vNEMainRendering::_GetSceneColor() const {
    if (_IsHDR()) {
        return _IsMultisampled() ? m_Names.m_HDRMSAA : m_Names.m_HDR;
    }
    return _IsMultisampled() ? m_Names.m_LDRMSAA : m_Names.m_LDR;
}

void vNEMainRendering::_WidenCulling(const KelSupport& support) {
    if (!m_Algo.SinglePassStereo &&
        !(m_Algo.SensorUpdate && support.GetLetter()->GetSensorUpdateWidensCulling())) {
        return;
    }
    // The camera is pushed only to obtain its index, which must be read before the scope ends.
    // Drawing goes on with the previous camera, while culling uses the wider one.
    vNEScope camera = m_Stacks._PushCamera(vNEPassSystemCamera::EType::WidenCulling);
    const int32_t index = m_Stacks._GetCurrentCamera();
    camera.End();
    m_Stacks._SetCullingCamera(index);
}

// Of the current frame buffer's size. Depth outlives the frame.
vNEPassSystemTextureDesc vNEMainRendering::_DescribeTarget(vTextureFormat::Type format,
                                                           uint32_t samples) const {
    vNEPassSystemTextureDesc desc = m_FrameBuffers._DescribeLikeCurrentFBO(format);
    desc.m_SampleCount = samples;
    if (vTextureFormat::GetInfo(format).IsDepth()) {
        desc.m_Context = vNEPassSystemContext::PassSystemRuntimePersistent;
    }
    return desc;
}

void vNEMainRendering::_PushOutputFBO() {
    const vTextureFormat::Type format =
        m_Algo.HDROutput ? _GetHDRFormat() : m_FrameBuffers._GetColorFormat(0);
    // The acquired name stays in a local. m_Names must keep the plain name, because
    // _AcquireSceneTargets acquires it once more under the suffix pushed below and so gets a
    // separate target of the scene's size.
    const std::string color = m_Resources._AcquireRenderTarget(
        m_Algo.HDROutput ? m_Names.m_HDR : m_Names.m_LDR, _DescribeTarget(format, 1));
    const std::string depth =
        m_Resources._AcquireRenderTarget("ZMap", _DescribeTarget(m_Settings.m_DepthFormat, 1));
    m_FrameBuffers._PushFBO(color, depth, 1).Keep();
    // Until the picture has the output's size.
    m_Resources._PushSuffix(m_Targets.m_ResolutionSuffix).Keep();
}

// Acquires just the targets that this combination of HDR, output and samples needs, and replaces
// each plain name in m_Names with the one the resources return. It must run before _PushSceneFBOs,
// which builds the frame buffers from these names.
void vNEMainRendering::_AcquireSceneTargets() {
    const auto acquire = [&](std::string& name, vTextureFormat::Type format, uint32_t samples) {
        vNEPassSystemTextureDesc desc = _DescribeTarget(format, samples);
        // The current frame buffer has the output's size here, so the description's size has to be
        // overridden with the render resolution.
        if (m_Algo.ResolutionDiffers) {
            desc.m_SizeMode = vNEPassSystemTextureDesc::FixedSize;
            desc.m_Width = m_Settings.m_RenderResolution[0];
            desc.m_Height = m_Settings.m_RenderResolution[1];
        }
        name = m_Resources._AcquireRenderTarget(name, desc);
    };
    const uint32_t samples = m_Algo.MSAASamples;
    if (!m_Algo.HDROutput) {
        acquire(m_Names.m_LDR, m_FrameBuffers._GetColorFormat(0), 1);
        if (_IsMultisampled()) {
            acquire(m_Names.m_LDRMSAA, m_FrameBuffers._GetColorFormat(0), samples);
        }
    }
    if (_IsHDR() && _IsMultisampled()) {
        acquire(m_Names.m_HDRMSAA, _GetHDRFormat(), samples);
    }
    // Multisampled HDR that ends in LDR gets no single-sampled HDR target here; _MeasureAndGlow
    // acquires one if exposure or bloom asks for it.
    if (_IsHDR() && (m_Algo.HDROutput || !_IsMultisampled())) {
        acquire(m_Names.m_HDR, _GetHDRFormat(), 1);
    }
    acquire(m_Names.m_Depth, m_Settings.m_DepthFormat, 1);
    if (_IsMultisampled()) {
        acquire(m_Names.m_DepthMSAA, m_Settings.m_DepthFormat, samples);
    } else {
        // With both names equal, later steps can use m_DepthMSAA without asking whether there is
        // multisampling.
        m_Names.m_DepthMSAA = m_Names.m_Depth;
    }
    m_Targets.m_SceneDepth = m_Names.m_Depth;
    m_Targets.m_SceneDepthMSAA = m_Names.m_DepthMSAA;
}

void vNEMainRendering::_PushSceneFBOs() {
    const auto push = [&](const std::string& color, const std::string& depth, uint32_t samples) {
        m_FrameBuffers._PushFBO(color, depth, samples).Keep();
    };
    const uint32_t samples = m_Algo.MSAASamples;
    // Pushes from the output's side towards the scene's, so that the buffer to draw into ends on
    // top. HDR with 4 samples and LDR output gives LDR, LDRMSAA, HDRMSAA; LDR with single samples
    // stops after this first push.
    push(m_Algo.HDROutput ? m_Names.m_HDR : m_Names.m_LDR, m_Names.m_Depth, 1);
    if (_IsMultisampled() && !m_Algo.HDROutput) {
        push(m_Names.m_LDRMSAA, m_Names.m_DepthMSAA, samples);
    }
    if (_IsHDR() && (_IsMultisampled() || !m_Algo.HDROutput)) {
        push(_GetSceneColor(), m_Names.m_DepthMSAA, samples);
    }
}

// Exposure and bloom look at the scene's colours, with one sample per pixel.
void vNEMainRendering::_MeasureAndGlow(KelSupport& support) {
    // Declared outside the block so that the single-sampled buffer stays current until exposure
    // and bloom have both run. When it remains empty, they work on the scene's own buffer.
    vNEScope fbo;
    if (_IsMultisampled() && (m_Algo.AutoExposure || m_Algo.Bloom)) {
        // With HDR output this target exists already, as the buffer below the multisampled one.
        if (_IsHDR() && !m_Algo.HDROutput) {
            m_Names.m_HDR =
                m_Resources._AcquireRenderTarget(m_Names.m_HDR, _DescribeTarget(_GetHDRFormat(), 1));
        }
        fbo = m_FrameBuffers._PushFBO(_IsHDR() ? m_Names.m_HDR : m_Names.m_LDR, {}, 1);
        vNETargetCopies(m_Frame)._BlitToCurrentFBO(_GetSceneColor());
    }
    vNEExposure(m_Frame)._GenerateExposure(support);
    vNEBloom(m_Frame)._GenerateBloom(support);
}

// From the scene's colours to those of the output.
void vNEMainRendering::_ProcessColors(KelSupport& support) {
    m_Targets.m_MainColor = m_Algo.HDROutput ? m_Names.m_HDR : m_Names.m_LDR;
    m_Targets.m_MainColorMSAA = m_Algo.HDROutput ? m_Names.m_HDRMSAA : m_Names.m_LDRMSAA;
    vNEPassSystemFBOStack& stack = m_FrameBuffers.m_Stack;
    vNETargetCopies copies(m_Frame);
    const KelRurInfiniteEnvironment* const environment = support.GetLetter()->GetResultInfEnv();
    const KelRurInfiniteEnvironmentExtendedData* const data = environment ? environment->GetData() : nullptr;
    // Without colour processing, HDR colours still have to reach the LDR buffer below, so they are
    // copied there. In the other cases the top buffer already has the output's kind of colours.
    if (!data || !m_Algo.ColorProcessing) {
        if (_IsHDR() && !m_Algo.HDROutput) {
            stack._PopFBO();
            copies._BlitToCurrentFBO(_GetSceneColor());
        }
        return;
    }

    // A frame of single LDR samples is read and written in place, like one that gives HDR.
    const bool leavesSceneFBO = !m_Algo.HDROutput && (_IsHDR() || _IsMultisampled());
    if (leavesSceneFBO) {
        stack._PopFBO();
    }
    // Needed where the pass samples the very texture it draws into, as it does when the scene's
    // buffer is not left.
    m_Passes._AddTextureBarrier("ToneMapper Barrier");
    vNEPassRenderFullscreen pass;
    vNEColorProcessing(m_Frame)._SetupColorProcessing(*data, _GetSceneColor(), pass);
    if (_IsMultisampled()) {
        pass.SetShaderOption("MSAA", static_cast<uint16_t>(m_Algo.MSAASamples));
        // The pass can resolve the samples too, unless effects of the environment want them.
        if (!m_Algo.EnvironmentEffect || !_IsHDR()) {
            // An HDR scene has one more multisampled buffer to leave. With LDR output the first
            // pop went from HDRMSAA to LDRMSAA and this one reaches LDR; with HDR output this is
            // the only pop, from HDRMSAA to HDR.
            if (_IsHDR()) {
                stack._PopFBO();
            }
            // The fullscreen pass brings only the colours down, so the depth is copied separately.
            copies._BlitToCurrentFBO(m_Names.m_DepthMSAA);
            pass.SetShaderOption("MSAA_RESOLVE", m_Algo.HDROutput ? 2 : 1);
            m_IsResolved = true;
            // The processed picture exists only in the single-sampled target now, so readers of
            // the multisampled name are led there too.
            m_Targets.m_MainColorMSAA = m_Targets.m_MainColor;
        }
    }
    m_Passes._AddPass(pass);
}

void vNEMainRendering::_ResolveSamples() {
    if (m_IsResolved) {
        return;
    }
    // Reached with multisampling when colour processing was skipped, or when the environment's
    // effects kept the samples of an HDR scene. The buffer below is the single-sampled one, and it
    // still lacks both colour and depth.
    m_FrameBuffers.m_Stack._PopFBO();
    vNETargetCopies copies(m_Frame);
    copies._BlitToCurrentFBO(m_Algo.HDROutput ? m_Names.m_HDRMSAA : m_Names.m_LDRMSAA);
    copies._BlitToCurrentFBO(m_Names.m_DepthMSAA);
}

void vNEMainRendering::_CopyToRayTracingOutput() {
    if (m_Algo.RayTracing && m_Algo.RasterMode != 2 && m_Settings.m_RaytracingOutput) {
        // Of two eyes that share a layered picture only the left one's: no target has the other's number.
        vNETargetCopies(m_Frame)._CopyColorBufferTo(
            m_Resources.m_Pool.ImportTexture("RaytracingResult", m_Settings.m_RaytracingOutput),
            m_FrameBuffers._GetColorBufferSlice(0));
    }
}

// Darkens what the ray tracer's finished picture won't show.
void vNEMainRendering::_DrawPreviewBars(const KelSupport& support) {
    const KelRurSupportRayTracer* const rayTracer = support.GetLetter()->GiveSupportRayTracer();
    if (!m_Algo.RayTracing || !rayTracer) {
        return;
    }
    int width = 0;
    int height = 0;
    rayTracer->GetBatchPreviewSize(width, height);
    const auto& [outputWidth, outputHeight] = m_Settings.m_ViewportSize;
    if (width <= 0 || height <= 0 || outputWidth <= 0 || outputHeight <= 0) {
        return;
    }
    // The share of the output's width that the preview covers at full height. A preview of 800 x
    // 800 in an output of 1600 x 800 gives 1 / 2 = 0.5, hence bars of 0.25 on either side. A
    // preview wider than the output gives a negative bar, and nothing is drawn.
    const float visible =
        static_cast<float>(width) / static_cast<float>(height) / (outputWidth / outputHeight);
    const float bar = (1 - visible) * 0.5f;
    if (bar > 0) {
        const KelRurColorf color(0, 0, 0, 0.85f);
        vNEMapDrawing drawing(m_Frame);
        drawing._DrawColor(color, {0, 0, bar, 1});
        drawing._DrawColor(color, {1 - bar, 0, 1, 1});
    }
}

// The sprites of the next frames are drawn over this picture.
void vNEMainRendering::_SaveSpriteColorAndDepth(const KelSupport& support) {
    if (m_Algo.StereoMode != 0 || !support.GetLetter()->GetStayReadyForSpriteFlag()) {
        return;
    }
    // Replaces the mode that _GenerateMainRendering may still hold at this point, for the length
    // of the copy.
    const vNEScope colorMode = m_Stacks._PushColorMode(0);
    // Source names and slice are read before the push below, after which the current frame buffer
    // is the sprites' own.
    const std::string color = m_FrameBuffers._GetColorBufferName(0);
    const uint32_t slice = m_FrameBuffers._GetColorBufferSlice(0);
    const std::string depth = m_FrameBuffers.GetCurrentFBO().GetDepthStencilTarget();
    const auto acquire = [&](const char* name, vTextureFormat::Type format) {
        vNEPassSystemTextureDesc desc = m_FrameBuffers._DescribeLikeCurrentFBO(format);
        desc.m_Context = vNEPassSystemContext::PassSystemRuntimePersistent;
        return m_Resources._AcquireRenderTarget(name, desc);
    };
    m_Targets.m_SpriteColor = acquire("SpriteColor", m_FrameBuffers._GetColorFormat(0));
    m_Targets.m_SpriteDepth = acquire("SpriteZ", m_Settings.m_DepthFormat);
    const vNEScope fbo = m_FrameBuffers._PushFBO(m_Targets.m_SpriteColor, m_Targets.m_SpriteDepth, 1);
    vNETargetCopies copies(m_Frame);
    copies._BlitToCurrentFBO(color, slice);
    copies._BlitToCurrentFBO(depth);
}

void vNEMainRendering::_CopyToCaller() {
    // Both names must be read before the pop, which makes the caller's frame buffer current. By
    // now a single buffer lies above it, so this leaves the stack as it was before the scene
    // stage.
    const std::string color = m_FrameBuffers._GetColorBufferName(0);
    const std::string depth = m_FrameBuffers.GetCurrentFBO().GetDepthStencilTarget();
    m_FrameBuffers.m_Stack._PopFBO();
    vNETargetCopies copies(m_Frame);
    copies._BlitToCurrentFBO(color);
    copies._BlitToCurrentFBO(depth);
}

// Returns the name of a map with one sample per pixel: the scene's own if it has that already,
// otherwise a new target filled by a fullscreen pass that is told the sample count. The new frame
// buffer is current only until the return.
std::string vNEMainRendering::_ResolveMotionVectors() {
    const std::string& map = m_Targets.m_Outputs[vNEFrameTargets::ELocation::eMotionVector];
    if (!_IsMultisampled()) {
        return map;
    }
    const std::string resolved =
        m_Resources._AcquireRenderTarget("MotionVectorResolved", _DescribeTarget(vTextureFormat::RGBA16F, 1));
    const vNEScope fbo = m_FrameBuffers._PushFBO(resolved, {}, 1);
    vNEPassRenderFullscreen pass;
    pass.m_MaterialName = "PostEffect_ResolveMotionMap";
    pass.m_InstanceTechnique = "PostProcess";
    pass.SetTexture("s_MotionVectorMap", map);
    pass.SetShaderOption("MSAA", static_cast<uint16_t>(m_Algo.MSAASamples));
    m_Passes._AddPass(pass);
    return resolved;
}

// Switches names and swapchain to the second view for as long as the returned scope lives; when
// off, the scope is empty and undoes nothing. Ending it sets the IDs to 0, not to their former
// values, so such scopes must not be nested.
vNEScope vNEMainRendering::_SetHighResView(bool on) {
    if (!on) {
        return {};
    }
    m_Targets.m_ZMapCopy.clear();
    m_Resources._PushSuffix("HighRes").Keep();
    m_State.m_SwapchainID = 1;
    m_FrameBuffers.m_Stack.SetSwapchainID(1);
    // The scope refers to the frame, which must therefore outlive it. Suffixes pushed in the
    // meantime have to be popped first, since PopSuffix names none.
    return vNEScope([&frame = m_Frame] {
        frame.m_Resources.m_Pool.PopSuffix();
        frame.m_State.m_SwapchainID = 0;
        frame.m_FrameBuffers.m_Stack.SetSwapchainID(0);
    });
}
