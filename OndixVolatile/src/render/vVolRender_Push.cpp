/*
 * Draws one pass: it turns the requirements and filters of the current display list into a mask of
 * what to draw, picks the viewpoints the pass is meant for and sends their elements out type by
 * type. Push must read the pass first, because m_DrawListMask then steers both the choice of
 * viewpoints and the drawing. The polite and on-top steps travel beside it as PassSteps. Each
 * viewpoint is framed by BeginDraw and EndDraw and each drawn type or run of 2D types by
 * BeginDrawDL and EndDrawDL. A batcher, if there is one, generates its draws before EndDraw.
 */
#include <Arbor/Kel3DViewpoint.h>
#include <Arbor/KelPooledDisplayList.h>
#include <Arbor/KelSupport.h>
#include <Arbor/KelViewMode.h>
#include <Arbor/KelVisuSettings.h>
#include <Arbor/RurPrimitive.h>
#include <Arbor/l_KelSupport.h>
#include <Kiln/vPassSystemRuntime.h>
#include <Kiln/vPushContext.h>
#include <OndixKernel/vProfiler.h>
#include <OndixKernel/vSystem.h>
#include <Trowel/KelChecks.h>

#include <algorithm>
#include <string_view>

#include "frame/vVolCullingFrame.h"
#include "render/vVolRender.h"

using ONK::Profiler::RegisterName;
using ONK::Profiler::vProfiler2;

