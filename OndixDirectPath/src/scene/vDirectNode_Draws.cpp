#include <Arbor/KelColorMap.h>
#include <Arbor/KelDecalTree.h>
#include <Arbor/KelReps.h>
#include <Arbor/KelRurRenderingStyleSet.h>
#include <Arbor/KelViewMode.h>
#include <Arbor/KelVisuSettings.h>
#include <Arbor/RurMaterial.h>
#include <Arbor/RurSGFeatures.h>
#include <Arbor/RurSGMaterialUpdateSubscriber.h>
#include <Kiln/vEffect.h>
#include <Kiln/vMaterial.h>
#include <OndixKernel/vSystem.h>

#include <optional>

#include "drawing/vDirectBuild.h"
#include "drawing/vDirectMaterialCache.h"
#include "scene/vDirectNode.h"
#include "vNESettings.h"
#include "viewdata/vNEAppearance.h"

namespace {

using Rasterizer = vRasterizerState::Override;
using Attributes = vGfxAttrib;
using Look = RurSGAttributesFeature;
using Kind = vDirectDrawKind;

constexpr void SetField(uint32_t& word, uint32_t mask, uint32_t source) {
    word = (word & ~mask) | (source & mask);
}

uint32_t GetMapColor(const vDirectNodeBuild& build, int index) {
    static const KelColorMap s_Default;
    const KelColorMap* const map = build.m_Appearance.m_ColorMap;
    uint32_t red = 0, green = 0, blue = 0;
    (map != nullptr ? *map : s_Default).GetColor(index, &red, &green, &blue);
    return red << 24 | green << 16 | blue << 8 | 255;
}

void SetAlpha(vDirectMaterialKey& key, uint32_t alpha, bool counts) {
    SetField(key.m_Color, 0xFF, alpha);
    SetField(key.m_Attributes, Attributes::eAlphaCounts, counts ? ~0u : 0);
}

void SetColor(const vDirectNodeBuild& build, const vGfxAttrib& source, vDirectMaterialKey& key) {
    if (!Attributes::HasOwnColor(source.m_Attributes)) {
        key.m_Color = GetMapColor(build, static_cast<int>(source.m_Attributes >> 24));
    } else if (source.m_Attributes & Attributes::eAlphaCounts) {
        key.m_Color = source.m_Color;
        key.m_Attributes |= Attributes::eAlphaCounts;
    } else {
        key.m_Color = source.m_Color | 255;
    }
}

void ReadAttributes(const vDirectNodeBuild& build, vDirectDraw& draw) {
    const vDrawInformation& info = *build.m_DrawInformation;
    const uint32_t reference = draw.m_Description.m_Attribute;
    const uint32_t index = reference >> 3 & 0xFFFF;
    const vGfxAttrib* attributes = nullptr;
    switch (reference & 7) {
        case vDrawDescription::eNode:
            attributes = &build.m_NodeAttributes;
            break;
        case vDrawDescription::eGAS:
            attributes = info.GetGAS(index);
            break;
        case vDrawDescription::eMaterial:
            attributes = draw.m_MaterialAttribute = info.GetMatAttrib(index);
            break;
        case vDrawDescription::ePoint:
            attributes = draw.m_PointAttribute = info.GetPointAttrib(index);
            break;
        case vDrawDescription::eSGInstance:
            attributes = draw.m_PointAttribute = draw.m_InstanceAttribute = info.GetSGInstanceAttrib(index);
            break;
        default:
            break;
    }
    if (attributes != nullptr) {
        draw.m_Attributes = *attributes;
    }
}

// --- Kind ---

Kind ChooseFaceKind(const vDirectNode& node, const vDirectNodeBuild& build, vDirectDraw& draw) {
    const uint32_t flags = draw.m_Description.m_DrawFlags;
    const bool isHRD = (build.m_ViewMode & eKelViewHiddenLines) != 0;
    if (draw.GetElement() == Attributes::eSurface && HasBit(flags, 2) &&
        !(isHRD && KelGetOpaqueFaces() != 0)) {
        SetField(draw.m_Attributes.m_Attributes, Attributes::eElement, Attributes::eOpenSurface);
    }
    if (HasBit(flags, 3)) {
        draw.SetFillMode(0);
    }
    if (node.HasFlag(vDirectNode::eMirrored)) {
        draw.m_Rasterizer.m_FrontFace = 0;
        draw.m_Rasterizer.m_Mask |= Rasterizer::eFrontFace;
    }
    switch (draw.GetElement()) {
        case 0:
            return Kind::Other;
        case Attributes::eLine:
            return Kind::Edge;
        case Attributes::eOpenSurface:
            return isHRD ? Kind::HRD : Kind::Skin;
        default:
            return isHRD ? Kind::HRD : Kind::Face;
    }
}

Kind ChooseKindByElement(const vDirectDraw& draw, Kind ofElement0) {
    const uint32_t element = draw.GetElement();
    return element == 0 ? ofElement0 : element == Attributes::eLine ? Kind::Edge : Kind::Skin;
}

// None for what isn't drawn. isDashed: the draw allows dashes.
std::optional<Kind> ChooseKind(const vDirectNode& node, const vDirectNodeBuild& build, vDirectDraw& draw,
                               bool& isDashed) {
    switch (draw.m_Description.m_DrawType) {
        case vDrawDescription::eFaces:
        case 4:
            return ChooseFaceKind(node, build, draw);
        case 2:
            if (KelSysDynamicCast<Kel3DCuboidRep>(build.m_Rep) != nullptr) {
                SetField(draw.m_Attributes.m_Attributes,
                         uint32_t{Attributes::eElement} | Attributes::eAlphaCounts, Attributes::eLine);
            }
            // Without the look of a dashed line, on purpose.
            return HasBit(draw.m_Description.m_DrawFlags, 0) ? Kind::Other
                                                             : ChooseKindByElement(draw, Kind::Wire);
        case 3:
            return ChooseKindByElement(draw, Kind::Wire);
        case vDrawDescription::eEdges:
        case 6:
        case 7:
            isDashed = true;
            return Kind::Edge;
        case vDrawDescription::eGrid:
            isDashed =
                (build.m_ViewMode & eKelViewDashedGrids) != 0 && (build.m_ViewMode & eKelViewFaintGrids) == 0;
            return Kind::Grid;
        case 9:
            isDashed = true;
            return draw.GetElement() != 0 ? Kind::Edge : Kind::Wire;
        case vDrawDescription::eMarkers:
        case 11:
        case 12:
        case 14:
            return ChooseKindByElement(draw, Kind::Point);
        case vDrawDescription::eNothing:
            return std::nullopt;
        case vDrawDescription::eLines:
            isDashed = true;
            return draw.GetElement() == Attributes::eLine ? Kind::Edge : Kind::Wire;
        default:
            return Kind::Other;
    }
}

// --- Colour ---

// The node's own material, or that of the draw where it counts more.
RurMaterialApplication* ChooseMaterial(const vDirectNodeBuild& build, const vGfxAttribMat* own) {
    constexpr uint32_t kLastLayers = 0xFFFFFFFE;
    const uint32_t layer = build.m_MaterialLayer;
    const bool isOwn =
        own != nullptr && (build.m_MaterialId == 0 || own->GetLayer() < layer ||
                           (own->GetLayer() == layer && (layer < kLastLayers || own->GetInheritance() == 2)));
    if (isOwn && own->GetMaterialApplication() != nullptr) {
        return own->GetMaterialApplication();
    }
    return build.m_MaterialInheritance != 0
               ? build.m_Context.m_MaterialSubscriber->GetMaterialApplication(build.m_MaterialId)
               : nullptr;
}

void AdjustAlpha(const vDirectNodeBuild& build, bool isNodeAlpha, vDirectDraw& draw) {
    static const bool s_KeepsEdgeAlpha = vNESettings::GetInt("RurRastDirectEdgeAlphaNewBehavior", 1) != 0;
    const uint32_t viewMode = build.m_ViewMode;
    const Kind kind = draw.m_Kind;
    if (IsSurface(kind) && (viewMode & eKelViewTransparent) != 0 && !build.m_IsAlphaAnnotated) {
        SetField(draw.m_Key.m_Color, 0xFF, 128);
    }
    if ((viewMode & eKelViewFaintGrids) != 0 && kind == Kind::Grid) {
        SetField(draw.m_Key.m_Color, 0xFF, 64);
    } else if ((viewMode & eKelViewEdges) != 0 && (kind == Kind::Edge || kind == Kind::Grid)) {
        if (s_KeepsEdgeAlpha && isNodeAlpha) {
            SetAlpha(draw.m_Key, draw.m_Attributes.m_Color,
                     draw.m_Attributes.m_Attributes & Attributes::eAlphaCounts);
        }
    } else if (kind == Kind::Wire && isNodeAlpha) {
        SetAlpha(draw.m_Key, 255, false);
    }
}

// --- The rest ---

// The draw marks where it is, so that the decal is only seen there.
void SetDecal(const KelDecalItem& decal, vDirectNodeBuild& build, vDirectDraw& draw) {
    constexpr vDepthStencilState::Face kReplace = {.m_Fail = vStencilOperation::Replace,
                                                   .m_Pass = vStencilOperation::Replace,
                                                   .m_Comparison = vComparison::Always,
                                                   .m_Rest = vDepthStencilState::Face::kUsualRest};
    vDepthStencilState::Override& states = draw.m_DepthStencil;
    states.m_Front = states.m_Back = kReplace;
    states.m_StencilMask = 255;
    states.m_StencilReference = static_cast<uint8_t>(decal.m_DecalId);
    states.m_Mask = vDepthStencilState::Override::eStencil;
    states.m_Stencil = 1;
    build.m_DecalValue = 4 * decal.m_DecalIndex;
    draw.m_Key.m_DecalId = decal.m_DecalId;
    draw.m_Key.m_Flags |= vDirectMaterialKey::eDecal;
}

vDirectPriority ComputePriority(const vDirectNode& node, const vDirectDraw& draw) {
    const int base = ONK::IsDrawOrderActivated() ? 0 : 1;
    const auto* const own = node.m_Properties.Get<vDirectLayerPriority>();
    if (own == nullptr || !own->m_Flag) {
        return {0, static_cast<uint8_t>(61 + base)};
    }
    const int sub = static_cast<int>(Attributes::GetLayer(draw.m_Attributes.m_Attributes));
    return {own->m_Priority, static_cast<uint8_t>(27 + base + (sub > 8 ? 2 : 0) + 4 * sub)};
}

uint32_t ComputeMaterialFlags(const vDirectNode& node, const vDirectDraw& draw) {
    using Flags = vDirectMaterialFlags;
    using Overrides = vDirectRenderOverrides;
    const uint32_t drawFlags = draw.m_Description.m_DrawFlags;
    const auto* const overrides = node.m_Properties.Get<Overrides>();
    uint32_t flags = 0;
    if (!(node.m_RenderFlags & vDirectNode::eOtherSpace)) {
        flags |= Flags::eMainSpace;
    }
    if (HasBit(drawFlags, 4) || draw.m_Kind == Kind::Other || draw.GetElement() == 0) {
        flags |= Flags::eUnlit;
    }
    if (HasBit(drawFlags, 2)) {
        flags |= Flags::eDrawFlag2;
    }
    if (overrides == nullptr || overrides->m_Flags & Overrides::eReceivesShadows) {
        flags |= Flags::eReceivesShadows;
    }
    if (overrides == nullptr || overrides->m_Flags & Overrides::eReceivesReflections) {
        flags |= Flags::eReceivesReflections;
    }
    return flags;
}

void ForceBackFaces(vDirectDraw& draw) {
    const RurMaterialApplication* const application = draw.m_Key.m_MaterialApplication;
    const RurMaterial* const material =
        application != nullptr ? application->GetPerformanceMaterial() : nullptr;
    int32_t forced = 0;
    if (material == nullptr ||
        FAILED(material->GetParameterValue1i(material->GetParameterIndex("BackFaceCullingForced"), forced))) {
        return;
    }
    if (forced == 1 || forced == 2) {
        draw.SetCullMode(forced == 1 ? 2 : 0);
    }
}

}  // namespace

