/*
 * Draws the marking of highlighted and prehighlighted elements over the finished picture, in one
 * of several styles. _GenerateHighlight reads the data of the asked kind into m_Data, which the
 * other methods read, and then calls the method of each style that is on. Apart from the inverted
 * style, which works on the colours of the picture itself, a style draws the elements into a map
 * and lets post effects or a blend bring that map onto the picture. The map is pushed as the
 * current target in an inner block, and the last step comes after that block, when the picture is
 * the target again.
 */
#include "techniques/vNEHighlight.h"

#include <Arbor/KelSupport.h>
#include <Arbor/l_KelSupport.h>

#include <algorithm>
#include <optional>

#include "generation/vNEMapDrawing.h"
#include "generation/vNEPostEffects.h"
#include "generation/vNETargetCopies.h"
#include "model/vNEPassSwitches.h"
#include "scenepasses/vNEScenePassOptions.h"

// What differs between the two kinds: the name of the map, the type of pass for the switches, and
// the filters that choose the elements.
struct vNEHighlight::vKind {
    const char* m_Map;
    vNEPassFilter::EType m_PassFilter;
    vNEFilter::EType m_Elements;
    vNEFilter::EType m_FirstPolite;
    vNEFilter::EType m_SecondPolite;
};

namespace {

using EFilter = vNEFilter::EType;

constexpr uint32_t s_Inverted = 1;  // mode
constexpr uint32_t s_MaxLevel = 256;
constexpr uint32_t s_TAA = 2;  // smoothing of the finished picture
constexpr const char* s_MultiColor = "MultiColorHighlight";

// What the map of the advanced style is cleared to, so it stands wherever no element was drawn.
constexpr KelRurColorf s_NoElement{1, 0, 0, 1};

// Only exactly 1 counts as on, as in the tests of _GenerateHighlight; a 2 would give 0 here too.
float ToFactor(uint32_t isOn) {
    return isOn == 1 ? 1.0f : 0.0f;
}

KelRurColorf WithAlpha(KelRurColorf color, float alpha) {
    color.m_Alpha = alpha;
    return color;
}

void SetValue(vNEPostEffectDesc& effect, const char* parameter, float value) {
    effect.m_Parameters.SetParamValue(parameter, value, 0);
}

void SetColor(vNEPostEffectDesc& effect, const char* parameter, const KelRurColorf& color) {
    effect.m_Parameters.SetParamColorRGBA(parameter, color, 0);
}

}  // namespace

// Runs for one kind per call. The inverted style exists for prehighlighting only. The polite
// styles take the place of the advanced one, but don't exclude each other: with both on, the
// advanced polite one is drawn last.
void vNEHighlight::_GenerateHighlight(KelSupport& support, EKind kind) {
    // Indexed by EKind, so the rows must keep the order of that enum.
    static constexpr std::array<vKind, 2> s_Kinds = {
        {{"HighlightMap", vNEPassSwitches::eHighlight, EFilter::Highlight, EFilter::HLPoliteFirst,
          EFilter::HLPoliteSecond},
         {"PreHighlightMap", vNEPassSwitches::ePreHighlight, EFilter::PreHighlight, EFilter::PreHLPoliteFirst,
          EFilter::PreHLPoliteSecond}}};

    if (!(kind == eHighlight ? m_Algo.Highlight : m_Algo.PreHighlight)) {
        return;
    }
    // Must come before any of the drawing methods, since they take every colour, size and switch
    // from m_Data.
    m_Data = support.GetLetter()->GetHighlightRendering(kind);
    if (m_Data.m_Mode == s_Inverted && kind == eHighlight) {
        return;
    }
    // Both scopes last until the method returns, so they hold for the passes of each style below.
    const vNEScope filter = m_Stacks._PushPassFilterType(s_Kinds[kind].m_PassFilter);
    const vNEScope noJittering = m_Passes._PushGlobalShaderOption("NoJittering", 1);
    if (m_Data.m_Mode == s_Inverted) {
        _DrawInverted(s_Kinds[kind]);
    }
    const bool isAdvanced = m_Data.m_OutlineOn == 1 || m_Data.m_HaloOn == 1 || m_Data.m_ScanOn == 1;
    if (isAdvanced && m_Data.m_PoliteOn != 1 && m_Data.m_AdvancedPoliteOn != 1) {
        _DrawAdvanced(s_Kinds[kind]);
    }
    if (m_Data.m_PoliteOn == 1) {
        _DrawPolite(s_Kinds[kind]);
    }
    if (m_Data.m_AdvancedPoliteOn == 1) {
        _DrawAdvancedPolite(s_Kinds[kind]);
    }
}

