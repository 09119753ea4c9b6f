/*
 * Fills the frame buffer with what lies behind the scene, once for each view. First it chooses a
 * starting picture: a transparent clear, a plain colour, a gradient, or what the back buffer
 * already shows. Then it draws the background elements of the scene graph over it, unless they are
 * turned off. View, eye and camera type decide which slice is written and whether the back buffer
 * is copied again.
 */
#include "scenepasses/vNEBackgroundPasses.h"

#include <Arbor/KelRurInfiniteEnvironment.h>
#include <Arbor/KelSupport.h>
#include <Arbor/l_KelSupport.h>

#include <algorithm>

#include "generation/vNEMapDrawing.h"
#include "generation/vNETargetCopies.h"
#include "model/vNEPassDevice.h"

namespace {

constexpr KelRurColorf s_Transparent(0, 0, 0, 0);

// Whether what lies behind the window shows through.
bool IsTransparentViewer(const l_KelSupport& letter) {
    using vData = KelRurInfiniteEnvironmentExtendedData;
    // Both the environment and its data may be null. The viewer then counts as opaque, and
    // _BeginPicture goes on to its next case.
    const KelRurInfiniteEnvironment* const environment = letter.GetResultInfEnv();
    const vData* const data = environment ? environment->GetData() : nullptr;
    return data && (data->m_Flags & vData::eBackgroundKind) == 2 && letter.GetViewerType() != eKelViewerPlain;
}

}  // namespace

// A transparent background is just a clear: neither a picture nor background elements follow.
void vNEBackgroundPasses::_GenerateBackground(KelSupport& support) {
    if (m_Algo.BackgroundTransparent) {
        m_Passes._ClearAll(s_Transparent, 1.0f, 0);
        return;
    }
    _BeginPicture(support);
    if (m_Algo.Background) {  // otherwise the host's ray tracer shows them
        _DrawBackgroundElements();
    }
}

// The order of the cases matters. Headsets come first, so a mirror image in a headset still gets
// its stencil; a transparent viewer or any other mirror starts empty. A slave window is cleared to
// its colour, and the last case keeps what the back buffer shows.
void vNEBackgroundPasses::_BeginPicture(const KelSupport& support) {
    const l_KelSupport& letter = *support.GetLetter();
    KelRurColorf color(1, 1, 1, 1);
    letter.GetBackgroundColor(color);
    color.m_Alpha = 0;  // nothing is there yet
    if (m_Algo.StereoMode == vNEAlgoProperties::StereoHeadset ||
        m_Algo.StereoMode == vNEAlgoProperties::StereoHeadsetSideBySide) {
        _ClearForHMD(m_State.m_InMirror ? s_Transparent : color);
    } else if (IsTransparentViewer(letter) || m_State.m_InMirror) {
        m_Passes._ClearAll(s_Transparent, 1.0f, 0);
    } else if (m_Settings.m_WindowType == vNEPassSystemFactory::vWindow::eSlaveGraphicWindow) {
        m_Passes._ClearAll(color, 1.0f, 0);
        if (letter.IsGraduatedBackground()) {
            // The background camera holds for the gradient alone and ends with this block.
            const vNEScope camera = m_Stacks._PushCamera(ECamera::Background);
            m_Passes._AddPass(_MakeGradient(color));
        }
    } else {
        _DrawExistingPicture(letter, color);
    }
}

// Builds the pass without adding it, as one caller adds it directly and the other hands it on
// together with a picture. The second colour is the first one made paler: a grey of 0.5 has
// saturation 0, which stays 0, and its lightness rises to 0.65.
vNEPassRenderFullscreen vNEBackgroundPasses::_MakeGradient(const KelRurColorf& color) {
    float hue = 0;
    float saturation = 0;
    float lightness = 0;
    KelConvertFloatRGBToFloatHSL(color.m_Red, color.m_Green, color.m_Blue, hue, saturation, lightness);
    KelRurColorf paler(0, 0, 0, 1);
    KelConvertFloatHSLToFloatRGB(hue, std::max(saturation - 0.1f, 0.0f), lightness + 0.15f, paler.m_Red,
                                 paler.m_Green, paler.m_Blue);
    vNEPassRenderFullscreen pass;
    pass.m_MaterialName = "Ambiance_Background_2DGradient";
    pass.m_InstanceTechnique = "Background";
    // Alpha is set to 1 here because _BeginPicture has set that of the given colour to 0.
    pass.m_Parameters.SetParamColorRGBA("BackGroundColor", {color.m_Red, color.m_Green, color.m_Blue, 1}, 0);
    pass.m_Parameters.SetParamColorRGBA("GraduatedColor", paler, 0);
    pass.SetShaderOption("BACKGROUND_GRADIENT_DOUBLE", 1);
    return pass;
}

