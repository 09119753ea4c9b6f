/*
 * Brackets the drawing of a viewpoint and, within it, of one element type after another. BeginDraw
 * takes over the viewpoint's size, winding and 2D scissor, and EndDraw gives the size and the
 * scissor back. BeginDrawDL first returns the tracker to its presets, then _BeginElementState
 * takes the type's entry from s_ElementStates, alters it for view modes, antialiasing and
 * m_AllInZ, and applies it. The calls have to come in matching pairs with the same element type,
 * since each end undoes part of what its begin has set.
 */
#include <Arbor/Kel2DViewpoint.h>
#include <Arbor/KelPooledDisplayList.h>
#include <Arbor/KelSupport.h>
#include <Arbor/KelViewMode.h>
#include <Arbor/KelVisuSettings.h>
#include <OndixBase/vNETextureManager.h>
#include <OndixKernel/vProfiler.h>

#include <algorithm>

#include "render/vVolRender.h"

namespace {

using Tracker = vVolStateTracker;

// AsPreset leaves the mode of the rasterizer preset; the others go through GetCullMode.
enum class Cull : uint8_t {
    AsPreset,
    Never,
    UnlessOff,       // the user's back-face culling mode isn't 0
    UnlessInverted,  // it isn't 2
};
// IfAllowed depends on m_MayOffsetPolygons, which Always disregards.
enum class Offset : uint8_t { Never, IfAllowed, Always };

enum ElementFlag : uint16_t {
    eLit = 0x1,
    eOneSided = 0x2,
    eTwoSided = 0x4,        // when the user wants it
    eMayHideColor = 0x8,    // drawn into depth alone while the host asks for it
    eSmooth = 0x10,         // antialiased lines on antialiased supports,
    eSmoothBlended = 0x20,  // and blended there
    eOverlay = 0x40,
    eFollowsAllInZ = 0x80,  // like all others when everything takes part in the depth test
    eLogic = 0x100,
    eEnablesLogic = 0x200,
    eHas2DDepth = 0x400,  // when the 2D viewpoint has it
};

// How the elements of one type are drawn.
struct ElementState {
    Cull m_Cull = Cull::AsPreset;
    Tracker::BlendPreset m_Blend = Tracker::eOpaque;
    Tracker::DepthPreset m_Depth = Tracker::eDepthTestWrite;
    Offset m_Offset = Offset::Never;
    uint16_t m_Flags = 0;
};

constexpr uint32_t kFirstDialogType = 13;
constexpr uint32_t kLastDialogType = 45;
constexpr uint32_t k2DType = 50;
// As the table is constexpr, an assignment past this size in MakeElementStates fails to compile.
constexpr uint32_t kElementStateCount = 52;

constexpr std::array<ElementState, kElementStateCount> MakeElementStates() {
    using enum Offset;
    using enum Tracker::BlendPreset;
    using enum Tracker::DepthPreset;
    std::array<ElementState, kElementStateCount> states;
    states[0] = states[2] = {Cull::AsPreset, eOpaque, eDepthTestWrite, IfAllowed, eOneSided};
    states[1] = {Cull::UnlessOff, eOpaque, eDepthTestWrite, IfAllowed, eLit | eTwoSided};
    states[eDLVolume] = {Cull::UnlessInverted, eOpaque, eDepthTestWrite, IfAllowed, eLit | eMayHideColor};
    states[eDLSkin] = {Cull::UnlessOff, eOpaque, eDepthTestWrite, IfAllowed,
                       eLit | eTwoSided | eMayHideColor};
    states[eDLAlphaTest] = states[1];
    states[eDLTranspar] = {Cull::Never, eAlphaBlend, eDepthTest, IfAllowed, eLit | eTwoSided | eMayHideColor};
    states[eDLOutline] = {Cull::Never, eOpaque, eDepthTestWrite, IfAllowed, eSmooth | eSmoothBlended};
    states[eSparseTexture] = {Cull::UnlessInverted, eOpaque, eDepthTestWrite, Always, eLit};
    states[eDLEdge] = states[eDLOutline];
    states[eDLEdge2] = {Cull::Never, eOpaque, eDepthWrite, IfAllowed,
                        eSmooth | eSmoothBlended | eFollowsAllInZ};
    states[eDLTransparentEdge] = {Cull::Never, eAlphaBlend, eDepthTest, IfAllowed, eSmooth};
    states[12] = {Cull::Never, eOpaque, eDepthWrite, IfAllowed, 0};
    // Fills the whole range 13 to 45 first; a type in it that is assigned again below takes the
    // later entry, so the order counts.
    for (uint32_t type = kFirstDialogType; type <= kLastDialogType; ++type) {
        states[type] = {Cull::Never, eOpaque, eDepthWrite, Never, eOverlay | eFollowsAllInZ};
    }
    states[kVolTransparentDialogType] = {Cull::Never, eAlphaBlend, eDepthWrite, Never, eSmooth};
    states[eDLDialog2] = {Cull::Never, eOpaque, eDepthTestWrite, Never, 0};
    states[eDLDialog] = {Cull::Never, eOpaque, eNoDepth, Never, 0};
    states[eDLFurtive] = {Cull::Never, eOpaque, eDepthTest, Never, eLogic | eEnablesLogic};
    // Whether the logic operation counts is up to the pass.
    states[eDLFurtive2] = {Cull::Never, eOpaque, eNoDepth, IfAllowed, eLogic};
    states[k2DType] = {Cull::Never, eOpaque, eNoDepth, Never, eSmooth | eSmoothBlended | eHas2DDepth};
    states[eDL2DFirst] = {Cull::Never, eAlphaBlend, eNoDepth, Never, eHas2DDepth};
    return states;
}
constexpr std::array<ElementState, kElementStateCount> s_ElementStates = MakeElementStates();

uint32_t GetCullMode(Cull cull) {
    const int mode = KelGetBackFaceCullingMode();
    // UnlessOff culls in modes 1 and 2 but not in 0, UnlessInverted in 0 and 1 but not in 2. Never
    // yields 0 whatever the mode.
    const bool culls = (cull == Cull::UnlessOff && mode != 0) || (cull == Cull::UnlessInverted && mode != 2);
    return culls ? 2 : 0;
}

}  // namespace