void vDirectNode::_SetNodeColor(vDirectNodeBuild& build) const {
    constexpr uint32_t kColor = 4;  // these are properties of annotations
    constexpr uint32_t kAlpha = 8;
    constexpr uint32_t kSecondState = 0x100000;
    uint32_t& attributes = build.m_NodeAttributes.m_Attributes = m_AttributesA;
    uint32_t& color = build.m_NodeAttributes.m_Color = m_AttributesB;
    if (const auto* const annotation = m_Properties.Get<vDirectAnnotation>()) {
        const KelRurAnnotationValue& value = annotation->m_Value;
        const auto decides = [&value](uint32_t id) {
            return value.IsPropertyOverloaded(id) && value.GetInheritance(id) <= 1;
        };
        build.m_IsColorAnnotated = decides(kColor);
        build.m_IsAlphaAnnotated = decides(kAlpha);
        if (build.m_IsColorAnnotated || build.m_IsAlphaAnnotated) {
            const uint32_t given = value.GetPropertyValue(KelRurAnnotationValue::s_ColorAlpha);
            const uint32_t alpha = build.m_IsAlphaAnnotated && given < 256 ? given : 255;
            if (build.m_IsColorAnnotated) {
                color = value.GetPropertyValue(KelRurAnnotationValue::s_ColorRGB);
            }
            SetField(color, 0xFF, alpha);
            SetField(attributes, Attributes::eAlphaCounts, alpha < 255 ? ~0u : 0);
            attributes |= Attributes::eOwnColor;
        }
        if (build.m_IsColorAnnotated && value.GetInheritance(kColor) == 1) {
            attributes &= ~Attributes::eSecondState;
        } else if (value.IsPropertyOverloaded(kSecondState)) {
            attributes |= Attributes::eSecondState;
        }
    }
    if (HasFlag(eNotPickable)) {
        attributes |= Attributes::eNotPickable;
    }
}

