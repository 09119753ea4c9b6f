/*
 * Draws a rep anew from its draw informations, one element type at a time. KelRep::FillDisplayList
 * adds one entry to the list of each type that fits the rep's space, and these entries share one
 * DisplayedRep. When a render calls an entry, DrawRep takes the state of the place, adapts it for
 * highlights and lets a short-lived RepDrawing walk instances, draws and ranges. The walk also
 * notes which types the rep has, so that later entries without elements can return early.
 * Matrices, decals, fill mode and alpha filter are taken back after use, since the render outlives
 * the walk.
 */
#include <Arbor/KelDrawRender.h>
#include <Arbor/KelGraphicMaterial.h>
#include <Arbor/KelMeshDrawable.h>
#include <Arbor/KelRepDisplay.h>
#include <Arbor/KelViewMode.h>
#include <Arbor/RurMaterialApplication.h>
#include <Arbor/vIDrawable.h>

#include <algorithm>
#include <optional>
#include <utility>

using namespace KelRepDisplay;

namespace {

// Between them these two lists have to hold each type that ChooseElementType can give, or draws of
// a missing type would never come up. Their order doesn't set the drawing order, as each entry
// goes into the list of its own type.
constexpr KelDLElementType k3DTypes[] = {eDLVolume,   eDLSkin, eDLAlphaTest,
                                         eDLTranspar, eDLEdge, eDLTransparentEdge};
constexpr KelDLElementType k2DTypes[] = {eDL2DFirst};

// What the entries of one rep share. Most types have none of its elements: the first entry finds that out for
// all of them.
struct DisplayedRep {
    const KelReference<const KelRep> m_Rep;
    const std::shared_ptr<const KelCulledPlace> m_Place;
    // Without a value the types aren't known yet, or the last call skipped its draws. Zero is an
    // answer: the rep has nothing to draw in this view.
    std::optional<uint64_t> m_Types = std::nullopt;  // one bit each
    uint32_t m_ViewMode = 0;                         // in which they are these
};

// One rep while the elements of one type are drawn.
class RepDrawing {
public:
    // Keeps references to the render, the state and the view, so these have to outlive it. The
    // look is only read here, to make the features of the part. DrawRep uses the object within one
    // expression.
    RepDrawing(KelDrawRender& render, KelRep& rep, const KelCulledPlace::State& place,
               const KelPartView& view, const RurSGAttributesFeature& look)
        : m_Render(render), m_Place(place), m_View(view), m_Part(rep, GetFeatures(place, look), view) {}

    // Gives the types that the rep has; none while the render skips draws.
    std::optional<uint64_t> Draw(KelDLElementType type) {
        const auto drawable = RetrieveDrawableExtension(*m_Part.m_Rep);
        if (!drawable) {
            return 0;
        }
        // Only what differs from the view has a mode of its own.
        constexpr uint32_t kModes = eKelViewHiddenLines | eKelViewWireframe | eKelViewWireframeOnMesh;
        // A part in wireframe has its mode set even when the view is in wireframe too; the other
        // two modes count only where they differ. If view and part both have just hidden lines,
        // the exclusive or gives 0 and nothing is set.
        const bool hasOwnMode = (m_Part.m_ViewMode & eKelViewWireframe) != 0 ||
                                ((m_Part.m_ViewMode ^ m_View.m_ViewMode) & kModes) != 0;
        if (hasOwnMode) {
            m_Render.SetRepViewMode(type, static_cast<int>(m_Part.m_ViewMode & kModes));
        }
        if (m_Place.m_Lighting) {
            m_Render.SetLightingProperties(m_Place.m_Lighting->m_Channel, m_Place.m_Lighting->m_Bits);
        }
        const bool isSkipped = m_Render.SkipsDraws();
        if (!isSkipped && _HasLookOfOtherSpace()) {
            constexpr uint32_t kOn = 0x100;
            constexpr uint32_t kOff = 0x200;
            const KelGraphicAttributeSet attributes;
            m_Render.InheritAttributes(&attributes, kOn);
            _DrawInstances(type, *drawable);
            m_Render.InheritAttributes(&attributes, kOff);
        } else if (!isSkipped) {
            _DrawInstances(type, *drawable);
        }
        _EndDecals();
        if (m_Place.m_Lighting) {
            constexpr uint32_t kOrdinary = 0x3D;  // shadows and reflections, cast and received
            m_Render.SetLightingProperties(-1, kOrdinary);
        }
        if (hasOwnMode) {
            m_Render.SetRepViewMode(type, -1);
        }
        // The walk is what collects m_Types. When it was skipped the result has to be empty,
        // because zero would tell the other entries that the rep has no elements.
        return isSkipped ? std::nullopt : std::optional(m_Types);
    }

private:
    // The part's space has to fit the background mode: flag and mode bit both set, or both clear.
    // If the mode has neither the surfaces nor the look bit, no part qualifies.
    bool _HasLookOfOtherSpace() const {
        const uint32_t mode = m_View.m_Background3DViewMode;
        return (mode & (eKelBackgroundSurfaces | eKelBackgroundLook)) != 0 &&
               ((m_Part.m_Flags & RurSGAttributesFeature::eOtherSpace) != 0) ==
                   ((mode & eKelBackgroundIsOther) != 0);
    }

