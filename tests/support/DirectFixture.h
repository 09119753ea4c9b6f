#pragma once
#include <Anvil/vCapabilitiesManager.h>
#include <Arbor/Kel3DViewpoint.h>
#include <Arbor/KelGraphicMaterial.h>
#include <Arbor/KelMeshDrawing.h>
#include <Arbor/KelRepDrawInfoServices.h>
#include <Arbor/KelReps.h>
#include <Arbor/KelVizStaticCodeExtension.h>
#include <Arbor/RurSGCullingResultsService.h>
#include <Arbor/RurSGOccurrenceObserver.h>
#include <Arbor/RurSGUniqueOccurrenceIDHandler.h>
#include <Arbor/vDrawInformation.h>
#include <Arbor/vIDrawable.h>
#include <Kiln/vGeometry.h>
#include <Kiln/vPushContext.h>
#include <Kiln/vStaticStreams.h>

#include <deque>
#include <map>
#include <memory>
#include <span>
#include <vector>

#include "MaterialFixture.h"
#include "SharedEngine.h"
#include "TestSupport.h"
#include "culling/vDirectCS.h"
#include "materials/vNEMaterialCache.h"
#include "scene/vDirectNode.h"
#include "scene/vDirectScene.h"
#include "streams/vBufferFactoryExtension.h"
#include "viewdata/vNEViewpointRenderData.h"
#include "views/vNEViewpoint.h"

// The host's scene graph, made in one expression a rep. Needs no engine, except for AddMesh.
//
//     HostScene host;
//     KelRep& rep = host.Add<KelSurfacicRep>();
//     host.Edit<RurSGMatrixFeature>(rep).m_MatrixId = RurMatrixPool::GetInstance().Add(matrix);
class HostScene {
public:
    // Every rep can be drawn, with what the host stored in it.
    HostScene() {
        KelVizStaticCodeExtensionDictionary::Register(KelRep::MetaObject(), vIDrawable::MetaObject(),
                                                      new vIDrawable);
    }

    // A rep with a sphere of radius 1, below the root unless a parent is given.
    template <class Rep = KelSurfacicRep>
    Rep& Add(KelRep* parent = nullptr, const KelMathPoint& center = {}) {
        auto rep = KelReference<Rep>::Adopt(new Rep);
        rep->SetBoundingSphere(Kel3DBoundingSphere(center, 1));
        (parent != nullptr ? parent : m_Root.Get())->AddChild(rep.Get());
        return *rep;  // held by its parent
    }

    // The rep's draw information, to be filled; one for each instance.
    vDrawInformation& GetDrawInfo(KelRep& rep, uint32_t instance = 0) {
        Drawn& drawn = m_Drawn[&rep];
        while (drawn.m_DrawInfos.size() <= instance) {
            drawn.m_DrawInfos.emplace_back();
            drawn.m_Ring.GetHolder(0)->Borrow(0)->m_DrawInfos.push_back(&drawn.m_DrawInfos.back());
        }
        rep.m_CompositeRing = &drawn.m_Ring;
        return drawn.m_DrawInfos[instance];
    }

    // A rep of a triangle and its three edges: vertex assembly 0 with faces and 1 with lines, a draw each.
    KelSurfacicRep& AddMesh(KelRep* parent = nullptr, const KelMathPoint& center = {}) {
        KelSurfacicRep& rep = Add<KelSurfacicRep>(parent, center);
        rep.m_Vertices.Set(KelVizVertexBuffer::ePositions, {0, 0, 0, 1, 0, 0, 0, 1, 0});
        rep.m_Triangles = std::vector<uint16_t>{0, 1, 2};
        rep.m_Edges = std::vector<uint16_t>{0, 1, 1, 2, 2, 0};
        const std::unique_ptr<vExtIDrawable::VisuBufferFactory> factory(
            vBufferFactoryExtension().CreateBufferFactory(&rep));
        rep.m_DrawInfo = &GetDrawInfo(rep);
        EXPECT_TRUE(KelDrawMesh(rep, *factory, *rep.m_DrawInfo));
        return rep;
    }

