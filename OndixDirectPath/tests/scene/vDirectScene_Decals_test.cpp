/*
 * Puts decals into the host's tree and checks the nodes and packets that the scene's decal culling
 * system makes of them. A refresh turns tree items into nodes with a material and a place, and
 * preparing a frame then turns the nodes into sorted packets. One more node follows the decals and
 * clears the stencil after them, so the node and packet counts are one above the number of decals
 * drawn.
 */
#include <Arbor/KelDecalProjector.h>
#include <Arbor/KelDecalTree.h>
#include <Arbor/KelViewMode.h>
#include <Kiln/vRenderMatrix.h>
#include <Kiln/vResourceManager.h>
#include <OndixBase/vNEFilter.h>

#include "DirectFixture.h"
#include "Reports.h"
#include "drawing/vDirectNullCS.h"
#include "engine/vNEDefaultResources.h"

namespace {

class vDirectSceneDecals : public DirectFixture {
protected:
    // Two matrices place a decal: that of the rep's occurrence moves it by 10 in x, that of the
    // projector by 5 in y. Together they give the place (10, 5) the tests expect.
    vDirectSceneDecals() {
        vResourceManager::GetInstance()->Declare("PZEFX_1", "BaseShaded", vEffect::CreateInstance());
        vNEDefaultResources::CreateInstance();
        m_Appearance.m_ViewMode |= eKelViewMaterials;

        KelRep& rep = m_Host.Add();
        double matrix[16] = {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 10, 0, 0, 1};
        HostScene::Edit<RurSGMatrixFeature>(rep).m_MatrixId =
            RurMatrixPool::GetInstance().Add(Kel4x4Matrix(matrix));
        m_Feature.m_Occurrence = m_Observer.Look(rep).m_Occurrence;
        m_Application->SetGraphicMaterial(m_Graphic.Get());
        matrix[12] = 0;
        matrix[13] = 5;
        m_Projector.m_Matrix = Kel4x4Matrix(matrix);
    }
    ~vDirectSceneDecals() override { vNEDefaultResources::DestroyInstance(); }

    KelDecalTree& GetTree() { return *GetScene().GetObserver()->GetDecalTree(); }
    vDirectNullCS& GetSystem() { return *GetScene().GetDecalCullingSystem(); }
    // All items point to the same projector, feature and material of the fixture, so decals differ
    // only in id and index unless a test changes them.
    KelDecalTree::Node* Add(uint32_t index) {
        KelDecalItem item;
        item.m_Projector = &m_Projector;
        item.rurMaterial = m_Application.Get();
        item.material = &m_Feature;
        item.m_MaterialFeature = &m_Feature;
        item.m_DecalId = 0x100 + index;
        item.m_DecalIndex = index;
        return GetTree().Add(item);
    }
    // What a pass of these filters draws, in drawing order.
    std::vector<vPacket> Prepare(vNEFilter::EType filter) {
        DirectFrame frame(GetRenderData());
        vDisplayList& list = frame.AddPass(vNEFilter::GetFilter(filter).to_ullong());
        GetSystem().Prepare(frame.m_Context);
        // The packets are copied out because the list belongs to the frame, which ends with this
        // function.
        std::vector<vPacket> packets;
        for (const vSortKeyEntry& entry : list.GetSorted()) {
            packets.push_back(list.GetPacket(entry.m_FirstPacket));
        }
        return packets;
    }
    static std::array<double, 2> GetPlace(const vNode3D& node) {
        const double* const matrix = vRenderMatrix::Get(node.m_WorldMatrix);
        return {matrix[12], matrix[13]};
    }

