// How reps are drawn anew in each frame, wherever no engine retains them: highlighted, on top, listed in a
// viewpoint, or in one whose scene the host draws itself.
#include <Arbor/KelCulledPlace.h>
#include <Arbor/KelDrawRender.h>
#include <Arbor/KelDrawnLook.h>
#include <Arbor/KelGraphicMaterial.h>
#include <Arbor/KelPooledDisplayList.h>
#include <Arbor/KelSupport.h>
#include <Arbor/KelViewMode.h>
#include <Arbor/KelVizStaticCodeExtension.h>
#include <Arbor/RurMaterialApplication.h>
#include <Arbor/vIDrawable.h>
#include <OndixKernel/vHash.h>

#include <algorithm>
#include <optional>

namespace {

constexpr KelDLElementType k3DTypes[] = {eDLVolume,   eDLSkin, eDLAlphaTest,
                                         eDLTranspar, eDLEdge, eDLTransparentEdge};
constexpr KelDLElementType k2DTypes[] = {eDL2DFirst};

KelReference<vIDrawable> GetDrawable(const KelRep& rep) {
    const KelVizStaticCodeExtension* const extension =
        KelVizStaticCodeExtensionDictionary::GetStaticCodeExtension(rep.GetMetaObject(),
                                                                    vIDrawable::MetaObject());
    return KelReference<vIDrawable>::Adopt(
        extension != nullptr ? static_cast<vIDrawable*>(extension->Retrieve()) : nullptr);
}

// --- The look ---

bool IsShown(const KelCulledPlace& place, const KelPartView& view, const RurSGAttributesFeature& look) {
    if (place.ShowsHidden()) {
        return true;
    }
    const KelAnnotationState annotations = place.GetAnnotations(look.m_AttributesA);
    return (look.m_State & RurSGAttributesFeature::eHidden) == 0 &&
           view.Shows(look.m_AttributesA, look.m_FlagsForRender,
                      annotations.IsAnnotated() ? std::optional(annotations.IsShown(view.m_ShowSpace))
                                                : std::nullopt);
}

// The nearest one with a material; null without any.
const RurSGMaterialFeature* FindMaterial(const RurSGMaterialFeature* feature) {
    while (feature != nullptr && feature->m_MaterialId == 0) {
        feature = feature->m_Next;
    }
    return feature;
}

KelPartFeatures GetFeatures(const KelCulledPlace& place, const RurSGAttributesFeature& look) {
    KelPartFeatures features{
        .m_Attributes = {look.m_AttributesA, look.m_AttributesB},
        .m_Flags = look.m_FlagsForRender,
        .m_RepViewMode = static_cast<uint32_t>(look.m_RepViewMode),
        .m_HasRepViewMode = (look.m_ViewModeWord & RurSGAttributesFeature::eViewModeActive) != 0};
    if (const auto* const annotation = place.FindFeature<RurSGAnnotationValueFeature>()) {
        features.m_Annotation = &annotation->m_Value;
        features.m_AnnotationMaterialId = annotation->GetAVMatId();
    }
    const auto* const nearest = place.FindFeature<RurSGMaterialFeature>();
    features.m_RenderingStyle = nearest != nullptr ? nearest->m_Value : 0;
    if (const RurSGMaterialFeature* const material = FindMaterial(nearest)) {
        features.m_MaterialId = material->m_MaterialId;
        features.m_MaterialLayer = material->m_Layer;
        features.m_MaterialInheritance = material->m_InheritMode;
    }
    return features;
}

KelGraphicAttributeSet GetColor(const KelDrawnPart& part, const KelDrawnLook& look) {
    const auto channel = [&look](uint32_t shift) {
        return static_cast<uint8_t>(look.m_Shown.m_Color >> shift);
    };
    const bool isFreeLine = look.m_Kind == KelDrawnKind::Wire && part.m_Rep->Is3D();
    return {.m_RGB = {channel(24), channel(16), channel(8)},
            .m_Alpha = isFreeLine ? uint8_t{255} : channel(0),
            .m_Layer = vGfxAttrib::GetLayer(look.m_Attributes.m_Attributes)};
}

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

// None for what the passes of such a view leave out.
std::optional<KelDLElementType> ChooseElementType(const KelDrawnPart& part, const KelPartView& view,
                                                  const KelDrawnLook& look, KelDrawnKind kind,
                                                  const KelShownMaterial& material) {
    using enum KelDrawnKind;
    if (!part.m_Rep->Is3D()) {
        return eDL2DFirst;
    }
    const bool isTransparent = material.IsTransparent(look.m_Shown.m_Attributes, HasAlpha(look, view));
    switch (kind) {
        case HRD:
            if ((view.m_ViewMode & eKelViewHiddenLines) != 0) {
                return eDLVolume;
            }
            // After the solids that are seen behind it.
            return (view.m_ViewMode & eKelViewByElement) != 0 ? std::optional(eDLSkin) : std::nullopt;
        case Face:
        case Skin:
            if (material.m_Graphic != nullptr && material.m_Graphic->IsAlphaTestEnabled()) {
                return eDLAlphaTest;
            }
            if (isTransparent) {
                return eDLTranspar;
            }
            // Only skins show their back faces.
            return kind == Face && look.m_Fill != KelDrawnLook::Fill::Borders ? eDLVolume : eDLSkin;
        case Edge:
        case Grid:
        case Point:
            return isTransparent ? eDLTransparentEdge : eDLEdge;
        case Wire:
            return IsInGlass(part, view) ? eDLTransparentEdge : eDLEdge;
        default:
            return eDLEdge;
    }
}

// --- Clipping ---

// Gathers planes, as many as there is room for.
class PlaneCollector final : public RurSGClippingVisitor {
public:
    // Of one collection.
    void Collect(const RurSGClippingPlanes& planes, uint32_t collection) {
        m_Collection = collection;
        planes.VisitPlanes(*this);
    }
    void Add(const std::array<float, 3>& point, const std::array<float, 3>& normal) {
        if (m_Block.m_Count == KelClippingPlaneBlock::kMaxCount) {
            return;
        }
        const uint32_t i = m_Block.m_Count++;
        m_Block.m_Points[i] = point;
        m_Block.m_Normals[i] = normal;
        const std::array values = {point, normal};
        m_Block.m_Keys[i] = static_cast<int32_t>(ONK::MurmurHash3_x86_32(&values, sizeof values, 0));
    }
    void VisitPlane(uint32_t id, const float plane[4]) override {
        if (id >> 16 == m_Collection) {
            const float square = plane[0] * plane[0] + plane[1] * plane[1] + plane[2] * plane[2];
            const float way = -plane[3] / square;
            Add({way * plane[0], way * plane[1], way * plane[2]}, {plane[0], plane[1], plane[2]});
        }
    }
    void VisitSphere(uint32_t, const double[3], double) override {}
    void VisitCurves(const std::vector<std::array<float, 4>>&,
                     const std::map<uint32_t, Kel4x4Matrix>&) override {}

