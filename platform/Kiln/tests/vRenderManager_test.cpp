/*
 * Drives whole frames through the render manager: requests are queued by Render, run by
 * ExecuteRequests and judged by the frame record they leave. A culling system takes part in
 * between: its PreCull may swap the push context, its Cull can find nothing to draw, and its
 * Prepare can add packets. The tests put their own functions into these three steps or push
 * packets through renderables. They also cover the order and abortion of requests, memory reuse,
 * compute tasks, captures of the picture and the ranking of sort keys.
 */
#include <Kiln/vEffect.h>
#include <Kiln/vGeometry.h>
#include <Kiln/vMaterial.h>
#include <Kiln/vNullCS.h>
#include <Kiln/vPushContext.h>
#include <Kiln/vRenderMatrix.h>
#include <Kiln/vSortKey.h>

#include <functional>
#include <set>

#include "FrameTest.h"

namespace {

// A node passes when it has one of the Filters and also the required one: Opaque with Edge is
// drawn, Opaque alone is not. The second pass draws no nodes, but makes the record two passes
// long, which several tests count.
constexpr char kScenePass[] =
    R"({"Action": "RenderSceneGraph", "Name": "s", "Sort": "None", "Filters": ["Opaque", "Skin"],
        "RequiredFilters": ["Edge"]},
       {"Action": "Clear", "Name": "c", "RenderTargets": ["BackBuffer"]})";

// A culling system of the test's functions.
class TestCS : public vCullingSystem {
public:
    using Context = vRecyclePoolRef<vPushContext>;

    Context PreCull(Context context) override { return m_PreCull ? m_PreCull(context) : context; }
    void Cull(vPushContext& context) override {
        if (m_Cull) {
            m_Cull(context);
        }
    }
    void Prepare(vPushContext& context) override {
        if (m_Prepare) {
            m_Prepare(context);
        }
    }

    std::function<Context(Context)> m_PreCull;
    std::function<void(vPushContext&)> m_Cull;
    std::function<void(vPushContext&)> m_Prepare;
};

class vRenderManagerTest : public FrameTest {
protected:
    vRenderManagerTest() : m_Material(vMaterial::CreateInstance(vEffect::CreateInstance({}))) {}

    TestCS& AddCS() {
        // The scene takes the system over; the returned reference is for setting its functions
        // afterwards and is good only as long as the scene keeps the system.
        auto* const system = new TestCS;
        m_Scene->AddCullingSystem(system);
        return *system;
    }

    ONK::vSmartPtr<vMaterial> m_Material;
};

class PushingRenderable : public vRenderable {
public:
    PushingRenderable(vMaterial* material, uint32_t value) : m_Material(material), m_Value(value) {}
    void Push(vPushContext& context, vNode3D* node) override {
        vPacket packet;
        packet.m_Material = m_Material;
        packet.m_Matrix = node->m_WorldMatrix;
        packet.m_MeshKey = m_Value;
        const ONK::vRefPtr<vSemanticContext> semantics = vSemanticContext::CreateFromPushContext(&context);
        // The key falls as the value rises, so value 4 with key 96 is drawn before value 0 with
        // key 100. The mesh key carries the value, so that the record can tell the packets apart.
        vPushContext::PushPacket(context, {0, 100 - m_Value}, packet, *semantics);
    }

private:
    // A plain pointer that counts as no reference, so the fixture's material must outlive the
    // renderable.
    vMaterial* m_Material;
    uint32_t m_Value;
};

