/*
 * Brings maps, files and plain colours into the current frame buffer by full-screen passes, and
 * copies colour and depth into it by blits. _DrawMap first looks the name up in the render target
 * pool and takes it for a file when the pool doesn't know it. _BlitColorAndDepth ends a viewport:
 * it expects the viewport's own buffers on top of the frame buffer stack, pops them and copies
 * them into what lies below. The functions take their destination from the stack, so what is
 * pushed at the call decides where the picture goes.
 */
#include "generation/vNEMapDrawing.h"

#include <Trowel/KelChecks.h>

#include "generation/vNEPostEffects.h"
#include "generation/vNETargetCopies.h"

namespace {

struct vModeNames {
    const char* m_Material;   // for render targets
    const char* m_Technique;  // of "PostEffect_DrawMap", for files
};
// Indexed by vNEMapDrawing::EMode, so the rows must keep its order: eReplace is 2 and takes the
// third row.
constexpr std::array<vModeNames, 4> s_ModeNames = {{
    {"PostEffect_DrawMap", "Alpha"},
    {"PostEffect_DrawMap_AlphaPreMultiplied", "AlphaPreMultiplied"},
    {"PostEffect_DrawMap_Replace", "Replace"},
    {"PostEffect_DrawMap_ReplaceNearest", "ReplaceNearest"},
}};

}  // namespace

// The slice and invertY take effect for render targets only; a file is drawn without them.
void vNEMapDrawing::_DrawMap(const std::string& map, EMode mode, const vRectangle& rectangle, uint32_t slice,
                             bool invertY) {
    vNEPassRenderFullscreen pass;
    pass.m_MaterialName = s_ModeNames[mode].m_Material;
    if (invertY) {
        pass.SetShaderOption("POSTEFFECT_INVERTY", 1);
    }
    if (!_DrawTarget(map, pass, rectangle, slice)) {
        _DrawFile(map, mode, rectangle);
    }
}

// True says that the name belongs to a target, even if its slice was refused and nothing is drawn.
// Otherwise _DrawMap would go on to look for a file of that name.
bool vNEMapDrawing::_DrawTarget(const std::string& map, vNEPassRenderFullscreen pass,
                                const vRectangle& rectangle, uint32_t slice) {
    vNEPassSystemRenderTargetPool& pool = m_Resources.m_Pool;
    const int index = pool.FindIndex(map);
    if (index < 0) {
        return false;
    }
    const vNEPassSystemRenderTarget& target = pool.GetTarget(index);
    if (slice > target.GetSliceNumber()) {
        Check_TRUE_Failed__("iSlice <= renderTarget.GetSliceNumber()", "Invalid source slice for Blit");
        return true;
    }
    // Nobody else may take it as a temporary before it is drawn.
    pool.UseByName(target.GetName());
    // Declared before the frame buffer's scope, so it ends after that one: the target stays
    // reserved until the pass is added.
    const vNEScope use([&] { pool.Release(target.GetName()); });

    pass.AddInput(target.GetName());
    if (target.GetSliceNumber() > 1) {
        pass.SetShaderOption("SOURCE_ARRAY_ID", static_cast<uint16_t>(slice));
    }
    if (target.GetSampleCount() > 1) {
        pass.SetShaderOption("MSAA", 1);
    }
    if (rectangle != s_Whole) {
        pass.m_Coordinates.push_back(rectangle);
    }
    const vNEScope fbo = m_FrameBuffers._PushFBOFromCurrent(vNEFrameBuffers::eColor);
    m_Passes._AddPass(pass);
    return true;
}

void vNEMapDrawing::_DrawFile(const std::string& file, EMode mode, const vRectangle& rectangle) {
    vNEPostEffectDesc desc;
    desc.m_MaterialName = "PostEffect_DrawMap";
    desc.m_InstanceTechnique = s_ModeNames[mode].m_Technique;
    desc.m_Rectangle = rectangle;
    desc.m_Parameters.SetParamTexture("s_SourceTex", KelString(file), 0);
    vNEPostEffects(m_Frame)._ApplyPostEffect(desc, true);
}

void vNEMapDrawing::_DrawColor(const KelRurColorf& color, const vRectangle& rectangle) {
    vNEPassRenderFullscreen pass;
    pass.m_MaterialName = "PostEffect_DrawColor";
    pass.m_InstanceTechnique = "PostProcess";
    pass.m_Parameters.SetParamColorRGBA("u_Color", color, 0);
    pass.m_Coordinates.push_back(rectangle);
    m_Passes._AddPass(pass);
}

void vNEMapDrawing::_BlitColorAndDepth() {
    if (!m_Settings.m_SubViewport) {
        return;
    }
    if (m_State.m_ViewportMode == vNEFrameState::eViewportBuffers) {
        // Must come before the copy, or the viewport's buffers would be source and destination at
        // once.
        m_FrameBuffers.m_Stack._PopFBO();
        if (m_Settings.IsMobile()) {
            // Mobile frames get the colour only, drawn with a rectangle in fractions. The blit
            // below also copies depth and counts in pixels: half of a target 1000 wide is 0.5 here
            // and 500 there.
            _DrawMap(m_Targets.m_ViewportColor, eReplace, m_Settings.m_NormalizedViewport);
        } else {
            _Blit(m_Targets.m_ViewportColor, m_Targets.m_ViewportDepth, m_Settings.m_Viewport);
        }
    }
    m_State.m_ViewportMode = vNEFrameState::eWholeTarget;
}

void vNEMapDrawing::_BlitColorAndDepthTo(const std::string& color, const std::string& depth,
                                         const std::string& colorResolve, const std::string& depthResolve,
                                         const vRectangle& rectangle) {
    if (colorResolve.empty() || depthResolve.empty()) {
        _Blit(color, depth, rectangle);
        return;
    }
    {
        // The resolve targets are current only within this block. They must be popped before
        // _Blit, which would otherwise copy them onto themselves.
        const vNEScope fbo = m_FrameBuffers._PushFBO(colorResolve, depthResolve, 1);
        vNETargetCopies copies(m_Frame);
        copies._BlitToCurrentFBO(color);
        copies._BlitToCurrentFBO(depth);
    }
    _Blit(colorResolve, depthResolve, rectangle);
}

void vNEMapDrawing::_Blit(const std::string& color, const std::string& depth, const vRectangle& rectangle) {
    const auto [x0, y0, x1, y1] = rectangle;
    const auto add = [&](const char* name, const std::string& source, const std::string& destination,
                         uint32_t slice) {
        // A source that the pool doesn't know adds no pass, so colour can be copied without depth.
        if (m_Resources.m_Pool.FindIndex(source) < 0) {
            return;
        }
        vNEPassBlit pass(name, false, false);
        pass.m_Source = source;
        pass.m_Destination = destination;
        pass.m_DestinationSlice = slice;
        // The size is that of the destination, so nothing is scaled: {100, 50, 500, 350} reads {0,
        // 0, 400, 300}.
        pass.m_SourceZone = {0, 0, x1 - x0, y1 - y0};
        pass.m_DestinationZone = rectangle;
        m_Passes._AddPass(pass);
    };
    const vNEPassSystemFBO& fbo = m_FrameBuffers.GetCurrentFBO();
    add("Blit Color", color, m_FrameBuffers._GetColorBufferName(0), m_FrameBuffers._GetColorBufferSlice(0));
    add("Blit Depth", depth, fbo.GetDepthStencilTarget(), static_cast<uint32_t>(fbo.GetDepthStencilSlice()));
}
