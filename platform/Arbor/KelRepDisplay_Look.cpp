/*
 * Decides how a draw looks and in which display list it belongs. IsShown and GetFeatures turn the
 * state of a place into what the view and the part need; for each draw ChooseElementType then
 * picks the list and GetColor gives the colour. Both read colours with red in the highest byte and
 * alpha in the lowest.
 */
#include <Arbor/KelGraphicMaterial.h>
#include <Arbor/KelRepDisplay.h>
#include <Arbor/KelViewMode.h>

namespace KelRepDisplay {

namespace {

// In a translucent view the alpha byte is ignored and only black counts as opaque: 0x000000FF >> 8
// is 0, so the result is false. Elsewhere the byte decides: 0xFF000080 has alpha 128, not 255, and
// gives true.
bool HasAlpha(const KelDrawnLook& look, const KelPartView& view) {
    const uint32_t color = look.m_Shown.m_Color;
    const bool isBlack = color >> 8 == 0;
    return (view.m_ViewMode & eKelViewTranslucent) != 0 ? !isBlack : (color & 0xFF) != 255;
}

// Whether the free lines of a part, which are opaque, have to be drawn after its surfaces. Where all is
// translucent they can't be: the passes of transparent edges would blend them.
bool IsInGlass(const KelDrawnPart& part, const KelPartView& view) {
    const auto& [attributes, color] = part.m_NodeAttributes;
    return (attributes & vGfxAttrib::eAlphaCounts) != 0 && (color & 0xFF) != 255 &&
           (view.m_ViewMode & eKelViewTranslucent) == 0;
}

}  // namespace

uint32_t FillWireframe(uint32_t viewMode) {
    // Shading and edges are added only if the mode had neither of them: wireframe alone becomes
    // both, while wireframe with shading becomes shading alone. Other bits stay.
    constexpr uint32_t kFilled = eKelViewShading | eKelViewEdges;
    // Without any mode parts with markers wouldn't be seen.
    const bool isBare = (viewMode & (eKelViewWireframe | kFilled)) == eKelViewWireframe;
    return (viewMode & ~eKelViewWireframe) | (isBare ? kFilled : 0);
}

bool IsShown(const KelCulledPlace::State& place, const KelPartView& view) {
    const RurSGAttributesFeature& look = place.m_Look;
    const KelAnnotationState& annotations = place.m_Annotations;
    // The view gets an empty optional for a rep that isn't annotated, which differs from an
    // annotated one that isn't shown.
    return (look.m_State & RurSGAttributesFeature::eHidden) == 0 &&
           view.Shows(look.m_AttributesA, look.m_FlagsForRender,
                      annotations.IsAnnotated() ? std::optional(annotations.IsShown(view.m_ShowSpace))
                                                : std::nullopt);
}

KelPartFeatures GetFeatures(const KelCulledPlace::State& place, const RurSGAttributesFeature& look) {
    KelPartFeatures features{
        .m_Attributes = {look.m_AttributesA, look.m_AttributesB},
        .m_Flags = look.m_FlagsForRender,
        .m_RepViewMode = static_cast<uint32_t>(look.m_RepViewMode),
        .m_HasRepViewMode = (look.m_ViewModeWord & RurSGAttributesFeature::eViewModeActive) != 0,
        .m_RenderingStyle = place.m_RenderingStyle};
    if (place.m_Annotation) {
        // Points into the place, so the features mustn't outlive it.
        features.m_Annotation = &place.m_Annotation->m_Value;
        features.m_AnnotationMaterialId = place.m_Annotation->GetAVMatId();
    }
    if (place.m_Material) {
        features.m_MaterialId = place.m_Material->m_MaterialId;
        features.m_MaterialLayer = place.m_Material->m_Layer;
        features.m_MaterialInheritance = place.m_Material->m_InheritMode;
    }
    return features;
}

KelGraphicAttributeSet GetColor(const KelDrawnPart& part, const KelDrawnLook& look) {
    const auto channel = [&look](uint32_t shift) {
        return static_cast<uint8_t>(look.m_Shown.m_Color >> shift);
    };
    // Wires of 3D reps get alpha 255 whatever their colour says, which fits IsInGlass: they may be
    // drawn after the surfaces, but as opaque lines. In 2D they keep their own alpha.
    const bool isFreeLine = look.m_Kind == KelDrawnKind::Wire && part.m_Rep->Is3D();
    return {.m_RGB = {channel(24), channel(16), channel(8)},
            .m_Alpha = isFreeLine ? uint8_t{255} : channel(0),
            .m_Layer = vGfxAttrib::GetLayer(look.m_Attributes.m_Attributes)};
}

std::optional<KelDLElementType> ChooseElementType(const KelDrawnPart& part, const KelPartView& view,
                                                  const KelDrawnLook& look, KelDrawnKind kind,
                                                  const KelShownMaterial& material) {
    using enum KelDrawnKind;
    // Kind and transparency play no part in 2D, where all draws share one list.
    if (!part.m_Rep->Is3D()) {
        return eDL2DFirst;
    }
    const bool isAlphaTested = material.m_Graphic != nullptr && material.m_Graphic->IsAlphaTestEnabled();
    const bool isTransparent = material.IsTransparent(look.m_Shown, HasAlpha(look, view));
    switch (KelChooseGroup(kind, isAlphaTested, isTransparent)) {
        case HRD:
            // In a view with hidden lines these draws go with the volumes. Otherwise they are only
            // drawn in a view by element, and an empty result makes _DrawInstance leave them out.
            if ((view.m_ViewMode & eKelViewHiddenLines) != 0) {
                return eDLVolume;
            }
            // After the solids that are seen behind it.
            return (view.m_ViewMode & eKelViewByElement) != 0 ? std::optional(eDLSkin) : std::nullopt;
        case Face:
            // Wires show their back faces, which the pass of volumes only draws in a view of wires.
            return look.m_Fill == KelDrawnLook::Fill::Borders && (view.m_ViewMode & eKelViewWireframe) == 0
                       ? eDLSkin
                       : eDLVolume;
        case Skin:
            return eDLSkin;
        case AlphaTested:
            return eDLAlphaTest;
        case TransparentFace:
            return eDLTranspar;
        case TransparentEdge:
            return eDLTransparentEdge;
        case Point:
            return isTransparent ? eDLTransparentEdge : eDLEdge;
        case Wire:
            // Goes by the colour of the node, not of the line: a node with alpha 128 that counts
            // moves its wires to the later list.
            return IsInGlass(part, view) ? eDLTransparentEdge : eDLEdge;
        default:
            return eDLEdge;
    }
}

}  // namespace KelRepDisplay
