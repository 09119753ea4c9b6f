/*
 * Checks how the scene follows the host's tree: which reps get nodes, when these enter the culling
 * system, and what suspending the observation does to them. Changes on the host side take effect
 * at the next refresh, which adds or drops nodes and brings their spheres and places up to date.
 * Some tests go on to draw a frame, because culling results and built nodes exist only after that.
 * Nodes and their registration are separate: a hidden node stays in the scene without a culling
 * system.
 */
#include <Arbor/RurSGUniqueOccurrenceIDHandler.h>

#include "DirectFixture.h"
#include "Reports.h"
#include "culling/vDirectImplCullingServicesHandler.h"

namespace {

class vDirectSceneObservationTest : public DirectFixture {
protected:
    // Unit axes with a shift along x, so an instance's place can be read from one number.
    static Kel4x4Matrix At(double x) {
        return Kel4x4Matrix(KelMathDirection(1, 0, 0), KelMathDirection(0, 1, 0), KelMathDirection(0, 0, 1),
                            KelMathPoint(x, 0, 0));
    }
};

TEST_F(vDirectSceneObservationTest, ARepHasANodeForEachInstance) {
    KelRep& plain = m_Host.Add();
    KelRep& instanced = m_Host.Add();
    KelRep::Instances instances;
    for (int i = 0; i < 3; ++i) {
        instances.m_Matrices.push_back(At(i * 10));
        // The radii 2, 3 and 4 differ from each other and from the plain rep's 1, so a mixed-up
        // instance would show.
        instances.m_Spheres.emplace_back(KelMathPoint(), i + 2.0f);
    }
    instanced.SetInstances(instances);
    Refresh();
    ASSERT_EQ(GetNodes(plain).size(), 1u);
    EXPECT_EQ(GetNodes(plain)[0]->m_InstanceIndex, -1);
    EXPECT_EQ(GetNodes(plain)[0]->m_BoundingSphere[3], 1);
    const std::vector<vDirectNode*> nodes = GetNodes(instanced);
    ASSERT_EQ(nodes.size(), 3u);
    for (int i = 0; i < 3; ++i) {
        EXPECT_EQ(nodes[i]->m_InstanceIndex, i);
        EXPECT_EQ(nodes[i]->m_BoundingSphere[3], i + 2);
    }
    // All three instance nodes go with their rep, leaving only the plain one.
    m_Host.m_Root->RemoveChild(&instanced);
    Refresh();
    EXPECT_EQ(GetScene().GetNodes().size(), 1u);
}

// It is registered only when it is shown, long after the host gave its matrix.
TEST_F(vDirectSceneObservationTest, AnInstanceHiddenAtFirstAppearsAtItsPlace) {
    KelRep& rep = m_Host.Add();
    rep.SetInstances({{At(30)}, {Kel3DBoundingSphere(KelMathPoint(), 2)}});
    m_Appearance.m_ShowSpace = 0;
    Refresh();
    ASSERT_EQ(GetNodes(rep).size(), 1u);
    // The reference is held across the next refresh, so showing the rep has to register this very
    // node.
    const vDirectNode& node = *GetNodes(rep)[0];
    EXPECT_EQ(node.m_CullingSystem, nullptr);
    m_Appearance.m_ShowSpace = 1;
    Refresh();
    ASSERT_NE(node.m_CullingSystem, nullptr);
    EXPECT_EQ(GetScene().GetCullingSystem()->GetColumns().m_X[node.m_CullingIndex], 30);
    EXPECT_EQ(node.m_BoundingSphere[3], 2);
}

// The rep's own sphere encloses all instances where they lie, for the bounds of the viewpoint.
TEST_F(vDirectSceneObservationTest, InstancesStayInSight) {
    KelRep& rep = m_Host.AddMesh();
    m_Host.GetDrawInfo(rep, 1);
    rep.SetBoundingSphere(Kel3DBoundingSphere(KelMathPoint(70.5, 0, 0), 11));
    const Kel3DBoundingSphere sphere(KelMathPoint(), 2);
    rep.SetInstances({{At(60), At(80)}, {sphere, sphere}});
    // Each round ends with an edit of the geometry feature, so the second and third refresh meet a
    // changed rep. The nodes must still keep their instance radius of 2 and not take the rep's 11.
    for (int i = 0; i < 3; ++i) {
        SCOPED_TRACE(i);
        Refresh();
        DirectFrame frame(GetRenderData());
        frame.AddCamera();
        frame.AddPass(1);
        Draw(frame);
        ASSERT_EQ(GetNodes(rep).size(), 2u);
        for (const vDirectNode* const node : GetNodes(rep)) {
            EXPECT_TRUE(node->HasFlag(vDirectNode::eBuilt));
            EXPECT_NE(frame.GetRecord(*GetScene().GetCullingSystem(), *node), nullptr);
            EXPECT_EQ(node->m_BoundingSphere[3], 2);
        }
        HostScene::Edit<RurSGGeometryFeature>(rep);
    }
}

TEST_F(vDirectSceneObservationTest, ASuspendedSceneIsEmpty) {
    KelRep& rep = m_Host.Add();
    Refresh();
    // Suspending empties both the node list and the culling system at the next refresh; resuming
    // observes the tree anew.
    GetScene().SuspendObservation(vDirectScene::eClippingBox, true);
    Refresh();
    EXPECT_TRUE(GetScene().GetNodes().empty());
    EXPECT_EQ(GetScene().GetCullingSystem()->GetNodeCount(), 0u);
    GetScene().SuspendObservation(vDirectScene::eClippingBox, false);
    Refresh();
    EXPECT_EQ(GetNodes(rep).size(), 1u);
}

TEST_F(vDirectSceneObservationTest, TheRootMayComeLater) {
    m_Host.Add();
    for (const bool isSuspended : {false, true}) {
        const auto viewpoint = KelReference<Kel3DViewpoint>::Adopt(new Kel3DViewpoint);
        const uint32_t directMode = 1;
        // The scene is created for a viewpoint that has no root yet, unlike that of the fixture.
        const std::unique_ptr<vDirectScene, vDirectScene::vReleaser> scene(vDirectScene::Create(
            *m_Viewpoint, &directMode, *viewpoint, m_MaterialCache, &m_CullingServices, false));
        scene->SetDrawOrder(true);  // observes anew, if there is something to observe
        scene->SuspendObservation(vDirectScene::e2DMode, isSuspended);
        viewpoint->AddRootRep(m_Host.m_Root.Get());
        // Finding the root must not lift a suspension. A suspended scene stays empty until it is
        // resumed, and then has to observe the root it found meanwhile.
        scene->FindRoot(*viewpoint);
        EXPECT_EQ(scene->IsObservationSuspended(), isSuspended);
        scene->RefreshCompilableReps(m_Appearance, -1);
        EXPECT_EQ(scene->GetNodes().empty(), isSuspended);
        scene->SuspendObservation(vDirectScene::e2DMode, false);
        scene->RefreshCompilableReps(m_Appearance, -1);
        EXPECT_FALSE(scene->GetNodes().empty());
    }
}

TEST_F(vDirectSceneObservationTest, TheDrawOrderDecidesWhatIsObserved) {
    KelRep& plan = m_Host.Add<Kel3DPlanRep>();
    Refresh();
    EXPECT_TRUE(GetNodes(plan).empty());
    // A plan rep is observed only with the draw order on. The change starts a new observation but
    // must not leave the scene suspended.
    GetScene().SetDrawOrder(true);
    EXPECT_FALSE(GetScene().IsObservationSuspended());
    Refresh();
    EXPECT_EQ(GetNodes(plan).size(), 1u);

    GetScene().SuspendObservation(vDirectScene::e2DMode, true);
    // The new observation that comes with the draw order must not end a suspension that was asked
    // for on other grounds.
    GetScene().SetDrawOrder(false);
    EXPECT_TRUE(GetScene().IsObservationSuspended());
}

TEST_F(vDirectSceneObservationTest, GlobalClippingIsDrawnByTheHostOnDemand) {
    setenv("GLOBAL_CLIP_FORCE_VOLATILE", "", 1);
    // With the variable set, global clipping suspends the observation, and switching it off
    // resumes it.
    GetScene().SetGlobalClipping(true);
    EXPECT_TRUE(GetScene().IsObservationSuspended());
    GetScene().SetGlobalClipping(false);
    EXPECT_FALSE(GetScene().IsObservationSuspended());
}

TEST_F(vDirectSceneObservationTest, LargeDataTellsTheHostWhatIsSeen) {
    KelRep& rep = m_Host.Add<Kel3DLDHBagRep>();
    Refresh();
    // The service is there after the refresh that met the first rep of large data, and it already
    // points to the scene's culling system.
    auto* const service =
        dynamic_cast<vDirectImplCullingServicesHandler*>(m_CullingServices.GetCullingResultsService());
    ASSERT_NE(service, nullptr);
    EXPECT_EQ(service->GetCullingSystem(), GetScene().GetCullingSystem());
    EXPECT_EQ(service->GetState(), 1);
    ASSERT_EQ(GetNodes(rep).size(), 1u);
    EXPECT_TRUE(GetNodes(rep)[0]->HasFlag(vDirectNode::eLargeDataBag));

    // The support keeps the service; its next scene goes on with it.
    service->SetCullingSystem(nullptr);
    m_Host.Add<Kel3DLDHGeomRep>();
    Refresh();
    EXPECT_EQ(service->GetCullingSystem(), GetScene().GetCullingSystem());
}

// Also while hidden parts are looked for.
TEST_F(vDirectSceneObservationTest, ABagOfLargeDataIsSeenWhereItsChildrenAre) {
    KelRep& bag = m_Host.Add<Kel3DLDHBagRep>();
    // The bag has no sphere of its own to be culled by, so only its child can tell where it is.
    bag.SetBoundingSphere({});
    KelRep& child = m_Host.Add(&bag);
    GetScene().EnableOcclusion();
    // At 500 the child is out of the camera's sight and the bag's result must be empty. Coming
    // back to 0 shows that this is not final.
    for (const int x : {0, 500, 0}) {
        RurSGOccurrenceHook::Of(child).SetMatrix(At(x));
        Refresh();
        DirectFrame frame(GetRenderData());
        frame.AddCamera();
        Draw(frame);
        RurSGCullingResultsService::CullingResult* results = nullptr;
        m_CullingServices.GetCullingResultsService()->GetResults(results);
        // Results are looked up by the node's index in the culling system, not by its position in
        // the scene.
        EXPECT_EQ(results[GetNodes(bag).at(0)->m_CullingIndex].m_Size != 0, x == 0);
    }
}

TEST_F(vDirectSceneObservationTest, LargeDataWithoutASphereLiesInItsBox) {
    struct Box final : KelBoxProvider {
        // The box is given by its centre and half sides: 3 and 4 make a sphere of radius 5 around
        // x = 60.
        void GetBox(KelAABox& box) override { box = {KelMathPoint(60, 0, 0), KelMathPoint(3, 4, 0)}; }
    } box;
    auto& rep = m_Host.Add<Kel3DLDHGeomRep>();
    m_Host.GetDrawInfo(rep);
    rep.SetBoundingSphere({});
    rep.m_BoxProvider = &box;
    // Hiding takes the node out of the culling system but must leave its sphere as it was, and
    // showing it again must build it once more.
    for (const uint8_t shown : {1, 0, 1}) {
        m_Appearance.m_ShowSpace = shown;
        Refresh();
        // The sphere must also hold when a refresh follows another with no change in between.
        Refresh();
        DirectFrame frame(GetRenderData());
        frame.AddCamera();
        frame.AddPass(1);
        Draw(frame);
        const vDirectNode& node = *GetNodes(rep).at(0);
        EXPECT_EQ(node.m_CullingSystem != nullptr && node.HasFlag(vDirectNode::eBuilt), shown != 0);
        EXPECT_EQ(node.m_BoundingSphere[0], 60);
        EXPECT_EQ(node.m_BoundingSphere[3], 5);
    }
}

TEST_F(vDirectSceneObservationTest, OccurrencesHaveUniqueIds) {
    RurSGUniqueOccurrenceIDHandler ids;
    KelRep& first = m_Host.Add();
    KelRep& second = m_Host.Add();
    Refresh();
    const vDirectNode& node = *GetNodes(second)[0];
    // As long as there is no manager, the occurrence's own identifier serves as the unique id, and
    // asking to push ids is reported.
    EXPECT_EQ(node.m_UniqueOccurrenceId, node.m_Occurrence->GetIdentifier());
    GetScene().PushUniqueOccurrenceIDs();
    EXPECT_TRUE(WasReported("m_UniqueIDMgr"));

    // Its occurrence is gone when the ids are given out.
    m_Host.m_Root->RemoveChild(&first);
    GetScene().SetUniqueOccurrenceIDManager(&ids);
    GetScene().RefreshCompilableReps(m_Appearance, -1);
    GetScene().PushUniqueOccurrenceIDs();
    // Pushing the same occurrence again is expected to give the id it already has, which makes
    // this a comparison and not a new entry.
    EXPECT_EQ(node.m_UniqueOccurrenceId, ids.Push(GetScene().GetObserver(), node.m_Occurrence));
    // The handler is local to this test and the scene outlives it, so the scene must let go of the
    // pointer first.
    GetScene().SetUniqueOccurrenceIDManager(nullptr);
}

}  // namespace