namespace {

// What a filter asks for besides its mask. _ReadPass collects these bits over all filters of the
// pass, and a rule that replaces the mask does not remove effects found earlier.
enum FilterEffect : uint32_t {
    eFurtiveLook = 0x1,
    ePoliteLook = 0x2,
    eIsOnTop = 0x4,
    eIsPoliteFirst = 0x8,
    eIsPoliteSecond = 0x10,
    // Takes the variant of the highlight, or of the pre-highlight.
    eHasHighlightVariant = 0x20,
    eHasPreHighlightVariant = 0x40,
};

// What a pass draws because of one of its filters.
struct FilterRule {
    vNEFilter::EType m_Filter;
    uint32_t m_Mask;
    uint32_t m_Effects = 0;
    bool m_Replaces = false;  // what earlier filters asked for
};

// The whole masks take shadow and reflection casters too, whatever the pass requires.
constexpr FilterRule s_FilterRules[] = {
    {vNEFilter::EType::Opaque, eVolDrawOpaque},
    {vNEFilter::EType::Skin, eVolDrawSkin},
    {vNEFilter::EType::AlphaTest, eVolDrawAlphaTest},
    {vNEFilter::EType::Edge, eVolDrawEdge},
    {vNEFilter::EType::Transparent, eVolDrawTransparent},
    {vNEFilter::EType::TransparentEdge, eVolDrawTransparentEdge},
    {vNEFilter::EType::Other, eVolDrawOther},
    {vNEFilter::EType::Furtive, eVolDrawFurtive, eFurtiveLook},
    {vNEFilter::EType::HLPoliteFirst, eVolDrawHighlight, eIsPoliteFirst},
    {vNEFilter::EType::PreHLPoliteFirst, eVolDrawPreHighlight, ePoliteLook | eIsPoliteFirst},
    {vNEFilter::EType::GPGPU, eVolDrawGPGPU},
    {vNEFilter::EType::Decal, eVolDrawDecal},
    {vNEFilter::EType::SparseTexture, eVolDrawSparseTexture},
    {vNEFilter::EType::Outline, eVolDrawOutline},
    {vNEFilter::EType::OnTop, 0xFFFF677F, eIsOnTop, true},
    {vNEFilter::EType::Highlight, 0xFFFF47FF, eHasHighlightVariant, true},
    {vNEFilter::EType::HLPoliteSecond, 0xFFFF47FF, ePoliteLook | eIsPoliteSecond, true},
    {vNEFilter::EType::PreHighlight, 0xFFFF6D7F, eFurtiveLook | eHasPreHighlightVariant, true},
    {vNEFilter::EType::PreHLPoliteSecond, 0xFFFF657F, ePoliteLook | eIsPoliteSecond, true},
};

// Compares by text, since the runtime gives out names and not types. Returns null for a filter
// without a rule, which _ReadPass then passes over; otherwise the pointer leads into the static
// table and stays valid.
const FilterRule* FindRule(std::string_view filter) {
    const auto* const found = std::ranges::find_if(s_FilterRules, [&](const FilterRule& rule) {
        return vNEFilter::GetFilterStr(rule.m_Filter) == filter;
    });
    return found != std::end(s_FilterRules) ? found : nullptr;
}

// Says which variant lists a highlight look needs. m_OutlineOn at 1 gives
// eVolDrawHighlightVariant, m_AdvancedPoliteOn at 1 adds the second variant, and m_PoliteOn at 1
// brings the result back to 0 whatever else is on.
uint32_t GetVariantMask(const KelRurHighlightRenderingData& look) {
    const bool isAdvanced = look.m_AdvancedPoliteOn == 1;
    const bool hasVariant = look.m_OutlineOn == 1 || look.m_HaloOn == 1 || look.m_ScanOn == 1 || isAdvanced;
    if (!hasVariant || look.m_PoliteOn == 1) {
        return 0;
    }
    return isAdvanced ? eVolDrawHighlightVariant | eVolDrawHighlightSecondVariant : eVolDrawHighlightVariant;
}

// The support's display layers.
enum DisplayLayer : uint32_t {
    // Bits, tested against GetDisplayLayerType: a value of 5 shows the scene and the dialogs but
    // leaves out the overlay groups.
    eSceneLayer = 1,
    eOverlayLayer = 2,
    eDialogLayer = 4,
    e2DLayer = 8,
    e2DFurtiveLayer = 16,
};

// Element types that are drawn one after the other under the same condition.
struct ElementGroup {
    uint32_t m_First;
    // Inclusive, so a group from 12 to 45 covers 34 types and a group of one type repeats m_First.
    uint32_t m_Last;
    // One common bit with m_DrawListMask is enough to draw the group.
    uint32_t m_Mask;
    uint32_t m_Layer = eSceneLayer;
    uint32_t m_Extra = 0;  // a type after them, unless the pass is the second polite step
    // Null for groups that are not built with a registered name.
    ONK::Profiler::vNameId m_Scope = nullptr;
};

// The order of the array is the order of drawing. It is a static inside the function so that the
// profiler names are registered on the first call, and only once.
const auto& GetSceneGroups() {
    const auto make = [](uint32_t type, uint32_t mask, const char* scope, uint32_t extra = 0) {
        return ElementGroup{type, type, mask, eSceneLayer, extra, RegisterName(scope)};
    };
    static const std::array groups = {
        make(eDLVolume, eVolDrawOpaque, "vVolRender::Push::eDLVolume"),
        make(eDLSkin, eVolDrawSkin, "vVolRender::Push::eDLSkin"),
        make(eDLAlphaTest, eVolDrawAlphaTest, "vVolRender::Push::eDLAlphaTest"),
        make(eSparseTexture, eVolDrawSparseTexture, "vVolRender::Push::eSparseTexture"),
        make(eDLTranspar, eVolDrawTransparent, "vVolRender::Push::eDLTranspar"),
        make(eDLEdge, eVolDrawEdge, "vVolRender::Push::eDLEdge", eDLEdge2),
        make(eDLOutline, eVolDrawOutline, "vVolRender::Push::eDLOutline"),
        ElementGroup{eDLTransparentEdge, eDLTransparentEdge, eVolDrawTransparentEdge},
    };
    return groups;
}

// Drawn after the scene groups and the GPGPU upload. The last entry has two mask bits, so a
// pre-highlight pass draws the furtive types even without eVolDrawFurtive.
constexpr ElementGroup s_OverlayGroups[] = {
    {12, 45, eVolDrawOther, eOverlayLayer},
    {eDLDialog, eDLDialog, eVolDrawOther, eDialogLayer, eDLDialog2},
    {eDLFurtive, eDLFurtive2, eVolDrawFurtive | eVolDrawPreHighlight, eDialogLayer},
};

// Looks at rendering data 0, the same entry from which _ReadPass takes the variant of the
// highlight; entry 1 serves the pre-highlight.
bool IsHighlightInverted(const KelSupport& support) {
    return support.GetLetter()->GetHighlightRendering(0).m_Mode == 1;
}

}  // namespace

