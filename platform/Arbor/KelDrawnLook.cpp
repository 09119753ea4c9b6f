/*
 * Works out how one draw of a part looks. KelDrawnLook does it in its constructor, in steps that
 * build on each other: the attributes give the element, the element helps to choose the kind, and
 * the kind decides whether a material is looked up and which alpha rules hold. The result gathers
 * in m_Shown, which a rendering style may replace at the end. KelShownMaterial turns a material
 * application into a graphic material, with fallbacks from the view, and tells how transparent it
 * is.
 */
#include <Arbor/KelColorMap.h>
#include <Arbor/KelDrawnLook.h>
#include <Arbor/KelGraphicMaterial.h>
#include <Arbor/KelReps.h>
#include <Arbor/KelRurRenderingStyleSet.h>
#include <Arbor/KelViewMode.h>
#include <Arbor/KelVisuSettings.h>
#include <Arbor/RurMaterialApplication.h>
#include <Arbor/RurSGFeatures.h>
#include <Arbor/RurSGMaterialUpdateSubscriber.h>
#include <Bedrock/KelSystem.h>

#include <cstdlib>

namespace {

using Attributes = vGfxAttrib;
using Flags = RurSGAttributesFeature;
using Kind = KelDrawnKind;

// Copies just the bits under the mask: 0x11223344 with mask 0xFF and source 0xAABBCC80 becomes
// 0x11223380. So a source of ~0u sets the whole field and 0 clears it.
constexpr void SetField(uint32_t& word, uint32_t mask, uint32_t source) {
    word = (word & ~mask) | (source & mask);
}

uint32_t GetMapColor(const KelDrawnPart& part, int index) {
    uint32_t red = 0, green = 0, blue = 0;
    part.m_ColorMap.GetColor(index, &red, &green, &blue);
    return red << 24 | green << 16 | blue << 8 | 255;
}

void SetAlpha(vGfxAttrib& shown, uint32_t alpha, bool counts) {
    SetField(shown.m_Color, 0xFF, alpha);
    SetField(shown.m_Attributes, Attributes::eAlphaCounts, counts ? ~0u : 0);
}

void SetColor(const KelDrawnPart& part, const vGfxAttrib& source, vGfxAttrib& shown) {
    // Without a colour of its own, the source has an index into the colour map in the top byte of
    // its attributes.
    if (!Attributes::HasOwnColor(source.m_Attributes)) {
        shown.m_Color = GetMapColor(part, static_cast<int>(source.m_Attributes >> 24));
    } else if (source.m_Attributes & Attributes::eAlphaCounts) {
        shown.m_Color = source.m_Color;
        shown.m_Attributes |= Attributes::eAlphaCounts;
    } else {
        shown.m_Color = source.m_Color | 255;
    }
}

// The part's material, or that of the draw where it counts more.
RurMaterialApplication* ChooseMaterial(const KelDrawnPart& part, const vGfxAttribMat* own) {
    // A lower layer wins, and on the same layer the draw beats the part: with both on 5 the draw's
    // material is taken. On the last two layers, 0xFFFFFFFE and 0xFFFFFFFF, a tie goes to the draw
    // if its inheritance is 2, else to the part.
    constexpr uint32_t kLastLayers = 0xFFFFFFFE;
    const uint32_t layer = part.m_MaterialLayer;
    const bool isOwn =
        own != nullptr && (part.m_MaterialId == 0 || own->GetLayer() < layer ||
                           (own->GetLayer() == layer && (layer < kLastLayers || own->GetInheritance() == 2)));
    if (isOwn && own->GetMaterialApplication() != nullptr) {
        return own->GetMaterialApplication();
    }
    // Reached also when the draw's material counts more but has no application. Inheritance 0
    // keeps the part's material out, whatever its id.
    return part.m_MaterialInheritance != 0
               ? RurSGMaterialUpdateSubscriber::GetInstance().GetMaterialApplication(part.m_MaterialId)
               : nullptr;
}

bool HasNodeAlpha(const KelDrawnPart& part) {
    return (part.m_Flags & Flags::eAlpha) != 0 || part.m_IsAlphaAnnotated;
}

bool KeepsEdgeAlpha() {
    // Read once, at the first call, so later changes of the environment have no effect. Unset or a
    // number other than 0 means yes; 0 or text without a leading number means no.
    static const bool s_Keeps = [] {
        const char* const text = KelGetEnv("RurRastDirectEdgeAlphaNewBehavior");
        return text == nullptr || std::atoi(text) != 0;
    }();
    return s_Keeps;
}

KelGraphicMaterial* GetGraphicMaterial(const RurMaterialApplication* application) {
    return application != nullptr ? application->GetGraphicMaterial() : nullptr;
}

}  // namespace