void vVolRender::BeginDraw(KelViewpoint* viewpoint) {
    if (!m_Support || !m_Tracker || !viewpoint) {
        return;
    }
    KelDrawRender::BeginDraw(viewpoint);
    if (KelGetAllZBufferElementMode()) {
        m_State.m_AllInZ = 1;
    }
    int x, y, width, height;
    viewpoint->GetGLViewport(x, y, width, height);
    // Zeros mean that there is no size to restore, which EndDraw checks.
    m_SavedViewportSize = {};
    if (width >= 1 && height >= 1) {
        m_SavedViewportSize = {m_State.m_ViewportWidth, m_State.m_ViewportHeight};
        m_State.m_ViewportWidth = static_cast<float>(width);
        m_State.m_ViewportHeight = static_cast<float>(height);
    } else {
        // What the viewpoint remembers may be the size of another support that shows it, too.
        m_State.m_Viewport = {0, 0, m_State.m_ViewportWidth, m_State.m_ViewportHeight};
    }
    m_ViewportProjections.fill(kNoMatrix);
    if (m_State.m_3DViewpoint) {
        const int mirror = m_Support->GetMirror();
        const bool isMirrored = mirror != 0 && mirror != 3;
        // A negative determinant reverses the winding, as does a mirror. Both at once cancel out,
        // so the comparison below yields true when neither or both apply.
        const bool isInverted = m_State.m_3DViewpoint->GetInverseMatrix().GetDeterminant() < 0;
        m_Tracker->SetWinding(isMirrored == isInverted);
    } else if (m_State.m_2DViewpoint) {
        _ScissorTo2DViewpoint();
    }
}

void vVolRender::_ScissorTo2DViewpoint() {
    KelMathPoint2D upperLeft, lowerRight;
    const int kind = m_State.m_2DViewpoint->GetClippedViewport(upperLeft, lowerRight);
    // An empty result leaves the scissor alone, and EndDraw asks again to know whether to switch
    // it off.
    if (kind == Kel2DViewpoint::eEmpty) {
        return;
    }
    const double scale = kind == Kel2DViewpoint::eToBeTiled ? _GetEnlargement() : 1;
    // Turns the viewpoint's upward y into one from the top: with a picture height of 1000 and a
    // scale of 1, an upper edge at 900 and a lower one at 300 give a top of 100 and a height of
    // 600. Crossed corners give a size of 0, not a negative one.
    _SetScissor(upperLeft.x * scale, (_GetPictureHeight() - upperLeft.y) * scale,
                std::max(lowerRight.x - upperLeft.x, 0.0) * scale,
                std::max(upperLeft.y - lowerRight.y, 0.0) * scale);
}

