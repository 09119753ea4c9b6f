// How a mesh is drawn anew in each frame: highlighted, on top, or listed in a viewpoint.
#include <Arbor/KelColorMap.h>
#include <Arbor/KelCulledPlace.h>
#include <Arbor/KelDrawRender.h>
#include <Arbor/KelGraphicMaterial.h>
#include <Arbor/KelMeshRep.h>
#include <Arbor/KelPooledDisplayList.h>
#include <Arbor/KelViewMode.h>
#include <Arbor/KelVizStaticCodeExtension.h>
#include <Arbor/RurMaterialApplication.h>
#include <Arbor/RurSGMaterialUpdateSubscriber.h>
#include <Arbor/vDrawInformation.h>
#include <Arbor/vIDrawable.h>
#include <OndixKernel/vHash.h>

namespace {

constexpr uint8_t kFaces = 1;  // a draw type

// Asks the drawable registered for the mesh's class, and returns null when there is none or it has
// nothing to give. The const is cast away because a drawable may store its drawing in the mesh, as
// KelMeshDrawable does.
vDrawInformation* ComputeDrawInformation(const KelMeshRep& mesh) {
    const KelVizStaticCodeExtension* const extension =
        KelVizStaticCodeExtensionDictionary::GetStaticCodeExtension(mesh.GetMetaObject(),
                                                                    vIDrawable::MetaObject());
    if (extension == nullptr) {
        return nullptr;
    }
    const auto drawable = KelReference<vIDrawable>::Adopt(static_cast<vIDrawable*>(extension->Retrieve()));
    vDrawInformation* drawInfo = nullptr;
    drawable->ComputeDrawInformation(const_cast<KelMeshRep*>(&mesh), 0, drawInfo);
    return drawInfo;
}

// In the colour map, or 0: neither selected nor in the other state.
uint8_t GetStateColor(const RurSGAttributesFeature& look) {
    // The second state wins when both are set. The 0 for neither also tells Draw that the surface
    // may show its material.
    if ((look.m_AttributesA & vGfxAttrib::eSecondState) != 0) {
        return KelColorMap::eSecondState;
    }
    const bool isFirst = (look.m_AttributesA & vGfxAttrib::eFirstState) != 0 ||
                         (look.m_FlagsForRender & RurSGAttributesFeature::eShowFirstState) != 0;
    return isFirst ? KelColorMap::eFirstState : 0;
}

KelGraphicAttributeSet GetColor(const RurSGAttributesFeature& look) {
    KelGraphicAttributeSet color;
    if (const uint8_t state = GetStateColor(look)) {
        color.m_ColorIndex = state;
        return color;
    }
    // The top byte of m_AttributesA is the index, and m_AttributesB holds red, green, blue and
    // alpha from the top down: 0x336699CC gives 0x33, 0x66 and 0x99, and an alpha of 0xCC if
    // eAlphaCounts is set, else 255.
    color.m_ColorIndex = static_cast<uint8_t>(look.m_AttributesA >> 24);
    for (uint32_t i = 0; i < 3; ++i) {
        color.m_RGB[i] = static_cast<uint8_t>(look.m_AttributesB >> (24 - 8 * i));
    }
    color.m_Alpha =
        (look.m_AttributesA & vGfxAttrib::eAlphaCounts) != 0 ? static_cast<uint8_t>(look.m_AttributesB) : 255;
    return color;
}

RurMaterialApplication* GetMaterial(const KelCulledPlace& place) {
    const auto* const feature = place.FindFeature<RurSGMaterialFeature>();
    return feature != nullptr && feature->m_InheritMode != 0
               ? RurSGMaterialUpdateSubscriber::GetInstance().GetMaterialApplication(feature->m_MaterialId)
               : nullptr;
}

// Gathers the planes of one collection, as many as there is room for.
class PlaneCollector final : public RurSGClippingVisitor {
public:
    void Collect(const RurSGClippingPlanes& planes, uint32_t collection) {
        m_Collection = collection;
        planes.VisitPlanes(*this);
    }
    void VisitPlane(uint32_t id, const float plane[4]) override {
        // The upper 16 bits of an id name the collection: 0x00030002 belongs to collection 3. The
        // count runs on over several calls of Collect, so all collections share the same room.
        if (id >> 16 != m_Collection || m_Block.m_Count == KelClippingPlaneBlock::kMaxCount) {
            return;
        }
        const uint32_t i = m_Block.m_Count++;
        // A point lies on the plane when its dot product with the normal plus plane[3] is 0, and
        // the one kept is the nearest to the origin. Dividing by the squared length allows for
        // normals that aren't of length 1: (0, 0, 2, -6) gives z = 6 * 2 / 4 = 3.
        const float square = plane[0] * plane[0] + plane[1] * plane[1] + plane[2] * plane[2];
        for (size_t axis = 0; axis < 3; ++axis) {
            m_Block.m_Normals[i][axis] = plane[axis];
            m_Block.m_Points[i][axis] = -plane[3] * plane[axis] / square;
        }
        m_Block.m_Keys[i] = static_cast<int32_t>(ONK::MurmurHash3_x86_32(plane, 4 * sizeof(float), 0));
    }
    void VisitSphere(uint32_t, const double[3], double) override {}
    void VisitCurves(const std::vector<std::array<float, 4>>&,
                     const std::map<uint32_t, Kel4x4Matrix>&) override {}

