/*
 * Tests a whole culling pass through the scene's culling system. Each test inserts spheres, sets
 * up a DirectFrame with cameras, calls Cull on the frame's context and then looks up the record of
 * each node: no record means that no camera saw it. A record tells by one bit per camera who saw
 * the node, and how deep it lay for each. Render data has to be changed before the frame is built
 * from it.
 */
#include <OndixKernel/vProfiler.h>
#include <OndixKernel/vSystem.h>

#include "DirectFixture.h"

namespace {

// Nodes along the x axis, put into the scene's culling system by hand: camera 0 sees those up to x = 100.
class vDirectCSCull : public DirectFixture {
protected:
    vDirectCSCull() : m_System(*GetScene().GetCullingSystem()) {
        GetScene().SetRefreshDeferred(true);  // what has come into view belongs to no rep
        GetScene().NextVisibilityFrame();
    }

    vDirectNode& Add(float x, float radius = 1) {
        // The culling system is given the node's address, and a deque leaves its elements in place
        // when it grows at the end.
        vDirectNode& node = m_Nodes.emplace_back();
        node.m_BoundingSphere[0] = x;
        node.m_BoundingSphere[3] = radius;
        m_System.InsertNode(&node);
        return node;
    }
    bool IsSeen(const DirectFrame& frame, const vDirectNode& node) const {
        return frame.GetRecord(m_System, node) != nullptr;
    }