    void _DrawInstances(KelDLElementType type, vIDrawable& drawable) {
        const std::vector<Kel4x4Matrix>& instances = m_Place.m_Instances;
        // Without instances the loop still runs once, with index 0 and no instance matrix. With
        // three matrices it runs for 0, 1 and 2.
        for (uint32_t i = 0; i < std::max<size_t>(instances.size(), 1); ++i) {
            // A draw information held by the place serves all instances. Otherwise the pointer
            // starts as null for each instance and the drawable is asked for that index; if it
            // stays null, the instance is left out.
            vDrawInformation* drawInfo = m_Place.m_Drawing ? m_Place.m_Drawing->m_DrawInfo.get() : nullptr;
            if (drawInfo == nullptr) {
                drawable.ComputeDrawInformation(m_Part.m_Rep, i, drawInfo);
            }
            if (drawInfo != nullptr && m_Part.HasDraws(*drawInfo)) {
                const bool hasFaces = _HasFaces(*drawInfo);
                if (hasFaces) {
                    m_Render.BeginDrawSurfacicRep();
                }
                _DrawInstance(type, *drawInfo, instances.empty() ? nullptr : &instances[i]);
                if (hasFaces) {
                    m_Render.EndDrawSurfacicRep();
                }
            }
        }
    }

    // Relies on the triangle topologies lying next to each other in the enumeration, from list to
    // fan. It looks at level 0 alone, because _DrawInstance draws no other, and stops at the first
    // hit.
    bool _HasFaces(const vDrawInformation& drawInfo) const {
        const auto isOfFaces = [](const vDrawDescription& draw) {
            return draw.m_Topology >= vDrawDescription::eTriangleList &&
                   draw.m_Topology <= vDrawDescription::eTriangleFan;
        };
        uint32_t cursor = 0;
        while (const vDrawLODList* const levels = vDrawInformation::DrawDesc::NextDraw(
                   drawInfo.GetDrawDescPool(), cursor, m_Part.m_ViewMode)) {
            if (std::ranges::any_of(levels->GetDraws(0), isOfFaces)) {
                return true;
            }
        }
        return false;
    }