    KelClippingPlaneBlock m_Block;

private:
    uint32_t m_Collection = 0;
};

KelClippingPlaneBlock GetClippingPlanes(const KelCulledPlace& place) {
    PlaneCollector collector;
    const RurSGSceneFeatures* const scene = place.GetScene();
    // Follows the chain of filters, so those at its start get their planes in when room is short.
    // Without a scene the block stays empty.
    for (const auto* filter = place.FindFeature<RurSGFilterFeature>(); scene != nullptr && filter != nullptr;
         filter = filter->m_Next) {
        collector.Collect(scene->m_ClippingPlanes, filter->m_Planes.m_Id);
    }
    return collector.m_Block;
}

// Takes the draws of level 0 and splits them into faces and everything else. Lines and markers
// therefore come with the edges.
void DrawRanges(KelDrawRender& render, const vDrawInformation& drawInfo, bool areFaces) {
    const uint32_t viewMode = (render.ViewMode(eKelViewShading) ? eKelViewShading : 0u) |
                              (render.ViewMode(eKelViewEdges) ? eKelViewEdges : 0u);
    uint32_t cursor = 0;
    while (const vDrawLODList* const levels =
               vDrawInformation::DrawDesc::NextDraw(drawInfo.GetDrawDescPool(), cursor, viewMode)) {
        for (const vDrawDescription& draw : levels->GetDraws(0)) {
            if ((draw.m_DrawType == kFaces) == areFaces) {
                render.SetVertexAssembly(drawInfo.GetVertexAssembly(draw.m_VertexAssembly));
                render.PushSimpleDraw({draw.m_First, draw.m_Count, draw.m_Topology});
            }
        }
    }
    render.SetVertexAssembly(nullptr);
}

// The elements of one type.
void Draw(KelDrawRender& render, const KelMeshRep& mesh, const KelCulledPlace& place, KelDLElementType type) {
    const RurSGAttributesFeature look = place.GetLook();
    const bool isHidden = (look.m_State & RurSGAttributesFeature::eHidden) != 0 ||
                          (look.m_AttributesA & vGfxAttrib::eHidden) != 0;
    const KelGraphicAttributeSet color = GetColor(look);
    const bool areFaces = type != eDLEdge;
    // Faces are listed both as volume and as transparent, and one of the two calls ends here. With
    // an alpha of 128 the volume call returns and the transparent one draws; with 255 it is the
    // other way round. Edges are listed once and pass with any alpha.
    if ((isHidden && !place.ShowsHidden()) || (areFaces && (type == eDLTranspar) != (color.m_Alpha != 255))) {
        return;
    }
    // Comes after the tests above, so nothing is computed for a hidden mesh. Past
    // BeginDrawSurfacicRep there must be no early return, as each begin and push needs its
    // counterpart.
    const vDrawInformation* const drawInfo = ComputeDrawInformation(mesh);
    if (drawInfo == nullptr) {
        return;
    }
    // Without that bit of the view mode surfaces have a colour only.
    RurMaterialApplication* const material =
        areFaces && GetStateColor(look) == 0 && render.ViewMode(eKelViewMaterials) ? GetMaterial(place)
                                                                                   : nullptr;
    render.SetCurrentAttribute(color);
    render.SetCurrentRurMaterialApplication(material);
    render.SetCurrentMaterial(material != nullptr ? material->GetGraphicMaterial() : nullptr);
    render.BeginDrawSurfacicRep();
    const KelClippingPlaneBlock planes = GetClippingPlanes(place);
    if (planes.m_Count != 0) {
        // They stand still while the mesh moves.
        render.PushMatrix(place.GetMatrix().GetInverse());
        render.DrawClippingPlanes(&planes);
        render.PopMatrix(&render);
    }
    const std::vector<Kel4x4Matrix>& instances = mesh.GetInstances().m_Matrices;
    // A mesh without instances is drawn once where it stands, and the loop below does nothing.
    // Otherwise each matrix is popped before the next is pushed, so that they don't add up.
    if (instances.empty()) {
        DrawRanges(render, *drawInfo, areFaces);
    }
    for (const Kel4x4Matrix& matrix : instances) {
        render.PushMatrix(matrix);
        DrawRanges(render, *drawInfo, areFaces);
        render.PopMatrix(&render);
    }
    // The same test as for the begin keeps the two paired. The planes have to last until all
    // instances are drawn.
    if (planes.m_Count != 0) {
        render.EndDrawClippingPlanes(&planes);
    }
    render.EndDrawSurfacicRep();
    // What is drawn next must not inherit the material of this mesh.
    render.SetCurrentMaterial(nullptr);
    render.SetCurrentRurMaterialApplication(nullptr);
}

}  // namespace

// Adds three calls and draws nothing yet. Each holds a reference to the mesh and a share of the
// place, as it may run after the caller has let go of both. Colour and material are looked up when
// it runs.
void KelMeshRep::FillDisplayList(KelPooledDisplayList& displayList) const {
    const auto place = displayList.m_Place != nullptr
                           ? displayList.m_Place
                           : std::make_shared<const KelCulledPlace>(*this, nullptr, false);
    // Which of the first two it is, its colour says when it is drawn.
    for (const KelDLElementType type : {eDLVolume, eDLTranspar, eDLEdge}) {
        displayList.m_Entries[type].push_back(
            {.m_Call = [mesh = KelReference<const KelMeshRep>(this), place, type](KelDrawRender& render) {
                Draw(render, *mesh, *place, type);
            }});
    }
}