bool vDirectNode::_ClassifyDraw(vDirectNodeBuild& build, vDirectDraw& draw) const {
    const uint32_t viewMode = build.m_ViewMode;
    const vDrawDescription& description = draw.m_Description;
    ReadAttributes(build, draw);
    bool isDashed = false;
    const std::optional<Kind> kind = ChooseKind(*this, build, draw, isDashed);
    if (!kind) {
        return false;
    }
    draw.m_Kind = *kind;
    if (isDashed && HasBit(description.m_DrawFlags, 0)) {
        draw.m_Kind = Kind::Other;
        _SetDashedLineOverride(build, draw);
    }
    if (HasBit(description.m_DrawFlags, 5)) {
        draw.SetFillMode(1);
    }

    _ChooseColor(build, draw);
    if (IsLine(draw.m_Kind)) {
        _SetLineStyle(build, draw);
    }
    // All of a ghost has one colour.
    if (!build.m_IsGhost) {
        AdjustAlpha(build, (m_RenderFlags & Look::eAlpha) != 0 || build.m_IsAlphaAnnotated, draw);
    }
    draw.m_Key.m_Attributes |= Attributes::eOwnColor;
    if ((viewMode & eKelViewWireframe) != 0 && draw.m_Kind != Kind::Other) {
        if (!(draw.m_Rasterizer.m_Mask & Rasterizer::eFill)) {
            draw.SetFillMode(0);
        }
        draw.SetCullMode(0);
    }
    const auto* const mapping =
        (viewMode & eKelViewMaterials) != 0 ? m_Properties.Get<vDirectMapping>() : nullptr;
    if (mapping != nullptr && mapping->m_Value != 0) {
        SetDecal(*reinterpret_cast<const KelDecalItem*>(mapping->m_Value), build, draw);
    }
    const KelRurPLMRenderingStyleData* const style = build.m_IsGhost ? nullptr : build.m_Style;
    if (style != nullptr && (style->GetEdgeVisibility() != 0 || style->GetMeshMaterial() != nullptr)) {
        draw.m_Key.m_Attributes = style->GetEdgeAtt().m_Attributes;
        draw.m_Key.m_Color = style->GetEdgeAtt().m_Color;
        if (IsLine(draw.m_Kind)) {
            _SetLineWidth(build, draw, Attributes::GetThickness(draw.m_Key.m_Attributes));
        }
    }

    if (draw.GetElement() == 0 && draw.m_Kind == Kind::Other) {
        build.m_Priority = ComputePriority(*this, draw);
    }
    draw.m_MaterialFlags = ComputeMaterialFlags(*this, draw);
    return true;
}

