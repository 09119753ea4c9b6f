/*
 * Checks how the nodes of a direct scene follow the host's reps: when they are built, moved,
 * hidden, dropped or marked dirty. A test changes the host scene or m_Appearance, refreshes, and
 * then looks at the nodes, the culling system or the stats. There are two ways to refresh, and
 * some tests rest on the difference. After a bare RefreshCompilableReps(m_Appearance, -1) a
 * removed node is still in the list and a hidden one still in the culling system; the fixture's
 * Refresh() settles both.
 */
#include "DirectFixture.h"

namespace {

class vDirectSceneRefreshTest : public DirectFixture {
protected:
    // GetMultiFrameStats() can be null while nobody has asked for stats, so a test must call
    // SetStatsActivation(1) before this.
    uint64_t GetBuiltNodes() { return GetScene().GetMultiFrameStats()->m_FrameEvents.m_NodesBuilt; }
    // Gives the first node of the rep; at() throws if a refresh has not made one yet.
    vDirectNode& GetNode(const KelRep& rep) { return *GetNodes(rep).at(0); }
};

TEST_F(vDirectSceneRefreshTest, BuildsOnlyWhatACullHasSeen) {
    GetScene().SetStatsActivation(1);
    m_Host.AddMesh();
    // Stands far to the side so that the camera misses it: the cull below builds one node of the
    // two.
    m_Host.AddMesh(nullptr, KelMathPoint(500, 0, 0));
    Refresh();
    EXPECT_EQ(GetBuiltNodes(), 0u);
    DirectFrame frame(GetRenderData());
    frame.AddCamera();
    frame.AddPass(1);
    GetScene().GetCullingSystem()->Cull(frame.m_Context);
    EXPECT_EQ(GetBuiltNodes(), 1u);

    // A change of both is followed only where somebody sees it.
    GetScene().DirtifyNodes(vDirectScene::eAppearance);
    Refresh();
    EXPECT_EQ(GetBuiltNodes(), 1u);
}

TEST_F(vDirectSceneRefreshTest, RemovedNodesLeaveNoGaps) {
    std::vector<KelRep*> reps;
    for (int i = 0; i < 5; ++i) {
        reps.push_back(&m_Host.Add());
    }
    Refresh();
    // Reps 0 and 2 stay, which leaves a hole in the middle and two at the end. The node of rep 2
    // has to move from index 2 to index 1, and its m_SceneIndex with it.
    for (const int i : {1, 3, 4}) {
        m_Host.m_Root->RemoveChild(reps[i]);
    }
    GetScene().RefreshCompilableReps(m_Appearance, -1);
    EXPECT_EQ(GetScene().GetNodes().size(), 5u);
    Refresh();
    const std::vector<vDirectNode*>& nodes = GetScene().GetNodes();
    ASSERT_EQ(nodes.size(), 2u);
    EXPECT_EQ(nodes[0]->GetRep(), reps[0]);
    EXPECT_EQ(nodes[1]->GetRep(), reps[2]);
    EXPECT_EQ(nodes[0]->m_SceneIndex, 0u);
    EXPECT_EQ(nodes[1]->m_SceneIndex, 1u);
    EXPECT_EQ(GetScene().GetCullingSystem()->GetNodeCount(), 2u);
}

// Hidden ones leave the culling system at the refresh, and must be built anew when they come back.
TEST_F(vDirectSceneRefreshTest, NodesFollowTheSpaceThatIsShown) {
    KelRep& rep = m_Host.Add();
    Refresh();
    vDirectNode* const node = &GetNode(rep);
    // Cleared here so that finding it set at the end proves that the return of the node has set
    // it.
    node->SetFlag(vDirectNode::eContentDirty, false);
    m_Appearance.m_ShowSpace = 0;
    GetScene().RefreshCompilableReps(m_Appearance, -1);
    EXPECT_NE(node->m_CullingSystem, nullptr);
    Refresh();
    EXPECT_EQ(node->m_CullingSystem, nullptr);
    m_Appearance.m_ShowSpace = 1;
    Refresh();
    EXPECT_EQ(node->m_CullingSystem, GetScene().GetCullingSystem());
    EXPECT_TRUE(node->HasFlag(vDirectNode::eContentDirty));
}

// A host may refresh several times before it draws.
TEST_F(vDirectSceneRefreshTest, EveryRefreshMovesTheNodes) {
    KelRep& rep = m_Host.Add(nullptr, KelMathPoint(1, 0, 0));
    Refresh();
    // The rep stands at x = 1, so its x in the culling system equals the scale: 2, then 3. The
    // second round has no draw before it and must still be followed.
    for (const double scale : {2.0, 3.0}) {
        m_Appearance.m_WorldScale = ONK::vTVec3<double>(scale, scale, scale);
        GetScene().DirtifyNodes(vDirectScene::eWorldScale);
        GetScene().RefreshCompilableReps(m_Appearance, -1);
        EXPECT_EQ(GetScene().GetCullingSystem()->GetColumns().m_X[GetNode(rep).m_CullingIndex], scale);
    }
}

TEST_F(vDirectSceneRefreshTest, AChangedMaterialDirtiesItsUsers) {
    const auto application = KelReference<RurMaterialApplication>::Adopt(new RurMaterialApplication);
    auto& subscriber = *GetScene().GetObserver()->GetMaterialSubscriber();
    const uint32_t id = subscriber.AddRefMat(GetScene().GetObserver(), application.Get());
    KelRep& byMaterial = m_Host.Add();
    KelRep& byGeometry = m_Host.Add();
    KelRep& other = m_Host.Add();
    // One rep names the material in its material feature, the next in the id list of its geometry
    // feature, and the third not at all.
    HostScene::Edit<RurSGMaterialFeature>(byMaterial).m_MaterialId = id;
    Refresh();
    HostScene::Edit<RurSGGeometryFeature>(byGeometry).m_Ids = {id};
    Refresh();
    const auto isDirty = [this](const KelRep& rep) {
        return GetNode(rep).HasFlag(vDirectNode::eContentDirty);
    };
    // New nodes may be dirty already, so all flags are cleared and what is set afterwards comes
    // from the event.
    for (vDirectNode* const node : GetScene().GetNodes()) {
        node->SetFlag(vDirectNode::eContentDirty, false);
    }
    GetScene()._OnFeatureEvent(0, 1, id);
    Refresh();
    EXPECT_TRUE(isDirty(byMaterial));
    EXPECT_TRUE(isDirty(byGeometry));
    EXPECT_FALSE(isDirty(other));
    subscriber.ReleaseMat(GetScene().GetObserver(), id);
}

TEST_F(vDirectSceneRefreshTest, VisibilityStampsStartAgain) {
    vDirectScene& scene = GetScene();
    for (int i = 0; i < 65534; ++i) {
        scene.NextVisibilityFrame();
    }
    EXPECT_EQ(scene.GetVisibilityStamp(), 65534);
    // After 65534 the stamp goes to 1, so neither 65535 nor 0 comes up on the way.
    scene.NextVisibilityFrame();
    EXPECT_EQ(scene.GetVisibilityStamp(), 1);
}

}  // namespace