KelShownMaterial::KelShownMaterial(const KelPartView& view, KelDrawnKind kind,
                                   RurMaterialApplication* application,
                                   const KelRurPLMRenderingStyleData* style, uint32_t viewMode, bool isLit)
    : m_Graphic(GetGraphicMaterial(application)), m_Application(application) {
    // With a style the colour is that of the edges, which may be invisible.
    if (style == nullptr && IsSurface(kind)) {
        // Translucent comes from the view and transparent from the part, so a part's own view mode
        // can change just the second.
        m_TransparentMode = (view.m_ViewMode & eKelViewTranslucent) | (viewMode & eKelViewTransparent);
    }
    if (m_Graphic == nullptr && isLit && IsSurface(kind)) {
        // In a view by element the part's mode has to ask for the default material or for
        // materials; with neither bit the draw keeps a plain colour.
        if ((view.m_ViewMode & eKelViewByElement) == 0 || (viewMode & eKelViewDefaultMaterial) != 0) {
            m_Application = view.m_DefaultMaterial;
            m_Graphic = GetGraphicMaterial(m_Application);
            m_IsLook = m_Graphic == view.m_Look;
        } else if ((viewMode & eKelViewMaterials) != 0) {
            m_Application = nullptr;
            m_Graphic = view.m_Look;
            m_IsLook = true;
        }
    }
    if (style != nullptr && style->GetMeshMaterial() != nullptr &&
        (kind == Kind::Face || kind == Kind::Skin)) {
        // The mesh material comes from the style, so the application passed in must not stay
        // beside it.
        m_Application = nullptr;
        m_Graphic = style->GetMeshMaterial();
        m_IsLook = false;
    }
}

// Needs m_Graphic, which both callers have checked for null. A physical material ignores the
// colour; another one takes it if it is the look or its activation is 0.
bool KelShownMaterial::_TakesColor() const {
    return m_Graphic->GetMatType() != KelGraphicMaterial::ePhysical &&
           (m_IsLook || m_Graphic->GetMaterialPropertiesActivation() == 0);
}

bool KelShownMaterial::IsTransparent(const vGfxAttrib& shown, bool hasAlpha) const {
    if (m_Graphic == nullptr) {
        return hasAlpha;
    }
    return m_Graphic->GetLetter()->IsTransparent() || GetOpacity(shown) < 1 ||
           (_TakesColor() && hasAlpha && (shown.m_Attributes & Attributes::eAlphaCounts) != 0);
}

float KelShownMaterial::GetOpacity(const vGfxAttrib& shown) const {
    if (m_TransparentMode == 0 || m_Graphic == nullptr || m_Graphic->GetLetter()->IsTransparent()) {
        return 1;
    }
    if ((m_TransparentMode & eKelViewTranslucent) != 0) {
        const int kind = m_Graphic->GetMatType();
        const bool hasOtherColors =
            (kind == KelGraphicMaterial::eClassic || kind == KelGraphicMaterial::ePhysical) &&
            (!_TakesColor() || m_Graphic->GetDimTextureImage() > 0);
        // The shift drops the alpha, so 0x000000FF is black and stays opaque, while 0x010000FF
        // gets 0.4. Black gets 0.4 too where the material shows other colours or a texture.
        const bool isBlack = shown.m_Color >> 8 == 0 && !hasOtherColors;
        return isBlack ? 1 : kKelTranslucentAlpha;
    }
    // _AdjustAlpha writes 128 for this mode, which gives about 0.5, but leaves an annotated alpha
    // alone.
    return static_cast<float>(shown.m_Color & 0xFF) / 255;
}