// Takes size and first colour format from the current target, so callers ask for their map before
// they push it; only the sample count is their own choice.
std::string vNEHighlight::_AcquireMap(const std::string& name, uint32_t samples) {
    vNEPassSystemTextureDesc desc = m_FrameBuffers._DescribeLikeCurrentFBO(m_FrameBuffers._GetColorFormat(0));
    desc.m_SampleCount = samples;
    return m_Resources._AcquireRenderTarget(name, desc);
}

vNEPassRenderSceneGraph vNEHighlight::_MakeScenePass(const std::string& technique, const char* effectPass) {
    vNEPassRenderSceneGraph pass;
    pass.SetEffect("NESceneEffectEx", technique, effectPass);
    vNEScenePassOptions(m_Frame)._SetHighlightPassOptions(pass);
    return pass;
}

void vNEHighlight::_DrawScene(const char* technique, const char* effectPass, EFilter filter,
                              const char* option, uint16_t value) {
    vNEPassRenderSceneGraph pass = _MakeScenePass(technique, effectPass);
    pass.AddFilter(filter);
    pass.SetShaderOption(option, value);
    m_Passes._AddPass(pass);
}

// Without MSAA the elements go straight onto the picture. With it, they go onto a multisampled
// copy of the picture, which is then blitted back.
void vNEHighlight::_DrawInverted(const vKind& kind) {
    const auto draw = [&] {
        vNEPassRenderSceneGraph pass = _MakeScenePass("PreHighlight", "XOR");
        pass.AddFilter(kind.m_Elements);
        m_Passes._AddPass(pass);
    };
    if (m_Algo.MSAASamples < 2) {
        draw();
        return;
    }
    vNETargetCopies copies(m_Frame);
    // Name and slice are those of the current target, so they must be read before the map is
    // pushed.
    const std::string picture = m_FrameBuffers._GetColorBufferName(0);
    const uint32_t slice = m_FrameBuffers._GetColorBufferSlice(0);
    const std::string map = _AcquireMap(kind.m_Map + m_Targets.m_MSAASuffix, m_Algo.MSAASamples);
    {
        const vNEScope fbo = m_FrameBuffers._PushFBO(map, "Auto", m_Algo.MSAASamples);
        // The map replaces the picture in the end, so it has to start with the picture's colours,
        // and with the depth of the scene for the elements to be drawn against.
        copies._BlitToCurrentFBO(picture, slice);
        copies._BlitToCurrentFBO(m_Targets.m_SceneDepthMSAA);
        draw();
    }
    copies._BlitToCurrentFBO(map);
}

// Elements, glow and composition all work on the single-sampled map; only the finished map is
// drawn over the picture.
void vNEHighlight::_DrawAdvanced(const vKind& kind) {
    const std::string map = _AcquireMap(kind.m_Map, 1);
    {
        const vNEScope fbo = m_FrameBuffers._PushFBO(map, "Auto", 1);
        m_Passes._ClearAll(s_NoElement, 1.0f, 0);
        _DrawScene("Highlight", "NoXOR", kind.m_Elements, "HighlightAdvanced", 1);
        // Lives outside the if because _Compose still reads the glow; the target may go back to
        // the pool only after that.
        std::optional<vNETemporaryTarget> glow;
        // A level of 0 or 1 would give _DrawGlow no pass to run and leave the target unfilled, so
        // then there is no glow at all.
        if (m_Data.m_Level > 1 && m_Data.m_HaloSize > 0) {
            // One alpha channel is enough for the glow unless the elements have colours of their
            // own to spread.
            glow.emplace(m_Resources.m_Pool, m_FrameBuffers._DescribeLikeCurrentFBO(
                                                 m_Data.m_MultiColor == 1 ? m_FrameBuffers._GetColorFormat(0)
                                                                          : vTextureFormat::A8));
            _DrawGlow(map, glow->GetName());
        }
        // The map is still the current target here, so the effect writes its result into it. An
        // empty name stands for no glow.
        _Compose(glow ? glow->GetName() : std::string());
    }
    vNEMapDrawing(m_Frame)._DrawMap(map, vNEMapDrawing::eAlpha);
}

