/*
 * Sends frames through a culling system and checks the packets that arrive in the display list of
 * each pass. A test adds nodes, describes cameras and passes in a DirectFrame, draws it, and reads
 * order keys, meshes or constants from the lists. One test calls Cull and Prepare itself to show
 * that the second depends on the first. The last test needs no frame: it runs semantic callbacks
 * directly on the buffers of two views.
 */
#include <Kiln/vNEComputeTask.h>
#include <Kiln/vOcclusionSystem.h>
#include <OndixKernel/vProfiler.h>

#include "CullingFixture.h"

namespace {

class vDirectCSPrepare : public CullingFixture {
protected:
    // Order keys tell the draws apart. In these tests 0 and 10 belong to the finest level of the
    // first group, 51 and 53 to its coarser levels, and 100 to the second group.
    static std::vector<uint32_t> GetOrderKeys(const vDisplayList& displayList) {
        std::vector<uint32_t> keys;
        for (uint32_t i = 0; i < displayList.GetPacketCount(); ++i) {
            keys.push_back(displayList.GetPacket(i).m_OrderKey);
        }
        return keys;
    }
};

TEST_F(vDirectCSPrepare, TheDistanceChoosesTheLevel) {
    struct Case {
        float m_Distance;
        std::vector<uint32_t> m_OrderKeys;
    };
    // The limits 10 and 40 are inclusive: at 10 the finest level is still drawn, at 10.5 the next
    // one. Beyond 40 the coarsest level stays, however far away the node is. The two finest draws
    // give way to a single coarser one.
    const Case cases[] = {{5, {0, 10}}, {10, {0, 10}}, {10.5f, {51}}, {40, {51}}, {900, {53}}};
    vDirectNode& node = Add({{.m_Entries = {1, 1}, .m_Sags = {10, 40}}});
    for (const Case& c : cases) {
        // Puts the centre at the distance of the case from z = 500, so one node can be moved
        // through the levels.
        const double sphere[4] = {0, 0, 500 - c.m_Distance, 1};
        m_System.UpdateNodeBounds(&node, sphere, false, vDirectCS::eInWorldSpace);
        DirectFrame frame(GetRenderData());
        frame.AddCamera().m_ProjectionMode = 0;
        // A parallel view shows all distances alike: its scale alone counts.
        frame.AddCamera().m_ScaledSagPrecision = c.m_Distance;
        const vDisplayList& perspective = frame.AddPass(1);
        const vDisplayList& parallel = frame.AddPass(1, 1);
        Draw(frame);
        EXPECT_EQ(GetOrderKeys(perspective), c.m_OrderKeys) << c.m_Distance;
        EXPECT_EQ(GetOrderKeys(parallel), c.m_OrderKeys) << c.m_Distance;
    }
}

TEST_F(vDirectCSPrepare, EachPassDrawsWhatItAsksFor) {
    // Pass mask 3 meets both groups, as 1 & 3 = 1 and 6 & 3 = 2. The pass that also requires 4
    // gets only the second group, because 6 contains that bit and 1 doesn't.
    Add({{.m_Mask = 1}, {.m_Mask = 6}});
    DirectFrame frame(GetRenderData());
    frame.AddCamera();
    frame.AddCamera(1000);  // sees nothing
    vDisplayList& none = frame.AddPass(0);
    none.m_FilterMask = 1;  // the pass's own masks count
    const vDisplayList& one = frame.AddPass(1);
    const vDisplayList& both = frame.AddPass(3);
    const vDisplayList& required = frame.AddPass(3, 0, 0, 4);
    const vDisplayList& blind = frame.AddPass(1, 1);
    // This index stands for no camera, so nothing is visible to the pass.
    const vDisplayList& withoutCamera = frame.AddPass(1, 0xFFFFFFFF);
    frame.AddPass(1);
    // A pass without a display list ends the walk over the passes. The one added after it would
    // match the first group, but stays empty.
    frame.m_Context.m_Passes.back().m_DisplayList = nullptr;
    const vDisplayList& behindTheEnd = frame.AddPass(1);
    Draw(frame);
    EXPECT_EQ(GetOrderKeys(one), (std::vector<uint32_t>{0}));
    EXPECT_EQ(GetOrderKeys(both), (std::vector<uint32_t>{0, 100}));
    EXPECT_EQ(GetOrderKeys(required), (std::vector<uint32_t>{100}));
    for (const vDisplayList* const list :
         std::initializer_list<const vDisplayList*>{&none, &blind, &withoutCamera, &behindTheEnd}) {
        EXPECT_EQ(list->GetPacketCount(), 0u);
    }
}

// Nodes share primitives, and several passes draw them.
TEST_F(vDirectCSPrepare, ThePacketsOfAFirstFrameAreComplete) {
    const DirectGroup group;
    const auto original = MakeDirectGeometry(*m_Material, {&group, 1});
    const auto copy = MakeDirectGeometry(*m_Material, {&group, 1});
    // Both geometries now hold the same primitive, so two records depend on one mesh and one draw
    // command.
    vPrimitive* const primitive = copy->GetPrimitive(0, 0, 0) = original->GetPrimitive(0, 0, 0);
    Add(original);
    Add(copy);
    // The first round starts with nothing prepared, the second after a purge of one node and the
    // third after a purge with null. In each of them the packets must be complete within the same
    // frame.
    for (int i = 0; i < 3; ++i) {
        DirectFrame frame(GetRenderData());
        frame.AddCamera();
        const vDisplayList* const lists[] = {&frame.AddPass(1), &frame.AddPass(1)};
        Draw(frame);
        // The mesh is made while the frame is drawn. Packets written before that, for the other
        // node or the other pass, would lack it.
        ASSERT_NE(primitive->m_Mesh, 0u);
        for (const vDisplayList* const list : lists) {
            ASSERT_EQ(list->GetPacketCount(), 2u);
            for (uint32_t p = 0; p < 2; ++p) {
                EXPECT_EQ(list->GetPacket(p).m_Mesh, primitive->m_Mesh);
                EXPECT_EQ(list->GetPacket(p).m_DrawCommand, primitive->m_DrawCommand);
            }
        }
        EXPECT_EQ(GetImpl().m_Records[0].m_Preparation, vDirectPrimitiveRecord::eReady);
        m_System.PurgeDrawInfos(i == 0 ? &m_Nodes[0] : nullptr);
        EXPECT_EQ(GetImpl().m_Records[0].m_Preparation, vDirectPrimitiveRecord::eToPrepare);
    }
}

TEST_F(vDirectCSPrepare, DrawsOnlyWhatWasCulledForTheContext) {
    Add({DirectGroup{}});
    DirectFrame frame(GetRenderData());
    frame.AddCamera();
    const vDisplayList& list = frame.AddPass(1);
    m_System.EnableOcclusion();
    // The context has no culling results yet, so nothing may be drawn although node and pass
    // match.
    m_System.Prepare(frame.m_Context);
    EXPECT_EQ(list.GetPacketCount(), 0u);
    m_System.Cull(frame.m_Context);
    // These nodes have rows beyond those that were culled. Reading results for them would go past
    // what the context holds, so the next call must still draw just the one node.
    for (int i = 0; i < 100; ++i) {
        Add({DirectGroup{}});
    }
    m_System.Prepare(frame.m_Context);
    EXPECT_EQ(list.GetPacketCount(), 1u);
}

TEST_F(vDirectCSPrepare, PassesMayLeaveOutHiddenNodes) {
    const vDirectNode& node = Add({DirectGroup{}});
    Add({DirectGroup{}});
    m_System.EnableOcclusion();
    GetRenderData().m_RasterizerCounters = 1;
    // The first frame has no results and leaves nothing out. The second finds the 0 written at the
    // end of the first, and the pass that uses occlusion results drops from two packets to one.
    for (const uint32_t hiddenCount : {0u, 1u}) {
        DirectFrame frame(GetRenderData());
        frame.AddCamera();
        const vDisplayList& all = frame.AddPass(1);
        const vDisplayList& seen = frame.AddPass(1, 0, vRenderPassDesc::eOcclusionResults);
        Draw(frame);
        EXPECT_EQ(all.GetPacketCount(), 2u);
        EXPECT_EQ(seen.GetPacketCount(), 2u - hiddenCount);
        EXPECT_EQ(ONK::vProfilerManager::GetInstance()->GetStateValue(42), hiddenCount);
        ASSERT_NE(frame.m_Context.m_OcclusionContext, nullptr);
        // The count rises from 1 to 2 although each round makes a new frame, so the occlusion
        // context outlives the frame.
        EXPECT_EQ(frame.m_Context.m_OcclusionContext->m_QueryCount, hiddenCount + 1);
        // Results are indexed by node id, not by row, and 0 means hidden.
        frame.m_Context.m_OcclusionContext->m_Results[node.m_Id] = 0;
    }
}

TEST_F(vDirectCSPrepare, PickingPassesGetTheOccurrence) {
    vDirectNode& node = Add({DirectGroup{}});
    m_System.SetNodeUniqueId(&node, 1234);
    // The constant needs both the active picking and a pass with ePickId. If either is missing,
    // the packet carries no constants.
    for (const bool isPicking : {false, true}) {
        GetRenderData().m_GPUPickingActive = isPicking;
        DirectFrame frame(GetRenderData());
        frame.AddCamera();
        const vDisplayList& plain = frame.AddPass(1);
        const vDisplayList& picked = frame.AddPass(1, 0, vRenderPassDesc::ePickId);
        Draw(frame);
        EXPECT_EQ(plain.GetPacket(0).m_ConstantCount, 0);
        EXPECT_EQ(picked.GetPacket(0).m_ConstantCount != 0, isPicking);
        EXPECT_EQ(picked.GetPacket(0).m_Constants[0], isPicking ? 1234u : 0u);
    }
}

TEST_F(vDirectCSPrepare, ComputeWorkOfVisibleNodesRuns) {
    // The methods do nothing, because the test counts the tasks handed to the frame and doesn't
    // run them.
    struct Task final : vNEComputeTask {
        void Prepare(vPrepareContext*, void*) override {}
        void Execute(vExecutionContext*, void*, vPrepareContext*) override {}
        vNEComputeTask* Clone() const override { return new Task; }
    };
    Task task;
    const DirectGroup group;
    // The node at 0 is in view, the one at 2000 isn't. Both bring the same task, which therefore
    // arrives once.
    for (const float z : {0.0f, 2000.0f}) {
        const auto geometry = MakeDirectGeometry(*m_Material, {&group, 1});
        geometry->m_ComputeTasks.push_back(&task);
        Add(geometry, z);
    }
    DirectFrame frame(GetRenderData());
    frame.AddCamera();
    frame.AddPass(1);
    Draw(frame);
    EXPECT_EQ(frame.m_Context.m_ComputeTasks.size(), 1u);
    // Takes away the compute item of this node alone and leaves that of the hidden one.
    m_System.RemoveNode(&m_Nodes[0]);
    EXPECT_EQ(GetImpl().m_AuxItems.size(), 1u);
}

// Values of each view's camera are computed twice, others once and copied.
TEST(vDirectCSSemantics, EachViewGetsItsValues) {
    const ONK::vRefPtr<vCamera> cameras[] = {vCamera::CreateInstance(), vCamera::CreateInstance()};
    alignas(16) std::array<std::array<uint8_t, 512>, 2> buffers = {};
    // Static, so that the lambda can count without a capture and still converts to a plain
    // function pointer.
    static int s_Calls = 0;
    const auto writeCamera = [](const vSemanticContext& context, void* output) {
        ++s_Calls;
        // Writes the address of the current camera, so the buffer tells afterwards for which
        // camera the value was computed.
        std::memcpy(output, &context.m_Camera, sizeof(vCamera*));
    };
    vSemanticContext context;
    context.m_MainCameras = {cameras[0].Get(), cameras[1].Get()};
    context.m_Camera = cameras[0].Get();
    context.m_LeftCamera = 0;
    context.m_RightCamera = 1;
    context.m_Buffers = {{{buffers[0].data(), buffers[1].data()}}};
    vSemanticHelper::AutoValuesBatched batch;
    batch.m_BlockIndex = 1;
    // The entry lies at offset 16 and a pointer takes 8 bytes, which makes 24. Block 1 starts at
    // byte 256, so the value is read back at 256 + 16.
    batch.m_Size = 24;
    batch.m_Entries = {{writeCamera, 16}};
    struct Case {
        bool m_TwoViews;
        bool m_PerCamera;
        int m_Calls;
        const vCamera* m_Second;
    };
    // With one view the second buffer stays zero and reads as null. With two, a value per camera
    // costs two calls and names the second camera; a common value costs one call and is copied, so
    // it names the first camera in both.
    const Case cases[] = {
        {false, true, 1, nullptr}, {true, true, 2, cameras[1].Get()}, {true, false, 1, cameras[0].Get()}};
    for (const Case& c : cases) {
        // Pointers left by the case before would otherwise hide a view that wasn't written.
        buffers = {};
        s_Calls = 0;
        context.m_TwoViews = c.m_TwoViews;
        batch.m_PerCamera = c.m_PerCamera;
        vDirectCS::_ExecuteSemanticsMT(context, {&batch, 1});
        const vCamera* written[2];
        for (int view = 0; view < 2; ++view) {
            std::memcpy(&written[view], &buffers[view][256 + 16], sizeof(vCamera*));
        }
        EXPECT_EQ(s_Calls, c.m_Calls);
        EXPECT_EQ(written[0], cameras[0].Get());
        EXPECT_EQ(written[1], c.m_Second);
    }
}

}  // namespace
