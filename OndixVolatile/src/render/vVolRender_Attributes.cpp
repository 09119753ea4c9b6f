/*
 * Turns changes of attributes and modes into shader flags, tracker state and sort values that
 * later draws pick up. The settings go to m_ShaderFlags, m_Tracker or the batcher's m_Sort, and
 * MarkMaterialDirty makes the next set-up notice what its material depends on. SetMark also has
 * the batcher generate what it has collected so far. Calls that begin and end something must be
 * paired, as with SetRepViewMode, SetPolygonMode and the colour stack. The scratch buffers at the
 * end are static and shared by every render.
 */
#include <Arbor/KelColorMap.h>
#include <Arbor/KelPooledDisplayList.h>
#include <Arbor/KelSupport.h>
#include <Arbor/KelViewMode.h>
#include <Arbor/KelVisuSettings.h>
#include <Kiln/vPushContext.h>
#include <OndixKernel/vSystem.h>

#include <algorithm>
#include <bit>
#include <cstdlib>
#include <numeric>

#include "batching/vVolBatcher.h"
#include "render/vVolRender.h"

// --- Inherited attributes and layers ---

void vVolRender::InheritAttributes(const KelGraphicAttributeSet* attributes, uint32_t flags) {
    if (!attributes) {
        return;
    }
    constexpr uint32_t kTurnOn = 0x100;
    constexpr uint32_t kTurnOff = 0x200;
    const uint32_t bits = m_State.m_AttributeBits;
    const uint32_t type = m_State.m_ElementType;
    const bool isSurface = (type >= eDLVolume && type <= eDLTranspar) || type == eSparseTexture;
    uint32_t flag = 0;
    // Of several set bits one counts: 0x10 comes first, then 0x1 if the element is a surface, then
    // 0x8. With bits 0x9 a surface gets eVolOtherSpaceSurface and another element eVolOtherSpaceB.
    if (bits & 0x10) {
        flag = eVolOtherSpaceA;
    } else if ((bits & 0x1) && isSurface) {
        flag = eVolOtherSpaceSurface;
    } else if (bits & 0x8) {
        flag = eVolOtherSpaceB;
    }
    // If both requests are set, turning off wins. Without either the flags stay and the material
    // isn't marked.
    if (flag && (flags & (kTurnOn | kTurnOff))) {
        m_ShaderFlags = flags & kTurnOff ? m_ShaderFlags & ~flag : m_ShaderFlags | flag;
        MarkMaterialDirty();
    }
    KelDrawRender::InheritAttributes(attributes, flags);
}

void vVolRender::SetCurrentAttribute(const KelGraphicAttributeSet& attributes) {
    KelDrawRender::SetCurrentAttribute(attributes);
    if (_Has2DDepth()) {
        _Update2DDepth();
    } else {
        m_2DDepth = 0;
    }
}

void vVolRender::_Update2DDepth() {
    // The layer number sits in bits 8 to 11 and is centred on 4: with a base of 0 and the number
    // 6, layer is 2, the key 4, m_2DDepth 0.2 and the reference 0.3.
    const int layer = m_State.m_LayerBase - 4 + static_cast<int>(m_State.m_AttributeBits >> 8 & 0xF);
    // 0, -1, 1, -2, 2 ...
    m_LayerKey = 2 * static_cast<uint32_t>(std::abs(layer)) - (layer < 0 ? 1 : 0);
    if (m_LayerKey >= m_LayerDrawCounts.size()) {
        m_LayerDrawCounts.resize(std::bit_ceil(m_LayerKey + 2));
    }
    m_2DDepth = 0.1f * static_cast<float>(layer);
    m_2DDepthReference = m_2DDepth + 0.1f;
}

// --- Order of drawing ---

void vVolRender::SetCurrentDepth(float depth) {
    m_CurrentDepth = depth;
}

void vVolRender::SetDrawLayer(uint16_t layer) {
    m_DrawLayer = layer;
}

void vVolRender::SetDrawGeomIndex(uint32_t index) {
    if (!ONK::IsDrawOrderActivated()) {
        return;
    }
    m_DrawGeomIndex = index;
    if (vVolBatcher* const batcher = vVolBatcher::GetInstance()) {
        batcher->m_Sort.m_BranchId = index;
    }
}