void vNEHighlight::_DrawGlow(const std::string& map, const std::string& glow) {
    const vNEScope fbo = m_FrameBuffers._PushFBO(glow, "Auto", 1);
    vNEPostEffectDesc effect;
    SetValue(effect, "u_HaloSize", m_Data.m_HaloSize);
    if (m_Data.m_MultiColor == 1) {
        effect.m_Options.emplace_back(s_MultiColor);
    }
    // Runs one pass fewer than the level: level 4 gives passes 1, 2 and 3. The first reads the map
    // of the elements, the later ones go on from what the glow target holds by then.
    for (uint32_t i = 1; i < std::min(m_Data.m_Level, s_MaxLevel); ++i) {
        effect.m_MaterialName = i == 1 ? "PostEffect_Highlight_Glow_FirstPass" : "PostEffect_Highlight_Glow";
        effect.SetTexture("s_EyeMap", i == 1 ? map : "EyeMap");
        vNEPostEffects(m_Frame)._ApplyPostEffect(effect, true);
    }
}

// Switched-off parts aren't left out but weighted with 0: the outline through its alpha, scan and
// halo through their intensity. So one material serves each mix of them, and only the glow calls
// for another.
void vNEHighlight::_Compose(const std::string& glow) {
    vNEPostEffectDesc effect;
    effect.m_MaterialName = "PostEffect_Highlight_Advanced";
    if (!glow.empty()) {
        effect.m_MaterialName = "PostEffect_Highlight_Advanced_MultiPass";
        effect.SetTexture("s_HaloTex", glow);
    }
    KelRurColorf outline = m_Data.m_OutlineColor;
    outline.m_Alpha *= ToFactor(m_Data.m_OutlineOn);
    SetColor(effect, "u_OutlineColor", outline);
    SetColor(effect, "u_ScanEffectColor", m_Data.m_ScanColor);
    SetValue(effect, "u_ScanEffectIntensity", ToFactor(m_Data.m_ScanOn) * m_Data.m_ScanIntensity);
    SetColor(effect, "u_HaloColor", m_Data.m_HaloColor);
    SetValue(effect, "u_HaloIntensity", ToFactor(m_Data.m_HaloOn) * m_Data.m_HaloIntensity);
    SetValue(effect, "u_HaloSize", m_Data.m_HaloSize);
    // Limited like the loop in _DrawGlow, so that the effect is told no more levels than were
    // drawn.
    effect.m_Parameters.SetParamState("u_Level", static_cast<int32_t>(std::min(m_Data.m_Level, s_MaxLevel)),
                                      0);
    effect.SetTexture("s_EyeMap", "EyeMap");
    if (m_Data.m_MultiColor == 1) {
        effect.m_Options.emplace_back(s_MultiColor);
    }
    vNEPostEffects(m_Frame)._ApplyPostEffect(effect, true);
}

// Draws the elements twice into one map: first against cleared depth, then against the depth of
// the picture. The order of the two passes and of the blit between them makes the difference.
void vNEHighlight::_DrawPolite(const vKind& kind) {
    vNETargetCopies copies(m_Frame);
    const std::string map = _AcquireMap(kind.m_Map, 1);
    const std::string drawnMap = _AcquireMap(kind.m_Map + m_Targets.m_MSAASuffix, m_Algo.MSAASamples);
    {
        const vNEScope fbo = m_FrameBuffers._PushFBO(drawnMap, "Auto", m_Algo.MSAASamples);
        // Alpha 0 keeps the places without elements out of the final blend.
        m_Passes._ClearAll(WithAlpha(m_Data.m_PoliteClearColor, 0), 1.0f, 0);
        _DrawScene("PoliteFirstPass", "Default", kind.m_FirstPolite, "HLFirstPolite", 1);
        // Replaces the depth that the first pass left, so the second pass is tested against the
        // scene instead of the elements themselves.
        copies._BlitToCurrentFBO(m_Targets.m_ZMapWithTransparency);
        _DrawScene("PoliteSecondPass", "Default", kind.m_SecondPolite, "HLSecondPolite", 1);
    }
    // Multisampled results are brought into the plain map before it is drawn. Without MSAA nothing
    // is copied, which relies on an empty suffix making both names the same.
    if (m_Algo.MSAASamples > 1) {
        copies._CopyTarget(drawnMap, map);
    }
    vNEMapDrawing(m_Frame)._DrawMap(map, vNEMapDrawing::eAlpha);
}