void vVolRender::EndDraw(KelViewpoint* viewpoint) {
    static const auto s_Scope = ONK::Profiler::RegisterName("vVolRender::EndDraw");
    const ONK::Profiler::vProfiler2 scope(s_Scope);
    if (!m_Support || !m_Tracker || !viewpoint) {
        return;
    }
    m_ShaderFlags &= ~eVolLit;
    // Still zero if BeginDraw found no usable viewport; then the current size stays.
    if (m_SavedViewportSize[0] > 0 && m_SavedViewportSize[1] > 0) {
        m_State.m_ViewportWidth = m_SavedViewportSize[0];
        m_State.m_ViewportHeight = m_SavedViewportSize[1];
    }
    m_SavedViewportSize = {};
    m_ViewportProjections.fill(kNoMatrix);
    KelMathPoint2D first, second;
    if (m_State.m_2DViewpoint &&
        m_State.m_2DViewpoint->GetClippedViewport(first, second) != Kel2DViewpoint::eEmpty) {
        m_Tracker->SetScissorEnable(false);
    }
    if (vNETextureManager* const textures = vNETextureManager::GetInstance()) {
        textures->UpdateChangingTextures();  // with the letters of all texts at once
    }
    KelDrawRender::EndDraw(viewpoint);
}

bool vVolRender::_IsWireframeFor(uint32_t elementType) const {
    const bool isSurface = elementType == eDLVolume || elementType == eDLSkin || elementType == eDLTranspar ||
                           elementType == eSparseTexture;
    // BeginDrawDL and EndDrawDL both ask this, so the answer must not change between them, or the
    // solid fill would stay switched off.
    return isSurface && m_State.m_WireframeRequests > 0 && _HasMain3DViewpoint();
}

void vVolRender::BeginDrawDL(uint32_t elementType) {
    if (!m_Support || !m_Tracker) {
        return;
    }
    KelDrawRender::BeginDrawDL(elementType);
    m_State.m_DrawState &= ~0x00FFF000u;
    // Two-sided lighting is for those that ask for it below, not for what comes after them.
    m_ShaderFlags &= ~(eVolLit | eVolTwoSided | eVolZTestAnnotation | eVol2DDepth);
    m_ShaderFlags |= eVolReceivesShadows | eVolReceivesReflections;
    m_DrawLayer = 1;
    m_DrawGeomIndex = 1;
    MarkMaterialDirty();
    // The rasterizer preset may replace the winding that BeginDraw chose, so it is kept aside here
    // and put back at the end.
    const uint8_t winding = m_Tracker->GetWinding();
    m_Tracker->ApplyRasterizerPreset();
    m_Tracker->SetLineWidth(m_Support->GetPointToPixelScale());
    m_Tracker->ApplyBlendPreset(Tracker::eOpaque);
    m_Tracker->ApplyDepthStencilPreset(Tracker::eDepthTestWrite);
    m_Tracker->SetPolygonOffsetMode(vVolStateTracker::eNoOffset);

    if (elementType < s_ElementStates.size()) {
        _BeginElementState(elementType);
    }
    if (_IsWireframeFor(elementType)) {
        m_Tracker->SetSolidFill(false);
    }
    if (vVolBatcher* const batcher = vVolBatcher::GetInstance()) {
        vVolSortState& sort = batcher->m_Sort;
        sort.m_Priority = 0;
        // Odd layers rise with the type: 9 gives 19, 51 gives 103, and up to type 127 the result
        // fits 8 bits. With 2D depth all types share layer 0.
        sort.m_Layer = static_cast<uint8_t>(_Has2DDepth() ? 0 : 2 * elementType + 1);
        // Without written depths, the later draw is the upper one.
        const bool isGrouping = _Has2DDepth() && elementType == k2DType;
        if (sort.m_IsGrouping != isGrouping) {
            sort.Advance();
            sort.m_IsGrouping = isGrouping;
        }
    }
    m_Tracker->SetWinding(winding);
}