    void _DrawInstance(KelDLElementType type, const vDrawInformation& drawInfo, const Kel4x4Matrix* matrix) {
        uint32_t cursor = 0;
        while (const vDrawLODList* const levels = vDrawInformation::DrawDesc::NextDraw(
                   drawInfo.GetDrawDescPool(), cursor, m_Part.m_ViewMode)) {
            for (const vDrawDescription& draw : levels->GetDraws(0)) {
                vIVertexAssembly* const assembly = drawInfo.GetVertexAssembly(draw.m_VertexAssembly);
                if (assembly == nullptr || draw.m_DrawType == vDrawDescription::eNothing) {
                    continue;
                }
                const KelDrawnLook look(m_Part, drawInfo, draw);
                // Points are markers, whatever they belong to.
                const bool arePoints = draw.m_Topology == vDrawDescription::ePoints;
                const KelDrawnKind kind = arePoints ? KelDrawnKind::Point : look.m_Kind;
                const KelShownMaterial material(m_View, kind, look.m_MaterialApplication, m_Part.m_Style,
                                                m_Part.m_ViewMode, look.GetElement() != 0);
                // Markers on surfaces are drawn with them, unless these only hide what is behind.
                const bool hidesSurfaces =
                    ((m_View.m_ViewMode | m_Part.m_ViewMode) & eKelViewHiddenLines) != 0;
                const auto own =
                    ChooseElementType(m_Part, m_View, look, hidesSurfaces ? kind : look.m_Kind, material);
                // Notes the type of each draw, not just of those drawn now, so that a single walk
                // yields the whole mask. A rep with types 0 and 4 gets 1 | 16 = 17. A draw that no
                // pass takes adds no bit, and its empty type never equals the one asked for.
                m_Types |= own ? uint64_t{1} << *own : 0;
                if (own == type) {
                    _DrawRange(type, look, material, *assembly, {draw.m_First, draw.m_Count, draw.m_Topology},
                               matrix);
                }
            }
        }
    }

    void _DrawRange(KelDLElementType type, const KelDrawnLook& look, const KelShownMaterial& material,
                    vIVertexAssembly& assembly, const KelDrawRange& range, const Kel4x4Matrix* matrix) {
        const KelClippingPlaneBlock planes = GetClippingPlanes(*m_Place.m_Sections, m_Part, look);
        if (planes.m_Count != 0) {
            m_Render.DrawClippingPlanes(&planes);  // they stand still while the rep moves
        }
        m_Render.PushMatrix(matrix != nullptr ? m_Place.m_Matrix * *matrix : m_Place.m_Matrix);
        const bool isTranslucentMode = (m_View.m_ViewMode & eKelViewTranslucent) != 0;
        const float opacity = material.GetOpacity(look.m_Shown);
        KelGraphicAttributeSet color = GetColor(m_Part, look);
        if (isTranslucentMode && opacity < 1 && std::ranges::count(color.m_RGB, 0) == 3) {
            color.m_RGB = {1, 1, 1};  // it isn't seen, but black would turn off the blending
        }
        m_Render.SetCurrentAttribute(color);
        const bool isBlended = type == eDLTranspar || type == eDLTransparentEdge || type == eDL2DFirst;
        // Has to come after SetCurrentAttribute, or the colour would turn the blending on again
        // for a type that isn't blended.
        if (isTranslucentMode && !isBlended) {
            m_Render.SetAlphaTransparency(0);  // the colour has turned it on
        }
        const float alphaFilter = m_Render.GetAlphaFilterValue();
        // The filter is scaled, not replaced, so that what was set outside still counts: 0.5 with
        // an opacity of 0.4 gives 0.2. Without the old value being put back at the end, the next
        // draw would be scaled once more.
        m_Render.SetAlphaFilterValue(alphaFilter * opacity);
        // In wireframe mode some draws stay filled, in others some are borders only: all of them in the pass
        // that adds the borders to surfaces.
        const bool isWireframe = (m_Part.m_ViewMode & eKelViewWireframe) != 0;
        const bool areBorders = look.m_Fill == KelDrawnLook::Fill::Borders || m_Render.GetFilterDialog() != 0;
        // SetPolygonMode takes true for borders. Borders in a filled part give true != false, so
        // true is set and afterwards false again; a filled draw in a wireframe part gets false and
        // then true. If both agree, the mode is already right.
        const bool hasOwnFill = areBorders != isWireframe;
        if (hasOwnFill) {
            m_Render.SetPolygonMode(!isWireframe);
        }
        // Tested before the kind, because a marker on a surface has the kind of that surface and
        // would end up in the last branch.
        if (range.m_Type == vDrawDescription::ePoints) {
            const vGfxAttribPoint* const marker = look.m_PointAttribute;
            m_Render.SetPointTypeAttribute(
                static_cast<int>(marker != nullptr ? marker->m_MarkerType : uint32_t{eKelSymbolDefault}));
            m_Render.SetPointSizeAttribute(marker != nullptr ? marker->m_PointSize : 0);
            _DrawWithMaterial(material, assembly, range);
            m_Render.SetPointSizeAttribute(0);
        } else if (!IsSurface(look.m_Kind)) {
            constexpr int kDashed = 2;
            const uint32_t thickness = vGfxAttrib::GetThickness(look.m_Shown.m_Attributes);
            m_Render.SetLineAttributes(look.m_IsDashed ? 1 : static_cast<int>(thickness),
                                       look.m_IsDashed ? kDashed : static_cast<int>(look.m_LineType));
            _DrawWithMaterial(material, assembly, range);
            m_Render.SetLineAttributes(0, 1);
        } else {
            if ((m_Part.m_ViewMode & eKelViewMaterials) != 0 && !look.m_HasState) {
                m_Render.SetLineAttributes(0, 1);  // borders of triangles
            }
            _BeginDecals();
            _DrawWithMaterial(material, assembly, range);
        }
        if (hasOwnFill) {
            m_Render.SetPolygonMode(isWireframe);
        }
        m_Render.SetAlphaFilterValue(alphaFilter);
        m_Render.PopMatrix(&m_Render);
        if (planes.m_Count != 0) {
            m_Render.EndDrawClippingPlanes(&planes);
        }
    }