KelDrawnLook::KelDrawnLook(const KelDrawnPart& part, const vDrawInformation& drawInformation,
                           const vDrawDescription& draw) {
    _ReadAttributes(part, drawInformation, draw.m_Attribute);
    _ChooseKind(part, draw);
    // Solid wins over the borders that _ChooseFaceKind may have set, so this comes after it. It
    // also keeps the wireframe mode below from changing the fill.
    if ((draw.m_DrawFlags & vDrawDescription::eFilled) != 0) {
        m_Fill = Fill::Solid;
    }
    _ChooseColor(part);
    if (IsLine(m_Kind)) {
        _ChooseLineStyle(part);
    }
    // All of a ghost has one colour.
    if (!part.m_IsGhost) {
        _AdjustAlpha(part);
    }
    // The colour is resolved by now, even if it came from the map. Without this flag the
    // attributes would still stand for a map index.
    m_Shown.m_Attributes |= Attributes::eOwnColor;
    if ((part.m_ViewMode & eKelViewWireframe) != 0 && m_Kind != Kind::Other && m_Fill == Fill::OfPass) {
        m_Fill = Fill::Borders;
    }
    const KelRurPLMRenderingStyleData* const style = part.m_IsGhost ? nullptr : part.m_Style;
    // This replaces the colour, thickness and flags together, even the colour of a state, and
    // stands last so that no step alters them. m_LineType and m_HasState keep their values.
    if (style != nullptr && (style->GetEdgeVisibility() != 0 || style->GetMeshMaterial() != nullptr)) {
        m_Shown = style->GetEdgeAtt();
    }
}

void KelDrawnLook::_ReadAttributes(const KelDrawnPart& part, const vDrawInformation& drawInformation,
                                   uint32_t reference) {
    // The lowest three bits name the source and the next sixteen the index: 43 is source 3, index
    // 5.
    const uint32_t index = reference >> 3 & 0xFFFF;
    const vGfxAttrib* attributes = nullptr;
    switch (reference & 7) {
        case vDrawDescription::eNode:
            attributes = &part.m_NodeAttributes;
            break;
        case vDrawDescription::eGAS:
            attributes = drawInformation.GetGAS(index);
            break;
        case vDrawDescription::eMaterial:
            attributes = m_MaterialAttribute = drawInformation.GetMatAttrib(index);
            break;
        case vDrawDescription::ePoint:
            attributes = m_PointAttribute = drawInformation.GetPointAttrib(index);
            break;
        case vDrawDescription::eSGInstance:
            attributes = m_PointAttribute = m_InstanceAttribute = drawInformation.GetSGInstanceAttrib(index);
            break;
        default:
            break;
    }
    // m_Attributes is a copy, so the element can be changed later without touching the host's
    // data. An unknown source or a null pointer leaves the defaults.
    if (attributes != nullptr) {
        m_Attributes = *attributes;
    }
}

void KelDrawnLook::_ChooseFaceKind(const KelDrawnPart& part, uint8_t drawFlags) {
    const bool isHRD = (part.m_ViewMode & eKelViewHiddenLines) != 0;
    // An open surface no longer counts for IsSolid. With hidden lines the kind is HRD either way,
    // so there the setting for opaque faces affects just the element.
    if (GetElement() == Attributes::eSurface && (drawFlags & vDrawDescription::eOpenSurface) != 0 &&
        !(isHRD && KelGetOpaqueFaces() != 0)) {
        SetField(m_Attributes.m_Attributes, Attributes::eElement, Attributes::eOpenSurface);
    }
    if ((drawFlags & vDrawDescription::eBorders) != 0) {
        m_Fill = Fill::Borders;
    }
    switch (GetElement()) {
        case 0:
            m_Kind = Kind::Other;
            break;
        case Attributes::eLine:
            m_Kind = Kind::Edge;
            break;
        case Attributes::eOpenSurface:
            m_Kind = isHRD ? Kind::HRD : Kind::Skin;
            break;
        default:
            m_Kind = isHRD ? Kind::HRD : Kind::Face;
    }
}

