/*
 * Adds the passes that follow the drawing of the eyes' images: merging them into one picture, or
 * submitting them to the headset with an optional mirror image for the window. Both public methods
 * start with the occlusion pass; on the way to the headset they then draw the mirror image and
 * hand its name through vMirror to the mirror and submit passes. Targets travel as names, so a
 * copy for Direct3D simply puts another name in place of the first.
 */
#include "factory/vNEHMDComposition.h"

#include <Plinth/KelGraphicWindow.h>
#include <Plinth/RurImmersiveData.h>

#include "factory/vNEWindowFrame.h"
#include "generation/vNEPostEffects.h"
#include "model/vNEPassDevice.h"
#include "scenepasses/vNEOcclusion.h"
#include "vNESettings.h"

void vNEHMDComposition::_GenerateOpenVRSubmit(KelSupport& support, const std::string& left,
                                              const std::string& right, const std::string& depthLeft) {
    // By stereo mode; null where the images aren't merged.
    static constexpr std::array<const char*, 10> s_Variants = {
        nullptr,      nullptr,       "_Gray", "_Color", "_HalfColor",
        "_Optimized", "_SideBySide", nullptr, nullptr,  "_SideBySide"};
    _AddOcclusionPass(support, left, depthLeft);
    // Mode 4, for example, gives "_HalfColor" and so the material
    // PostEffect_StereoMerge_HalfColor, while mode 0 merges nothing. A mode beyond the table's ten
    // entries makes at() throw, so a new mode needs an entry here.
    if (const char* const variant = s_Variants.at(m_Algo.StereoMode)) {
        _MergeImages(variant, left, right);
    }
    if (m_Algo.StereoMode != vNEAlgoProperties::StereoHeadset) {
        return;
    }
    const vMirror mirror = _DrawMirrorImage(support, left);
    // A separate pair of names, since copying replaces them: the submission gets the copies, while
    // the mirror pass and the test view go on with the original images.
    std::array<std::string, 2> images = {left, right};
    _CopyForDirect3D(images);
    _AddMirrorPass(mirror, left, right);
    vNEPassOpenVRSubmit submit("OpenVR Submit");
    submit.m_Left = images[0];
    submit.m_Right = images[1];
    submit.m_Feedback = mirror.m_Image;
    submit.m_UseOpenXR = mirror.m_UseOpenXR;
    m_Passes._AddPass(submit);
    _DrawTestView(left, right);
}

void vNEHMDComposition::_GenerateOpenVRMirror(KelSupport& support) {
    vNEStereoTargets& targets = m_Targets.m_Stereo;
    // The inner views, which were drawn last, have left theirs.
    std::string& rightOcclusion = m_Targets.m_OcclusionDepth[1];
    // An empty name must stay empty, because _AddOcclusionPass takes it as the sign to add
    // nothing; any other is replaced by the right depth of these targets.
    rightOcclusion = rightOcclusion.empty() ? std::string() : targets.m_Depth[1];
    _AddOcclusionPass(support, targets.m_Color[0], targets.m_Depth[0]);
    const vMirror mirror = _DrawMirrorImage(support, targets.m_Color[0]);
    _AddMirrorPass(mirror, targets.m_Color[0], targets.m_Color[1]);
    // From here on m_Targets itself names the copies, so the mirror passes above have to come
    // first to read the original images; the test view below reads the copies.
    _CopyForDirect3D(targets.m_Color);
    _CopyForDirect3D(targets.m_HighResColor);
    vNEPassOpenVRSubmit submit("OpenVR Submit");
    submit.m_Left = targets.m_Color[0];
    submit.m_Right = targets.m_Color[1];
    submit.m_DepthLeft = targets.m_Depth[0];
    submit.m_DepthRight = targets.m_Depth[1];
    submit.m_LeftHighRes = targets.m_HighResColor[0];
    submit.m_RightHighRes = targets.m_HighResColor[1];
    submit.m_DepthLeftHighRes = targets.m_HighResDepth[0];
    submit.m_DepthRightHighRes = targets.m_HighResDepth[1];
    submit.m_Feedback = mirror.m_Image;
    submit.m_UseOpenXR = mirror.m_UseOpenXR;
    submit.m_UseVarjo = true;
    m_Passes._AddPass(submit);
    _DrawTestView(targets.m_Color[0], targets.m_Color[1]);
}