// Returns exactly 1 when nothing scales the picture, since callers compare with 1. Otherwise the
// larger ratio of both axes counts: 1280 x 720 shown in 1920 x 1080 gives 1.5. An axis without a
// size counts as 1.
float vNEHighlight::_GetViewportRatio() const {
    if (!m_Algo.ResolutionDiffers && m_Algo.DownsamplingMode != RurDownsamplingInfo::eDLSS) {
        return 1.0f;
    }
    const auto getRatio = [&](size_t axis) {
        const float rendered = m_Settings.m_RenderResolution[axis];
        const float viewport = m_Settings.m_ViewportSize[axis];
        return rendered > 0 && viewport > 0 ? viewport / rendered : 1.0f;
    };
    return std::max(getRatio(0), getRatio(1));
}

// Draws the elements over a copy of the main colour buffer, then gives that map and its depth to
// the composing effect, which writes to the picture.
void vNEHighlight::_DrawAdvancedPolite(const vKind& kind) {
    const vNESliceViewNameScope depthOfView(m_Frame, m_Targets.m_ZMapWithTransparency);
    const float ratio = _GetViewportRatio();
    // The map is multisampled only while its pixels match those of the viewport; with another
    // ratio the plain one is used.
    const bool isMultisampled = m_Algo.MSAASamples > 1 && ratio == 1.0f;
    const std::string map =
        isMultisampled ? _AcquireMap(kind.m_Map + m_Targets.m_MSAASuffix, m_Algo.MSAASamples)
                       : _AcquireMap(kind.m_Map, m_FrameBuffers.GetCurrentFBO().GetSize().m_SampleCount);
    std::string depth;
    {
        const vNEScope fbo = m_FrameBuffers._PushFBO(map, "Auto", isMultisampled ? m_Algo.MSAASamples : 1);
        m_Passes._ClearAll(WithAlpha(m_Data.m_PolitenessColor, 1), 1.0f, 0);
        vNETargetCopies(m_Frame)._BlitToCurrentFBO(m_FrameBuffers._GetMainColorBufferName());
        // Cleared after the blit, so that the depth handed on comes from the elements alone.
        m_Passes._ClearDepth(1.0f);
        _DrawAdvancedPoliteElements(kind);
        // The depth target was chosen by "Auto", so its name can only be asked for while the map
        // is current.
        depth = m_FrameBuffers.GetCurrentFBO().GetDepthStencilTarget();
    }
    _ComposeAdvancedPolite(map, depth, ratio);
}

// When lines or markers count, faces and lines go into separate passes with option value 3;
// otherwise one pass with value 2 takes all elements.
void vNEHighlight::_DrawAdvancedPoliteElements(const vKind& kind) {
    if (!_ShowsLinesAndMarkers()) {
        _DrawScene("AdvancedPolite", "Default", kind.m_Elements, "HighlightAdvanced", 2);
        return;
    }
    const auto draw = [&](const std::string& technique, std::initializer_list<EFilter> filters,
                          bool isLines) {
        vNEPassRenderSceneGraph pass = _MakeScenePass(technique, "Default");
        // Keeps both passes to the highlighted elements, while the filters added below choose the
        // sort of geometry.
        pass.AddRequiredFilter(kind.m_Elements);
        pass.SetShaderOption("HighlightAdvanced", 3);
        for (const EFilter filter : filters) {
            pass.AddFilter(filter);
        }
        if (isLines) {
            pass.SetShaderOption("ClippingPlaneShift", 1);
            vNEScenePassOptions(m_Frame)._SetDepthOffsetOptions(pass);
        }
        m_Passes._AddPass(pass);
    };
    // Faces come first, then edges and the rest, which get a shift and depth offset so that they
    // aren't lost in the faces they lie on.
    draw(m_Algo.FragmentDepthOffset || m_Algo.LogDepth ? "AdvancedPolite.NoPolyOff" : "AdvancedPolite",
         {EFilter::Opaque, EFilter::Skin, EFilter::AlphaTest, EFilter::Transparent}, false);
    draw("AdvancedPoliteEdgeOther.NoPolyOff", {EFilter::Edge, EFilter::TransparentEdge, EFilter::Other},
         true);
}