    // They lie on all surfaces of the rep.
    void _BeginDecals() {
        // The order of the tests matters: without materials the flag must stay false, so that
        // _EndDecals doesn't pop decals that were never pushed. After that std::exchange lets only
        // the first surface push them, and they stay until the last instance is drawn.
        if ((m_Part.m_ViewMode & eKelViewMaterials) == 0 || std::exchange(m_HasDecals, true)) {
            return;
        }
        for (const KelCulledPlace::Decal& decal : m_Place.m_Decals) {
            m_Render.PushDecal(decal.m_Projector.get(), decal.m_Material.Get(), decal.m_Matrix,
                               decal.m_Transform.data());
        }
    }

    void _EndDecals() {
        if (!m_HasDecals || m_Place.m_Decals.empty()) {
            return;
        }
        // They are drawn now, and don't have the rep's transparency.
        const float alphaFilter = m_Render.GetAlphaFilterValue();
        m_Render.SetCurrentAttribute({});
        if ((m_View.m_ViewMode & eKelViewTranslucent) != 0) {
            m_Render.SetAlphaFilterValue(alphaFilter * kKelTranslucentAlpha);
        }
        // Popped in reverse of the pushing: 0, 1, 2 come off as 2, 1, 0.
        for (auto decal = m_Place.m_Decals.rbegin(); decal != m_Place.m_Decals.rend(); ++decal) {
            m_Render.PopDecal(decal->m_Projector.get());
        }
        m_Render.SetAlphaFilterValue(alphaFilter);
    }

    void _DrawWithMaterial(const KelShownMaterial& material, vIVertexAssembly& assembly,
                           const KelDrawRange& range) {
        const RurSGMaterialFeature* const feature =
            material.m_Graphic != nullptr ? m_Place.m_Material.get() : nullptr;
        // Unlike the material, the matrix is for its own rep alone.
        const RurSGOccurrenceHook* const hook =
            feature != nullptr ? m_Part.m_Rep->GetObserverHook() : nullptr;
        const auto* const matrix = hook != nullptr ? hook->Get<RurSGTextureMatrixFeature>() : nullptr;
        const bool hasMatrix = matrix != nullptr && matrix->m_Matrix;
        m_Render.SetCurrentRurMaterialApplication(material.m_Application);
        m_Render.SetCurrentMaterial(material.m_Graphic);
        if (feature != nullptr) {
            for (const RurMaterialBinding& binding : feature->m_Bindings) {
                m_Render.SetUVAssoc(binding.m_Slot, binding.m_SetName.ComputeHashKey());
            }
            if (const auto& place = feature->m_TextureTransform) {
                m_Render.SetUVTransform((*place)[0], (*place)[1], (*place)[2], (*place)[3]);
            }
        }
        if (hasMatrix) {
            m_Render.PushTextureMatrix(*matrix->m_Matrix);
        }
        m_Render.SetDrawInfoShaderOption(_GetShaderOptions(assembly));
        m_Render.SetVertexAssembly(&assembly);
        m_Render.PushSimpleDraw(range);
        m_Render.SetVertexAssembly(nullptr);
        m_Render.SetDrawInfoShaderOption(0);
        if (hasMatrix) {
            m_Render.PopTextureMatrix();
        }
        if (feature != nullptr && feature->m_TextureTransform) {
            m_Render.SetUVTransform(0, 0, 0, 0);
        }
        m_Render.SetCurrentMaterial(nullptr);
        m_Render.SetCurrentRurMaterialApplication(nullptr);
    }