TEST_F(vRenderManagerTest, DrawsTheNodesThatAPassLetsThroughInKeyOrder) {
    Read(kScenePass);
    vNullCS* const system = vNullCS::CreateInstance();
    m_Scene->AddCullingSystem(system);
    // Nodes 0, 1 and 4 pass with masks 3, 6 and 3; node 2 lacks Edge, and node 3 has neither
    // Opaque nor Skin. Their keys of 100, 99 and 96 give the order 4, 1, 0.
    const uint64_t masks[] = {1 | 2, 4 | 2, 1, 2, 1 | 2};  // Opaque, Edge, Skin
    std::vector<ONK::vRefPtr<vNode3D>> nodes;
    for (uint32_t i = 0; i < std::size(masks); ++i) {
        nodes.emplace_back(vNode3D::CreateInstance());
        nodes[i]->m_FilterMask = masks[i];
        nodes[i]->SetRenderable(new PushingRenderable(m_Material.Get(), i));
        system->AddNode3D(nodes[i].Get());
    }
    const double matrix[16] = {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 7, 0, 0, 1};
    nodes[1]->SetWorldTransform(matrix);

    const auto getDrawn = [this] {
        std::vector<uint32_t> drawn;
        for (const vFrameRecord::Packet& packet : Run().m_Passes[0].m_Packets) {
            drawn.push_back(packet.m_Packet.m_MeshKey);
        }
        return drawn;
    };
    EXPECT_EQ(getDrawn(), (std::vector<uint32_t>{4, 1, 0}));
    const vFrameRecord::Packet& packet =
        vRenderManager::GetFrameRecord().GetRequests()[0].m_Passes[0].m_Packets[1];
    EXPECT_EQ(packet.m_Matrix[12], 7);
    EXPECT_EQ(packet.m_Material.Lock(), m_Material);
    // The record refers to the material weakly: with the locked reference above gone again, the
    // fixture's is the only one left.
    EXPECT_EQ(m_Material->GetReferenceCount(), 1);

    // Removal moves the last node into the free place, so node 4 gets index 0.
    system->RemoveNode3D(nodes[0].Get());
    EXPECT_EQ(nodes[4]->m_CullingIndex, 0u);
    EXPECT_EQ(nodes[0]->m_CullingSystem, nullptr);
    EXPECT_EQ(getDrawn(), (std::vector<uint32_t>{4, 1}));
}

TEST_F(vRenderManagerTest, OnlyPassesForOneKindOfElementsTakeThemUnasked) {
    vPass_CreateBVH::Register();
    vPass_Occlusion::Register();
    vPass_TraceRays::Register();
    // The node is Opaque. CreateBVH takes it without naming a filter, while the scene, occlusion
    // and first ray passes get nothing; the ray pass that asks for Opaque gets it, hence 1, 0, 0,
    // 0, 1.
    Read(R"({"Action": "CreateBVH"}, {"Action": "RenderSceneGraph"}, {"Action": "Occlusion"},
            {"Action": "TraceRays"}, {"Action": "TraceRays", "Filters": ["Opaque"]})");
    vNullCS* const system = vNullCS::CreateInstance();
    m_Scene->AddCullingSystem(system);
    const ONK::vRefPtr<vNode3D> node(vNode3D::CreateInstance());
    node->m_FilterMask = 1;
    node->SetRenderable(new PushingRenderable(m_Material.Get(), 0));
    system->AddNode3D(node.Get());
    std::vector<size_t> counts;
    for (const vFrameRecord::Pass& pass : Run().m_Passes) {
        counts.push_back(pass.m_Packets.size());
    }
    EXPECT_EQ(counts, (std::vector<size_t>{1, 0, 0, 0, 1}));
}