    KelClippingPlaneBlock m_Block;

private:
    uint32_t m_Collection = 0;
};

// The support's section, then what the host says about the place.
KelClippingPlaneBlock GetClippingPlanes(const KelSupport* support, const KelCulledPlace& place,
                                        const KelDrawnPart& part, const KelDrawnLook& look) {
    const KelDrawnKind kind = look.m_Kind;
    // Surfaces take their edges along; collections clip the rest on demand.
    const bool isPartOfSurface = kind <= KelDrawnKind::Grid;
    constexpr uint32_t kClipsAll = 1u << 2;
    constexpr uint32_t kSparesUncut = 1u << 4;
    constexpr uint32_t kSupportSparesUncut = 1u << 6;
    PlaneCollector collector;
    bool isCapped = false;
    const uint32_t mode = support != nullptr ? support->m_Settings.m_ClippingPlaneMode : 0;
    if (support != nullptr && (isPartOfSurface || kind == KelDrawnKind::Wire) &&
        !(part.m_IsUncut && (mode & kSupportSparesUncut) != 0)) {
        const auto& section = support->m_Settings.m_ClippingPlanes;
        for (uint32_t i = 0; i < std::min<size_t>(section.m_Count, section.m_Points.size()); ++i) {
            collector.Add(section.m_Points[i], section.m_Normals[i]);
        }
        isCapped = (mode & 1) != 0;
    }
    const RurSGSceneFeatures* const scene = place.GetScene();
    for (const auto* filter = place.FindFeature<RurSGFilterFeature>(); scene != nullptr && filter != nullptr;
         filter = filter->m_Next) {
        const uint32_t flags = filter->m_Planes.m_Flags;
        if ((isPartOfSurface || (flags & kClipsAll) != 0) &&
            !(part.m_IsUncut && (flags & kSparesUncut) != 0)) {
            collector.Collect(scene->m_ClippingPlanes, filter->m_Planes.m_Id);
        }
        isCapped = isCapped || filter->m_Any != 0;
    }
    collector.m_Block.m_Capping.fill(isCapped && look.IsSolid() ? 1 : 0);
    return collector.m_Block;
}

// --- Drawing ---

// What the entries of one rep share. Most types have none of its elements: the first entry finds that out for
// all of them.
struct DisplayedRep {
    const KelReference<const KelRep> m_Rep;
    const std::shared_ptr<const KelCulledPlace> m_Place;
    std::optional<uint64_t> m_Types = std::nullopt;  // one bit each
    uint32_t m_ViewMode = 0;                         // in which they are these
};

// One rep while the elements of one type are drawn.
class RepDrawing {
public:
    RepDrawing(KelDrawRender& render, KelRep& rep, const KelCulledPlace& place, const KelPartView& view,
               const RurSGAttributesFeature& look)
        : m_Render(render), m_Place(place), m_View(view), m_Part(rep, GetFeatures(place, look), view) {}