void vDirectNode::_ChooseColor(vDirectNodeBuild& build, vDirectDraw& draw) const {
    vDirectMaterialKey& key = draw.m_Key;
    const vGfxAttrib& own = draw.m_Attributes;
    const vGfxAttrib& node = build.m_NodeAttributes;
    const uint32_t states = own.m_Attributes | node.m_Attributes;
    const uint32_t viewMode = build.m_ViewMode;
    const Kind kind = draw.m_Kind;
    if (build.m_IsGhost) {
        key.m_Color = 0xFFFFFF19;
        key.m_Attributes |= Attributes::eAlphaCounts;
        return;
    }
    if ((states & Attributes::eSecondState) != 0) {
        key.m_Color = GetMapColor(build, KelColorMap::eSecondState);
        return;
    }
    if ((states & Attributes::eFirstState) != 0 || (m_RenderFlags & Look::eShowFirstState) != 0) {
        key.m_Color = GetMapColor(build, KelColorMap::eFirstState);
        return;
    }

    if ((viewMode & eKelViewMaterials) != 0 && IsSurface(kind)) {
        key.m_MaterialApplication = ChooseMaterial(build, draw.m_MaterialAttribute);
        if (build.m_Appearance.m_GPUSectionProfileActive == 0) {
            bool isSmooth = false;
            draw.m_Rasterizer.m_LineWidth = _GetLineWidth(build, 0, isSmooth);
            draw.m_Rasterizer.m_Mask |= Rasterizer::eLineWidth;
        }
    }
    const bool isNodeAlpha = (m_RenderFlags & Look::eAlpha) != 0 || build.m_IsAlphaAnnotated;
    const bool isNodeColor =
        (m_RenderFlags & (Look::eColor | Look::eColorAndBlackEdges)) != 0 || build.m_IsColorAnnotated;
    if (!isNodeColor) {
        SetColor(build, own, key);
        if (isNodeAlpha && Attributes::HasOwnColor(node.m_Attributes)) {
            const bool counts = (node.m_Attributes & Attributes::eAlphaCounts) != 0;
            SetAlpha(key, counts ? node.m_Color : 255, counts);
        }
        return;
    }
    const bool isOutline = (m_RenderFlags & Look::eColorAndBlackEdges) != 0 &&
                           (IsLine(kind) || kind == Kind::Point || kind == Kind::Other) &&
                           (viewMode & eKelViewShading) != 0 && (viewMode & eKelViewEdges) != 0 &&
                           (viewMode & eKelViewHiddenLines) == 0;
    if (isOutline) {
        key.m_Color = 255;
    } else {
        SetColor(build, node, key);
    }
    if (!isNodeAlpha && Attributes::HasOwnColor(own.m_Attributes) &&
        (own.m_Attributes & Attributes::eAlphaCounts)) {
        SetAlpha(key, own.m_Color, true);
    }
}

