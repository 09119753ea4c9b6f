// How reps are drawn anew in each frame, wherever no engine retains them: highlighted, on top, listed in a
// viewpoint, or in one whose scene the host draws itself.
#include <Arbor/KelCulledPlace.h>
#include <Arbor/KelDrawRender.h>
#include <Arbor/KelDrawnLook.h>
#include <Arbor/KelPooledDisplayList.h>
#include <Arbor/KelSupport.h>
#include <Arbor/KelViewMode.h>
#include <Arbor/KelVizStaticCodeExtension.h>
#include <Arbor/RurMaterialApplication.h>
#include <Arbor/vIDrawable.h>
#include <OndixKernel/vHash.h>

#include <algorithm>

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

uint32_t GetViewMode(const KelDrawRender& render) {
    uint32_t viewMode = 0;
    for (const uint32_t bit : {eKelViewShading, eKelViewEdges, eKelViewMaterials, eKelViewHiddenLines,
                               eKelViewTransparent, eKelViewTranslucent}) {
        viewMode |= render.ViewMode(static_cast<int>(bit)) ? bit : 0;
    }
    return viewMode;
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
                                        KelDrawnLook::Kind kind) {
    // Surfaces take their edges along; collections clip the rest on demand.
    const bool isPartOfSurface = kind <= KelDrawnLook::eEdge;
    constexpr uint32_t kClipsAll = 1u << 2;
    PlaneCollector collector;
    bool isCapped = false;
    if (support != nullptr && (isPartOfSurface || kind == KelDrawnLook::eWire)) {
        const auto& section = support->m_Settings.m_ClippingPlanes;
        for (uint32_t i = 0; i < std::min<size_t>(section.m_Count, section.m_Points.size()); ++i) {
            collector.Add(section.m_Points[i], section.m_Normals[i]);
        }
        isCapped = (support->m_Settings.m_ClippingPlaneMode & 1) != 0;
    }
    const RurSGSceneFeatures* const scene = place.GetScene();
    for (const auto* filter = place.FindFeature<RurSGFilterFeature>(); scene != nullptr && filter != nullptr;
         filter = filter->m_Next) {
        if (isPartOfSurface || (filter->m_Planes.m_Flags & kClipsAll) != 0) {
            collector.Collect(scene->m_ClippingPlanes, filter->m_Planes.m_Id);
            isCapped = isCapped || filter->m_Any != 0;
        }
    }
    collector.m_Block.m_Capping.fill(isCapped && kind == KelDrawnLook::eSolid ? 1 : 0);
    return collector.m_Block;
}

// --- Drawing ---

// One rep while the elements of one type are drawn.
class RepDrawing {
public:
    RepDrawing(KelDrawRender& render, const KelRep& rep, const KelCulledPlace& place)
        : m_Render(render), m_Place(place), m_Part(rep, place, GetViewMode(render)) {}

    void Draw(KelDLElementType type) {
        const auto drawable = m_Part.m_IsHidden ? KelReference<vIDrawable>() : GetDrawable(m_Part.m_Rep);
        if (!drawable) {
            return;
        }
        const std::vector<Kel4x4Matrix>& instances = m_Part.m_Rep.GetInstances().m_Matrices;
        for (uint32_t i = 0; i < std::max<size_t>(instances.size(), 1); ++i) {
            vDrawInformation* drawInfo = nullptr;
            drawable->ComputeDrawInformation(const_cast<KelRep*>(&m_Part.m_Rep), i, drawInfo);
            if (drawInfo != nullptr) {
                m_Render.BeginDrawSurfacicRep();
                _DrawInstance(type, *drawInfo, instances.empty() ? nullptr : &instances[i]);
                m_Render.EndDrawSurfacicRep();
            }
        }
    }

private:
    void _DrawInstance(KelDLElementType type, const vDrawInformation& drawInfo, const Kel4x4Matrix* matrix) {
        uint32_t cursor = 0;
        constexpr uint8_t kNeverSeen = 13;  // a draw type
        while (const vDrawLODList* const levels = vDrawInformation::DrawDesc::NextDraw(
                   drawInfo.GetDrawDescPool(), cursor, m_Part.m_ViewMode)) {
            for (const vDrawDescription& draw : levels->GetDraws(0)) {
                vIVertexAssembly* const assembly = drawInfo.GetVertexAssembly(draw.m_VertexAssembly);
                if (assembly == nullptr || draw.m_DrawType == kNeverSeen) {
                    continue;
                }
                const KelDrawnLook look(m_Part, drawInfo, draw);
                if (look.m_ElementType == type) {
                    _DrawRange(look, *assembly, {draw.m_First, draw.m_Count, draw.m_Topology}, matrix);
                }
            }
        }
    }

    void _DrawRange(const KelDrawnLook& look, vIVertexAssembly& assembly, const KelDrawRange& range,
                    const Kel4x4Matrix* matrix) {
        const KelClippingPlaneBlock planes = GetClippingPlanes(m_Render.GetSupport(), m_Place, look.m_Kind);
        if (planes.m_Count != 0) {
            m_Render.DrawClippingPlanes(&planes);  // they stand still while the rep moves
        }
        m_Render.PushMatrix(matrix != nullptr ? m_Place.GetMatrix() * *matrix : m_Place.GetMatrix());
        m_Render.SetCurrentAttribute(look.m_Color);
        if (range.m_Type == vDrawDescription::ePoints) {
            m_Render.SetPointTypeAttribute(static_cast<int>(look.m_MarkerType));
            m_Render.SetPointSizeAttribute(look.m_PointSize);
            _DrawWithMaterial(look, assembly, range);
            m_Render.SetPointSizeAttribute(0);
        } else if (!look.IsSurface()) {
            m_Render.SetLineAttributes(look.m_Thickness, look.m_LineType);
            _DrawWithMaterial(look, assembly, range);
            m_Render.SetLineAttributes(0, 1);
        } else {
            _DrawWithMaterial(look, assembly, range);
        }
        m_Render.PopMatrix(&m_Render);
        if (planes.m_Count != 0) {
            m_Render.EndDrawClippingPlanes(&planes);
        }
    }

    void _DrawWithMaterial(const KelDrawnLook& look, vIVertexAssembly& assembly, const KelDrawRange& range) {
        const RurSGMaterialFeature* const feature = look.m_Material != nullptr ? m_Part.m_Material : nullptr;
        const auto* const matrix =
            feature != nullptr ? m_Place.FindFeature<RurSGTextureMatrixFeature>() : nullptr;
        const bool hasMatrix = matrix != nullptr && matrix->m_Matrix;
        m_Render.SetCurrentRurMaterialApplication(look.m_Material);
        m_Render.SetCurrentMaterial(look.m_Material != nullptr ? look.m_Material->GetGraphicMaterial()
                                                               : nullptr);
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
    const KelDrawnLook::Part m_Part;
};

}  // namespace

void KelRep::FillDisplayList(KelPooledDisplayList& displayList) const {
    const auto place = displayList.m_Place != nullptr
                           ? displayList.m_Place
                           : std::make_shared<const KelCulledPlace>(*this, nullptr, false);
    // Which elements the rep has depends on its look, which only the main thread may ask for.
    for (const KelDLElementType type :
         Is3D() ? std::span<const KelDLElementType>(k3DTypes) : std::span(k2DTypes)) {
        displayList.m_Entries[type].push_back(
            {.m_Call = [rep = KelReference<const KelRep>(this), place,
                        type](KelDrawRender& render) { RepDrawing(render, *rep, *place).Draw(type); },
             .m_IsPlaced = true});
    }
}