// Does nothing without a support, viewpoints or a current list, so the helpers below may use
// m_Support and m_PushContext unchecked.
void vVolRender::Push(const vVolCameraViewpoints* viewpoints, vPushContext* context) {
    const vDisplayList* const pass = context ? context->GetCurrentList() : nullptr;
    if (!m_Support || !viewpoints || !pass) {
        return;
    }
    m_PushContext = context;
    m_GammaToLinear = pass->m_GammaToLinear == 1;
    // Rebuilds m_DrawListMask from nothing; it has to come before the loop, whose choice of
    // viewpoints depends on the new mask.
    const PassSteps steps = _ReadPass(*pass);
    vVolBatcher* const batcher = vVolBatcher::GetInstance();
    if (batcher) {
        batcher->m_Sort.m_Mode = static_cast<uint8_t>(pass->m_SortOrder);
    }
    if (m_Tracker) {
        m_Tracker->SetPassOverrides(pass->m_RasterizerOverride, pass->m_DepthStencilOverride,
                                    pass->m_BlendOverride);
    }

    constexpr uint32_t kDrawsMain = 1;
    // The array always has two places, and the ones not needed are null.
    for (KelViewpoint* const viewpoint : _ChooseViewpoints(*viewpoints, steps)) {
        if (!viewpoint) {
            continue;
        }
        // A reason to leave out draws ends with its pass.
        SkipDraw(eSkipLighting, false);
        SkipDraw(eSkipRepViewMode, false);
        // Once set, the bit stays for the viewpoints that follow in this pass; it is taken back
        // after the loop, so the next pass starts without it.
        if (Kel3DViewpoint::IsMain3D(viewpoint)) {
            m_State.m_DrawState |= kDrawsMain;
        }
        const bool isHighlight = _IsHighlightOfOthers(*viewpoints, viewpoint);
        // Decided anew for each viewpoint: when main and highlight share a pass, the main picture
        // goes without the bit and the highlight gets it.
        m_DrawListMask &= ~eVolDrawHighlightViewpoint;
        if (isHighlight) {
            m_DrawListMask |= eVolDrawHighlightViewpoint;
        }
        if (batcher) {
            batcher->m_Sort.m_IsHighlight = isHighlight;
        }
        _DrawViewpoint(*viewpoint, steps);
    }
    m_State.m_DrawState &= ~kDrawsMain;
}

// The requirements of the pass start the mask, then the filters change it in the order of their
// bits. A replacing filter at bit 5 thus discards the requirements and whatever bits 0 to 4 added,
// while a plain filter at bit 6 adds to its mask.
vVolRender::PassSteps vVolRender::_ReadPass(const vDisplayList& pass) {
    const l_KelSupport& support = *m_Support->GetLetter();
    const uint32_t highlightVariant = GetVariantMask(support.GetHighlightRendering(0));
    const uint32_t preHighlightVariant = GetVariantMask(support.GetHighlightRendering(1));

    // Undoes the look of an earlier pass; it comes back further down if a filter has eFurtiveLook.
    SetFurtive(0);
    ActivateFilterRayTracing(_PassRequires(vNEFilter::EType::NoRayTracing));
    FilterDialog(_PassRequires(vNEFilter::EType::Triangles));
    m_DrawListMask = 0;
    if (_PassRequires(vNEFilter::EType::ShadowsCaster)) {
        m_DrawListMask |= eVolDrawShadowCasters;
    }
    if (_PassRequires(vNEFilter::EType::ReflectionsCaster)) {
        m_DrawListMask |= eVolDrawReflectionCasters;
    }
    if (_PassRequires(vNEFilter::EType::Highlight)) {
        m_DrawListMask |= eVolDrawHighlight | highlightVariant;
    }
    if (_PassRequires(vNEFilter::EType::PreHighlight)) {
        m_DrawListMask |= eVolDrawPreHighlight | preHighlightVariant;
    }

    uint32_t effects = 0;
    // Without a runtime the loop does not run at all, and the mask rests on the requirements
    // alone.
    for (uint32_t bit = 0; m_Runtime && bit < 64; ++bit) {
        const char* const name = pass.m_FilterMask >> bit & 1 ? m_Runtime->GetFilterName(bit) : nullptr;
        const FilterRule* const rule = name ? FindRule(name) : nullptr;
        if (!rule) {
            continue;
        }
        // The variants are added after this assignment, because a replacing rule would otherwise
        // wipe them out along with the older bits.
        m_DrawListMask = rule->m_Mask | (rule->m_Replaces ? 0 : m_DrawListMask);
        m_DrawListMask |= rule->m_Effects & eHasHighlightVariant ? highlightVariant : 0;
        m_DrawListMask |= rule->m_Effects & eHasPreHighlightVariant ? preHighlightVariant : 0;
        effects |= rule->m_Effects;
    }
    if (effects & eFurtiveLook) {
        SetFurtive(1);
    }
    m_DrawsOnTop = (effects & eIsOnTop) != 0;
    return {m_DrawsOnTop, (effects & eIsPoliteFirst) != 0, (effects & eIsPoliteSecond) != 0,
            (effects & ePoliteLook) != 0};
}