    // The feature of the rep, made on first use. Observers report the change at their next dispatch.
    template <class Feature>
    static Feature& Edit(KelRep& rep) {
        return RurSGOccurrenceHook::Of(rep).Edit<Feature>();
    }

    const KelReference<Kel3DBagRep> m_Root = KelReference<Kel3DBagRep>::Adopt(new Kel3DBagRep);

private:
    struct Drawn {
        std::deque<vDrawInformation> m_DrawInfos;
        KelCompositeRing m_Ring;
    };
    std::map<const KelRep*, Drawn> m_Drawn;
};

// Observes a host's scene without any direct scene, for tests that update nodes themselves.
class HostObserver final : private IRurSGOccurrenceNotifier {
public:
    struct Seen {
        RurSGOccurrenceNode* m_Occurrence = nullptr;
        RurSGOccurrenceModifiedFlags m_Flags;  // of its last report
    };

    explicit HostObserver(const HostScene& host) {
        RurSGObserver::RegisterRep(m_Observer, host.m_Root.Get());
    }
    ~HostObserver() override {
        m_Observer->EndNotificationCycle();
        m_Observer->Destroy();
    }

    // What the observer says now of the rep's last occurrence; no flags when nothing has changed.
    Seen Look(const KelRep& rep) {
        for (auto& [key, seen] : m_Seen) {
            seen.m_Flags = {};
        }
        m_Observer->DispatchNotification(this);
        return m_Seen[&rep];
    }
    RurSGOccurrenceObserver& operator*() const { return *m_Observer; }
    RurSGOccurrenceObserver* operator->() const { return m_Observer; }

private:
    void* OnOccurrenceAdded(RurSGOccurrenceObserver*, RurSGOccurrenceNode* occurrence,
                            const RurSGOccurrenceModifiedFlags& flags) override {
        Seen& seen = m_Seen[occurrence->GetSGNode()];
        seen = {occurrence, flags};
        return &seen;
    }
    void OnOccurrenceRemoved(void*, void* userData) override { *static_cast<Seen*>(userData) = {}; }
    void OnOccurrenceModified(RurSGOccurrenceObserver*, RurSGOccurrenceNode*,
                              const RurSGOccurrenceModifiedFlags& flags, void* userData) override {
        static_cast<Seen*>(userData)->m_Flags = flags;
    }
    void OnFeatureEvent(void*, uint32_t, uint32_t) override {}
    void OnDrawOrderChanged(RurSGOccurrenceNode*, void*) override {}

    RurSGOccurrenceObserver* const m_Observer =
        RurSGOccurrenceObserver::CreateObserver(RurSGObserverDefaultRepStatusHandler(), false);
    std::map<const KelRep*, Seen> m_Seen;
};

// One group of a renderer's geometry: the number of primitives of each entry, and the sag of each further
// level of detail, which has as many primitives as the first entry.
struct DirectGroup {
    uint64_t m_Mask = 1;
    std::vector<uint32_t> m_Entries = {1};
    std::vector<float> m_Sags = {};
};