    HostObserver m_Observer{m_Host};
    KelDecalMaterialFeature m_Feature;
    KelDecalProjector m_Projector;
    const KelReference<KelGraphicMaterial> m_Graphic =
        KelReference<KelGraphicMaterial>::Adopt(new KelGraphicMaterial);
    const KelReference<RurMaterialApplication> m_Application =
        KelReference<RurMaterialApplication>::Adopt(new RurMaterialApplication);
};

TEST_F(vDirectSceneDecals, LieOnEachOtherInTheHostsOrder) {
    // Added out of order on purpose: the stencil references must still come out as 0, 1, 2, so the
    // index decides and not the order of adding.
    for (const uint32_t index : {2, 0, 1}) {
        Add(index);
    }
    Refresh();
    EXPECT_EQ(GetSystem().GetNumberOfNodes(), 4u);
    EXPECT_EQ(GetPlace(*GetSystem().GetNode(0)), (std::array<double, 2>{10, 5}));

    const std::vector<vPacket> packets = Prepare(vNEFilter::EType::Decal);
    ASSERT_EQ(packets.size(), 4u);
    for (uint32_t i = 0; i < 3; ++i) {
        EXPECT_NE(packets[i].m_Mesh, 0u);
        const auto* const states = vStatesOverride::Get(packets[i].m_StatesOverride);
        ASSERT_NE(states, nullptr);
        EXPECT_EQ(states->m_DepthStencil.m_StencilReference, i);
    }
    // The last one only cleans up.
    EXPECT_EQ(packets[3].m_Mesh, 0u);
    const vCommandList* const clear = vCmdGroupManager::GetCommands(packets[3].m_Action);
    ASSERT_NE(clear, nullptr);
    constexpr uint32_t kStencil = 8;
    EXPECT_EQ(std::get<vClearCommand>(clear->GetCommands()[0].m_Values).m_Mask, kStencil);
    // The decals belong to their own filter and must not turn up in the opaque pass.
    EXPECT_TRUE(Prepare(vNEFilter::EType::Opaque).empty());
}

// Incomplete items must not give their neighbours' materials and places to the wrong nodes.
TEST_F(vDirectSceneDecals, SkipIncompleteItems) {
    // The two gaps act differently. An item without its feature gets no node, while one without
    // its material keeps a node with nothing to draw. So node 0 belongs to the second item, node 1
    // to the third, and node 2 does the clearing.
    Add(0)->GetItem().m_MaterialFeature = nullptr;
    KelDecalTree::Node* const later = Add(1);
    later->GetItem().rurMaterial = nullptr;
    KelDecalTree::Node* const complete = Add(2);
    Refresh();
    EXPECT_TRUE(WasReported("matFeat") && WasReported("iNode->GetItem().rurMaterial"));
    ASSERT_EQ(GetSystem().GetNumberOfNodes(), 3u);
    EXPECT_FALSE(GetSystem().GetNode(0)->m_Renderable);
    EXPECT_TRUE(GetSystem().GetNode(1)->m_Renderable);

    later->GetItem().rurMaterial = m_Application.Get();
    GetTree().DirtifyMaterials();
    const double matrix[16] = {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 20, 0, 0, 1};
    // The new matrix takes the place of the occurrence's, not of the projector's: x goes from 10
    // to 20 and y stays 5. Only this decal may move.
    GetTree().UpdateTransform(complete, Kel4x4Matrix(matrix));
    GetTree().m_HaveTransformsChanged = 1;
    Refresh();
    // Now that its material is back, the second decal is drawn too: two decals and the clearing.
    EXPECT_EQ(Prepare(vNEFilter::EType::Decal).size(), 3u);
    EXPECT_EQ(GetPlace(*GetSystem().GetNode(0)), (std::array<double, 2>{10, 5}));
    EXPECT_EQ(GetPlace(*GetSystem().GetNode(1)), (std::array<double, 2>{20, 5}));
}

TEST_F(vDirectSceneDecals, WaitForAViewModeThatShowsThem) {
    KelDecalTree::Node* const decal = Add(0);
    m_Appearance.m_ViewMode &= ~eKelViewMaterials;
    Refresh();
    EXPECT_TRUE(Prepare(vNEFilter::EType::Decal).empty());

    // One that moves meanwhile is a reason to refresh once.
    GetScene().SetStatsActivation(1);
    GetTree().m_HaveTransformsChanged = 1;
    Refresh();
    EXPECT_NE(GetScene().GetMultiFrameStats()->m_FrameEvents.m_NodesRefreshed, 0u);
    // Nothing has changed since, so the earlier move must not count a second time.
    Refresh();
    EXPECT_EQ(GetScene().GetMultiFrameStats()->m_FrameEvents.m_NodesRefreshed, 0u);

    const double matrix[16] = {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 20, 0, 0, 1};
    // This move happens while decals are hidden and must not be lost: the decal has to appear at x
    // = 20 once it is shown.
    GetTree().UpdateTransform(decal, Kel4x4Matrix(matrix));
    GetTree().m_HaveTransformsChanged = 1;
    Refresh();
    m_Appearance.m_ViewMode |= eKelViewMaterials;
    GetScene().DirtifyNodes(vDirectScene::eAppearance);
    Refresh();
    EXPECT_EQ(Prepare(vNEFilter::EType::Decal).size(), 2u);
    EXPECT_EQ(GetPlace(*GetSystem().GetNode(0)), (std::array<double, 2>{20, 5}));
    m_Appearance.m_ViewMode &= ~eKelViewMaterials;
    GetScene().DirtifyNodes(vDirectScene::eAppearance);
    Refresh();
    EXPECT_TRUE(Prepare(vNEFilter::EType::Decal).empty());
    // Removing the last decal while it is hidden also takes the clearing node away, so no node is
    // left.
    GetTree().Remove(decal);
    Refresh();
    EXPECT_EQ(GetSystem().GetNumberOfNodes(), 0u);
}

}  // namespace
