/*
 * Generates the passes for stereo pictures, by running main rendering once for each eye or once
 * for both. A run acquires targets, pushes them and a camera as scopes, and leaves the stacks as
 * they were when the scopes end. The single pass variant draws into two layers, splits the buffers
 * left on the stack into views by eye, and then finishes each eye separately. The eye, the cameras
 * and the target names are shared through m_State, m_Stacks and m_Targets, so the order of pushes,
 * acquisitions and restores matters throughout.
 */
#include "factory/vNEStereoViews.h"

#include <Arbor/KelSupport.h>

#include <list>

#include "factory/vNEHMDComposition.h"
#include "generation/vNEMapDrawing.h"
#include "generation/vNETargetCopies.h"
#include "model/vNEPassDevice.h"

using ELocation = vNEFrameTargets::ELocation;

namespace {

constexpr std::array s_EyeSuffixes = {"_Left", "_Right"};

}  // namespace

bool vNEStereoViews::HasPictureForEachEye(const KelSupport& support) {
    // Starting from 0 makes the answer false if GetStereoMode leaves the value as it is.
    int mode = 0;
    support.GetStereoMode(&mode, nullptr);
    return mode == 1 || mode == 2;
}

void vNEStereoViews::_GenerateStereo(KelSupport& support, bool dynamic, bool declareViews) {
    static constexpr std::array s_Cameras = {ECamera::StereoLeft, ECamera::StereoRight};
    // Takes over the clears that the caller asked for, before the eyes have their own.
    m_Passes._AddPass(vNEPassRenderSceneGraph());

    const bool isHalfWidth = m_Algo.StereoMode == vNEAlgoProperties::StereoSideBySide;
    // Side by side, both eyes share the width of the current buffer: a described width of 1
    // becomes 0.5 for each.
    const float widthScale = isHalfWidth ? 0.5f : 1.0f;
    const bool needsDepth = isHalfWidth || m_Algo.OcclusionCulling ||
                            m_Algo.StereoMode == vNEAlgoProperties::StereoHeadset ||
                            m_Algo.StereoMode == vNEAlgoProperties::StereoHeadsetSideBySide;
    std::array<std::string, 2> colors;
    // "Auto" remains as the depth name of an eye that gets no depth target of its own here.
    std::array<std::string, 2> depths = {"Auto", "Auto"};
    for (size_t eye = 0; eye < 2; ++eye) {
        // Holds for this iteration only. The sum relies on the right eye's value following
        // directly after eLeft.
        const vNESavedValue currentEye(m_State.m_Eye, vNEFrameState::eLeft + static_cast<uint32_t>(eye));
        // Pushed before the targets are acquired, because they are described like the current
        // buffer and so take after the eye's output where there is one.
        const vNEScope output = _PushEyeOutput(eye);
        colors[eye] = _AcquireEyeTarget(std::string("Stereo") + s_EyeSuffixes[eye],
                                        m_FrameBuffers._GetColorFormat(0), widthScale);
        if (needsDepth) {
            depths[eye] = _AcquireEyeTarget(std::string("Depth_Stereo") + s_EyeSuffixes[eye],
                                            m_Settings.m_DepthFormat, widthScale);
        }
        {
            // This block ends before the copy below, so that the eye's output is the current
            // buffer again when the picture is copied.
            const vNEScope fbo = m_FrameBuffers._PushFBO(colors[eye], depths[eye], 1);
            const vNEScope camera = m_Stacks._PushCamera(s_Cameras[eye]);
            if (declareViews) {
                _DeclareView("Declare View Stereo", 0);
            }
            vNEMainRendering(m_Frame)._GenerateMainRendering(support, dynamic);
        }
        if (m_Algo.StereoMode == vNEAlgoProperties::StereoOutputs) {
            _CopyToEyeOutput(eye, colors[eye], depths[eye]);
            // From here on the picture is the one in the output, so the submit below gets that
            // target's name.
            colors[eye] = m_Targets.m_EyeFBOs[eye].GetRenderTarget(0).m_Name;
        }
    }
    vNEHMDComposition(m_Frame)._GenerateOpenVRSubmit(support, colors[0], colors[1], depths[0]);
    _LeaveViewportBuffers();
}