// A geometry of triangles that can be prepared. Entry m of group f has the geometry id f * 100 + m * 10, its
// level l (f * 100 + 50 + l).
inline ONK::vRefPtr<vGeometry> MakeDirectGeometry(vMaterial& material, std::span<const DirectGroup> groups) {
    vVertexDeclaration::Desc desc;
    desc.m_Count = 1;
    desc.m_Attributes[0].m_Name = "Position";
    desc.m_Attributes[0].m_Format = vAttribFormat::Float3;
    const ONK::vRefPtr<vVertexDeclaration> declaration = vVertexDeclaration::CreateInstance(desc);
    const ONK::vRefPtr<vStaticVertexStream> vertices = new vStaticVertexStream;
    EXPECT_TRUE(vertices->Create(3, declaration.Get()));
    const ONK::vRefPtr<vGeometry> geometry = vGeometry::CreateInstance();
    const auto makePrimitive = [&] {
        auto* const primitive =
            new vPrimitive(vertices.Get(), nullptr, 0, 3, vGeometryTopology::TriangleList);
        geometry->OwnPrimitive(primitive);
        return primitive;
    };
    geometry->SetFilterCount(static_cast<uint32_t>(groups.size()));
    for (uint32_t f = 0; f < groups.size(); ++f) {
        const DirectGroup& group = groups[f];
        geometry->SetFilterValue(f, group.m_Mask);
        geometry->SetMaterialCount(f, static_cast<uint32_t>(group.m_Entries.size()));
        for (uint32_t m = 0; m < group.m_Entries.size(); ++m) {
            geometry->SetMaterial(f, m, &material);
            geometry->SetGeometryID(f, m, f * 100 + m * 10);
            geometry->SetPrimitiveCount(f, m, group.m_Entries[m]);
            for (uint32_t n = 0; n < group.m_Entries[m]; ++n) {
                geometry->GetPrimitive(f, m, n) = makePrimitive();
            }
        }
        geometry->SetLODCount(f, static_cast<uint32_t>(group.m_Sags.size()));
        for (uint32_t l = 0; l < group.m_Sags.size(); ++l) {
            geometry->SetLODMaterial(f, l, &material);
            geometry->SetLODGeometryID(f, l, f * 100 + 50 + l);
            geometry->SetLODSag(f, l, group.m_Sags[l]);
            geometry->SetLODPrimitiveCount(f, l, group.m_Entries[0]);
            for (uint32_t n = 0; n < group.m_Entries[0]; ++n) {
                geometry->GetLODPrimitive(f, l, n) = makePrimitive();
            }
        }
    }
    return geometry;
}

// A push context as the renderer gives it to Cull and Prepare: with cameras, render data and a display list
// for every pass.
class DirectFrame {
public:
    explicit DirectFrame(vNEViewpointRenderData& renderData) { m_Context.m_RenderData = &renderData; }
    ~DirectFrame() { m_Context.m_Passes.clear(); }
    DirectFrame(const DirectFrame&) = delete;
    DirectFrame& operator=(const DirectFrame&) = delete;

    // A parallel view along -z from the point, 200 wide and high and 1000 deep.
    vCamera& AddCamera(double x = 0, double y = 0, double z = 500) {
        const ONK::vRefPtr<vCamera>& camera = m_Cameras.emplace_back(vCamera::CreateInstance());
        vCamera::Matrix view;
        view[12] = -x;
        view[13] = -y;
        view[14] = -z;
        camera->SetViewMatrix(view);
        const double planes[6][4] = {{0, 0, -1, z},       {0, 0, 1, 1000 - z}, {1, 0, 0, 100 - x},
                                     {-1, 0, 0, 100 + x}, {0, 1, 0, 100 - y},  {0, -1, 0, 100 + y}};
        camera->SetFrustumForCulling(planes);
        camera->m_SagPrecision = 2;  // with these a record's metric is its depth
        camera->m_ScaledSagPrecision = 1;
        m_Context.m_Cameras.push_back(camera.Get());
        m_Context.m_CullingCameras.push_back(camera.Get());
        return *camera;
    }

    // A pass that draws what meets the mask. flags: those of vRenderPassDesc.
    vDisplayList& AddPass(uint64_t filterMask, uint32_t camera = 0, uint32_t flags = 0,
                          uint64_t requiredMask = 0) {
        vDisplayList& displayList = m_DisplayLists.emplace_back();
        displayList.m_FilterMask = filterMask;
        displayList.m_RequiredMask = requiredMask;
        displayList.m_CameraIndex = camera;
        displayList.m_PassDesc.m_Flags = flags;
        vPassEntry entry;
        entry.m_Flags = flags;
        entry.m_FilterMask = filterMask;
        entry.m_RequiredMask = requiredMask;
        entry.m_DisplayList = &displayList;
        m_Context.m_Passes.push_back(entry);
        return displayList;
    }