void KelDrawnLook::_ChooseKind(const KelDrawnPart& part, const vDrawDescription& draw) {
    const auto chooseByElement = [this](Kind ofElement0) {
        const uint32_t element = GetElement();
        return element == 0 ? ofElement0 : element == Attributes::eLine ? Kind::Edge : Kind::Skin;
    };
    const bool asksForDashes = (draw.m_DrawFlags & vDrawDescription::eDashed) != 0;
    const uint32_t viewMode = part.m_ViewMode;
    bool mayBeDashed = false;
    switch (draw.m_DrawType) {
        case vDrawDescription::eFaces:
        case 4:
            _ChooseFaceKind(part, draw.m_DrawFlags);
            break;
        case 2:
            // eAlphaCounts is in the mask but not in the source, so it is cleared: these draws of
            // a cuboid become lines and lose their own alpha.
            if (KelSysDynamicCast<Kel3DCuboidRep>(part.m_Rep) != nullptr) {
                SetField(m_Attributes.m_Attributes, uint32_t{Attributes::eElement} | Attributes::eAlphaCounts,
                         Attributes::eLine);
            }
            // Without the look of a dashed line, on purpose.
            m_Kind = asksForDashes ? Kind::Other : chooseByElement(Kind::Wire);
            break;
        case 3:
            m_Kind = chooseByElement(Kind::Wire);
            break;
        case vDrawDescription::eEdges:
        case 6:
        case 7:
            mayBeDashed = true;
            m_Kind = Kind::Edge;
            break;
        case vDrawDescription::eGrid:
            // Faint grids win over dashed ones: the kind then stays Grid, which _AdjustAlpha needs
            // to make them faint.
            mayBeDashed = (viewMode & eKelViewDashedGrids) != 0 && (viewMode & eKelViewFaintGrids) == 0;
            m_Kind = Kind::Grid;
            break;
        case 9:
            mayBeDashed = true;
            m_Kind = GetElement() != 0 ? Kind::Edge : Kind::Wire;
            break;
        case vDrawDescription::eMarkers:
        case 11:
        case 12:
        case 14:
            m_Kind = chooseByElement(Kind::Point);
            break;
        case vDrawDescription::eLines:
            mayBeDashed = true;
            m_Kind = GetElement() == Attributes::eLine ? Kind::Edge : Kind::Wire;
            break;
        default:
            m_Kind = Kind::Other;
    }
    // As Other, a dashed draw gets no line style and the wireframe mode leaves its fill alone.
    if (mayBeDashed && asksForDashes) {
        m_Kind = Kind::Other;
        m_IsDashed = true;
    }
}

