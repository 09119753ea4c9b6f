#include <Arbor/KelColorMap.h>
#include <Arbor/KelCulledPlace.h>
#include <Arbor/KelDrawnLook.h>
#include <Arbor/KelGraphicMaterial.h>
#include <Arbor/KelReps.h>
#include <Arbor/KelViewMode.h>
#include <Arbor/RurMaterialApplication.h>
#include <Arbor/RurSGMaterialUpdateSubscriber.h>

namespace {

using Attributes = vGfxAttrib;
using Flags = RurSGAttributesFeature;
using Look = KelDrawnLook;

// The attributes that a draw refers to; null for those of the part.
struct OwnAttributes {
    OwnAttributes(const vDrawInformation& drawInfo, uint32_t reference) {
        const uint32_t index = reference >> 3 & 0xFFFF;
        switch (reference & 7) {
            case vDrawDescription::eGAS:
                m_Plain = drawInfo.GetGAS(index);
                break;
            case vDrawDescription::eMaterial:
                m_Plain = m_Material = drawInfo.GetMatAttrib(index);
                break;
            case vDrawDescription::ePoint:
                m_Plain = m_Marker = drawInfo.GetPointAttrib(index);
                break;
            case vDrawDescription::eSGInstance:
                m_Plain = m_Marker = drawInfo.GetSGInstanceAttrib(index);
                break;
            default:
                break;
        }
    }

    const vGfxAttrib* m_Plain = nullptr;
    const vGfxAttribMat* m_Material = nullptr;
    const vGfxAttribPoint* m_Marker = nullptr;
};

// By the draw's type, and by the element that its attributes name.
Look::Kind ChooseKind(const vDrawDescription& draw, uint32_t element) {
    const auto choose = [element](Look::Kind ofElement0) {
        return element == 0 ? ofElement0 : element == Attributes::eLine ? Look::eEdge : Look::eOpenSurface;
    };
    switch (draw.m_DrawType) {
        case vDrawDescription::eFaces:
        case 4: {
            const bool isOpen = (draw.m_DrawFlags & 1u << 2) != 0;
            return element == Attributes::eSurface && !isOpen ? Look::eSolid : choose(Look::eOther);
        }
        case 2:
        case 3:
            return choose(Look::eWire);
        case vDrawDescription::eEdges:
        case 6:
        case 7:
        case vDrawDescription::eGrid:
            return Look::eEdge;
        case 9:
            return element != 0 ? Look::eEdge : Look::eWire;
        case vDrawDescription::eMarkers:
        case 11:
        case 12:
        case 14:
            return choose(Look::ePoint);
        case vDrawDescription::eLines:
            return element == Attributes::eLine ? Look::eEdge : Look::eWire;
        default:
            return Look::eOther;
    }
}

// In the colour map, or 0: neither selected nor in the other state.
int GetStateColor(const Look::Part& part, const vGfxAttrib& own) {
    const uint32_t states = own.m_Attributes | part.m_Attributes.m_Attributes;
    if ((states & Attributes::eSecondState) != 0) {
        return KelColorMap::eSecondState;
    }
    const bool isFirst =
        (states & Attributes::eFirstState) != 0 || (part.m_Flags & Flags::eShowFirstState) != 0;
    return isFirst ? KelColorMap::eFirstState : 0;
}

uint8_t GetAlpha(const vGfxAttrib& attributes) {
    const bool counts = Attributes::HasOwnColor(attributes.m_Attributes) &&
                        (attributes.m_Attributes & Attributes::eAlphaCounts) != 0;
    return counts ? static_cast<uint8_t>(attributes.m_Color) : 255;
}

KelGraphicAttributeSet GetColor(const vGfxAttrib& attributes) {
    KelGraphicAttributeSet color;
    color.m_ColorIndex = static_cast<uint8_t>(attributes.m_Attributes >> 24);
    for (uint32_t i = 0; i < 3; ++i) {
        color.m_RGB[i] = static_cast<uint8_t>(attributes.m_Color >> (24 - 8 * i));
    }
    color.m_Alpha = GetAlpha(attributes);
    return color;
}

// The part's material, or that of the geometry where it counts more.
RurMaterialApplication* ChooseMaterial(const RurSGMaterialFeature* part, const vGfxAttribMat* own) {
    constexpr uint32_t kLastLayers = 0xFFFFFFFE;
    const bool isOwn =
        own != nullptr &&
        (part == nullptr || own->GetLayer() < part->m_Layer ||
         (own->GetLayer() == part->m_Layer && (part->m_Layer < kLastLayers || own->GetInheritance() == 2)));
    if (isOwn && own->GetMaterialApplication() != nullptr) {
        return own->GetMaterialApplication();
    }
    return part != nullptr && part->m_InheritMode != RurSGMaterialFeature::eNotInherited
               ? RurSGMaterialUpdateSubscriber::GetInstance().GetMaterialApplication(part->m_MaterialId)
               : nullptr;
}

}  // namespace