// As a system does that culls one frame while it draws the one before.
TEST_F(vRenderManagerTest, DrawsTheContextThatPreCullGives) {
    Read(kScenePass);
    TestCS& system = AddCS();
    std::vector<TestCS::Context> queue;
    std::vector<vPushContext*> culled;
    std::vector<vPushContext*> prepared;
    system.m_PreCull = [&](TestCS::Context context) {
        queue.push_back(context);
        // The queue is not emptied, so each frame gets the first context. Holding it here also
        // keeps it from being recycled.
        return queue.front();
    };
    system.m_Cull = [&](vPushContext& context) {
        culled.push_back(&context);
        // In the first frame the queue has one entry and nothing is drawn; in the second it has
        // two. Prepare therefore runs once, though Cull sees the same context twice.
        context.m_NothingToDraw = queue.size() < 2;
    };
    system.m_Prepare = [&](vPushContext& context) { prepared.push_back(&context); };

    EXPECT_TRUE(Run().m_NothingToDraw);
    EXPECT_TRUE(vRenderManager::GetFrameRecord().GetRequests()[0].m_Passes.empty());
    vPushContext* const first = queue.front().Get();
    EXPECT_FALSE(Run().m_NothingToDraw);
    EXPECT_EQ(culled, (std::vector{first, first}));
    EXPECT_EQ(prepared, (std::vector{first}));
    EXPECT_EQ(vRenderManager::GetFrameRecord().GetRequests()[0].m_Passes.size(), 2u);

    // The passes belong to the context, even when the runtime has others by now.
    Read("");
    EXPECT_EQ(Run().m_Passes.size(), 2u);
}

TEST_F(vRenderManagerTest, UpdatesAPassThroughContextOnceAndLetsItGo) {
    struct PassThrough final : vPassThroughUnsafeContext {
        explicit PassThrough(std::string& calls) : vPassThroughUnsafeContext(1, 1), m_Calls(calls) {}
        uint8_t Update() override {
            m_Calls += "update ";
            return 0;
        }
        uint32_t GetStereoLayout() override { return 0; }
        std::string& m_Calls;
    };
    Read(kScenePass);
    std::string calls;
    TestCS::Context culled;
    AddCS().m_PreCull = [&](TestCS::Context context) {
        calls += "cull ";
        const TestCS::Context drawn = culled ? culled : context;
        // The first context is drawn in its own frame, so its pass-through object is given the
        // very push context that holds it. Unless the link is dropped after drawing, such a ring
        // could keep both alive.
        context->m_PassThrough->GetUnsafe()->SetPushContext(drawn);
        culled = context;
        return drawn;
    };
    std::vector<std::weak_ptr<vPassThroughContext>> contexts;
    for (int i = 0; i < 3; ++i) {
        vRenderRequest request = MakeRequest();
        request.m_PassThrough = std::make_shared<PassThrough>(calls);
        contexts.push_back(request.m_PassThrough);
        Run(request);
    }
    EXPECT_EQ(calls, "update cull update cull update cull ");
    // The weak references do not keep the objects alive. The third is not checked, as its push
    // context is still in culled.
    EXPECT_TRUE(contexts[0].expired());
    EXPECT_TRUE(contexts[1].expired());
}

TEST_F(vRenderManagerTest, UnchangedFramesUseTheSameMemory) {
    Read(kScenePass);
    std::set<const void*> memory;
    AddCS().m_Prepare = [&](vPushContext& context) {
        memory.insert(&context);
        context.SetCurrentPass(0);
        vPacket packet;
        packet.m_Material = m_Material.Get();
        context.GetCurrentList()->AddPacket(packet);
        memory.insert(&context.GetCurrentList()->GetPacket(0));
        memory.insert(context.GetFrameAllocator().Alloc(1000, 16));
        context.m_HighestNodeIds[nullptr] = 1;
        memory.insert(&*context.m_HighestNodeIds.begin());
    };
    for (int i = 0; i < 4; ++i) {
        Run();
    }
    // A frame notes four addresses: the context, its first packet, an allocator block and a map
    // entry. Four frames could give 16; a total of 4 means that the same addresses came back, so
    // lists, allocator and map reuse their memory after a reset.
    EXPECT_EQ(memory.size(), 4u);
}

