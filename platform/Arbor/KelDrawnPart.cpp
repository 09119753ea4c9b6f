/*
 * Decides whether a view shows a part, and works out what the part's draws have in common. The
 * constructor resolves the view mode first, because a material is taken only where that mode has
 * eKelViewMaterials, which an annotation may have removed. The annotation then changes the part's
 * attributes. HasDraws relies on the resolved mode, and KelDrawnLook reads the finished part.
 */
#include <Arbor/KelAnnotationState.h>
#include <Arbor/KelColorMap.h>
#include <Arbor/KelDrawnPart.h>
#include <Arbor/KelRep.h>
#include <Arbor/KelReps.h>
#include <Arbor/KelRurAlternateRepManager.h>
#include <Arbor/KelRurAnnotation.h>
#include <Arbor/KelRurRenderingStyleSet.h>
#include <Arbor/KelViewMode.h>
#include <Arbor/RurSGFeatures.h>

#include <algorithm>

namespace {

using Flags = RurSGAttributesFeature;

constexpr void SetBits(uint32_t& word, uint32_t bits, bool on) {
    word = on ? word | bits : word & ~bits;
}

// Bits of the view mode that an annotation decides, by the ids of its properties.
struct AnnotatedBit {
    uint32_t m_Bits;
    uint32_t m_Value;
    uint32_t m_Overload;  // when the annotation decides bit by bit
};
constexpr AnnotatedBit kAnnotatedBits[] = {{eKelViewShading, 0x40, 0x4000},
                                           {eKelViewEdges, 0x80, 0x8000},
                                           {eKelView17, 0x100, 0x10000},
                                           {eKelView18, 0x200, 0x20000},
                                           {eKelView19, 0x400, 0x40000}};

void AnnotateViewMode(const KelRurAnnotationValue& annotation, uint32_t& viewMode) {
    constexpr uint32_t kViewMode = 0x10;
    constexpr uint32_t kBitByBit = 0x200000;
    constexpr uint32_t kNoOutlines = 0x800;
    constexpr uint32_t kNoOutlinesOverload = 0x80000;
    const uint32_t type = annotation.GetOverrideViewModeType();
    const bool decidesAll = annotation.IsPropertyOverloaded(kViewMode) && type == 0;
    // The annotation either decides all the bits, unless its inheritance is 2, or decides bit by
    // bit. Otherwise the view mode stays as it is.
    if (decidesAll ? annotation.GetInheritance(kViewMode) == 2 : type != kBitByBit) {
        return;
    }
    for (const AnnotatedBit& bit : kAnnotatedBits) {
        if (decidesAll || annotation.IsPropertyOverloaded(bit.m_Overload)) {
            SetBits(viewMode, bit.m_Bits, annotation.GetPropertyValue(bit.m_Value) != 0);
        }
    }
    // Outlines can be taken away here but not switched on.
    if ((decidesAll || annotation.IsPropertyOverloaded(kNoOutlinesOverload)) &&
        annotation.GetPropertyValue(kNoOutlines) != 0) {
        SetBits(viewMode, eKelViewOutlines, false);
    }
    // Both go off once the annotation has a say, even if it overloaded none of the bits.
    SetBits(viewMode, eKelViewMaterials, false);
    SetBits(viewMode, eKelViewWireframeOnMesh, false);
}

uint32_t ChooseBaseViewMode(const KelPartFeatures& features, uint32_t viewMode) {
    const uint32_t own = features.m_RepViewMode;
    const bool isOwn = own != 0 && ((viewMode & eKelViewByElement) != 0 || features.m_HasRepViewMode) &&
                       RurViewModeServices::IsRepViewModeAvailable(own, viewMode);
    if (!isOwn) {
        return viewMode;
    }
    // A plain rep gets mode 0, the case that HasDraws looks into. Otherwise the rep's mode
    // replaces the view's, whose ray tracing bit is kept.
    return (own & eKelViewPlain) != 0 ? 0 : own | (viewMode & eKelViewRayTracing);
}

// The part keeps this reference, so a map of the view has to outlive it.
const KelColorMap& GetColorMap(const KelPartView& view) {
    static const KelColorMap s_Default;
    return view.m_ColorMap != nullptr ? *view.m_ColorMap : s_Default;
}

// Markers and the like.
bool NeedsViewMode(const vDrawDescription& draw) {
    return (draw.m_DrawType >= 9 && draw.m_DrawType <= 12) || draw.m_DrawType == 14;
}

}  // namespace

bool KelPartView::Shows(uint32_t attributes, uint32_t renderFlags, std::optional<bool> byAnnotations) const {
    const bool isOfOtherSpace = (renderFlags & Flags::eOtherSpace) != 0;
    // eKelBackgroundIsOther tells which space to hide: the other one if it is set, else the usual
    // one.
    if ((m_Background3DViewMode & eKelBackgroundNone) != 0 &&
        isOfOtherSpace == ((m_Background3DViewMode & eKelBackgroundIsOther) != 0)) {
        return false;
    }
    const bool isShown = (attributes & vGfxAttrib::eHidden) == 0;
    if ((attributes & vGfxAttrib::eSameInAllSpaces) != 0) {
        return isShown;
    }
    // Annotations go before the hidden flag. Without them, show space 1 has the parts that aren't
    // hidden and other values the hidden ones: for a hidden part and 0, false == false shows it.
    return byAnnotations.value_or(isShown == (m_ShowSpace == 1));
}

