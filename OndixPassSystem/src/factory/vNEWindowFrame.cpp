/*
 * Appends the passes of one technique group for a graphic window, in the order in which they are
 * to run. The entry point first has the algorithm properties decided, since the steps after it
 * branch on m_Algo, then draws either the saved picture or the whole scene, and ends with the
 * photo, the debug views and the blit. Drawing the scene fans out by headset, stereo and
 * single-pass settings to other generators. Texture names in m_Targets carry results from step to
 * step, so a step that replaces a name must stand before those that read the new one.
 */
#include "factory/vNEWindowFrame.h"

#include <Anvil/vBackendManager.h>
#include <Arbor/KelRurAlgo.h>
#include <Arbor/KelSupport.h>
#include <Arbor/l_KelSupport.h>
#include <Plinth/KelGraphicWindow.h>
#include <Plinth/RurImmersiveData.h>

#include <algorithm>

#include "factory/vNEAlgorithmDecisions.h"
#include "factory/vNEHMDComposition.h"
#include "factory/vNEMainRendering.h"
#include "factory/vNEStereoViews.h"
#include "generation/vNEMapDrawing.h"
#include "generation/vNETargetCopies.h"
#include "model/vNEPassDevice.h"
#include "scenepasses/vNEAuxiliaryMaps.h"
#include "scenepasses/vNEClippingPasses.h"
#include "scenepasses/vNECustomPasses.h"
#include "scenepasses/vNEOcclusion.h"
#include "scenepasses/vNERayTracedScene.h"
#include "scenepasses/vNEScenePasses.h"
#include "techniques/vNEDebugViews.h"
#include "techniques/vNEHashGridAO.h"
#include "techniques/vNEHighlight.h"
#include "techniques/vNELighting.h"
#include "techniques/vNEProceduralIBL.h"
#include "techniques/vNEShadowMaps.h"
#include "techniques/vNEVoxelAOPasses.h"

using vTechnique = vNEPassSystemFactory::vTechnique;

namespace {

// The copies to Direct3D start from this pass; a caller that needs another card or slice sets it
// on the result before adding it.
vNEPassBlit MakeCopy(const char* name, const std::string& source, const std::string& destination) {
    vNEPassBlit pass(name, false, true);
    pass.m_Source = source;
    pass.m_Destination = destination;
    return pass;
}

}  // namespace

void vNEWindowFrame::_GenerateWindowTechnique(vTechnique::EType technique, KelSupport& support) {
    const char* const name = vNEPassSystemFactory::GetTechniqueName(technique);
    if (technique == vTechnique::eGPGPU) {
        m_Passes._BeginPassGroup(name);
        // Held until the return, so that the compute pass is added under the colour mode of this
        // support.
        const vNEScope colorMode = m_Frame._PushColorModeOf(support);
        _RunComputeWork();
        return;
    }
    const bool dynamic = technique == vTechnique::eDynamic;
    // Must precede the reads of m_Algo below, as it is filled anew for each group. The compute
    // group has returned by now, so its work can't count on m_Algo describing it.
    vNEAlgorithmDecisions(m_Frame)._ComputeAlgoProperties(support, dynamic);
    // In stereo the sprite technique yields no group at all, because this return comes before
    // _BeginPassGroup.
    if (m_Algo.StereoMode != 0 && technique == vTechnique::eSprite) {
        return;
    }
    m_Passes._BeginPassGroup(name);
    // The matching end pass hangs on the same flag just before the group closes, so m_Algo.TechViz
    // must keep its value in between or the pair is broken.
    if (m_Algo.TechViz) {
        m_Passes._AddPass(vNEPassTechViz(vNEPassTechViz::BeginMainViewpoint));
    }
    _SynchronizeSensors(support);
    m_Targets.m_CurveClippingData = "CurveClippingData";
    // Reset for each group, so that curve clipping counts as not yet generated when the scene
    // starts.
    m_State.m_CurveClippingGenerated = false;
    _RunComputeWork();
    vNELighting(m_Frame)._DeclareIBLTextures(support);
    if (technique == vTechnique::eSprite) {
        _DrawSavedPicture(support);
    } else {
        _DrawScene(support, dynamic);
    }
    // When the eyes have a frame buffer each, this composes the photo twice, the second time with
    // the right eye's frame buffer pushed.
    m_Frame._ForEachEye([&] { _ComposePhoto(support); });
    _DrawDebugViews(support, technique);
    vNEMapDrawing(m_Frame)._BlitColorAndDepth();
    if (support.GetLetter()->IsProfilingOn()) {
        vNEScenePasses(m_Frame)._GenerateProfilingPass(support);
    }
    if (m_Algo.TechViz) {
        m_Passes._AddPass(vNEPassTechViz(vNEPassTechViz::EndMainViewpoint));
    }
    m_Passes._EndPassGroup();
}