TEST_F(vRenderManagerTest, RequestsAreRecordedAbortedAndExecutedInOrder) {
    Read(kScenePass);
    const uint32_t frame = vGraphicsCore::GetCurrentFrameIndex();
    std::vector<uint32_t> ids;
    TestCS& system = AddCS();
    const auto getRun = [] {
        std::vector<uint32_t> run;
        for (const vFrameRecord::Request& request : vRenderManager::GetFrameRecord().GetRequests()) {
            run.push_back(request.m_Id);
        }
        return run;
    };
    system.m_Cull = [&](vPushContext&) {
        EXPECT_TRUE(vRenderManager::IsLocked());
        vRenderManager::ExecuteRequests(nullptr, nullptr);  // not now
        // Runs once, during request 0: the new request must wait for the next execution, while the
        // abort still reaches a request of the current one.
        if (ids.size() == 4) {
            ids.push_back(vRenderManager::Render(MakeRequest()));
            vRenderManager::AbortRequest(ids[2]);
        }
    };
    for (int i = 0; i < 4; ++i) {
        ids.push_back(vRenderManager::Render(MakeRequest()));
    }
    vRenderManager::AbortRequest(ids[1]);
    vRenderManager::AbortRequest(12345678);

    vRenderManager::ExecuteRequests(nullptr, nullptr);
    EXPECT_FALSE(vRenderManager::IsLocked());
    // Request 1 was aborted before the start, and 2 by request 0 while it ran.
    EXPECT_EQ(getRun(), (std::vector{ids[0], ids[3]}));
    vRenderManager::ExecuteRequests(nullptr, nullptr);
    EXPECT_EQ(getRun(), (std::vector{ids[4]}));
    EXPECT_EQ(vGraphicsCore::GetCurrentFrameIndex(), frame + 2);

    vRenderManager::Render(MakeRequest());
    vRenderManager::Destroy();
    vRenderManager::ExecuteRequests(nullptr, nullptr);
    EXPECT_TRUE(getRun().empty());
    // Destroy drops the waiting request, and an execution without requests does not count as a
    // frame.
    EXPECT_EQ(vGraphicsCore::GetCurrentFrameIndex(), frame + 2);
    EXPECT_EQ(Run().m_Passes.size(), 2u);
}

// Each of them executes for itself.
TEST_F(vRenderManagerTest, RecordsAllWindowsOfAFrame) {
    Read(kScenePass);
    for (const size_t count : {1, 2, 3, 1, 2}) {
        // BeginFrame empties the record; without it the windows add up, so the counts rise from 1
        // to 3 and start again at 1.
        if (count == 1) {
            vRenderManager::BeginFrame();
        }
        vRenderManager::Render(MakeRequest());
        vRenderManager::ExecuteRequests(nullptr, nullptr, true);
        EXPECT_EQ(vRenderManager::GetFrameRecord().GetRequests().size(), count);
        EXPECT_EQ(vRenderManager::GetFrameRecord().GetRequests().back().m_Passes.size(), 2u);
    }
    Run();
    EXPECT_EQ(vRenderManager::GetFrameRecord().GetRequests().size(), 1u) << "a frame of its own";
}

TEST_F(vRenderManagerTest, RunsNothingForAGroupThatIsNotThere) {
    Read(kScenePass);
    AddCS().m_Cull = [](vPushContext&) { FAIL(); };
    // Neither index leads to a group of the text, so culling must not start, and each request logs
    // exactly one line.
    for (const uint32_t index : {1u, 0xFFFFFFFFu}) {
        vRenderRequest request = MakeRequest();
        request.m_PassIndex = index;
        const size_t logs = CountLogs();
        EXPECT_TRUE(Run(request).m_Passes.empty());
        EXPECT_EQ(CountLogs(), logs + 1);
    }
    vRenderRequest request = MakeRequest();
    request.m_Runtime = nullptr;
    EXPECT_TRUE(Run(request).m_Passes.empty());
}