void vNEStereoViews::_GenerateStereoSinglePass(KelSupport& support, bool dynamic, bool declareViews) {
    // Has to be read before the eye cameras are pushed, since each push changes the current
    // camera. Both eyes get this one as their father.
    const int32_t father = m_Stacks._GetCurrentCamera();
    // Stays set until the function returns, because _FinishEye takes each eye's camera from this
    // list.
    const vNESavedValue cameras(m_State.m_ViewCameras,
                                {{ECamera::StereoLeft, father}, {ECamera::StereoRight, father}});
    for (const vNEFrameState::vViewCamera& camera : m_State.m_ViewCameras) {
        // Leaves it in the list of stereo cameras.
        m_Stacks._PushCamera(camera.m_Type, camera.m_Father).End();
    }
    // The pushes above have already ended, so both declarations carry the caller's camera and
    // differ only in their view index.
    if (declareViews) {
        _DeclareView("Declare View Stereo Single Pass", 0);
        _DeclareView("Declare View Stereo Single Pass", 1);
    }

    std::array<vEye, 2> eyes;
    {
        const auto acquire = [&](const char* name, vTextureFormat::Type format) {
            vNEPassSystemTextureDesc desc = m_FrameBuffers._DescribeLikeCurrentFBO(format);
            // One layer for each eye: 0 is the left one and 1 the right one, as _AcquireEyeView
            // selects them.
            desc.m_Depth = 2;
            return m_Resources._AcquireRenderTarget(name, desc);
        };
        const std::string color = acquire("Dummy_Stereo_Color", m_FrameBuffers._GetColorFormat(0));
        const std::string depth = acquire("Dummy_Stereo_Depth", m_Settings.m_DepthFormat);
        // Gives its layers to all that the scene pushes and leaves on it.
        const vNEScope layers = m_FrameBuffers._PushFBO(color, depth, 1);
        // Counted after the layered buffer is pushed, so this is the index of the first buffer
        // that the scene adds. With 3 on the stack by now, the scene's own start at index 3.
        const int firstFBO = m_FrameBuffers.m_Stack.GetFBOCount();
        _DrawSceneOfBothEyes(support, dynamic);
        // Each eye goes on with the names that the scene had. What both share has none of its suffixes.
        m_Resources.m_Pool.SaveSuffix();
        // Saved once for each eye, since each turn of the last loop restores one.
        m_Resources.m_Pool.SaveSuffix();
        m_Resources.m_Pool.Reset();
        // Has to run inside this block, while the buffers that the scene left are still on the
        // stack.
        eyes = _SplitTargets(firstFBO);
    }

    const auto acquire = [&](const std::string& name, vTextureFormat::Type format) {
        vNEPassSystemTextureDesc desc = m_FrameBuffers._DescribeLikeCurrentFBO(format);
        // The eye's picture has one layer and one sample, even where the current buffer has more.
        desc.m_Depth = 1;
        desc.m_SampleCount = 1;
        return m_Resources._AcquireRenderTarget(name, desc);
    };
    // Without HDR output this is kind 0, the same colour format as in the other stereo variants.
    const auto colorKind = m_Algo.HDROutput ? static_cast<int32_t>(m_Algo.HDRMode) : 0;
    for (size_t eye = 0; eye < 2; ++eye) {
        eyes[eye].m_Color = acquire(std::string("Stereo_Color") + s_EyeSuffixes[eye],
                                    m_FrameBuffers._GetColorFormat(colorKind));
        eyes[eye].m_Depth =
            acquire(std::string("Stereo_Depth") + s_EyeSuffixes[eye], m_Settings.m_DepthFormat);
    }
    // A loop of its own, so that the pictures of both eyes are acquired before the first saved
    // suffix is restored.
    for (size_t eye = 0; eye < 2; ++eye) {
        m_Resources.m_Pool.RestoreLastSuffix();
        _FinishEye(support, dynamic, eye, eyes[eye]);
    }
    // No eye's own scene pass has named it. Without a depth of both eyes there is none of the right one.
    auto& [leftOcclusion, rightOcclusion] = m_Targets.m_OcclusionDepth;
    rightOcclusion = leftOcclusion.empty() ? std::string() : eyes[1].m_Depth;
    vNEHMDComposition(m_Frame)._GenerateOpenVRSubmit(support, eyes[0].m_Color, eyes[1].m_Color,
                                                     eyes[0].m_Depth);
    _LeaveViewportBuffers();
}