KelDrawnLook::Part::Part(const KelRep& rep, const KelCulledPlace& place, uint32_t viewMode)
    : m_Rep(rep), m_ViewMode(viewMode) {
    const RurSGAttributesFeature look = place.GetLook();
    m_Attributes = {look.m_AttributesA, look.m_AttributesB};
    m_Flags = look.m_FlagsForRender;
    m_IsHidden = ((look.m_State & Flags::eHidden) != 0 || (look.m_AttributesA & Attributes::eHidden) != 0) &&
                 !place.ShowsHidden();
    if ((viewMode & eKelViewMaterials) != 0) {
        m_Material = place.FindFeature<RurSGMaterialFeature>();
        while (m_Material != nullptr && m_Material->m_MaterialId == 0) {
            m_Material = m_Material->m_Next;
        }
    }
}

KelDrawnLook::KelDrawnLook(const Part& part, const vDrawInformation& drawInfo, const vDrawDescription& draw) {
    const OwnAttributes found(drawInfo, draw.m_Attribute);
    const vGfxAttrib& own = found.m_Plain != nullptr ? *found.m_Plain : part.m_Attributes;
    // The sides of a cuboid are lines, whatever its look says.
    const bool isCuboid = draw.m_DrawType == 2 && KelSysDynamicCast<Kel3DCuboidRep>(&part.m_Rep) != nullptr;
    m_Kind = ChooseKind(draw, isCuboid ? Attributes::eLine : own.m_Attributes & Attributes::eElement);
    if (found.m_Marker != nullptr) {
        m_MarkerType = found.m_Marker->m_MarkerType;
        m_PointSize = found.m_Marker->m_PointSize;
    }
    const int state = GetStateColor(part, own);
    _ChooseColor(part, own, state);
    if (IsSurface() && state == 0 && (part.m_ViewMode & eKelViewMaterials) != 0) {
        m_Material = ChooseMaterial(part.m_Material, found.m_Material);
    }
    _ChooseLineStyle(part, own, (draw.m_DrawFlags & 1) != 0);
    _ChooseElementType(part);
}

void KelDrawnLook::_ChooseColor(const Part& part, const vGfxAttrib& own, int state) {
    const vGfxAttrib& node = part.m_Attributes;
    if (state != 0) {
        m_Color.m_ColorIndex = static_cast<uint8_t>(state);
    } else {
        const bool isNodeAlpha = (part.m_Flags & Flags::eAlpha) != 0;
        constexpr uint32_t kModes = eKelViewShading | eKelViewEdges | eKelViewHiddenLines;
        const bool isBlack = (part.m_Flags & Flags::eColorAndBlackEdges) != 0 && !IsSurface() &&
                             (part.m_ViewMode & kModes) == (eKelViewShading | eKelViewEdges);
        const bool isNodeColor = (part.m_Flags & (Flags::eColor | Flags::eColorAndBlackEdges)) != 0;
        m_Color = isBlack ? KelGraphicAttributeSet{.m_RGB = {}} : GetColor(isNodeColor ? node : own);
        if (isNodeAlpha || GetAlpha(own) != 255) {
            m_Color.m_Alpha = GetAlpha(isNodeAlpha ? node : own);
        }
    }
    if (IsSurface() && (part.m_ViewMode & eKelViewTransparent) != 0) {
        m_Color.m_Alpha = 128;
    }
    m_Color.m_Layer = Attributes::GetLayer(own.m_Attributes);
}

void KelDrawnLook::_ChooseLineStyle(const Part& part, const vGfxAttrib& own, bool isDashed) {
    constexpr int kDashed = 2;
    const uint32_t node = part.m_Attributes.m_Attributes;
    const bool isNodeThickness = (part.m_Flags & Flags::eThickness) != 0;
    const bool isNodeType = (part.m_Flags & Flags::eLineType) != 0;
    m_Thickness = static_cast<int>(Attributes::GetThickness(isNodeThickness ? node : own.m_Attributes));
    m_LineType =
        isDashed ? kDashed : static_cast<int>(Attributes::GetLineType(isNodeType ? node : own.m_Attributes));
}

void KelDrawnLook::_ChooseElementType(const Part& part) {
    KelGraphicMaterial* const material = m_Material != nullptr ? m_Material->GetGraphicMaterial() : nullptr;
    const bool takesColor = material == nullptr || material->GetMaterialPropertiesActivation() == 0;
    // Without a colour of their own surfaces can't be seen through.
    const bool isTransparent = (part.m_ViewMode & eKelViewHiddenLines) == 0 &&
                               ((takesColor && m_Color.m_Alpha != 255) ||
                                (material != nullptr && material->GetLetter()->IsTransparent()) ||
                                (part.m_ViewMode & eKelViewTranslucent) != 0);
    if (!part.m_Rep.Is3D()) {
        m_ElementType = eDL2DFirst;
    } else if (!IsSurface()) {
        m_ElementType = isTransparent ? eDLTransparentEdge : eDLEdge;
    } else if (material != nullptr && material->IsAlphaTestEnabled()) {
        m_ElementType = eDLAlphaTest;
    } else if (isTransparent) {
        m_ElementType = eDLTranspar;
    } else {
        m_ElementType = m_Kind == eSolid ? eDLVolume : eDLSkin;
    }
}