void vVolRender::SetDrawPriority(uint16_t priority) {
    if (vVolBatcher* const batcher = vVolBatcher::GetInstance()) {
        vVolSortState& sort = batcher->m_Sort;
        sort.m_Priority = sort.m_Mode == vVolSortState::eAsCalled ? priority : 0;
    }
}

// --- Points and lines ---

void vVolRender::SetPointTypeAttribute(int type) {
    KelDrawRender::SetPointTypeAttribute(type);
    MarkMaterialDirty(eVolSlotMarker);
}

void vVolRender::SetPointSizeAttribute(float size) {
    KelDrawRender::SetPointSizeAttribute(size);
    MarkMaterialDirty(eVolSlotMarker);
}

void vVolRender::SetLineAttributes(int thickness, int lineType) {
    if (!m_Support || !m_Tracker) {
        return;
    }
    KelVizDisplayContext* const context = m_Support->GetDisplayContext();
    // Width and type have locks of their own. Thickness 0 means one pixel before scaling, so with
    // a scale of 2 and no anti-aliasing it gives a width of 2.
    if (!m_State.m_LineWidthLocked) {
        const float pixels =
            context ? context->GetThicknessInPixel(thickness) : KelGetPixelThickness(thickness);
        const float offset = m_Support->GetAntiAliasingMode() ? KelGetAntiAliasingOffset() : 0;
        m_Tracker->SetLineWidth(offset + (thickness ? pixels : 1) * m_Support->GetPointToPixelScale());
    }
    if (!m_State.m_LineTypeLocked) {
        uint16_t pattern = 0, factor = 0, enabled = 0;
        KelGetLinetype(lineType, pattern, factor, enabled, context);
        if (enabled == 1 && lineType >= 2) {
            m_Tracker->SetLineStipple(true, factor, pattern);
        } else {
            m_Tracker->SetLineStipple(false);
        }
    }
}

// --- Modes ---

void vVolRender::SetPolygonOffset(int mode) {
    if (!m_Tracker) {
        return;
    }
    constexpr uint32_t kReapply = 1u << 30;
    constexpr uint32_t kLock = 1u << 29;
    constexpr uint32_t kUnlock = 1u << 28;
    // The upper bits are commands and the rest is a mode. Lock and unlock get through a locked
    // offset; a plain mode is dropped while the lock holds.
    auto value = static_cast<uint32_t>(mode);
    if (value & kLock) {
        m_Tracker->LockPolygonOffset();
        value &= ~kLock;
    } else if (value & kUnlock) {
        m_Tracker->UnlockPolygonOffset();
        // Unlocking together with kReapply drops the rest of the value, so the comparison below
        // finds kReapply alone and the remembered offset comes back.
        value = value & kReapply ? kReapply : value & ~kUnlock;
    } else if (m_Tracker->IsPolygonOffsetLocked()) {
        return;
    }
    if (value == kReapply) {
        m_Tracker->SetPolygonOffsetMode(vVolStateTracker::eRememberedOffset);
    } else if (value < vVolStateTracker::eRememberedOffset) {
        m_Tracker->SetPolygonOffsetMode(value);
    }
}

void vVolRender::SetPolygonMode(int wireframe) {
    // Requests are counted, so nested callers don't end each other's wireframe. Two calls with 1
    // and then two with 0 switch the tracker twice: from 0 to 1 and from 1 to 0. Surplus ends stop
    // at 0.
    int& requests = m_State.m_WireframeRequests;
    const bool wasWireframe = requests > 0;
    requests = std::max(requests + (wireframe ? 1 : -1), 0);
    if (m_Tracker && wasWireframe != (requests > 0)) {
        m_Tracker->SetSolidFill(wasWireframe);
    }
}

void vVolRender::SetAllElementInZMode(int on) {
    KelDrawRender::SetAllElementInZMode(on);
    if (m_Tracker) {
        m_Tracker->SetDepthTest(on != 0);
    }
}