    // The record of a node after Cull, null for one that no camera sees.
    const vDirectCullRecord* GetRecord(const vDirectCS& system, const vDirectNode& node) const {
        const auto found = m_Context.m_CullingOutputs.find(&system);
        return found != m_Context.m_CullingOutputs.end()
                   ? static_cast<const vDirectCullRecord*>(found->second[node.m_Id])
                   : nullptr;
    }

    vPushContext m_Context;

private:
    std::vector<ONK::vRefPtr<vCamera>> m_Cameras;
    std::deque<vDisplayList> m_DisplayLists;
};

// A direct scene over a host's scene, with the viewpoint that it belongs to. The test fills m_Host and steps
// through the frames.
class DirectFixture : public SharedEngine {
protected:
    DirectFixture() {
        vCapabilitiesManager::CreateInstance();
        m_HostViewpoint->AddRootRep(m_Host.m_Root.Get());
        m_HostViewpoint->SetMain3DViewpoint(1);
        m_Viewpoint = KelReference<vNEViewpoint>::Adopt(
            vNEViewpoint::Create(m_Support, m_HostViewpoint.Get(),
                                 {.m_Kind = vNEPassSystemFactory::EType::eMain, .m_HasAmbiance = 1}));
        m_Appearance = m_Viewpoint->GetCurrentAppearance();
    }
    ~DirectFixture() override { m_Scene.reset(); }

    // Made on first use, so that a test can set environment and members before.
    vDirectScene& GetScene() {
        if (!m_Scene) {
            const uint32_t directMode = 1;
            m_Scene.reset(vDirectScene::Create(*m_Viewpoint, &directMode, *m_HostViewpoint, m_MaterialCache,
                                               &m_CullingServices, m_DrawOrder));
        }
        return *m_Scene;
    }
    vNEViewpointRenderData& GetRenderData() { return *m_Viewpoint->GetRenderData(); }

    // The scene's part of a viewpoint's refresh and draw, in the viewpoint's order.
    void Refresh() {
        vDirectScene& scene = GetScene();
        vNEViewpointRenderData& data = GetRenderData();
        data.m_Appearance = m_Appearance;
        scene.RefreshCompilableReps(m_Appearance, -1);
        scene.CollectClippingPlanes(data);
        scene.CollectClippingSpheres(data);
        scene.PurgeClippingVolumes(*data.m_ClippingVolumeCache);
        scene.CollectClippingVolumes(data.m_ClipAndProbes.m_ClipVolumeMatrices);
        scene.CollectClippingCurves(data);
        scene.RefreshScene(m_Appearance, data);
        scene.NextVisibilityFrame();
    }
    // What the renderer does with the frame afterwards.
    void Draw(DirectFrame& frame) {
        GetScene().GetCullingSystem()->Cull(frame.m_Context);
        GetScene().GetCullingSystem()->Prepare(frame.m_Context);
    }
    // The nodes of a rep, one for each instance.
    std::vector<vDirectNode*> GetNodes(const KelRep& rep) {
        std::vector<vDirectNode*> nodes;
        for (vDirectNode* const node : GetScene().GetNodes()) {
            if (node->GetRep() == &rep) {
                nodes.push_back(node);
            }
        }
        return nodes;
    }

    HostScene m_Host;
    TestSupport m_Support;
    const KelReference<Kel3DViewpoint> m_HostViewpoint =
        KelReference<Kel3DViewpoint>::Adopt(new Kel3DViewpoint);
    KelReference<vNEViewpoint> m_Viewpoint;
    vNEAppearance m_Appearance;
    vNEClippingVolumeCache m_ClippingVolumes;
    vNEMaterialCache m_MaterialCache{m_ClippingVolumes};
    RurSGCullingServicesHandler m_CullingServices;
    bool m_DrawOrder = false;

private:
    std::unique_ptr<vDirectScene, vDirectScene::vReleaser> m_Scene;
};