class CountingTask : public vNEComputeTask {
public:
    explicit CountingTask(std::vector<std::string>& calls) : m_Calls(calls) {}
    void Prepare(vPrepareContext* context, void*) override {
        EXPECT_EQ(context->m_Identifier, 12568u);
        m_Calls.push_back("prepare");
    }
    void Execute(vExecutionContext* context, void*, vPrepareContext*) override {
        // The dispatch must arrive in the batch at once and as its only command, which also shows
        // that the batch starts empty.
        context->m_PushContext->m_StateContext.Dispatch(1, 2, 3);
        EXPECT_EQ(context->m_PushContext->m_RenderBatch.GetCommands().size(), 1u);
        m_Calls.push_back("execute");
    }
    // Clones share the vector of calls, so what a copy does is still seen by the test.
    vNEComputeTask* Clone() const override { return new CountingTask(m_Calls); }

private:
    std::vector<std::string>& m_Calls;
};

TEST_F(vRenderManagerTest, RunsComputeTasksInGPGPUPasses) {
    Read(R"({"Action": "GPGPU", "Name": "g"})");
    std::vector<std::string> calls;
    {
        vRenderRequest request = MakeRequest();
        request.m_ComputeTasks.push_back(std::make_unique<CountingTask>(calls));
        // The request and its task are gone before the execution, so Render has to keep a copy of
        // its own.
        vRenderManager::Render(request);
    }
    vRenderManager::ExecuteRequests(nullptr, nullptr);
    EXPECT_EQ(calls, (std::vector<std::string>{"prepare", "execute"}));
    EXPECT_EQ(vRenderManager::GetFrameRecord().GetRequests()[0].m_Passes[0].m_ComputeTasks, 1u);
}

TEST_F(vRenderManagerTest, CapturesWhatTheLastFrameLeft) {
    Read(R"({"Action": "Clear", "ClearColor": [0.2, 0.4, 0.6, 1], "ClearZ": 0.5, "Slice": 0,
             "DepthTargets": ["BackBuffer"], "RenderTargets": ["BackBuffer"]})");
    Run();
    const auto capture = [this](vCaptureDescription& description) {
        vRenderRequest request;
        // Sets only a frame buffer, so no pass draws over the picture of the last frame.
        request.m_FrameBuffer = vPassResourceManager::GetFramebuffer(m_RenderBuffer);
        vRenderManager::Render(request);
        vRenderManager::ExecuteRequests(&description, nullptr);
    };

    // Two columns and one row lie inside.
    vCaptureDescription color;
    color.m_Layout = vCaptureDescription::eRGBA;
    color.m_Source = vCaptureDescription::eColor;
    color.m_8Bit = 1;
    color.m_X = kWidth - 2;
    color.m_Y = kHeight - 1;
    color.m_Width = 3;
    color.m_Height = 2;
    capture(color);
    EXPECT_EQ(vRenderManager::GetFrameRecord().GetRequests()[0].m_Passes.size(), 1u);
    ASSERT_NE(color.m_Data, nullptr);
    const auto* const bytes = static_cast<const uint8_t*>(color.m_Data);
    // Two rows of three texels, where those outside the picture read as zeros. The clear values
    // 0.2, 0.4 and 0.6 of 255 are 51, 102 and 153.
    const std::vector<uint8_t> expected = {51, 102, 153, 255, 51, 102, 153, 255, 0, 0, 0, 0,
                                           0,  0,   0,   0,   0,  0,   0,   0,   0, 0, 0, 0};
    EXPECT_EQ(std::vector(bytes, bytes + expected.size()), expected);

    std::vector<uint8_t> given(32, 7);  // rows of 4 texels
    color.m_Target = given.data();
    // A row of the target has 4 texels, or 16 bytes, while 3 are captured: the fourth keeps its
    // 7s.
    color.m_TargetWidth = 4;
    capture(color);
    EXPECT_EQ(given, (std::vector<uint8_t>{51, 102, 153, 255, 51, 102, 153, 255, 0, 0, 0, 0, 7, 7, 7, 7,
                                           0,  0,   0,   0,   0,  0,   0,   0,   0, 0, 0, 0, 7, 7, 7, 7}));

    vCaptureDescription depth;
    depth.m_Layout = vCaptureDescription::eOneChannel;
    depth.m_Source = vCaptureDescription::eDepth;
    depth.m_Width = depth.m_Height = 1;
    capture(depth);
    ASSERT_NE(depth.m_Data, nullptr);
    EXPECT_NEAR(*static_cast<const float*>(depth.m_Data), 0.5f, 1e-6f);

    vCaptureDescription texture;
    Read("",
         R"({"Name": "Copy", "Type": "RenderTarget", "Format": "RGBA8", "SizeMode": "FixedSize", "Width": 2,
                 "Height": 2, "Depth": 2})");
    texture.m_Texture = m_Runtime->GetTexture("Copy");
    texture.m_Layer = 1;
    // Larger than the texture on both sides: the copy is cut to the 2 x 2 texels of layer 1, and
    // layer 0 stays as it was.
    texture.m_Width = texture.m_Height = 100;
    capture(texture);
    EXPECT_EQ(Get("Copy", 1, 1, 1), (Texel{51, 102, 153, 255}));
    EXPECT_EQ(Get("Copy", 1, 1, 0), Texel{});

    vCaptureDescription huge;
    huge.m_Layout = vCaptureDescription::eRGBA;
    // The sides multiply to nearly 2^64 texels, whose size in bytes overflows 64 bits; no data may
    // come of it.
    huge.m_Width = huge.m_Height = 0xFFFFFFFF;
    capture(huge);
    EXPECT_EQ(huge.m_Data, nullptr);
}