void vDirectNode::_SetLineStyle(const vDirectNodeBuild& build, vDirectDraw& draw) const {
    const uint32_t own = draw.m_Attributes.m_Attributes;
    const uint32_t node = build.m_NodeAttributes.m_Attributes;
    uint32_t& attributes = draw.m_Key.m_Attributes;
    SetField(attributes, Attributes::eElement, own);
    SetField(attributes, Attributes::eThickness, (m_RenderFlags & Look::eThickness) != 0 ? node : own);
    SetField(attributes, Attributes::eLineType, (m_RenderFlags & Look::eLineType) != 0 ? node : own);
    _SetLineWidth(build, draw, Attributes::GetThickness(attributes));

    const auto lineType = static_cast<int>(Attributes::GetLineType(attributes));
    uint16_t pattern = 0, factor = 0, enabled = 0;
    KelGetLinetype(lineType, pattern, factor, enabled, build.m_Appearance.m_DisplayContext);
    if (enabled == 1 && lineType > 1) {
        draw.m_Rasterizer.m_Stipple1 = pattern;
        draw.m_Rasterizer.m_Stipple2 = factor;
        draw.m_Rasterizer.m_Mask |= Rasterizer::eStipple;
    }
}

void vDirectNode::_SetDashedLineOverride(const vDirectNodeBuild& build, vDirectDraw& draw) {
    constexpr int kDashed = 2;
    uint16_t pattern = 0, factor = 0, enabled = 0;
    KelGetLinetype(kDashed, pattern, factor, enabled, build.m_Appearance.m_DisplayContext);
    draw.m_Rasterizer.m_Stipple1 = pattern;
    draw.m_Rasterizer.m_Stipple2 = factor;
    draw.m_Rasterizer.m_Mask |= Rasterizer::eStipple;
    _SetLineWidth(build, draw, 1);
}