void vNEStereoViews::_DrawSceneOfBothEyes(KelSupport& support, bool dynamic) {
    // A merged clear would reach only one layer.
    const vNEScope clears = m_Passes._PushClearMerging(false);
    // Matches the two layers of the targets that the caller pushed.
    m_Passes._SetMultiviewSliceCount(2);
    // Ends multiview when the function is left, and before clears may merge again, since scopes
    // end in reverse order.
    const vNEScope views([this] { m_Passes._EndMultiviewSinglePass(); });
    // Draws the scene part only. What follows it runs for each eye in _FinishEye.
    vNEMainRendering(m_Frame)._GenerateMainRendering(support, dynamic, vNEMainRendering::eScene);
}

// Walks the buffers from firstFBO to the top of the stack. It builds each eye's views of them and
// collects the names that main rendering needs to go on with.
std::array<vNEStereoViews::vEye, 2> vNEStereoViews::_SplitTargets(int firstFBO) {
    const std::string& suffix = m_Targets.m_MSAASuffix;
    vNEMainRendering::vTargetNames names;
    // Sorts a target by what its name contains. With a suffix of "_MSAA", for example, "ZMap_MSAA"
    // is noted as multisampled depth and "ZMap" as plain depth. A later match overwrites an
    // earlier one, so the buffer nearest the top of the stack decides.
    const auto record = [&](const std::string& target, const char* kind, std::string& single,
                            std::string& multisampled) {
        if (target.find(kind) != std::string::npos) {
            // An empty suffix would be found in every name, so it has to be ruled out first.
            const bool isMultisampled = !suffix.empty() && target.find(suffix) != std::string::npos;
            (isMultisampled ? multisampled : single) = target;
        }
    };
    std::array<vEye, 2> eyes;
    const vNEPassSystemFBOStack& stack = m_FrameBuffers.m_Stack;
    for (int i = firstFBO; i < stack.GetFBOCount(); ++i) {
        const vNEPassSystemFBO& fbo = stack.GetFBO(i);
        if (fbo.GetRenderTargetCount() > 0) {
            const std::string& color = fbo.GetRenderTarget(0).m_Name;
            record(color, "ColorBufferLDR", names.m_LDR, names.m_LDRMSAA);
            record(color, "ColorBufferHDR", names.m_HDR, names.m_HDRMSAA);
        }
        record(fbo.GetDepthStencilTarget(), "ZMap", names.m_Depth, names.m_DepthMSAA);
        for (size_t eye = 0; eye < 2; ++eye) {
            eyes[eye].m_FBOs.push_back(_SplitFBO(fbo, eye));
        }
    }
    for (size_t eye = 0; eye < 2; ++eye) {
        vNEMainRendering::vTargetNames& own = eyes[eye].m_Names;
        own = names;
        // The same suffixes that _AcquireEyeView appends, so these names refer to the views made
        // above. Both places have to change together.
        for (std::string* const name :
             {&own.m_LDR, &own.m_HDR, &own.m_LDRMSAA, &own.m_HDRMSAA, &own.m_Depth, &own.m_DepthMSAA}) {
            *name += s_EyeSuffixes[eye];
        }
    }
    return eyes;
}