TEST(vSortKey, RanksByPassOrder) {
    const auto key = [](uint8_t order, float depth, uint32_t sequence, uint16_t scissor = 0,
                        uint8_t layer = 0) {
        return vSortKey::Generate(scissor, 0, order, nullptr, 0, depth, sequence, layer, 0, false, false, 1,
                                  0);
    };
    constexpr uint8_t kHostSurface = 7, kHostLine = 19;
    ONK::vUInt128 retained;
    vSortKey::GenerateDirect(retained, 0, vSortOrder::StateSort, nullptr, 0, 0, 0, 255, 0, 0);
    // In each pair the first key must be the smaller one. Scissor outweighs layer, and layer
    // outweighs sequence. BackToFront puts depth 2 before 1; FrontToBack puts -3 before -1 and -1
    // before 1, although a negative float has its sign bit set, and at equal depth the sequence
    // decides. For StateSort and None the sequence outweighs depth, and 0x40000000 checks that its
    // high bits are not lost.
    struct {
        ONK::vUInt128 m_First;
        ONK::vUInt128 m_Second;
    } const cases[] = {
        {key(vSortOrder::StateSort, 0, 0, 0, kHostSurface), retained},
        {retained, key(vSortOrder::StateSort, 0, 0, 0, kHostLine)},
        {key(vSortOrder::BackToFront, 2, 9), key(vSortOrder::BackToFront, 1, 0)},
        {key(vSortOrder::FrontToBack, -3, 9), key(vSortOrder::FrontToBack, -1, 0)},
        {key(vSortOrder::FrontToBack, -1, 9), key(vSortOrder::FrontToBack, 1, 0)},
        {key(vSortOrder::FrontToBack, 1, 1), key(vSortOrder::FrontToBack, 1, 2)},
        {key(vSortOrder::StateSort, 9, 1), key(vSortOrder::StateSort, 0, 2)},
        {key(vSortOrder::None, 9, 1), key(vSortOrder::None, 1, 0x40000000)},
        {key(vSortOrder::None, 0, 9, 0, 1), key(vSortOrder::None, 0, 0, 0, 2)},
        {key(vSortOrder::None, 0, 9, 1, 9), key(vSortOrder::None, 0, 0, 2, 0)},
        {{0, 0xFFFFFFFF}, key(vSortOrder::None, 0, 0)},
    };
    for (const auto& test : cases) {
        EXPECT_LT(test.m_First, test.m_Second) << &test - cases;
    }
}

}  // namespace