void vDirectNode::_SetLineWidth(const vDirectNodeBuild& build, vDirectDraw& draw, uint32_t thickness) {
    bool isSmooth = false;
    draw.m_Rasterizer.m_LineWidth = _GetLineWidth(build, thickness, isSmooth);
    draw.m_Rasterizer.m_SmoothLines = isSmooth;
    draw.m_Rasterizer.m_Mask |= Rasterizer::eLineWidth | Rasterizer::eSmoothLines;
}

float vDirectNode::_GetLineWidth(const vDirectNodeBuild& build, uint32_t thickness, bool& isSmooth) {
    const vNEAppearance& appearance = build.m_Appearance;
    const auto index = static_cast<int>(thickness);
    float width = appearance.m_PointToPixelScale;
    if (index != 0) {
        width *= appearance.m_DisplayContext != nullptr
                     ? appearance.m_DisplayContext->GetThicknessInPixel(index)
                     : KelGetPixelThickness(index);
    }
    isSmooth = appearance.m_AntiAliasingMode != 0;
    return isSmooth ? width + KelGetAntiAliasingOffset() : width;
}

void vDirectNode::_ApplyEffectStates(vDirectDraw& draw, const vMaterial* material) {
    using Flags = vDirectMaterialFlags;
    const vEffect* const effect = material != nullptr ? material->GetEffect() : nullptr;
    const bool isSpecial = (draw.m_MaterialFlags & Flags::eSceneMaterial) != 0 ||
                           (draw.m_Key.m_Flags & vDirectMaterialKey::eReferencePlane) != 0;
    if ((draw.m_MaterialFlags & Flags::eTransparent) != 0 && isSpecial && effect != nullptr &&
        !effect->GetDepthModes().empty()) {
        draw.m_DepthStencil.m_DepthTest = effect->GetDepthModes().front().m_DepthTest;
        draw.m_DepthStencil.m_Mask |= vDepthStencilState::Override::eDepthTest;
    }
    ForceBackFaces(draw);
}

vDirectDrawKind vDirectNode::_ChooseFilterGroup(const vDirectDraw& draw) {
    using Flags = vDirectMaterialFlags;
    const uint32_t flags = draw.m_MaterialFlags;
    const Kind kind = draw.m_Kind;
    const bool isTransparent = (flags & Flags::eTransparent) != 0;
    if ((flags & Flags::eAlphaTest) != 0 && (IsSurface(kind) || kind == Kind::Grid)) {
        return Kind::AlphaTested;
    }
    if (isTransparent && IsSurface(kind)) {
        return Kind::TransparentFace;
    }
    if (isTransparent && (kind == Kind::Edge || kind == Kind::Grid)) {
        return Kind::TransparentEdge;
    }
    return (flags & Flags::eSparseTexture) != 0 ? Kind::SparseTextured : kind;
}
