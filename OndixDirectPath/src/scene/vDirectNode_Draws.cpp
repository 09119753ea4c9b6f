/*
 * Decides how one draw of a node looks to the pipeline: part of its material key, its material
 * flags and its overrides of the rasterizer and depth-stencil states. _SetLook has to run before
 * the material is looked up, because the lookup takes that key and those flags. _ApplyEffectStates
 * then needs the finished material, and _ChooseFilterGroup sorts the draw by its flags. Most
 * results stay in the vDirectDraw, but the decal value and the priority go into the build, which
 * the draws of a node share.
 */
#include <Arbor/KelColorMap.h>
#include <Arbor/KelDecalTree.h>
#include <Arbor/KelViewMode.h>
#include <Arbor/KelVisuSettings.h>
#include <Arbor/RurMaterial.h>
#include <Kiln/vEffect.h>
#include <Kiln/vMaterial.h>
#include <OndixKernel/vSystem.h>

#include "drawing/vDirectBuild.h"
#include "drawing/vDirectMaterialCache.h"
#include "scene/vDirectNode.h"
#include "viewdata/vNEAppearance.h"

namespace {

using Rasterizer = vRasterizerState::Override;
using Attributes = vGfxAttrib;
using Kind = vDirectDrawKind;

// The draw marks where it is, so that the decal is only seen there.
void SetDecal(const KelDecalItem& decal, vDirectNodeBuild& build, vDirectDraw& draw) {
    // The comparison can't fail, so what the stencil held before doesn't matter to the mark.
    constexpr vDepthStencilState::Face kReplace = {.m_Fail = vStencilOperation::Replace,
                                                   .m_Pass = vStencilOperation::Replace,
                                                   .m_Comparison = vComparison::Always,
                                                   .m_Rest = vDepthStencilState::Face::kUsualRest};
    vDepthStencilState::Override& states = draw.m_DepthStencil;
    states.m_Front = states.m_Back = kReplace;
    states.m_StencilMask = 255;
    // The cast keeps the low eight bits, which is all that the stencil mask of 255 lets through.
    states.m_StencilReference = static_cast<uint8_t>(decal.m_DecalId);
    states.m_Mask = vDepthStencilState::Override::eStencil;
    states.m_Stencil = 1;
    // Index 3 gives 12. _CreateGeometry later packs this value below the two bits of the iso
    // priority.
    build.m_DecalValue = 4 * decal.m_DecalIndex;
    draw.m_Key.m_DecalId = decal.m_DecalId;
    draw.m_Key.m_Flags |= vDirectMaterialKey::eDecal;
}

// Without an active priority of its own the draw gets 61 or 62, depending on the draw order
// setting. Otherwise the layer decides, in steps of four: layer 8 gives 59 or 60, just below that
// default, and layer 9 gives 65 or 66, above it. The byte has room for layers up to 56.
vDirectPriority ComputePriority(const vDirectNode& node, const vDirectDraw& draw) {
    const int base = ONK::IsDrawOrderActivated() ? 0 : 1;
    const auto* const own = node.m_Properties.Get<vDirectLayerPriority>();
    if (own == nullptr || !own->m_Flag) {
        return {0, static_cast<uint8_t>(61 + base)};
    }
    const int sub = static_cast<int>(Attributes::GetLayer(draw.m_Attributes.m_Attributes));
    return {own->m_Priority, static_cast<uint8_t>(27 + base + (sub > 8 ? 2 : 0) + 4 * sub)};
}

// A node without render overrides receives both shadows and reflections; with overrides, each
// needs its flag.
uint32_t ComputeMaterialFlags(const vDirectNode& node, const vDirectDraw& draw) {
    using Flags = vDirectMaterialFlags;
    using Overrides = vDirectRenderOverrides;
    const uint32_t drawFlags = draw.m_Description.m_DrawFlags;
    const auto* const overrides = node.m_Properties.Get<Overrides>();
    uint32_t flags = 0;
    if (!(node.m_RenderFlags & vDirectNode::eOtherSpace)) {
        flags |= Flags::eMainSpace;
    }
    if ((drawFlags & vDrawDescription::eUnlit) != 0 || draw.m_Kind == Kind::Other || draw.GetElement() == 0) {
        flags |= Flags::eUnlit;
    }
    if ((drawFlags & vDrawDescription::eOpenSurface) != 0) {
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

// Applied after the cull modes that wireframe and clipping have set, so the material has the last
// word. A value of 1 sets mode 2, a value of 2 sets mode 0, and anything else, a missing material
// or a failed read leaves the draw as it was.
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

void vDirectNode::_SetLook(vDirectNodeBuild& build, vDirectDraw& draw) const {
    const uint32_t viewMode = build.m_ViewMode;
    draw.m_Key.m_Attributes = draw.m_Shown.m_Attributes;
    draw.m_Key.m_Color = draw.m_Shown.m_Color;
    draw.m_Key.m_MaterialApplication = draw.m_MaterialApplication;
    // OfPass sets no override, so the fill mode of the pass stays in force.
    if (draw.m_Fill != KelDrawnLook::Fill::OfPass) {
        draw.SetFillMode(draw.m_Fill == KelDrawnLook::Fill::Solid ? 1 : 0);
    }
    // A wireframe shows the edges of faces turned away as well, so they mustn't be culled.
    if ((viewMode & eKelViewWireframe) != 0 && draw.m_Kind != Kind::Other) {
        draw.SetCullMode(0);
    }
    const uint32_t type = draw.m_Description.m_DrawType;
    // Mirroring reverses the winding of triangles. Without this override, culling would drop the
    // sides that face the viewer.
    if (HasFlag(eMirrored) && (type == vDrawDescription::eFaces || type == 4)) {
        draw.m_Rasterizer.m_FrontFace = 0;
        draw.m_Rasterizer.m_Mask |= Rasterizer::eFrontFace;
    }

    // A dashed draw ignores its own line type and thickness and takes type 2 and thickness index
    // 1.
    constexpr uint32_t kDashed = 2;
    if (draw.m_IsDashed) {
        _SetLineType(build, draw, kDashed);
        _SetLineWidth(build, draw, 1);
    } else if (IsLine(draw.m_Kind)) {
        _SetLineType(build, draw, draw.m_LineType);
        _SetLineWidth(build, draw, Attributes::GetThickness(draw.m_Shown.m_Attributes));
    } else if ((viewMode & eKelViewMaterials) != 0 && IsSurface(draw.m_Kind) && !draw.m_HasState &&
               build.m_Appearance.m_GPUSectionProfileActive == 0) {
        // Index 0 gives the plain point-to-pixel scale as the width. The smoothing result is
        // dropped here, so surfaces get no override for smooth lines.
        bool isSmooth = false;
        draw.m_Rasterizer.m_LineWidth = _GetLineWidth(build, 0, isSmooth);
        draw.m_Rasterizer.m_Mask |= Rasterizer::eLineWidth;
    }

    const auto* const mapping =
        (viewMode & eKelViewMaterials) != 0 ? m_Properties.Get<vDirectMapping>() : nullptr;
    if (mapping != nullptr && mapping->m_Value != 0) {
        // The property carries the address of the decal item as an integer, so the item has to be
        // alive whenever the node is built.
        SetDecal(*reinterpret_cast<const KelDecalItem*>(mapping->m_Value), build, draw);
    }
    // The priority stays in the build, so groups that later draws open get it too, until another
    // such draw replaces it.
    if (draw.GetElement() == 0 && draw.m_Kind == Kind::Other) {
        build.m_Priority = ComputePriority(*this, draw);
    }
    // This assigns the flags instead of adding to them, so it has to come before _FillMaterialKey,
    // which ors in the flags of the vertices.
    draw.m_MaterialFlags = ComputeMaterialFlags(*this, draw);
}

// Types 0 and 1 never get a stipple, and neither does a type that is reported as not enabled; the
// draw then keeps its rasterizer override unchanged.
void vDirectNode::_SetLineType(const vDirectNodeBuild& build, vDirectDraw& draw, uint32_t lineType) {
    uint16_t pattern = 0, factor = 0, enabled = 0;
    KelGetLinetype(static_cast<int>(lineType), pattern, factor, enabled, build.m_Appearance.m_DisplayContext);
    if (enabled == 1 && lineType > 1) {
        draw.m_Rasterizer.m_Stipple1 = pattern;
        draw.m_Rasterizer.m_Stipple2 = factor;
        draw.m_Rasterizer.m_Mask |= Rasterizer::eStipple;
    }
}

void vDirectNode::_SetLineWidth(const vDirectNodeBuild& build, vDirectDraw& draw, uint32_t thickness) {
    bool isSmooth = false;
    draw.m_Rasterizer.m_LineWidth = _GetLineWidth(build, thickness, isSmooth);
    draw.m_Rasterizer.m_SmoothLines = isSmooth;
    draw.m_Rasterizer.m_Mask |= Rasterizer::eLineWidth | Rasterizer::eSmoothLines;
}

// With a scale of 2 and 3 pixels for the thickness index the width is 6, plus the offset if
// anti-aliasing is on. Index 0 skips the thickness table.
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

// The depth test comes from the first depth mode of the effect, and only for transparent draws
// that have a scene material or are reference planes. A null material is allowed and leaves the
// depth test alone.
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
    const Kind group =
        KelChooseGroup(draw.m_Kind, (flags & Flags::eAlphaTest) != 0, (flags & Flags::eTransparent) != 0);
    // Sparse textures count only if alpha test and transparency have left the kind unchanged;
    // otherwise the group chosen for those wins.
    return group == draw.m_Kind && (flags & Flags::eSparseTexture) != 0 ? Kind::SparseTextured : group;
}