// The whole work of the compute group; the other groups run it too, before they draw anything.
void vNEWindowFrame::_RunComputeWork() {
    vNEPassGPGPU pass;
    pass.AddFilter(vNEFilter::EType::GPGPU);
    m_Passes._AddPass(pass);
}

// Waiting for the headset wins over the asynchronous update: if XROther or XROpenXR is set,
// SensorUpdate isn't looked at. The XRSLI bit alone doesn't count as a headset here, since 4 & (1
// | 2) is 0.
void vNEWindowFrame::_SynchronizeSensors(const KelSupport& support) {
    if (m_Algo.XRMode & (vNEAlgoProperties::XROther | vNEAlgoProperties::XROpenXR)) {
        vNEPassOpenVRWaitGetPoses pass("OpenVR WaitGetPoses");
        // The mode is narrowed to eight bits and then capped: 1 stays 1, 5 becomes 2.
        pass.m_SensorMode = std::min<uint8_t>(support.GetLetter()->GetSensorMode(), 2);
        m_Passes._AddPass(pass);
    } else if (m_Algo.SensorUpdate) {
        m_Passes._AddPass(vNEPassSensorUpdate("Sensor Asynchronous Update"));
    }
}

// Sprites lie over the scene, which needn't be drawn again.
void vNEWindowFrame::_DrawSavedPicture(KelSupport& support) {
    const l_KelSupport& letter = *support.GetLetter();
    // Without this flag the sprite group gets none of the passes below, while the caller's photo
    // and debug steps still follow.
    if (!letter.GetStayReadyForSpriteFlag()) {
        return;
    }
    vNEAuxiliaryMaps(m_Frame)._BeginViewportRendering(vNEFrameState::eViewportBuffers);
    // Both names change, so that _GetMainColorBufferName gives the saved picture with and without
    // MSAA.
    m_Targets.m_MainColor = m_Targets.m_MainColorMSAA = m_Targets.m_SpriteColor;
    vNETargetCopies copies(m_Frame);
    // Colour and depth are both put back before the highlight and on-top passes, which draw over
    // this picture and no longer have the scene's own passes before them.
    copies._BlitToCurrentFBO(m_Targets.m_SpriteColor);
    copies._BlitToCurrentFBO(m_Targets.m_SpriteDepth);
    vNEClippingPasses(m_Frame)._GenerateSectionAndClipping();
    vNEHighlight highlight(m_Frame);
    highlight._GenerateHighlight(support, vNEHighlight::eHighlight);
    highlight._GenerateHighlight(support, vNEHighlight::ePreHighlight);
    vNEScenePasses(m_Frame)._GenerateOnTopPasses(support);
    const auto& [width, height] = m_Settings.m_ViewportSize;
    // The size test also guards the divisions below against a viewport of zero width or height.
    if (letter.GetDebugModeFlag(0) && width > 0 && height > 0) {
        static constexpr float s_Size = 20;  // pixels
        // The rectangle is given in fractions of the viewport, so the pixels are divided by its
        // size: at 1920 by 1080, 20 pixels become about 0.0104 and 0.0185, which keeps the mark
        // square on the screen.
        vNEMapDrawing(m_Frame)._DrawColor({1, 0, 0, 1}, {0, 0, s_Size / width, s_Size / height});
    }
}