// Replaces each target of the buffer by the eye's view of it. The first colour is kept apart
// because _FinishEye pushes the buffer with it and attaches the others afterwards, in their order.
vNEStereoViews::vEyeFBO vNEStereoViews::_SplitFBO(const vNEPassSystemFBO& fbo, size_t eye) {
    vEyeFBO split;
    split.m_Depth = _AcquireEyeView(fbo.GetDepthStencilTarget(), eye);
    for (const vNEPassSystemFBO::vRenderTarget& target : fbo.GetRenderTargets()) {
        const std::string view = _AcquireEyeView(target.m_Name, eye);
        if (split.m_Color.empty()) {
            split.m_Color = view;
        } else {
            split.m_OtherColors.push_back(view);
        }
    }
    return split;
}

// Makes a target that shows one layer of an existing one. For "ZMap" and eye 1 the result is
// "ZMap_Right", a view of slice 1. A name that the pool does not hold gives an empty string.
std::string vNEStereoViews::_AcquireEyeView(const std::string& target, size_t eye) {
    const vNEPassSystemRenderTargetPool& pool = m_Resources.m_Pool;
    const int index = pool.FindIndex(target);
    if (index < 0) {
        return {};
    }
    // Starts from the description of the layered target, so that format and size agree with it;
    // only the view's fields are set anew.
    vNEPassSystemTextureDesc desc = pool.GetTarget(index).GetDesc();
    desc.m_ViewOf = target;
    desc.m_ViewSliceCount = 1;
    desc.m_ViewFirstSlice = static_cast<uint32_t>(eye);
    // Covers all mip levels of the target, not just the first.
    desc.m_ViewMipCount = desc.m_MipLevels;
    return m_Resources._AcquireRenderTarget(target + s_EyeSuffixes[eye], desc);
}

// From the drawn scene to the eye's picture.
void vNEStereoViews::_FinishEye(KelSupport& support, bool dynamic, size_t eye, const vEye& targets) {
    const vNEScope output = _PushEyeOutput(eye);
    {
        // Lies beneath the scene's buffers, so it becomes the current one once main rendering has
        // popped those.
        const vNEScope fbo = m_FrameBuffers._PushFBO(targets.m_Color, targets.m_Depth, 1);
        for (const vEyeFBO& sceneFBO : targets.m_FBOs) {
            // Main rendering pops them.
            m_FrameBuffers._PushFBO(sceneFBO.m_Color, sceneFBO.m_Depth, 1).Keep();
            for (const std::string& color : sceneFBO.m_OtherColors) {
                // Attaches to the buffer that was just pushed, so it has to follow directly on
                // that push.
                m_FrameBuffers._AttachColorBuffer(color);
            }
        }
        // The scene's maps have a layer for each eye, but effects read a single one.
        std::list<vNESliceViewNameScope> maps;
        {
            // The view is needed only while the slice names are made, whereas the scopes in the
            // list last until the eye is finished.
            const vNESavedValue view(m_State.m_View, static_cast<int32_t>(eye));
            for (std::string* const map :
                 {&m_Targets.m_SceneDepth, &m_Targets.m_SceneDepthMSAA, &m_Targets.m_ZMapWithTransparency,
                  &m_Targets.m_Outputs[ELocation::eNormal], &m_Targets.m_Outputs[ELocation::eMotionVector]}) {
                // A list builds its elements in place and never moves them, so growing it does not
                // disturb the scopes already in it.
                maps.emplace_back(m_Frame, *map);
            }
        }
        const vNESavedValue currentEye(m_State.m_Eye, vNEFrameState::eLeft + static_cast<uint32_t>(eye));
        // The same type and father as when the scene was drawn.
        const vNEFrameState::vViewCamera& viewCamera = m_State.m_ViewCameras[eye];
        const vNEScope camera = m_Stacks._PushCamera(viewCamera.m_Type, viewCamera.m_Father);
        // Goes on where _DrawSceneOfBothEyes stopped: only the post part, on the target names that
        // _SplitTargets collected.
        vNEMainRendering(m_Frame)._GenerateMainRendering(
            support, dynamic, vNEMainRendering::ePost | vNEMainRendering::eGivenTargets, targets.m_Names);
    }
    // The eye's own buffer and camera have been left by now, so the copy finds the output that was
    // pushed at the start.
    if (m_Algo.StereoMode == vNEAlgoProperties::StereoOutputs) {
        _CopyToEyeOutput(eye, targets.m_Color, targets.m_Depth);
    }
}