// The first that applies wins: ghost, second state, first state, then the colours of draw and
// part. The first three return early, with m_HasState set and no material looked up.
void KelDrawnLook::_ChooseColor(const KelDrawnPart& part) {
    const vGfxAttrib& own = m_Attributes;
    const vGfxAttrib& node = part.m_NodeAttributes;
    const uint32_t states = own.m_Attributes | node.m_Attributes;
    const uint32_t viewMode = part.m_ViewMode;
    m_HasState = true;
    if (part.m_IsGhost) {
        // White with alpha 25, about a tenth opaque.
        m_Shown.m_Color = 0xFFFFFF19;
        m_Shown.m_Attributes |= Attributes::eAlphaCounts;
        return;
    }
    if ((states & Attributes::eSecondState) != 0) {
        m_Shown.m_Color = GetMapColor(part, KelColorMap::eSecondState);
        return;
    }
    if ((states & Attributes::eFirstState) != 0 || (part.m_Flags & Flags::eShowFirstState) != 0) {
        m_Shown.m_Color = GetMapColor(part, KelColorMap::eFirstState);
        return;
    }
    m_HasState = false;

    if ((viewMode & eKelViewMaterials) != 0 && IsSurface(m_Kind)) {
        m_MaterialApplication = ChooseMaterial(part, m_MaterialAttribute);
    }
    const bool isNodeAlpha = HasNodeAlpha(part);
    const bool isNodeColor =
        (part.m_Flags & (Flags::eColor | Flags::eColorAndBlackEdges)) != 0 || part.m_IsColorAnnotated;
    if (!isNodeColor) {
        SetColor(part, own, m_Shown);
        // The part gives its alpha without its colour. If that alpha doesn't count, the draw
        // becomes opaque, even if its own did.
        if (isNodeAlpha && Attributes::HasOwnColor(node.m_Attributes)) {
            const bool counts = (node.m_Attributes & Attributes::eAlphaCounts) != 0;
            SetAlpha(m_Shown, counts ? node.m_Color : 255, counts);
        }
        return;
    }
    // In a shaded view with edges, surfaces show the part's colour while lines, points and other
    // draws turn black.
    const bool isOutline = (part.m_Flags & Flags::eColorAndBlackEdges) != 0 &&
                           (IsLine(m_Kind) || m_Kind == Kind::Point || m_Kind == Kind::Other) &&
                           (viewMode & eKelViewShading) != 0 && (viewMode & eKelViewEdges) != 0 &&
                           (viewMode & eKelViewHiddenLines) == 0;
    if (isOutline) {
        m_Shown.m_Color = 255;
    } else {
        SetColor(part, node, m_Shown);
    }
    // The part decides the colour but not the alpha, so the draw keeps its own: 0xFF0000FF from
    // the part and 0x00FF0080 from the draw give 0xFF000080.
    if (!isNodeAlpha && Attributes::HasOwnColor(own.m_Attributes) &&
        (own.m_Attributes & Attributes::eAlphaCounts)) {
        SetAlpha(m_Shown, own.m_Color, true);
    }
}

void KelDrawnLook::_ChooseLineStyle(const KelDrawnPart& part) {
    const uint32_t own = m_Attributes.m_Attributes;
    const uint32_t node = part.m_NodeAttributes.m_Attributes;
    uint32_t& attributes = m_Shown.m_Attributes;
    SetField(attributes, Attributes::eElement, own);
    // Thickness and line type come from the part or the draw independently, each by its own flag.
    SetField(attributes, Attributes::eThickness, (part.m_Flags & Flags::eThickness) != 0 ? node : own);
    SetField(attributes, Attributes::eLineType, (part.m_Flags & Flags::eLineType) != 0 ? node : own);
    m_LineType = Attributes::GetLineType(attributes);
}

void KelDrawnLook::_AdjustAlpha(const KelDrawnPart& part) {
    const uint32_t viewMode = part.m_ViewMode;
    // eAlphaCounts needn't be set for this, since GetOpacity reads the byte alone in this mode.
    if (IsSurface(m_Kind) && (viewMode & eKelViewTransparent) != 0 && !part.m_IsAlphaAnnotated) {
        SetField(m_Shown.m_Color, 0xFF, 128);
    }
    if ((viewMode & eKelViewFaintGrids) != 0 && m_Kind == Kind::Grid) {
        SetField(m_Shown.m_Color, 0xFF, 64);
    } else if ((viewMode & eKelViewEdges) != 0 && (m_Kind == Kind::Edge || m_Kind == Kind::Grid)) {
        // In a view with edges the draw's own alpha replaces the one that the part gave. If the
        // environment variable says no, the part's remains.
        if (KeepsEdgeAlpha() && HasNodeAlpha(part)) {
            SetAlpha(m_Shown, m_Attributes.m_Color, m_Attributes.m_Attributes & Attributes::eAlphaCounts);
        }
    } else if (m_Kind == Kind::Wire && HasNodeAlpha(part)) {
        // Wires are made opaque, even where the part or its annotation gave an alpha.
        SetAlpha(m_Shown, 255, false);
    }
}