// The steps up to the custom passes are added once, before the viewport buffers are begun.
// _DrawViews comes last and decides how the scene is spread over eyes and displays, so the maps
// made here serve all of its views.
void vNEWindowFrame::_DrawScene(KelSupport& support, bool dynamic) {
    vNEProceduralIBL(m_Frame)._GenerateProceduralIBL(support);
    vNEShadowMaps(m_Frame)._GenerateShadowMaps(support, true, true, true);
    vNEVoxelAOPasses(m_Frame)._GenerateVoxelMap(support);
    vNECustomPasses(m_Frame)._InjectCustomPasses(support, vNECustomPasses::eBeforeViews);
    vNEAuxiliaryMaps(m_Frame)._BeginViewportRendering(vNEFrameState::eViewportBuffers);
    if (m_Frame.m_RTX.m_AmbientOcclusion) {
        vNERayTracedScene(m_Frame)._GenerateRayTracingScenePass(support, m_Targets.m_AccelerationStructure);
    }
    _DrawViews(support, dynamic);
}

// The order of the tests sets the precedence. A headset mode is taken first, whatever StereoMode
// says; then StereoMode 0 means one view, even if SinglePassStereo is set.
void vNEWindowFrame::_DrawViews(KelSupport& support, bool dynamic) {
    const bool passThrough = m_Algo.SensorUpdate && support.GetLetter()->GetSensorMode() != 0;
    // Declared outside the condition so that the shader option stays pushed until the views are
    // generated. Without pass-through the scope is empty and has nothing to undo.
    vNEScope transition;
    if (passThrough) {
        transition = m_Passes._PushGlobalShaderOption("PassThroughTransition", 1);
    }
    if (m_Algo.XRMode != 0) {
        _DrawHeadsetViews(support, dynamic, passThrough);
    } else if (m_Algo.StereoMode == 0) {
        // The single view has to be declared here for pass-through; the stereo generators are
        // handed the flag instead.
        if (passThrough) {
            vNEPassSensorRootViewDeclaration pass("Declare View NoStereo");
            pass.m_SensorCameraIndex = static_cast<uint32_t>(m_Stacks._GetCurrentCamera());
            m_Passes._AddPass(pass);
        }
        vNEMainRendering(m_Frame)._GenerateMainRendering(support, dynamic);
    } else if (m_Algo.SinglePassStereo) {
        vNEStereoViews(m_Frame)._GenerateStereoSinglePass(support, dynamic, passThrough);
    } else {
        vNEStereoViews(m_Frame)._GenerateStereo(support, dynamic, passThrough);
    }
}

// XRSLI takes precedence over single-pass stereo, and that over the inner displays. Where this
// method leaves the viewport buffers itself, it does so last, after the pictures have been
// submitted or mirrored.
void vNEWindowFrame::_DrawHeadsetViews(KelSupport& support, bool dynamic, bool passThrough) {
    vNEStereoViews stereo(m_Frame);
    if (m_Algo.XRMode & vNEAlgoProperties::XRSLI) {
        _DrawSLIViews(support, dynamic, passThrough);
        _SubmitSLIViews(support);
        stereo._LeaveViewportBuffers();
    } else if (m_Algo.SinglePassStereo) {
        stereo._GenerateStereoSinglePass(support, dynamic, passThrough);
    } else if (m_Algo.StereoMode == vNEAlgoProperties::StereoInnerDisplays) {
        // The outer displays come first, then the inner ones. Each turn's scope ends with the
        // turn, so the high-resolution setting is undone before the mirror is made.
        for (const bool inner : {false, true}) {
            const vNEScope highRes = vNEMainRendering(m_Frame)._SetHighResView(inner);
            stereo._GenerateStereoHighRes(support, dynamic, inner, passThrough);
        }
        vNEHMDComposition(m_Frame)._GenerateOpenVRMirror(support);
        stereo._LeaveViewportBuffers();
    } else {
        stereo._GenerateStereo(support, dynamic, passThrough);
    }
}