void vVolRender::SetBackFaceCullingMode(int mode) {
    if (m_Tracker) {
        m_Tracker->SetCullMode(mode == 1 ? 2 : 0);
    }
}

void vVolRender::_SetShaderFlag(uint32_t flag, bool on) {
    m_ShaderFlags = on ? m_ShaderFlags | flag : m_ShaderFlags & ~flag;
}

void vVolRender::SetTwoSidedLightingMode(int on) {
    if (m_MaterialPool && (on != 0) != ((m_ShaderFlags & eVolTwoSided) != 0)) {
        _SetShaderFlag(eVolTwoSided, on != 0);
        MarkMaterialDirty();
    }
}

void vVolRender::SetZTestAnnotation(bool on) {
    _SetShaderFlag(eVolZTestAnnotation, on);
}

void vVolRender::SetRepViewMode(uint32_t elementType, int mode) {
    if (!m_Tracker) {
        return;
    }
    // A mode of 0 or more begins a representation and a negative one ends the last begun. The push
    // has to precede _BeginRepViewMode, whose tracker changes PopState then takes back.
    if (mode >= 0) {
        m_Tracker->PushState(vVolStateTracker::eAllStates);
        m_RepViewModes.push_back(_BeginRepViewMode(elementType, static_cast<uint32_t>(mode)));
    } else if (!m_RepViewModes.empty()) {
        const RepViewMode begun = m_RepViewModes.back();
        m_RepViewModes.pop_back();
        // The count of requests isn't part of the tracker, so PopState can't undo it and it is
        // lowered by hand.
        if (begun.m_IsWireframe) {
            SetPolygonMode(0);
        }
        m_Tracker->PopState(vVolStateTracker::eAllStates);
        if (begun.m_SkipsDraws) {
            SkipDraw(eSkipRepViewMode, false);
        }
    }
}

vVolRender::RepViewMode vVolRender::_BeginRepViewMode(uint32_t elementType, uint32_t mode) {
    RepViewMode begun;
    if ((mode & eKelViewWireframe) && elementType != kVolTransparentDialogType) {
        SetPolygonMode(1);
        m_Tracker->SetCullMode(0);
        begun.m_IsWireframe = true;
    }
    if (elementType != eDLVolume && elementType != eDLSkin && elementType != eDLTranspar) {
        return begun;
    }
    const bool isHidden = (mode & eKelViewHiddenLines) != 0;
    // Hidden lines in a scene without them get mask 0, the reverse case 15.
    if (isHidden != ViewMode(eKelViewHiddenLines)) {
        // The representation differs from the rest of the scene.
        m_Tracker->SetWriteMask(isHidden ? 0 : 15);
    } else if (ViewMode(eKelViewWireframeOnMesh) && _PassRequires(vNEFilter::EType::Triangles)) {
        SkipDraw(eSkipRepViewMode, true);
        begun.m_SkipsDraws = true;
    }
    return begun;
}

void vVolRender::SetAlphaTransparency(int on) {
    if (!m_Tracker || !m_Support) {
        return;
    }
    m_Tracker->ApplyBlendFactors(on ? vVolStateTracker::eAlphaBlend : vVolStateTracker::eOpaque);
    // In the main dialog's viewpoint blending and depth test exclude each other, and lighting goes
    // off in both cases.
    if (m_State.m_Viewpoint && m_State.m_Viewpoint->IsMainDialogViewpoint()) {
        m_Tracker->SetDepthTest(!on);
        _SetShaderFlag(eVolLit, false);
        MarkMaterialDirty();
    }
    // Transparent elements are filled even while wireframe is requested; turning transparency off
    // goes back to lines.
    if (m_State.m_WireframeRequests > 0) {
        m_Tracker->SetSolidFill(on != 0);
    }
    if (on) {
        SetViewMode(eKelViewTranslucent, 0);
    } else if (m_Support->ViewMode(eKelViewTranslucent)) {
        SetViewMode(eKelViewTranslucent, 1);
    }
}

// --- Colours ---