void vNEHighlight::_ComposeAdvancedPolite(const std::string& map, const std::string& depth,
                                          float viewportRatio) {
    const KelRurPoliteData& polite = m_Data.m_PoliteData;
    // Maps 0 to 255 onto 0 to 1: 51 becomes 0.2.
    const auto toFraction = [](uint8_t alpha) { return static_cast<float>(alpha) / 255.0f; };
    vNEPostEffectDesc effect;
    effect.m_MaterialName = "PostEffect_Highlight_Advanced_Polite";
    SetColor(effect, "u_OutlineColor", m_Data.m_PoliteOutlineColor);
    SetValue(effect, "u_FaceThickness", polite.m_FaceThickness);
    SetColor(effect, "u_HaloColor", m_Data.m_PoliteHaloColor);
    SetValue(effect, "u_HaloIntensity", polite.m_HaloIntensity);
    SetColor(effect, "u_PolitnessColor", m_Data.m_PolitenessColor);  // as the shader spells it
    SetValue(effect, "u_VisibleFaceAlpha", toFraction(polite.m_VisibleFaceAlpha));
    SetValue(effect, "u_OccludedAlpha", toFraction(polite.m_OccludedAlpha));
    effect.SetTexture("s_EyeMapHL", map);
    effect.SetTexture("s_ZMapHL", depth);
    // Without a transparency mode the effect gets an option instead of the depth map that includes
    // transparent elements.
    if (m_Algo.TransparencyMode == 0) {
        effect.m_Options.emplace_back("FORCE_Z");
    } else {
        effect.SetTexture("s_ZMap", "ZMapWithTransparency");
    }
    if (_ShowsLinesAndMarkers()) {
        effect.m_Options.emplace_back("HIGHLIGHT_LINE_AND_MARKER_POLITE");
    }
    if (m_Data.m_MultiColor == 1) {
        effect.m_Options.emplace_back(s_MultiColor);
    }
    // Held in a variable so that the options are still set when the effect is applied on the next
    // line.
    const std::array<vNEScope, 2> neighborhood = _PushNeighborhoodOptions(viewportRatio);
    vNEPostEffects(m_Frame)._ApplyPostEffect(effect, true);
}

// Without DLSS, a ratio of 2 gives distance 2 in the map, and 0.5 gives 1 / 0.25 + 1 = 5 in the
// picture. With DLSS, 2 gives 3. At ratio 1, only DLSS or TAA asks for a look around, one pixel
// far. In the remaining case both scopes are empty and no option is set.
std::array<vNEScope, 2> vNEHighlight::_PushNeighborhoodOptions(float viewportRatio) {
    enum ENeighborhood : uint16_t { eNone, eOfMap, eOfPicture };
    ENeighborhood mode = eNone;
    float distance = 0;
    const bool isDLSS = m_Algo.DownsamplingMode == RurDownsamplingInfo::eDLSS;
    if (viewportRatio > 1) {
        mode = eOfMap;
        distance = (isDLSS ? viewportRatio : viewportRatio * 0.5f) + 1;
    } else if (viewportRatio < 1) {
        mode = eOfPicture;
        distance = 1 / (viewportRatio * 0.5f) + 1;
    } else if (isDLSS || m_Algo.PostAAMode == s_TAA) {
        mode = eOfMap;
        distance = 1;
    }
    if (mode == eNone) {
        return {};
    }
    // The cast drops the fraction, so 1.75 becomes 1. The limit keeps the distance of a tiny ratio
    // within 16 bits.
    return {m_Passes._PushGlobalShaderOption("HIGHLIGHT_CHECK_NEIGHBORHOOD_MODE", mode),
            m_Passes._PushGlobalShaderOption("HIGHLIGHT_CHECK_NEIGHBORHOOD",
                                             static_cast<uint16_t>(std::min(distance, 65535.0f)))};
}