    // Gives the types that the rep has; none while the render skips draws.
    std::optional<uint64_t> Draw(KelDLElementType type) {
        const auto drawable = GetDrawable(*m_Part.m_Rep);
        if (!drawable) {
            return 0;
        }
        // Only what differs from the view has a mode of its own.
        constexpr uint32_t kModes = eKelViewHiddenLines | eKelViewWireframe | eKelViewWireframeOnMesh;
        const bool hasOwnMode = (m_Part.m_ViewMode & eKelViewWireframe) != 0 ||
                                ((m_Part.m_ViewMode ^ m_View.m_ViewMode) & kModes) != 0;
        if (hasOwnMode) {
            m_Render.SetRepViewMode(type, static_cast<int>(m_Part.m_ViewMode & kModes));
        }
        const bool isSkipped = m_Render.SkipsDraws();
        if (!isSkipped) {
            _DrawInstances(type, *drawable);
        }
        if (hasOwnMode) {
            m_Render.SetRepViewMode(type, -1);
        }
        return isSkipped ? std::nullopt : std::optional(m_Types);
    }

private:
    void _DrawInstances(KelDLElementType type, vIDrawable& drawable) {
        const std::vector<Kel4x4Matrix>& instances = m_Part.m_Rep->GetInstances().m_Matrices;
        for (uint32_t i = 0; i < std::max<size_t>(instances.size(), 1); ++i) {
            vDrawInformation* drawInfo = nullptr;
            drawable.ComputeDrawInformation(m_Part.m_Rep, i, drawInfo);
            if (drawInfo != nullptr && m_Part.HasDraws(*drawInfo)) {
                m_Render.BeginDrawSurfacicRep();
                _DrawInstance(type, *drawInfo, instances.empty() ? nullptr : &instances[i]);
                m_Render.EndDrawSurfacicRep();
            }
        }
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
        const KelClippingPlaneBlock planes = GetClippingPlanes(m_Render.GetSupport(), m_Place, m_Part, look);
        if (planes.m_Count != 0) {
            m_Render.DrawClippingPlanes(&planes);  // they stand still while the rep moves
        }
        m_Render.PushMatrix(matrix != nullptr ? m_Place.GetMatrix() * *matrix : m_Place.GetMatrix());
        m_Render.SetCurrentAttribute(GetColor(m_Part, look));
        const bool isBlended = type == eDLTranspar || type == eDLTransparentEdge || type == eDL2DFirst;
        if ((m_View.m_ViewMode & eKelViewTranslucent) != 0 && !isBlended) {
            m_Render.SetAlphaTransparency(0);  // the colour has turned it on
        }
        // In wireframe mode some draws stay filled, in others some are borders only: all of them in the pass
        // that adds the borders to surfaces.
        const bool isWireframe = (m_Part.m_ViewMode & eKelViewWireframe) != 0;
        const bool areBorders = look.m_Fill == KelDrawnLook::Fill::Borders || m_Render.GetFilterDialog() != 0;
        const bool hasOwnFill = areBorders != isWireframe;
        if (hasOwnFill) {
            m_Render.SetPolygonMode(!isWireframe);
        }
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
            _DrawWithMaterial(material, assembly, range);
        }
        if (hasOwnFill) {
            m_Render.SetPolygonMode(isWireframe);
        }
        m_Render.PopMatrix(&m_Render);
        if (planes.m_Count != 0) {
            m_Render.EndDrawClippingPlanes(&planes);
        }
    }