void vNEWindowFrame::_DrawSLIViews(KelSupport& support, bool dynamic, bool passThrough) {
    // One turn covers both eyes, as each card draws its own. With inner displays a second turn,
    // view 1, draws those with the high-resolution view set.
    const uint32_t viewCount = m_Algo.StereoMode == vNEAlgoProperties::StereoInnerDisplays ? 2 : 1;
    for (uint32_t view = 0; view < viewCount; ++view) {
        const vNEScope highRes = vNEMainRendering(m_Frame)._SetHighResView(view != 0);
        vNEStereoViews(m_Frame)._GenerateViveSLIVR(support, dynamic, view, passThrough);
    }
    std::string& occlusionDepth = m_Targets.m_OcclusionDepth[0];
    // The name doubles as a flag. If it is empty it stays so, and _SubmitSLIViews adds no
    // occlusion pass; otherwise it is redirected to the left eye's depth, which both cards have
    // drawn into.
    occlusionDepth = occlusionDepth.empty() ? std::string() : m_Targets.m_Stereo.m_Depth[0];
}

// Each card has drawn its eye into the left one's targets.
void vNEWindowFrame::_SubmitSLIViews(const KelSupport& support) {
    vNEStereoTargets& targets = m_Targets.m_Stereo;
    // These are references into m_Targets: when a Direct3D copy replaces the name below, later
    // readers of the targets get the copy as well.
    std::string& color = targets.m_Color[0];
    std::string& highResColor = targets.m_HighResColor[0];
    if (!m_Targets.m_OcclusionDepth[0].empty()) {  // a scene that ends early keeps none
        // The colour name still stands for the drawn target here. After the swap below it would
        // stand for the Direct3D copy.
        vNEOcclusion(m_Frame)._AddOcclusionPass(support, color, vNEOcclusion::eWindow,
                                                m_Stacks._GetCurrentCamera());
    }

    const auto* const window = KelSysDynamicCast<KelGraphicWindow>(&support);
    // Either pointer may be null. Then no mirror pass is added and the picture is submitted
    // through OpenVR.
    const RurImmersiveData* const immersive = window ? window->GetImmersiveData() : nullptr;
    const bool isOpenXR = immersive && immersive->IsOpenXRActivated();
    if (immersive && immersive->IsHMDMirroringActivated()) {
        m_Passes._AddPass(vNEPassOpenVRMirror(color, {}, color, true, false));
    }
    if (_NeedsD3D11Textures()) {
        color = _CopyToD3D11TextureSLI(color);
        if (m_Algo.StereoMode == vNEAlgoProperties::StereoInnerDisplays) {
            // The copy is described after the current frame buffer, so the high-resolution view is
            // set while the inner picture is copied, and only then.
            const vNEScope highRes = vNEMainRendering(m_Frame)._SetHighResView(true);
            highResColor = _CopyToD3D11TextureSLI(highResColor);
        }
    }
    // Only the left names are filled in: both cards use the same ones, and m_SLI tells the pass
    // so. The names are read after the copies above, so that the pass gets the Direct3D textures
    // where those are needed.
    vNEPassOpenVRSubmit pass(isOpenXR ? "OpenXR Submit" : "OpenVR Submit");
    pass.m_Left = color;
    pass.m_DepthLeft = targets.m_Depth[0];
    pass.m_LeftHighRes = highResColor;
    pass.m_DepthLeftHighRes = targets.m_HighResDepth[0];
    pass.m_SLI = true;
    pass.m_UseOpenXR = isOpenXR;
    pass.m_UseVarjo = m_Algo.StereoMode == vNEAlgoProperties::StereoInnerDisplays;
    m_Passes._AddPass(pass);
}