void vNEStereoViews::_GenerateViveSLIVR(KelSupport& support, bool dynamic, uint32_t view, bool declareViews) {
    const bool isInner = view == 1;
    // Declared outside the condition so that the inner camera stays pushed until the function
    // returns. For the other view it stays empty.
    vNEScope camera;
    if (isInner) {
        camera = m_Stacks._PushCamera(ECamera::ViewpointInnerEye);
    }
    if (declareViews) {
        _DeclareView("Declare View Vive SLI VR", 0);
        _DeclareView("Declare View Vive SLI VR", 1);
    } else {
        // Pushes a camera just long enough to learn its index. The index is read before the scope
        // ends, and the caller's camera is current again afterwards.
        const auto addCamera = [&](ECamera type) {
            const vNEScope eye = m_Stacks._PushCamera(type);
            return m_Stacks._GetCurrentCamera();
        };
        const int32_t left = addCamera(isInner ? ECamera::StereoInnerLeft : ECamera::StereoLeft);
        const int32_t right = addCamera(isInner ? ECamera::StereoInnerRight : ECamera::StereoRight);
        // Only without declared views: the two cameras are noted as the stereo pair and then given
        // as replacements.
        m_Stacks.m_StereoCameras = {left, right};
        m_Stacks._SetReplaceCameras(left, right);
    }

    vNEStereoTargets& targets = m_Targets.m_Stereo;
    // References into the shared targets, so the names acquired below are still there after the
    // return. Only the first element is written, since one pass serves both eyes here.
    std::string& color = (isInner ? targets.m_HighResColor : targets.m_Color)[0];
    std::string& depth = (isInner ? targets.m_HighResDepth : targets.m_Depth)[0];
    color = _AcquireEyeTarget("Stereo_Left", m_FrameBuffers._GetColorFormat(0));
    depth = _AcquireEyeTarget("DepthStereo_Left", m_Settings.m_DepthFormat);
    const vNEScope fbo = m_FrameBuffers._PushFBO(color, depth, 1);
    vNEMainRendering(m_Frame)._GenerateMainRendering(support, dynamic);
}

// Like _GenerateStereo, but the pictures are neither copied nor submitted. Their names stay in
// m_Targets.m_Stereo, in separate members for the inner displays and the others.
void vNEStereoViews::_GenerateStereoHighRes(KelSupport& support, bool dynamic, bool inner,
                                            bool declareViews) {
    static constexpr std::array s_Cameras = {ECamera::StereoLeft, ECamera::StereoRight};
    static constexpr std::array s_InnerCameras = {ECamera::StereoInnerLeft, ECamera::StereoInnerRight};
    vNEStereoTargets& targets = m_Targets.m_Stereo;
    for (size_t eye = 0; eye < 2; ++eye) {
        const vNESavedValue currentEye(m_State.m_Eye, vNEFrameState::eLeft + static_cast<uint32_t>(eye));
        const auto acquire = [&](const char* name, vTextureFormat::Type format) {
            vNEPassSystemTextureDesc desc = m_FrameBuffers._DescribeLikeCurrentFBO(format);
            // The headset's second swap chain has one target; the right eye's is ours.
            desc.m_SwapchainID = inner && eye == 0 ? 1 : 0;
            // The ending keeps the two sets apart: the right eye's colour is "Stereo_Right", and
            // "Stereo_RightHighRes" for the inner display.
            return m_Resources._AcquireRenderTarget(
                std::string(name) + s_EyeSuffixes[eye] + (inner ? "HighRes" : ""), desc);
        };
        std::string& color = (inner ? targets.m_HighResColor : targets.m_Color)[eye];
        std::string& depth = (inner ? targets.m_HighResDepth : targets.m_Depth)[eye];
        color = acquire("Stereo", m_FrameBuffers._GetColorFormat(0));
        depth = acquire("Depth_Stereo", m_Settings.m_DepthFormat);
        const vNEScope fbo = m_FrameBuffers._PushFBO(color, depth, 1);
        const vNEScope camera = m_Stacks._PushCamera((inner ? s_InnerCameras : s_Cameras)[eye]);
        if (declareViews) {
            _DeclareView("Declare View Stereo", 0);
        }
        vNEMainRendering(m_Frame)._GenerateMainRendering(support, dynamic);
    }
}