// The checks go by precedence: an on-top pass ignores highlights, and a pre-highlight pass ignores
// the plain highlight. Places left out of the braces are null, and Push skips them.
std::array<KelViewpoint*, 2> vVolRender::_ChooseViewpoints(const vVolCameraViewpoints& viewpoints,
                                                           const PassSteps& steps) const {
    if (steps.m_IsOnTop) {
        return {viewpoints.m_OnTop.Get()};
    }
    if (m_DrawListMask & eVolDrawPreHighlight) {
        return {viewpoints.m_PreHighlight.Get()};
    }
    KelViewpoint* const main = viewpoints.m_Main.Get();
    KelViewpoint* const highlight = viewpoints.m_Highlight.Get();
    const bool drawsHighlight = (m_DrawListMask & eVolDrawHighlight) != 0;
    // Here the highlight has passes of its own, so the pass takes exactly one of the two
    // viewpoints, depending on its mask.
    if (!IsHighlightInverted(*m_Support) &&
        (Kel3DViewpoint::IsMain3D(main) || KelGetHighlightActivation() != 1)) {
        return {drawsHighlight ? highlight : main};
    }
    // The highlight comes with the picture itself, not in passes of its own.
    if (drawsHighlight) {
        return {};
    }
    // The order counts: the main picture is drawn first and the highlight after it.
    return {main, highlight};
}

// The second part is the exact opposite of the condition under which _ChooseViewpoints gives the
// highlight its own passes. Change both together, or a highlight drawn along with the main picture
// loses its mark.
bool vVolRender::_IsHighlightOfOthers(const vVolCameraViewpoints& viewpoints,
                                      const KelViewpoint* viewpoint) const {
    return viewpoint == viewpoints.m_Highlight.Get() &&
           (IsHighlightInverted(*m_Support) ||
            (!Kel3DViewpoint::IsMain3D(viewpoints.m_Main.Get()) && KelGetHighlightActivation() == 1));
}

void vVolRender::_DrawViewpoint(KelViewpoint& viewpoint, const PassSteps& steps) {
    static const auto s_BeginScope = RegisterName("vVolRender::Push::BeginDraw");
    // Kept in a variable so that the sequence is advanced either both before and after the
    // viewpoint or not at all.
    const bool hasOwnSequence = (m_DrawListMask & eVolDrawHighlightViewpoint) && !ONK::IsDrawOrderActivated();
    if (hasOwnSequence) {
        _AdvanceVIDSequence();
    }
    {
        const vProfiler2 scope(s_BeginScope);
        BeginDraw(&viewpoint);
    }
    if (steps.m_HasPoliteLook) {
        // Until EndDraw: the other eye's picture comes later.
        for (const KelViewMode mode : {eKelViewDashedGrids, eKelViewEdges, eKelViewMaterials}) {
            SetViewMode(mode, 1);
        }
        EnableAlphaOnLine();
    }
    if (viewpoint.Is3D()) {
        _Draw3DElements(viewpoint, steps);
    } else {
        _Draw2DElements(viewpoint);
    }
    if (hasOwnSequence) {
        _AdvanceVIDSequence();
    }
    // Must follow the last element, so that all draws of this viewpoint are collected, and precede
    // EndDraw, while its state still holds.
    if (vVolBatcher* const batcher = vVolBatcher::GetInstance()) {
        batcher->Generate(m_PushContext);
    }
    EndDraw(&viewpoint);
}