void vVolRender::BeginDrawSurfacicRep() {
    constexpr uint32_t kCappedPlanes = eVolClipPlanes | eVolCapping;
    if (m_State.m_ElementType == eDLVolume && (m_ShaderFlags & kCappedPlanes) == kCappedPlanes) {
        MarkMaterialDirty(eVolSlotGeometry);
    }
    m_InSurfacicRep = true;
    ++m_SurfacicRepCount;
    m_ColorIsLatched = false;
}

void vVolRender::EndDrawSurfacicRep() {
    m_InSurfacicRep = false;
}

void vVolRender::SetMark(const KelMark& mark) {
    vDisplayList* const pass = _GetPass();
    vVolBatcher* const batcher = vVolBatcher::GetInstance();
    if (!pass || !batcher) {
        return;
    }
    // What it has collected up to here belongs to the last one.
    const uint32_t sequence = batcher->m_Sort.m_Sequence;
    batcher->Generate(m_PushContext);
    // Restored so that Advance counts from the number before Generate, whatever Generate did to
    // it.
    batcher->m_Sort.m_Sequence = sequence;
    batcher->m_Sort.Advance();
    pass->m_Mark = {.m_Outline = mark.m_Outline, .m_IsOverScene = mark.m_IsOverScene};
    if (mark.m_Color) {
        const KelRurColorf color = *mark.m_Color;
        pass->m_Mark.m_Color =
            m_PushContext->AddMarkColor({color.m_Red, color.m_Green, color.m_Blue, color.m_Alpha});
    }
}

// Inside a surfacic representation the first call fixes the colour, and later calls return it even
// if m_Color has changed since. Outside, each call takes the current m_Color.
const vVolColor& vVolRender::_GetLatchedColor() {
    if (!m_InSurfacicRep || !m_ColorIsLatched) {
        m_LatchedColor = m_Color;
        m_ColorIsLatched = m_InSurfacicRep;
    }
    return m_LatchedColor;
}

void vVolRender::PushColor() {
    m_ColorStack.push_back(m_Color);
}

void vVolRender::PopColor() {
    if (m_ColorStack.empty()) {
        return;
    }
    const vVolColor color = m_ColorStack.back();
    m_ColorStack.pop_back();
    SetColor(color[0], color[1], color[2], color[3]);
    // Without the alpha filter, which the colour has gone through before.
    m_Color = color;
}

// --- Scratch memory ---

namespace {

// The buffer grows but doesn't shrink. Growth clears all of it and may move it, so pointers handed
// out before are then invalid; a request that fits returns what the last user left in it.
template <class T>
T* GetScratch(std::vector<T>& buffer, uint32_t count) {
    if (buffer.size() < count) {
        buffer.assign(count, 0);
    }
    return buffer.data();
}

}  // namespace

// Holds 0, 1, 2 and so on. The numbers are written when the buffer grows, so a caller that changed
// them would spoil the indices of the next.
uint32_t* vVolRender::GetScratchIndices(uint32_t count) {
    static std::vector<uint32_t> s_Buffer;
    if (s_Buffer.size() < count) {
        s_Buffer.resize(count);
        std::iota(s_Buffer.begin(), s_Buffer.end(), 0u);
    }
    return s_Buffer.data();
}

uint32_t* vVolRender::GetScratch32A(uint32_t count) {
    static std::vector<uint32_t> s_Buffer;
    return GetScratch(s_Buffer, count);
}

// A buffer apart from those of A and C, so that three arrays of 32 bits can be in use at once.
uint32_t* vVolRender::GetScratch32B(uint32_t count) {
    static std::vector<uint32_t> s_Buffer;
    return GetScratch(s_Buffer, count);
}

uint16_t* vVolRender::GetScratch16(uint32_t count) {
    static std::vector<uint16_t> s_Buffer;
    return GetScratch(s_Buffer, count);
}

uint32_t* vVolRender::GetScratch32C(uint32_t count) {
    static std::vector<uint32_t> s_Buffer;
    return GetScratch(s_Buffer, count);
}

uint8_t* vVolRender::GetScratch8(uint32_t count) {
    static std::vector<uint8_t> s_Buffer;
    return GetScratch(s_Buffer, count);
}