// A ground mirror takes the type of its father camera, so the mirror image for the right eye still
// counts as right. This goes up one level. An index out of range gives Viewpoint.
vNEBackgroundPasses::ECamera vNEBackgroundPasses::_GetCameraType() const {
    const auto& cameras = m_Stacks.GetCameras();
    auto index = static_cast<uint32_t>(m_Stacks._GetCurrentCamera());
    if (index < cameras.size() && cameras[index].m_Type == ECamera::GroundMirror) {
        index = cameras[index].m_FatherIndex;
    }
    return index < cameras.size() ? cameras[index].m_Type : ECamera::Viewpoint;
}

void vNEBackgroundPasses::_ClearForHMD(const KelRurColorf& color) {
    vNEPassClear clear;
    clear.m_Color = color;
    // Outside a loop over views m_View is negative, and the slice bound at present is used
    // instead.
    clear.m_Slice =
        m_State.m_View >= 0 ? static_cast<uint32_t>(m_State.m_View) : m_FrameBuffers._GetColorBufferSlice(0);
    m_Passes._AddPass(clear);
    if (m_Algo.ForceZ) {
        return;  // the sky is captured all around, not only where the lenses show it
    }
    vNEPassOpenVRStencil stencil("OpenVR Stencil");
    stencil.m_Eye = _GetCameraType() == ECamera::StereoRight ? 1 : 0;
    m_Passes._AddPass(stencil);
}

// Clears depth and stencil but not the colour, which the picture replaces. The picture is a copy
// of the back buffer, since that can't be read while it is being drawn to.
void vNEBackgroundPasses::_DrawExistingPicture(const l_KelSupport& letter, const KelRurColorf& color) {
    m_Passes._ClearDepthStencil(1.0f, 0);
    const auto slice = static_cast<uint32_t>(std::max(m_State.m_View, 0));
    std::string picture;
    {
        const vNEScope fbo = m_FrameBuffers._PushFBO(m_Targets.m_BackBufferColor, {}, 1, slice, slice);
        // Acquired while the back buffer is bound, so that size and format match it. The right eye
        // asks for the same name and gets the left one's copy, without copying again.
        picture = m_Resources._AcquireRenderTarget(
            "Background", m_FrameBuffers._DescribeLikeCurrentFBO(m_FrameBuffers._GetColorFormat(0)));
        // The right eye draws over what the left one began with.
        if (_GetCameraType() != ECamera::StereoRight) {
            vNETargetCopies(m_Frame)._CopyColorBufferTo(picture);
        }
    }
    // The whole picture, so that the part below the viewport falls into it.
    vNEMapDrawing::vRectangle rectangle = vNEMapDrawing::s_Whole;
    const std::array<float, 4>& viewport = m_Settings.m_NormalizedViewport;
    // Expresses the whole target in units of the viewport. For a viewport from 0.5 to 1 the
    // picture reaches from (0 - 0.5) / 0.5 = -1 to (1 - 0.5) / 0.5 = 1, so its right half falls
    // into the viewport. An axis without size keeps the default.
    for (size_t axis = 0; axis < 2; ++axis) {
        const float begin = viewport[axis];
        const float size = viewport[axis + 2] - begin;
        if (size != 0.0f) {
            rectangle[axis] = (0 - begin) / size;
            rectangle[axis + 2] = (1 - begin) / size;
        }
    }
    if (letter.IsGraduatedBackground()) {  // where nothing has been drawn yet
        const vNEScope camera = m_Stacks._PushCamera(ECamera::Background);
        vNEMapDrawing(m_Frame)._DrawTarget(picture, _MakeGradient(color), rectangle, slice);
    } else {
        vNEMapDrawing(m_Frame)._DrawMap(picture, vNEMapDrawing::eReplace, rectangle, slice);
    }
}

void vNEBackgroundPasses::_DrawBackgroundElements() {
    const vNEScope camera = m_Stacks._PushCamera(ECamera::Background);
    vNEPassRenderSceneGraph pass;
    pass.AddFilter(vNEFilter::EType::Background);
    // The technique has to fit the outputs: with maps attached beside the colour, the variant for
    // several targets is used.
    pass.SetEffect("NESceneEffectEx", m_FrameBuffers._IsMRT() ? "Background.MRT" : "Background", "Default");
    if (m_State.m_IsTile) {
        pass.SetShaderOption("TILING_ACTIVATION", 1);
    }
    if (m_Algo.GroundClipping) {
        pass.SetShaderOption("GROUND_CLIPPING", 1);
    }
    if (m_Stacks._IsConicProjection()) {
        pass.SetShaderOption("PROJECTION_CONIC", 1);
    }
    if (m_Algo.DownsamplingMode == RurDownsamplingInfo::eDLSS) {
        pass.SetShaderOption("MOTION_VECTOR_INFINITE", 1);
    }
    // In mono the view number counts, with a negative one taken as 0; the cast below would turn -1
    // into 65535. In stereo the right eye gives 1 and any other eye 0.
    const int32_t view = m_State.m_Eye == vNEFrameState::eMono ? std::max(m_State.m_View, 0)
                                                               : m_State.m_Eye == vNEFrameState::eRight;
    pass.SetShaderOption("VIEW_ID", static_cast<uint16_t>(view));
    m_Passes._AddPass(pass);
}