// Takes whichever camera is current at the call, so a view that belongs to an eye's camera must be
// declared while that camera is pushed.
void vNEStereoViews::_DeclareView(const char* name, uint8_t index) {
    vNEPassSensorRootViewDeclaration pass(name);
    pass.m_SensorCameraIndex = static_cast<uint32_t>(m_Stacks._GetCurrentCamera());
    pass.m_ViewIndex = index;
    m_Passes._AddPass(pass);
}

std::string vNEStereoViews::_AcquireEyeTarget(const std::string& name, vTextureFormat::Type format,
                                              float widthScale) {
    vNEPassSystemTextureDesc desc = m_FrameBuffers._DescribeLikeCurrentFBO(format);
    // Scales the width only; the height stays that of the current buffer.
    desc.m_Width *= widthScale;
    return m_Resources._AcquireRenderTarget(name, desc);
}

bool vNEStereoViews::_ShowsPartOfOutputs() const {
    return m_Algo.StereoMode == vNEAlgoProperties::StereoOutputs &&
           m_State.m_ViewportMode == vNEFrameState::eViewportBuffers;
}

// Where the outputs show more than this viewport, the eyes are drawn at its size instead.
vNEScope vNEStereoViews::_PushEyeOutput(size_t eye) {
    return m_Algo.StereoMode == vNEAlgoProperties::StereoOutputs && !_ShowsPartOfOutputs()
               ? m_FrameBuffers._PushFBO(m_Targets.m_EyeFBOs[eye])
               : vNEScope();
}

// Expects the scope of _PushEyeOutput to be open still. Both ask _ShowsPartOfOutputs, so either
// the output is current already or it is pushed here.
void vNEStereoViews::_CopyToEyeOutput(size_t eye, const std::string& color, const std::string& depth) {
    if (_ShowsPartOfOutputs()) {
        const vNEScope output = m_FrameBuffers._PushFBO(m_Targets.m_EyeFBOs[eye]);
        // Puts the picture into this viewport's rectangle of the output, which is larger than the
        // picture.
        vNEMapDrawing(m_Frame)._BlitColorAndDepthTo(color, depth, {}, {}, m_Settings.m_Viewport);
        return;
    }
    vNETargetCopies copies(m_Frame);
    copies._BlitToCurrentFBO(color);
    copies._BlitToCurrentFBO(depth);
}

void vNEStereoViews::_LeaveViewportBuffers() {
    // In the other stereo modes the viewport buffers stay in place.
    const bool showsEyesElsewhere = m_Algo.StereoMode == vNEAlgoProperties::StereoOutputs ||
                                    m_Algo.StereoMode == vNEAlgoProperties::StereoHeadset ||
                                    m_Algo.StereoMode == vNEAlgoProperties::StereoInnerDisplays;
    if (showsEyesElsewhere && m_State.m_ViewportMode == vNEFrameState::eViewportBuffers) {
        // The stack and the mode have to change together. As the mode is no longer
        // eViewportBuffers afterwards, a second call does not pop another buffer.
        m_FrameBuffers.m_Stack._PopFBO();
        m_State.m_ViewportMode = vNEFrameState::eViewportRectangle;
    }
}