    void _DrawWithMaterial(const KelShownMaterial& material, vIVertexAssembly& assembly,
                           const KelDrawRange& range) {
        const RurSGMaterialFeature* const feature =
            material.m_Graphic != nullptr ? FindMaterial(m_Place.FindFeature<RurSGMaterialFeature>())
                                          : nullptr;
        const auto* const matrix =
            feature != nullptr ? m_Place.FindFeature<RurSGTextureMatrixFeature>() : nullptr;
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
        return assembly.GetFlags() | (assembly.HasShaderOption(5) ? 0x20u : 0) |
               (assembly.HasShaderOption(6) ? 0x40u : 0);
    }

    KelDrawRender& m_Render;
    const KelCulledPlace& m_Place;
    const KelPartView& m_View;
    const KelDrawnPart m_Part;
    uint64_t m_Types = 0;  // as DisplayedRep has them
};

void DrawRep(KelDrawRender& render, DisplayedRep& displayed, KelDLElementType type) {
    if (!render.ShowsReps()) {
        return;
    }
    KelPartView view = render.GetPartView();
    const uint32_t viewMode = view.m_ViewMode;
    if (displayed.m_Types && displayed.m_ViewMode == viewMode && (*displayed.m_Types >> type & 1) == 0) {
        return;
    }
    const KelCulledPlace& place = *displayed.m_Place;
    RurSGAttributesFeature look = place.GetLook();
    if (place.ShowsHidden()) {
        // A highlight fills its parts with their colour, whatever mode they are seen in.
        view.m_ViewMode &= ~eKelViewWireframe;
        look.m_RepViewMode = 0;
        view.m_DefaultMaterial = nullptr;
        view.m_Look = nullptr;
    }
    displayed.m_ViewMode = viewMode;
    displayed.m_Types =
        IsShown(place, view, look)
            ? RepDrawing(render, const_cast<KelRep&>(*displayed.m_Rep), place, view, look).Draw(type)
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
        displayList.m_Entries[type].push_back(
            {.m_Call = [displayed, type](KelDrawRender& render) { DrawRep(render, *displayed, type); },
             .m_IsPlaced = true});
    }
}