KelDrawnPart::KelDrawnPart(KelRep& rep, const KelPartFeatures& features, const KelPartView& view)
    : m_Rep(&rep),
      m_Flags(features.m_Flags),
      m_ColorMap(GetColorMap(view)),
      m_NodeAttributes(features.m_Attributes) {
    _ChooseViewMode(features, view);
    if ((m_ViewMode & eKelViewMaterials) != 0) {
        const bool isAnnotated = features.m_Annotation != nullptr && features.m_AnnotationMaterialId != 0;
        m_MaterialId = isAnnotated ? features.m_AnnotationMaterialId : features.m_MaterialId;
        // With layer 0 an annotated material wins in ChooseMaterial against draws on higher
        // layers; a draw on layer 0 still wins the tie.
        m_MaterialLayer = isAnnotated ? 0 : features.m_MaterialLayer;
        m_MaterialInheritance = isAnnotated ? 1 : std::min(features.m_MaterialInheritance, 2);
    }
    if (features.m_Annotation != nullptr) {
        _Annotate(*features.m_Annotation);
    }
}

void KelDrawnPart::_ChooseViewMode(const KelPartFeatures& features, const KelPartView& view) {
    m_ViewMode = ChooseBaseViewMode(features, view.m_ViewMode);
    // Through the wireframe bit, KelDrawnLook draws such faces as borders. This looks at the base
    // mode, before a style or an annotation changes the edges.
    if ((m_ViewMode & (eKelViewShading | eKelViewEdges)) == eKelViewEdges &&
        m_Rep->IsAKindOf(RurPrimitiveGroupRep::ClassName)) {
        SetBits(m_ViewMode, eKelViewWireframe, true);
    }

    const uint32_t background = view.m_Background3DViewMode;
    m_IsGhost = (background & eKelBackgroundGhosts) != 0 &&
                ((background & eKelBackgroundIsOther) != 0) == ((m_Flags & Flags::eOtherSpace) != 0);
    if (m_IsGhost) {
        constexpr uint32_t kOff =
            eKelViewEdges | eKelViewOutlines | eKelViewDashedGrids | eKelViewFaintGrids | eKelViewTranslucent;
        constexpr uint32_t kOn = eKelView15 | eKelView17 | eKelView18 | eKelView19;
        m_ViewMode = (m_ViewMode & ~kOff) | kOn;
    }

    if (view.m_Styles != nullptr) {
        m_Style = view.m_Styles->GetRenderingStyle(features.m_RenderingStyle);
    }
    if (m_Style != nullptr) {
        // The style switches edges both on and off, but the annotation comes after it and has the
        // last word.
        SetBits(m_ViewMode, eKelViewEdges, m_Style->GetEdgeVisibility() != 0);
    }
    if (features.m_Annotation != nullptr) {
        AnnotateViewMode(*features.m_Annotation, m_ViewMode);
    }
}

void KelDrawnPart::_Annotate(const KelRurAnnotationValue& annotation) {
    constexpr uint32_t kColor = 4;  // these are properties of annotations
    constexpr uint32_t kAlpha = 8;
    constexpr uint32_t kSecondState = 0x100000;
    auto& [attributes, color] = m_NodeAttributes;
    // With inheritance 2 or more the annotation doesn't decide, though it overloads the property.
    const auto decides = [&annotation](uint32_t id) {
        return annotation.IsPropertyOverloaded(id) && annotation.GetInheritance(id) <= 1;
    };
    m_IsColorAnnotated = decides(kColor);
    m_IsAlphaAnnotated = decides(kAlpha);
    m_IsUncut = KelAnnotationState::IsUncut(annotation);
    if (m_IsColorAnnotated || m_IsAlphaAnnotated) {
        const uint32_t given = annotation.GetPropertyValue(KelRurAnnotationValue::s_ColorAlpha);
        // Values from 256 on count as opaque, and so does a colour without an annotated alpha: 300
        // gives 255.
        const uint32_t alpha = m_IsAlphaAnnotated && given < 256 ? given : 255;
        if (m_IsColorAnnotated) {
            color = annotation.GetPropertyValue(KelRurAnnotationValue::s_ColorRGB);
        }
        // With an alpha alone, the part's red, green and blue stay: 0x336699FF and 128 give
        // 0x33669980.
        color = (color & ~0xFFu) | alpha;
        SetBits(attributes, vGfxAttrib::eAlphaCounts, alpha < 255);
        attributes |= vGfxAttrib::eOwnColor;
    }
    // A colour with inheritance 1 takes the second state off the part, which would hide it; a
    // state of the draw itself still wins in _ChooseColor. Otherwise overloading the property sets
    // the state, whatever its value.
    if (m_IsColorAnnotated && annotation.GetInheritance(kColor) == 1) {
        attributes &= ~vGfxAttrib::eSecondState;
    } else if (annotation.IsPropertyOverloaded(kSecondState)) {
        attributes |= vGfxAttrib::eSecondState;
    }
}

bool KelDrawnPart::HasDraws(const vDrawInformation& drawInformation) const {
    if (m_ViewMode != 0) {
        return true;
    }
    // With view mode 0, one draw of such a type on any level hides the whole rep. A rep without
    // draws gives true.
    uint32_t cursor = 0;
    while (const vDrawLODList* const list =
               vDrawInformation::DrawDesc::NextDraw(drawInformation.GetDrawDescPool(), cursor, m_ViewMode)) {
        // A list that counts no levels still has its level 0 checked.
        for (uint32_t level = 0; level < std::max(list->GetLODCount(), 1u); ++level) {
            if (std::ranges::any_of(list->GetDraws(level), NeedsViewMode)) {
                return false;
            }
        }
    }
    return true;
}