// Puts the picture into a photograph.
void vNEWindowFrame::_ComposePhoto(const KelSupport& support) {
    if (!support.GetLetter()->IsAlgoActivated(KelRurAlgo::ePhotoComposition)) {
        return;
    }
    // The current picture must be saved first, because the photo then replaces the colour buffer.
    // The saved copy is blended over the photo by its alpha, hence a format that has an alpha
    // channel.
    const std::string picture =
        m_Resources._AcquireRenderTarget({}, m_FrameBuffers._DescribeLikeCurrentFBO(vTextureFormat::RGBA8));
    vNETargetCopies(m_Frame)._CopyColorBufferTo(picture);
    vNEMapDrawing drawing(m_Frame);
    drawing._DrawMap("TexturePhoto.png", vNEMapDrawing::eReplace);
    drawing._DrawMap(picture, vNEMapDrawing::eAlpha);
}

void vNEWindowFrame::_DrawDebugViews(KelSupport& support, vTechnique::EType technique) {
    const vNEPassSystemFactory::RTXAlgoProperties& rtx = m_Frame.m_RTX;
    if (rtx.m_HashGridAO || rtx.m_HashGridShadows || rtx.m_HashGridAOWithIBL) {
        vNEHashGridAO(m_Frame)._GenerateHRTAODebugViews(support);
    }
    vNEDebugViews(m_Frame)._GenerateTextureDebugView(technique, support);
    const uint32_t shadows = support.GetLetter()->GetShadowDebug();
    // The debug value is read by bytes: the pass is added if the top byte or the one below it
    // equals 1. So 0x01000000 and 0x00010000 both add it, while 0x00020000 doesn't.
    if (shadows >> 24 == 1 || (shadows >> 16 & 0xFF) == 1) {
        m_Passes._AddPass(vNEPassDebugShadows({}, {}));
    }
}

// The name derives from the source's, so copies of different sources ask for different textures:
// "Eye" asks for "EyeD3D11". Callers must go on with the name that is returned. The format is that
// of kind 0, which follows the HDR and sRGB state in force, and sliceCount goes into m_Depth.
std::string vNEWindowFrame::_AcquireD3D11Texture(const std::string& source, uint32_t sliceCount) {
    vNEPassSystemTextureDesc desc = m_FrameBuffers._DescribeLikeCurrentFBO(m_FrameBuffers._GetColorFormat(0));
    desc.m_Depth = sliceCount;
    desc.m_D3DInterop = true;
    return m_Resources._AcquireRenderTarget(source + "D3D11", desc);
}

bool vNEWindowFrame::_NeedsD3D11Textures() {
    return vBackendManager::IsAPIForFeature(2, 0);
}

// This only adds the blit. The copy holds the picture once that pass has run, so passes that read
// it must be added later.
std::string vNEWindowFrame::_CopyToD3D11Texture(const std::string& source) {
    const std::string copy = _AcquireD3D11Texture(source, 1);
    m_Passes._AddPass(MakeCopy("GPU0 to D3D11 Texture Copy", source, copy));
    return copy;
}

// Two blits fill one texture of two slices. The first keeps the defaults of MakeCopy; the second
// reads the same source name on GPU 1 and writes slice 1, so that neither eye overwrites the
// other.
std::string vNEWindowFrame::_CopyToD3D11TextureSLI(const std::string& source) {
    const std::string copy = _AcquireD3D11Texture(source, 2);
    m_Passes._AddPass(MakeCopy("GPU0 to D3D11 Texture Copy", source, copy));
    vNEPassBlit other = MakeCopy("GPU1 to D3D11 Texture Copy", source, copy);
    other.m_SourceGPU = 1;
    // A mask, whereas m_SourceGPU is an index: 1 is the lowest bit here, not the card numbered 1.
    other.m_DestinationGPUMask = 1;
    other.m_DestinationSlice = 1;
    m_Passes._AddPass(other);
    return copy;
}