void vVolRender::_BeginElementState(uint32_t elementType) {
    // A copy: the modes below alter it step by step, and only then is it applied to the tracker,
    // so a later step can overrule an earlier one.
    ElementState state = s_ElementStates[elementType];
    const bool isOnlyOrMain = !m_State.m_3DViewpoint || _HasMain3DViewpoint();
    const bool isAntialiased = m_Support->GetAntiAliasingMode() != 0;

    if (elementType == eDLTranspar && m_State.m_WireframeRequests > 0 && isOnlyOrMain) {
        // Fields not named take their defaults, so glass in wireframe is drawn opaque, with depth
        // written, no offset and the preset's culling.
        state = {.m_Flags = eLit | eMayHideColor};
    }
    if ((state.m_Flags & eFollowsAllInZ) && m_State.m_AllInZ) {
        // A dialog type with this flag goes from eDepthWrite to eDepthTestWrite and from no offset
        // to one where allowed.
        state.m_Depth = Tracker::eDepthTestWrite;
        state.m_Offset = Offset::IfAllowed;
    }
    // Smoothed line edges carry their partial coverage as alpha, which shows only when blended.
    if ((state.m_Flags & eSmoothBlended) && isAntialiased) {
        state.m_Blend = Tracker::eAlphaBlend;
    }
    // Lines with alpha
    if (elementType == eDLOutline && !ViewMode(eKelViewHiddenLines) && ViewMode(eKelViewTranslucent)) {
        state.m_Blend = Tracker::eAlphaBlend;
        // The tested depth is kept when everything takes part in the depth test.
        state.m_Depth = m_State.m_AllInZ ? state.m_Depth : Tracker::eDepthWrite;
    }
    if (elementType == kVolTransparentDialogType && ViewMode(eKelViewTranslucent)) {
        state.m_Blend = Tracker::eAlphaBlendAddAlpha;
    }
    if ((state.m_Flags & eHas2DDepth) && m_State.m_2DViewpoint && m_State.m_2DViewpoint->GetDepth()) {
        state.m_Depth = elementType == k2DType ? Tracker::eDepthTestWrite : Tracker::eDepthTest;
        m_ShaderFlags |= eVol2DDepth;
        // Just under 0.1 above m_2DDepth: for 0.3 the reference lies a little below 0.4. EndDrawDL
        // puts it back to kMin.
        m_2DDepthReference = m_2DDepth + 0.1f - ONK::vTConstants<float>::kEpsilon;
    }

    if (state.m_Cull != Cull::AsPreset) {
        m_Tracker->SetCullMode(GetCullMode(state.m_Cull));
    }
    m_Tracker->ApplyBlendPreset(state.m_Blend);
    m_Tracker->ApplyDepthStencilPreset(state.m_Depth);
    if (state.m_Offset == Offset::Always || (state.m_Offset == Offset::IfAllowed && m_MayOffsetPolygons)) {
        m_Tracker->SetPolygonOffsetMode(elementType == eDLTranspar ? vVolStateTracker::eGlassOffset
                                                                   : vVolStateTracker::eFaceOffset);
    }
    if ((state.m_Flags & eSmooth) && isAntialiased) {
        m_Tracker->SetLineAntialiasing(true);
    }
    // Only types with eEnablesLogic switch the operation on here; for the others it is merely
    // chosen.
    if (state.m_Flags & eLogic) {
        constexpr uint32_t kInvert = 10;
        m_Tracker->SetLogicOp(kInvert);
        if (state.m_Flags & eEnablesLogic) {
            m_Tracker->SetLogicOpEnable(true);
        }
    }
    if (state.m_Flags & eMayHideColor) {
        // With hidden lines, surfaces fill only the depth, so that they cover the lines behind
        // them; the highlight variant keeps its colour. Mask 15 lets all four channels through.
        const bool isHidden = ViewMode(eKelViewHiddenLines) && !(m_DrawListMask & eVolDrawHighlightVariant);
        m_Tracker->SetWriteMask(isHidden ? 0 : 15);
    }
    _SetShaderFlag(eVolLit, (state.m_Flags & eLit) != 0);
    m_IsOverlay = (state.m_Flags & eOverlay) != 0;
    if (state.m_Flags & eOneSided) {
        SetTwoSidedLightingMode(0);
    }
    // Left out when m_TwoSided is already set for the only or main viewpoint, and when the user's
    // mode is off.
    if ((state.m_Flags & eTwoSided) && !(m_State.m_TwoSided && isOnlyOrMain) && KelGetTwoSideLightingMode()) {
        SetTwoSidedLightingMode(1);
    }
}

void vVolRender::EndDrawDL(uint32_t elementType) {
    if (!m_Support || !m_Tracker) {
        return;
    }
    KelDrawRender::EndDrawDL(elementType);
    if (elementType == eDLTranspar) {
        m_Tracker->SetCullMode(0);
    } else if (elementType == k2DType || elementType == eDL2DFirst) {
        m_2DDepthReference = ONK::vTConstants<float>::kMin;
    } else if (elementType == kLastDialogType && m_State.m_AllInZ) {
        // With everything in the depth test, the last dialog type leaves eDepthWrite behind, and
        // the face offset where allowed, rather than its own states.
        if (m_MayOffsetPolygons) {
            m_Tracker->SetPolygonOffsetMode(vVolStateTracker::eFaceOffset);
        }
        m_Tracker->ApplyDepthStencilPreset(Tracker::eDepthWrite);
    }
    if (_IsWireframeFor(elementType)) {
        m_Tracker->SetSolidFill(true);
    }
}