    vDirectCS& m_System;
    std::deque<vDirectNode> m_Nodes;
};

// The second camera stands at x = 150, so the node at 90 is in both views and gets mask 1 | 2 = 3,
// while the node at 0 gets 1. The depth for a camera that doesn't see the node is 0.
TEST_F(vDirectCSCull, TellsWhichCameraSeesANode) {
    const vDirectNode& left = Add(0);
    const vDirectNode& both = Add(90);
    const vDirectNode& none = Add(-500);
    DirectFrame frame(GetRenderData());
    frame.AddCamera(0, 0, 500);
    frame.AddCamera(150, 0, 400);
    m_System.Cull(frame.m_Context);
    ASSERT_TRUE(IsSeen(frame, left));
    ASSERT_TRUE(IsSeen(frame, both));
    EXPECT_FALSE(IsSeen(frame, none));
    EXPECT_EQ(frame.GetRecord(m_System, left)->m_Cameras, 1u);
    EXPECT_EQ(frame.GetRecord(m_System, left)->GetDepths()[0], 500);
    EXPECT_EQ(frame.GetRecord(m_System, left)->GetDepths()[1], 0);
    EXPECT_EQ(frame.GetRecord(m_System, both)->m_Cameras, 3u);
    EXPECT_EQ(frame.GetRecord(m_System, both)->GetDepths()[1], 400);
    EXPECT_EQ(m_System.GetVisibilityStamp(both), GetScene().GetVisibilityStamp());
    EXPECT_EQ(m_System.GetVisibilityStamp(none), 0);
}

TEST_F(vDirectCSCull, LampsSeePartsThatAreTooSmallForTheView) {
    const vDirectNode& small = Add(0);
    GetRenderData().m_CullingPixelSize = 2;
    DirectFrame frame(GetRenderData());
    frame.AddCamera();
    frame.AddCamera().m_IsOfLamp = true;
    m_System.Cull(frame.m_Context);
    ASSERT_TRUE(IsSeen(frame, small));
    // Bit 0 belongs to the ordinary camera, which drops the node for its size, and bit 1 to the
    // lamp's.
    EXPECT_EQ(frame.GetRecord(m_System, small)->m_Cameras, 2u);
}

TEST_F(vDirectCSCull, GivesTheSameWithAndWithoutWideVectors) {
    constexpr uint32_t kNodeCount = 20001;
    for (uint32_t i = 0; i < kNodeCount; ++i) {
        Add(static_cast<float>(i % 300));
    }
    GetRenderData().m_RasterizerCounters = 1;
    ONK::vCPUInfos cpu;
    ONK::GetCPUInfos(cpu);
    for (const uint8_t features : {cpu.m_Features, uint8_t{0}}) {
        const ONK::vCPUInfos used{features, 8};
        ONK::SetCPUInfos(&used);
        DirectFrame frame(GetRenderData());
        frame.AddCamera();
        m_System.Cull(frame.m_Context);
        uint32_t seen = 0;
        for (const vDirectNode& node : m_Nodes) {
            // The spheres have radius 1, so the one at x = 101 still touches the edge of the view
            // at 100. That leaves 102 of every 300 positions, and 66 * 102 + 102 = 6834 nodes in
            // all.
            ASSERT_EQ(IsSeen(frame, node), node.m_BoundingSphere[0] <= 101);
            seen += IsSeen(frame, node);
        }
        // One job a 2048 slots, each with the place of its records.
        ASSERT_EQ(frame.m_Context.m_JobRecordCount, 10u);
        // Reserving nothing returns the end of the job records, and the ten of this pass lie right
        // before it.
        const vCullJobRecord* const jobs = frame.m_Context.ReserveJobRecords(0) - 10;
        uint32_t written = 0;
        for (uint32_t job = 0; job < 10; ++job) {
            // Each job's records begin where they would if all slots before it were visible, so
            // its place doesn't depend on what other jobs find.
            EXPECT_EQ(jobs[job].m_Offset, job * 2048 * vDirectCullRecord::GetSize(1));
            written += jobs[job].m_Count;
        }
        EXPECT_EQ(written, seen);
        // Both passes expect the same 20001 - 6834 = 13167, so the counter must not add up over
        // passes.
        EXPECT_EQ(ONK::vProfilerManager::GetInstance()->GetStateValue(40), kNodeCount - seen);
    }
    ONK::SetCPUInfos(nullptr);
}

TEST_F(vDirectCSCull, ClippingPlanesHideNodes) {
    constexpr uint32_t kPlane = 0x20000;
    constexpr uint32_t kUnknownPlane = 0x30000;
    vDirectNode& clipped = Add(10);
    vDirectNode& spared = Add(10);
    vDirectNode& byDefault = Add(-10);
    const vDirectNode& other = Add(-10);
    // For the nodes at x = 10 this gives -10 + 5 + 1 = -4, wholly outside; for those at x = -10 it
    // gives 16. The plane with the unknown id is never added, yet its node must be hidden, while
    // its neighbour without planes stays visible.
    const float plane[4] = {-1, 0, 0, 5};
    GetRenderData().m_ClipAndProbes.FindOrAddPlane(kPlane, plane);
    m_System.SetNodeClipPlanes(&clipped, std::array{kPlane});
    m_System.SetNodeClipPlanes(&byDefault, std::array{kUnknownPlane});
    const auto expect = [&](bool isSparedSeen) {
        DirectFrame frame(GetRenderData());
        frame.AddCamera();
        m_System.Cull(frame.m_Context);
        EXPECT_FALSE(IsSeen(frame, clipped));
        EXPECT_FALSE(IsSeen(frame, byDefault));
        EXPECT_EQ(IsSeen(frame, spared), isSparedSeen);
        EXPECT_TRUE(IsSeen(frame, other));
    };
    expect(true);
    // Now the same plane applies to all nodes, which also hides the one that has no plane of its
    // own.
    GetRenderData().m_ClippingPlaneInfo = 1;
    GetRenderData().m_ClippingPlaneIds[0] = kPlane;
    expect(false);
}

TEST_F(vDirectCSCull, EndsWithoutAllItNeeds) {
    const vDirectNode& node = Add(0);
    DirectFrame many(GetRenderData());
    for (int i = 0; i < 33; ++i) {
        many.AddCamera();
    }
    m_System.Cull(many.m_Context);
    // The mask has 32 bits, so the 33rd camera finds no room and must not disturb the others.
    EXPECT_EQ(many.GetRecord(m_System, node)->m_Cameras, 0xFFFFFFFF);

    DirectFrame missing(GetRenderData());
    missing.m_Context.m_Cameras.push_back(nullptr);
    m_System.Cull(missing.m_Context);
    EXPECT_FALSE(IsSeen(missing, node));

    DirectFrame blind(GetRenderData());
    m_System.Cull(blind.m_Context);
    EXPECT_FALSE(IsSeen(blind, node));

    // Comes last, because the system is without its owner from here on and then produces no output
    // at all.
    m_System.ForgetOwner();
    DirectFrame orphaned(GetRenderData());
    orphaned.AddCamera();
    m_System.Cull(orphaned.m_Context);
    EXPECT_TRUE(orphaned.m_Context.m_CullingOutputs.empty());
}

}  // namespace