    // What the vertices have besides the ordinary, such as colours.
    static uint32_t _GetShaderOptions(const vIVertexAssembly& assembly) {
        // Options 5 and 6 become the bits of the same number: flags of 0x3 give 0x23 with option
        // 5, and 0x63 with both.
        return assembly.GetFlags() | (assembly.HasShaderOption(5) ? 0x20u : 0) |
               (assembly.HasShaderOption(6) ? 0x40u : 0);
    }

    KelDrawRender& m_Render;
    const KelCulledPlace::State& m_Place;
    const KelPartView& m_View;
    const KelDrawnPart m_Part;
    uint64_t m_Types = 0;  // as DisplayedRep has them
    bool m_HasDecals = false;
};

void DrawRep(KelDrawRender& render, DisplayedRep& displayed, KelDLElementType type) {
    if (!render.ShowsReps()) {
        return;
    }
    KelPartView view = render.GetPartView();
    const uint32_t viewMode = view.m_ViewMode;
    const KelCulledPlace& place = *displayed.m_Place;
    // The known types only count while the place is kept and the mode is the one they were found
    // in. With a mask of 17, type 4 gives 17 >> 4 & 1 = 1 and is drawn, while type 3 gives 0 and
    // returns here.
    if (place.IsKept() && displayed.m_Types && displayed.m_ViewMode == viewMode &&
        (*displayed.m_Types >> type & 1) == 0) {
        return;
    }
    const auto state = place.GetState(render.GetWorldScaleMatrix(), render.GetSupport());
    RurSGAttributesFeature look = state->m_Look;
    if (place.ShowsHidden()) {
        // A highlight fills its parts with their colour, whatever mode they are seen in.
        view.m_ViewMode = FillWireframe(view.m_ViewMode);
        look.m_RepViewMode = 0;
        view.m_DefaultMaterial = nullptr;
        view.m_Look = nullptr;
    }
    // This is the mode of the render, not the one filled for a highlight, since the next entry
    // compares it before that change is made.
    displayed.m_ViewMode = viewMode;
    displayed.m_Types =
        place.ShowsHidden() || IsShown(*state, view)
            ? RepDrawing(render, const_cast<KelRep&>(*displayed.m_Rep), *state, view, look).Draw(type)
            : 0;
}

}  // namespace

void KelRep::FillDisplayList(KelPooledDisplayList& displayList) const {
    const auto place = displayList.m_Place != nullptr
                           ? displayList.m_Place
                           : std::make_shared<const KelCulledPlace>(*this, nullptr, false);
    const auto displayed = std::make_shared<DisplayedRep>(KelReference<const KelRep>(this), place);
    // Which elements the rep has depends on its look, which only the main thread may ask for.
    for (const KelDLElementType type :
         Is3D() ? std::span<const KelDLElementType>(k3DTypes) : std::span(k2DTypes)) {
        // Each entry holds a share of the DisplayedRep, which thus lives as long as the last of
        // them and can be filled by whichever is called first.
        displayList.m_Entries[type].push_back(
            {.m_Call = [displayed, type](KelDrawRender& render) { DrawRep(render, *displayed, type); },
             .m_IsPlaced = true});
    }
}