void vNEHMDComposition::_AddOcclusionPass(KelSupport& support, const std::string& left,
                                          const std::string& depthLeft) {
    // Scenes that end early keep no depth for it.
    if (m_Algo.OcclusionCulling && !m_Targets.m_OcclusionDepth[1].empty()) {
        // The right depth was set before the call; only the left one is filled in here.
        m_Targets.m_OcclusionDepth[0] = depthLeft;
        const auto& [leftCamera, rightCamera] = m_Stacks.m_StereoCameras;
        vNEOcclusion(m_Frame)._AddOcclusionPass(support, left, vNEOcclusion::eStereo, leftCamera,
                                                rightCamera);
    }
}

vNEHMDComposition::vMirror vNEHMDComposition::_DrawMirrorImage(KelSupport& support, const std::string& left) {
    vMirror mirror;
    const KelGraphicWindow* const window = KelSysDynamicCast<KelGraphicWindow>(&support);
    if (!window) {
        // Without a window the mirror stays at its defaults, so no mirror pass follows and the
        // submission gets an empty feedback name.
        return mirror;
    }
    // Reserved in any case, so that the temporaries after it keep their numbers when mirroring is switched,
    // and up to the end of the group: the submission reads it too.
    const std::string image =
        m_Resources._AcquireRenderTarget({}, m_FrameBuffers._DescribeLikeCurrentFBO(vTextureFormat::RGBA8));
    const RurImmersiveData* const immersive = window->GetImmersiveData();
    if (!immersive) {
        return mirror;
    }
    mirror.m_SideBySide = immersive->IsHMDMirroringSideBySideActivated();
    // Set even when mirroring is off, as the submission needs it in both cases.
    mirror.m_UseOpenXR = immersive->IsOpenXRActivated();
    if (immersive->IsHMDMirroringActivated()) {
        mirror.m_Image = image;
        const vNEScope fbo = m_FrameBuffers._PushFBO(image, {}, 1);
        vNEPostEffectDesc distortion;
        distortion.m_MaterialName = "PostEffect_FOVDistorsion";
        distortion.m_Parameters.SetParamTexture("s_EyeMap", left, KelRurParameters::s_Constant);
        vNEPostEffects(m_Frame)._ApplyPostEffect(distortion, true);
    }
    return mirror;
}

void vNEHMDComposition::_AddMirrorPass(const vMirror& mirror, const std::string& left,
                                       const std::string& right) {
    if (!mirror.m_Image.empty()) {
        m_Passes._AddPass(vNEPassOpenVRMirror(left, right, mirror.m_Image, false, mirror.m_SideBySide));
    }
}

void vNEHMDComposition::_CopyForDirect3D(std::array<std::string, 2>& images) {
    if (vNEWindowFrame::_NeedsD3D11Textures()) {
        for (std::string& image : images) {
            image = vNEWindowFrame(m_Frame)._CopyToD3D11Texture(image);
        }
    }
}

void vNEHMDComposition::_MergeImages(const char* variant, const std::string& left, const std::string& right) {
    vNEPassRenderFullscreen pass;
    pass.m_MaterialName = std::string("PostEffect_StereoMerge") + variant;
    pass.AddInput(left);
    pass.AddInput(right);
    m_Passes._AddPass(pass);
}

// Shows what the headset gets where there is none.
void vNEHMDComposition::_DrawTestView(const std::string& left, const std::string& right) {
    // Looked up once, at the first call; a later change of the setting has no effect until the
    // program restarts.
    static const bool s_IsOn = vNESettings::IsPresent("IV_OPENVR_TST");
    if (s_IsOn) {
        const vNEScope fbo =
            m_FrameBuffers._PushFBO(m_Targets.m_BackBufferColor, m_Targets.m_BackBufferDepth, 1);
        _MergeImages("_SideBySide", left, right);
    }
}