// A group needs both its layer and one bit of its mask. With only eSceneLayer shown, every overlay
// group returns at once, even if eVolDrawOther is set.
void vVolRender::_Draw3DElements(KelViewpoint& viewpoint, const PassSteps& steps) {
    const uint32_t layers = m_Support->GetDisplayLayerType();
    const auto drawGroup = [&](const ElementGroup& group) {
        if (!(layers & group.m_Layer) || !(m_DrawListMask & group.m_Mask)) {
            return;
        }
        const vProfiler2 scope(group.m_Scope);
        for (uint32_t type = group.m_First; type <= group.m_Last; ++type) {
            _DrawElements(viewpoint, type);
        }
        // The second polite step leaves out the extra types; the first step draws them itself at
        // the end of this method.
        if (group.m_Extra && !steps.m_IsPoliteSecond) {
            _DrawElements(viewpoint, group.m_Extra);
        }
    };
    std::ranges::for_each(GetSceneGroups(), drawGroup);
    if ((layers & eSceneLayer) && (m_DrawListMask & eVolDrawGPGPU)) {
        _UploadGPGPUPrimitives(viewpoint);
    }
    std::ranges::for_each(s_OverlayGroups, drawGroup);
    // Drawn whatever the mask and the layers say, since these two types do not go through
    // drawGroup here.
    if (steps.m_IsPoliteFirst) {
        _DrawElements(viewpoint, eDLEdge2);
        _DrawElements(viewpoint, eDLDialog2);
    }
}

// The two layers are independent: either, both or none may be drawn.
void vVolRender::_Draw2DElements(KelViewpoint& viewpoint) {
    const uint32_t layers = m_Support->GetDisplayLayerType();
    if ((layers & e2DLayer) && (m_DrawListMask & eVolDrawOther)) {
        // The type just before the drawing layers gets a BeginDrawDL and EndDrawDL pair of its own
        // and stays out of the shared state below.
        _DrawElements(viewpoint, eDL2DFirst - 1);
        // The layers of a drawing share their state.
        BeginDrawDL(eDL2DFirst);
        for (uint32_t type = eDL2DFirst; type < eDLElementTypeCount; ++type) {
            DrawDLL(viewpoint.GetFilledDisplayList(), type);
        }
        EndDrawDL(eDL2DFirst);
    }
    if ((layers & e2DFurtiveLayer) && (m_DrawListMask & eVolDrawFurtive)) {
        _DrawElements(viewpoint, eDLFurtive2);
    }
}

// BeginDrawDL and EndDrawDL run even if nothing is drawn between them, so the pair stays balanced.
// Only dialogs can be left out, and only while drawing is interrupted in the main 3D viewpoint; in
// other viewpoints they still appear.
void vVolRender::_DrawElements(KelViewpoint& viewpoint, uint32_t type) {
    const bool isDialog = type == eDLDialog || type == eDLDialog2;
    BeginDrawDL(type);
    if (!(isDialog && m_Support->GetInterruptDraw() && Kel3DViewpoint::IsMain3D(&viewpoint))) {
        DrawDLL(viewpoint.GetFilledDisplayList(), type);
    }
    EndDrawDL(type);
}

// Walks all entries of the filled display lists itself instead of going through DrawDLL, and picks
// out just the GPGPU primitives.
void vVolRender::_UploadGPGPUPrimitives(KelViewpoint& viewpoint) {
    static const auto s_Scope = RegisterName("vVolRender::Push::eDLGPGPU");
    const vProfiler2 scope(s_Scope);
    for (const KelPooledDisplayList* const displayList : viewpoint.GetFilledDisplayList()) {
        for (const auto& entries : displayList->m_Entries) {
            for (const KelPooledDisplayList::Entry& entry : entries) {
                if (entry.m_Code != KelPooledDisplayList::kGPGPUPrimitive) {
                    continue;
                }
                if (entry.m_Object) {
                    // The test of m_Code above is what justifies this cast; an entry with another
                    // code must not get here.
                    UploadGPGPUPrimitive(*static_cast<RurGPGPUPrimitive*>(entry.m_Object));
                } else {
                    CheckFailure__("The primitive is NULL !");
                }
            }
        }
    }
}
