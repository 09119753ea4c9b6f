/*
 * Checks how a culling system stores its nodes: a node gets a row in parallel columns when it is
 * inserted, and the tests read that row back through GetColumns() after an update. Nothing is
 * culled or drawn, so the nodes get no renderable. The path leads from removing and clearing rows,
 * through bounds under a matrix, to clip plane slots and the boxes that occlusion needs.
 */
#include <Kiln/vRenderMatrix.h>
#include <gtest/gtest.h>

#include <limits>

#include "culling/vDirectCS.h"
#include "culling/vDirectCSImpl.h"
#include "scene/vDirectNode.h"

namespace {

class vDirectCSNodes : public testing::Test {
protected:
    const vDirectCS::vColumns& GetColumns() const { return m_System->GetColumns(); }

    ONK::vSmartPtr<vDirectCS> m_System = new vDirectCS;
};

TEST_F(vDirectCSNodes, TheLastNodeFillsTheGap) {
    vDirectNode nodes[3];
    for (uint32_t i = 0; i < 3; ++i) {
        nodes[i].m_BoundingSphere[0] = static_cast<float>(i);
        nodes[i].m_FilterMask = i;
        m_System->InsertNode(&nodes[i]);
    }
    m_System->EnableOcclusion();
    // These planes take slots 0 and 1, so the 1 in second place shows later whether the slots
    // moved with their node.
    m_System->SetNodeClipPlanes(&nodes[2], std::array{70u, 80u});
    // The last row moves into the gap: node 2 goes from index 2 to 1. A column left out of the
    // move would still show the values of node 1.
    m_System->RemoveNode(&nodes[1]);
    EXPECT_EQ(nodes[1].m_CullingSystem, nullptr);
    EXPECT_EQ(nodes[1].m_CullingIndex, vDirectNode::kNoIndex);
    EXPECT_EQ(nodes[2].m_CullingIndex, 1u);
    EXPECT_EQ(GetColumns().m_Node[1], &nodes[2]);
    EXPECT_EQ(GetColumns().m_NodeId[1], nodes[2].m_Id);
    EXPECT_EQ(GetColumns().m_X[1], 2);
    EXPECT_EQ(GetColumns().m_FilterMask[1], 2u);
    EXPECT_EQ(GetColumns().m_ClipSlots[1][1], 1u);
    EXPECT_EQ(GetColumns().m_Box[1][0], 2);
    EXPECT_EQ(m_System->GetSizeInBytes(), 2 * 58 + 832u);

    m_System->Clear();
    EXPECT_EQ(m_System->GetNodeCount(), 0u);
    EXPECT_EQ(nodes[0].m_CullingSystem, nullptr);
    m_System->InsertNode(&nodes[1]);
    EXPECT_EQ(nodes[1].m_CullingIndex, 0u);
    // The highest id still covers node 2, which is no longer inserted, so an array indexed by id
    // and sized from it stays large enough.
    EXPECT_GE(m_System->GetHighestNodeId(), nodes[2].m_Id);
}

TEST_F(vDirectCSNodes, MatricesScaleOnlyWorldSizes) {
    // Scales by 2 and moves x by 10. The node's sphere at x = 1 with radius 3 lands at 2 * 1 + 10
    // = 12 with radius 6, or 3 if its size is fixed.
    double matrix[16] = {2, 0, 0, 0, 0, 2, 0, 0, 0, 0, 2, 0, 10, 0, 0, 1};
    const uint32_t handle = vRenderMatrix::Create();
    vRenderMatrix::Set(handle, matrix);
    for (const bool isFixedSize : {false, true}) {
        // Row 0 is read in both rounds, so the first node has to leave the system when it goes out
        // of scope.
        vDirectNode node;
        node.SetFlag(vDirectNode::eFixedSize, isFixedSize);
        node.SetWorldMatrix(handle);
        std::ranges::copy(std::array{1.f, 0.f, 0.f, 3.f}, node.m_BoundingSphere);
        m_System->InsertNode(&node);
        const auto expect = [&](double x, float radius, uint8_t flags) {
            EXPECT_EQ(GetColumns().m_X[0], x);
            EXPECT_EQ(GetColumns().m_Radius[0], radius);
            EXPECT_EQ(GetColumns().m_Flags[0], flags);
        };
        const uint8_t flags = isFixedSize ? 5 : 4;
        expect(12, isFixedSize ? 3 : 6, flags);

        const double sphere[4] = {2, 0, 0, 5};
        const uint8_t mode = isFixedSize ? vDirectCS::eRadiusInMillimetres : vDirectCS::eInWorldSpace;
        // Without eUseNodeMatrix the sphere is taken as it is. With it, x becomes 2 * 2 + 10 = 14
        // and only a world-space radius doubles to 10.
        m_System->UpdateNodeBounds(&node, sphere, false, mode);
        expect(2, 5, flags);
        m_System->UpdateNodeBounds(&node, sphere, false, mode | vDirectCS::eUseNodeMatrix);
        expect(14, isFixedSize ? 5 : 10, flags);
        if (!isFixedSize) {
            // The largest float marks an unlimited radius and must pass unscaled; doubled, it
            // would overflow to infinity.
            constexpr float kMax = std::numeric_limits<float>::max();
            const double unlimited[4] = {2, 0, 0, kMax};
            m_System->UpdateNodeBounds(&node, unlimited, false, mode | vDirectCS::eUseNodeMatrix);
            expect(14, kMax, flags);
            m_System->UpdateNodeBounds(&node, sphere, false, mode | vDirectCS::eUseNodeMatrix);
        }
        node.SetFlag(vDirectNode::eRemoved, true);
        // A changed flag reaches the columns with this call, which leaves the bounds alone.
        m_System->UpdateNodeState(&node);
        expect(14, isFixedSize ? 5 : 10, flags | vDirectCullFlags::NoBuildRequest);
    }
    vRenderMatrix::Delete(handle);
}

TEST_F(vDirectCSNodes, ClipPlanesKeepTheirSlots) {
    vDirectNode a;
    vDirectNode b;
    m_System->InsertNode(&a);
    m_System->InsertNode(&b);
    m_System->SetNodeClipPlanes(&a, std::array{5u, 6u, 7u});
    // Planes known from the first node keep their slots 0 to 2, and new ones get the next free
    // slot: 9 gets 3, 10 gets 4 and 11 gets 5. A list shorter than six ends with 0xFFFFFFFF.
    m_System->SetNodeClipPlanes(&b, std::array{9u, 7u, 6u, 5u, 10u, 11u});
    EXPECT_EQ(GetColumns().m_ClipSlots[0], (vDirectCS::ClipSlots{0, 1, 2, 0xFFFFFFFF, 0, 0}));
    EXPECT_EQ(GetColumns().m_ClipSlots[1], (vDirectCS::ClipSlots{3, 2, 1, 0, 4, 5}));
}

TEST_F(vDirectCSNodes, OcclusionKnowsNodesOfBefore) {
    vDirectNode node;
    std::ranges::copy(std::array{1.f, 2.f, 3.f, 0.f}, node.m_BoundingSphere);
    m_System->InsertNode(&node);
    // The node was inserted before, so its box has to be made here from its sphere.
    m_System->EnableOcclusion();
    const vDirectCS::Box& box = GetColumns().m_Box[0];
    EXPECT_EQ(box[2], 3);
    EXPECT_GT(box[4], 0);  // it needs some extent
    m_System->DisableOcclusion();
    EXPECT_FALSE(m_System->IsOcclusionEnabled());

    const ONK::vSmartPtr<vDirectCS> second = new vDirectCS(nullptr, 1);
    // A system made with index 1 ignores this call.
    second->EnableOcclusion();
    EXPECT_FALSE(second->IsOcclusionEnabled());
}

}  // namespace
