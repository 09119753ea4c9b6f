/*
 * Runs the culling system through whole requests and checks which frame each one draws. A request
 * goes through PreCull, Cull and Prepare, then the deferred releases are flushed and the display
 * lists reset. After an Invalidate the host's culling runs on a thread of its own and its frame
 * waits in a queue, so a request may draw what an earlier one culled. The tests follow that order
 * and cover the hand-over between the threads, errors and aborts, highlighting, and the division
 * of work with the retained scene.
 */
#include "frame/vVolCS.h"

#include <Anvil/vCapabilitiesManager.h>
#include <Arbor/KelCullingRender.h>
#include <Arbor/KelReps.h>
#include <Arbor/KelVisualizationScheduler.h>
#include <Bedrock/KelFatalError.h>
#include <Kiln/vFrameRecord.h>
#include <Kiln/vPassResourceManager.h>
#include <Kiln/vPasses.h>
#include <Kiln/vRenderManager.h>

#include <atomic>
#include <future>
#include <stdexcept>
#include <thread>

#include "VolatileFixture.h"
#include "views/vNEViewpoint.h"

namespace {

// Counts how often it is culled.
class CulledRep : public Kel3DCuboidRep {
public:
    // Runs on whichever thread culls, so the counter is atomic, and mutable because the method is
    // const. The hook comes before the count: a hook that throws leaves the cull uncounted.
    void FillDisplayList(KelPooledDisplayList& displayList) const override {
        if (m_OnCull) {
            m_OnCull();
        }
        ++m_Culls;
        // The line goes to the edge entries, so only a pass that filters for edges draws it.
        displayList.m_Entries[eDLEdge].push_back(
            {0, nullptr, [](KelDrawRender& render) { render.Draw3DIndexedLine(s_Line); }, true});
    }

    mutable std::atomic<int> m_Culls{0};
    std::function<void()> m_OnCull;

private:
    static inline Kel3DIndexedLineGP s_Line{
        {0, 0, 0, 1, 0, 0}, std::vector<uint16_t>{0, 1}, true, Kel3DIndexedLineGP::eSegments};
};

class Listener : public vCullingSystem {
public:
    void Cull(vPushContext& context) override { m_OnCull(context); }
    void Prepare(vPushContext&) override {}

    // Does nothing until a test replaces it, as calling an empty std::function would throw.
    std::function<void(vPushContext&)> m_OnCull = [](vPushContext&) {};
};

class vVolCSTest : public VolatileFixture {
protected:
    vVolCSTest() {
        KelVisualizationScheduler::CreateInstance();
        vVolCS::StartCullingThread();
        m_Viewpoint->AddRep(m_Rep.Get());
        Create(false);
    }
    // The system goes first, while the culling thread still runs, and the filled display list is
    // emptied once no thread can add to it.
    ~vVolCSTest() override {
        m_CS = nullptr;
        vVolCS::StopCullingThread();
        m_Viewpoint->ResetFilledDisplayList();
    }

    void Create(bool isDirectOnly) {
        m_CS = vVolCS::Create(m_Support, *m_Viewpoint, m_MaterialCache, false, isDirectOnly);
        // A new system knows no pass runtime yet, so each one created gets it here.
        m_CS->SetPassSystemRuntime(m_Pass.m_Runtime.Get());
    }

    // One request as the render manager and the viewpoint run it. Gives the number of the request whose
    // content it drew, 0 for none.
    uint32_t Request() {
        // Lets go of the context drawn last before another is taken from the pool.
        m_Drawn.Reset();
        vRecyclePoolRef<vPushContext> context = m_Pool.Acquire();
        // The number travels with the context and so tells later which request's content is drawn.
        context->m_PassParameters = ++m_RequestCount;
        m_Pass.m_List.Clear();
        m_Pass.m_List.m_Camera = m_Pass.m_Camera;
        context->m_Cameras = context->m_CullingCameras = {m_Pass.m_Camera.Get()};
        context->m_RenderData = &m_Pass.m_RenderData;
        context->m_Passes = m_Pass.m_Context.m_Passes;
        context->m_PassThrough = m_PassThrough;
        // What comes back may be the context of an earlier request, so everything below uses the
        // returned one.
        context = m_CS->PreCull(std::move(context));
        m_CS->Cull(*context);
        // A context marked as having nothing to draw is not prepared, and the request counts as 0.
        const uint32_t drawn = context->m_NothingToDraw != 0 ? 0 : context->m_PassParameters;
        if (drawn != 0) {
            m_CS->Prepare(*context);
            m_Drawn = context;
        }
        m_CS->FlushDeferredReleases();
        // Whatever was culled in parallel has to be finished by the end of the request, so the
        // host's flag must be down again.
        EXPECT_EQ(KelVisualizationScheduler::GetInstance()->GetMultithreadFlag(), 0);
        // With a persistence of 1 the argument is false, which is the case that the test of the
        // live viewpoint covers.
        m_CS->ResetDisplayLists(m_Support.m_Host.m_ViewpointPersistence != 1);
        return drawn;
    }

    const KelReference<CulledRep> m_Rep = KelReference<CulledRep>::Adopt(new CulledRep);
    vRecyclePool<vPushContext> m_Pool;
    vRecyclePoolRef<vPushContext> m_Drawn;  // its end would empty the display lists
    std::shared_ptr<vPassThroughContext> m_PassThrough;
    uint32_t m_RequestCount = 0;
    ONK::vSmartPtr<vVolCS> m_CS;
};

}  // namespace

TEST_F(vVolCSTest, DrawsFramesInTheOrderInWhichTheyWereCulled) {
    EXPECT_EQ(Request(), 1u) << "there is nothing older to show meanwhile";
    EXPECT_FALSE(m_CS->NeedsCull());
    m_CS->Invalidate();
    EXPECT_TRUE(m_CS->NeedsCull());
    // The new frame goes into the queue and there is no older one, so nothing is drawn. The third
    // request then draws 2 and queues 3, and the fourth draws 3 without culling. That makes three
    // culls in four requests.
    EXPECT_EQ(Request(), 0u);
    m_CS->Invalidate();
    EXPECT_EQ(Request(), 2u);
    EXPECT_TRUE(m_CS->HasQueuedFrames());
    EXPECT_EQ(Request(), 3u);
    EXPECT_FALSE(m_CS->HasQueuedFrames());
    EXPECT_EQ(m_Rep->m_Culls, 3);

    // Who can't wait gets the new one at once.
    m_CS->Invalidate();
    m_CS->DrawInSameFrame();
    EXPECT_FALSE(m_CS->NeedsCull());
    EXPECT_EQ(Request(), 5u);

    m_CS->Invalidate();
    Request();
    // Drops the frame of request 6, so the seventh finds nothing older and draws its own content.
    m_CS->ClearPendingLists();
    EXPECT_EQ(Request(), 7u);
    EXPECT_EQ(vVolCullingFrame::GetLiveCount(), 0u);

    // Without culling, what waits still comes first, and nothing is left.
    m_CS->Invalidate();
    Request();
    m_Support.m_Host.m_CullingRenderEnabled = false;
    const int culls = m_Rep->m_Culls;
    // The ninth request still draws the frame that the eighth had queued. The tenth finds the
    // queue empty and draws itself, without a cull.
    EXPECT_EQ(Request(), 8u);
    EXPECT_FALSE(m_CS->HasQueuedFrames());
    EXPECT_EQ(Request(), 10u);
    EXPECT_EQ(m_Rep->m_Culls, culls);
}

TEST_F(vVolCSTest, DrawsWhatTheHostCulled) {
    const auto getLines = [&](PushedPass& pass) {
        std::vector<float> lines;
        for (const PushedDraw& draw : pass.GetDraws()) {
            const std::vector<float> positions = draw.GetFloats();
            lines.insert(lines.end(), positions.begin(), positions.end());
        }
        return lines;
    };
    const std::vector<float> line = {0, 0, 0, 1, 0, 0};
    Request();
    EXPECT_EQ(getLines(m_Pass), std::vector<float>()) << "the pass shows no edges";
    m_Pass.SetFilters({vNEFilter::EType::Edge});
    // The second round has no Invalidate before it and must show the same line from what was kept.
    for (int i = 0; i < 2; ++i) {
        Request();
        EXPECT_EQ(getLines(m_Pass), line);
    }

    // The second eye sees what was culled for the first.
    PushedPass second({vNEFilter::EType::Edge});
    m_Pass.m_Camera->m_Eye = 1;
    second.m_Camera->m_Eye = 2;
    // Request copies the passes from m_Pass, so adding the second one there makes both eyes part
    // of one request.
    m_Pass.m_Context.m_Passes.push_back(second.m_Context.m_Passes[0]);
    m_Rep->m_Culls = 0;
    Request();
    EXPECT_EQ(m_Rep->m_Culls, 1);
    EXPECT_EQ(getLines(m_Pass), line);
    EXPECT_EQ(getLines(second), line);
    // The pass of the second eye is a local that ends with this test, so neither the drawn context
    // nor the fixture may go on referring to it.
    m_Drawn.Reset();
    m_Pass.m_Context.m_Passes.pop_back();
}

// Through the viewpoint and the renderer, as in a window.
TEST_F(vVolCSTest, FramesHoldWhatTheHostDraws) {
    vCapabilitiesManager::CreateInstance();
    // The pass type has to be registered before the algorithm below names it.
    vPass_RenderSceneGraph::Register();
    // Without recording there would be no packets to count in the frame record.
    vRenderManager::SetPacketRecording(true);
    m_Viewpoint->SetAlgo(KelViewpoint::eAlgoPass,
                         R"({"Default":[{"Action":"RenderSceneGraph","Name":"p","Filters":["Edge"]}]})");
    m_Viewpoint->SetAlgo(KelViewpoint::eAlgoTextures, R"({"Resources":[],"PassSlots":[]})");
    m_Viewpoint->SetAlgo(KelViewpoint::eAlgoCameras, R"({"Cameras":[{"Type":"Viewpoint"}]})");
    uint32_t renderBuffer = 0;
    vPassResourceManager::CreateRenderBuffer({.m_Width = 1000, .m_Height = 800}, renderBuffer);
    const auto viewpoint = KelReference<vNEViewpoint>::Adopt(vNEViewpoint::Create(
        m_Support, m_Viewpoint.Get(), {.m_Kind = vNEPassSystemFactory::EType::eMain, .m_HasAmbiance = 1}));
    // The first frame is culled for this viewpoint and the later ones reuse or replace it. Each
    // must still hold the one packet of the line.
    for (uint32_t frame = 0; frame < 3; ++frame) {
        viewpoint->Refresh(m_Support, renderBuffer, nullptr, frame);
        viewpoint->Draw(m_Support, 0);
        vRenderManager::ExecuteRequests(nullptr, nullptr);
        viewpoint->EndRenderRequest(m_Support);
        const vFrameRecord::Request& request = vRenderManager::GetFrameRecord().GetRequests().front();
        ASSERT_EQ(request.m_Passes.size(), 1u);
        EXPECT_EQ(request.m_Passes[0].m_Packets.size(), 1u);
    }
}

TEST_F(vVolCSTest, CullsWhileTheMainThreadGoesOn) {
    const auto listener = ONK::vSmartPtr<Listener>(new Listener);
    m_CS->AddListener(listener.Get());
    std::promise<void> changed;
    std::future<void> isChanged = changed.get_future();
    const auto mainThread = std::this_thread::get_id();
    bool wasParallel = false;
    // The rep waits on the culling thread until the listener has made its changes. If it were
    // culled on the main thread the first test fails at once without waiting, and if the two ran
    // one after the other the wait would end after 20 seconds instead of hanging.
    m_Rep->m_OnCull = [&] {
        wasParallel = std::this_thread::get_id() != mainThread &&
                      isChanged.wait_for(std::chrono::seconds(20)) == std::future_status::ready;
    };
    // Nothing of this may reach the frame that is being culled.
    listener->m_OnCull = [&](vPushContext& context) {
        // The context has render data of its own, so the new text set below can't show up in the
        // frame.
        EXPECT_NE(context.m_RenderData.Get(), &m_Pass.m_RenderData);
        EXPECT_EQ(KelVisualizationScheduler::GetInstance()->GetMultithreadFlag(), 1);
        m_Pass.m_RenderData.m_FrameIndexText = "next";
        m_Pass.m_Camera->SetViewMatrix(vCamera::Matrix());
        m_Viewpoint->RemoveRep(m_Rep.Get());
        m_Viewpoint->SetOrigin({1, 2, 3});
        m_Viewpoint->SetPLMViewMode(2);
        // A promise can be set only once, so the listener must be called a single time in this
        // test.
        changed.set_value();
    };
    m_CS->Invalidate();
    EXPECT_EQ(Request(), 0u);
    EXPECT_TRUE(wasParallel);
    // The rep was removed from the viewpoint during its own cull, yet the frame under way still
    // counts it.
    EXPECT_EQ(m_Rep->m_Culls, 1);
}

TEST_F(vVolCSTest, CullsHighlightedElementsOfSupportsThatShowThem) {
    const auto highlighted = KelReference<CulledRep>::Adopt(new CulledRep);
    // The same rep is in both lists, but a single switch must lead to a single cull.
    m_Viewpoint->GetHighlightRepList().Append(highlighted.Get());
    m_Viewpoint->GetPrehighlightRepList().Append(highlighted.Get());
    using vData = KelRurHighlightRenderingData;
    for (const bool isDirectOnly : {false, true}) {
        Create(isDirectOnly);
        m_Rep->m_Culls = highlighted->m_Culls = 0;
        Request();
        // A system for direct drawing only leaves the ordinary reps alone and culls just what is
        // highlighted.
        EXPECT_EQ(m_Rep->m_Culls, isDirectOnly ? 0 : 1);
        EXPECT_EQ(highlighted->m_Culls, 0);
        // Each of the six switches has to be enough by itself, in each of the entries, so they are
        // turned on one at a time and off again.
        for (uint32_t vData::*const mode :
             {&vData::m_Mode, &vData::m_OutlineOn, &vData::m_HaloOn, &vData::m_ScanOn, &vData::m_PoliteOn,
              &vData::m_AdvancedPoliteOn}) {
            for (vData& data : m_Support.m_Host.m_HighlightRendering) {
                data.*mode = 1;
                highlighted->m_Culls = 0;
                Request();
                EXPECT_EQ(highlighted->m_Culls, 1);
                data.*mode = 0;
            }
        }
    }
}

TEST_F(vVolCSTest, ALiveViewpointHoldsOneFrame) {
    m_Support.m_Host.m_ViewpointPersistence = 1;
    for (int i = 0; i < 3; ++i) {
        m_CS->Invalidate();
        Request();
        // Here the lists aren't emptied after a request, so a new frame has to replace the old
        // one; otherwise the count would grow to 3.
        EXPECT_EQ(m_Viewpoint->GetFilledDisplayList().GetCount(), 1u);
    }
}

TEST_F(vVolCSTest, TellsTheRetainedSceneWhatIsTooSmall) {
    const auto listener = ONK::vSmartPtr<Listener>(new Listener);
    m_CS->AddListener(listener.Get());
    float size = 0;
    listener->m_OnCull = [&](vPushContext& context) { size = context.m_RenderData->m_CullingPixelSize; };
    m_Support.m_Settings.m_CullingPrecision = 3;
    m_Viewpoint->SetFrustum(-50, 50, -40, 40, 2, 100, 2);
    Request();
    // The frustum is 100 wide over 1000 pixels, so a pixel covers 0.1, and the precision of 3
    // pixels gives 0.3.
    EXPECT_NEAR(size, 3 * 100 / 1000.0, 1e-6);
    m_Viewpoint->SetProjectionType(1);
    Request();
    // Under this projection the size grows with the distance: 0.3 at distance 2 is 0.15 at
    // distance 1.
    EXPECT_NEAR(size, 3 * 100 / 1000.0 / 2, 1e-6) << "at distance 1";
}

TEST_F(vVolCSTest, RefusesForeignRenders) {
    struct Support : TestSupport {
        // A plain KelRender isn't a culling render, which the system must notice before it uses it
        // as one.
        KelRender* CreateCullingRender() override { return new KelRender(this); }
    } support;
    // Throwing from the handler turns the fatal error into something that the test can catch.
    KelSetFatalErrorHandler([](const char* text) { throw std::string(text); });
    m_CS = vVolCS::Create(support, *m_Viewpoint, m_MaterialCache, false, false);
    EXPECT_THROW(Request(), std::string);
}

TEST_F(vVolCSTest, WhatTheHostThrowsWhileItCullsReachesIt) {
    m_Rep->m_OnCull = [] { throw std::runtime_error("cull"); };
    EXPECT_THROW(Request(), std::runtime_error);
    m_Rep->m_OnCull = {};
    m_CS->Invalidate();
    // This frame may only be queued, so its result isn't checked. The next request has to draw
    // something, which shows that the exception left the system usable.
    Request();
    EXPECT_NE(Request(), 0u);
}

TEST_F(vVolCSTest, NobodyWaitsAfterAnAbort) {
    std::promise<void> go;
    // Shared, because the hook is stored in a std::function and has to be copyable. The hook holds
    // its own copy, so it doesn't depend on this local.
    std::shared_future<void> gone = go.get_future().share();
    m_Rep->m_OnCull = [gone] { gone.wait(); };
    m_CS->Invalidate();
    const auto listener = ONK::vSmartPtr<Listener>(new Listener);
    m_CS->AddListener(listener.Get());
    listener->m_OnCull = [](vPushContext&) { vVolCS::AbortCulling(); };
    vRecyclePoolRef<vPushContext> context = m_CS->PreCull(m_Pool.Acquire());
    m_CS->Cull(*context);
    // Must return although the rep is still blocked. The host's flag stays at 1 after it, since
    // the culling thread hasn't left the rep.
    vVolCS::WaitAllCullTasks();
    EXPECT_EQ(KelVisualizationScheduler::GetInstance()->GetMultithreadFlag(), 1);
    go.set_value();
}

// Its displays go on reading the frame after the request has ended.
TEST_F(vVolCSTest, APassThroughContextHasItsFrameForOneMoreRequest) {
    struct PassThrough : vPassThroughUnsafeContext {
        PassThrough() : vPassThroughUnsafeContext(1, 1) {}
        uint8_t Update() override { return 0; }
        uint32_t GetStereoLayout() override { return 0; }
    };
    m_PassThrough = std::make_shared<PassThrough>();
    Request();  // flushes once
    // Drops the last reference of the test, so that only the deferred release still holds the
    // frame.
    m_Drawn.Reset();
    EXPECT_EQ(vVolCullingFrame::GetLiveCount(), 1u);
    m_CS->FlushDeferredReleases();
    EXPECT_EQ(vVolCullingFrame::GetLiveCount(), 0u);
}

// Else the host would draw anew what the retained scene draws already.
TEST_F(vVolCSTest, LeavesCompiledRepsToTheRetainedScene) {
    struct Render : KelCullingRender {
        Render(KelSupport* support, std::vector<std::pair<size_t, int>>& seen)
            : KelCullingRender(support), m_Seen(seen) {}
        // Culls nothing and only notes how the system set up the render for the host.
        void Draw(const list<KelViewpoint>&, int, float) override {
            m_Seen.emplace_back(GetCompiledRepObservers().size(), GetIgnoreCompiledRep());
        }
        std::vector<std::pair<size_t, int>>& m_Seen;
    };
    struct Support : TestSupport {
        KelRender* CreateCullingRender() override { return new Render(this, m_Seen); }
        std::vector<std::pair<size_t, int>> m_Seen;  // by the renders in order
    } support;
    vCapabilitiesManager::CreateInstance();
    uint32_t renderBuffer = 0;
    vPassResourceManager::CreateRenderBuffer({.m_Width = 1000, .m_Height = 800}, renderBuffer);
    // Declared after the support it uses, so it's destroyed before it.
    const auto viewpoint = KelReference<vNEViewpoint>::Adopt(
        vNEViewpoint::Create(support, m_Viewpoint.Get(),
                             {.m_DirectMode = vNEViewpointDesc::eDirectScene,
                              .m_Kind = vNEPassSystemFactory::EType::eMain,
                              .m_HasAmbiance = 1}));
    const auto getMain = [&] {
        support.m_Seen.clear();
        viewpoint->Refresh(support, renderBuffer, nullptr, 0);
        viewpoint->Draw(support, 0);
        vRenderManager::ExecuteRequests(nullptr, nullptr);
        viewpoint->EndRenderRequest(support);
        // The first render of the request is the one of interest; at() throws if none was drawn.
        return support.m_Seen.at(0);
    };
    // One observer is attached and compiled reps are ignored. With the retained scene suspended
    // both values fall to 0, so the host draws everything itself.
    EXPECT_EQ(getMain(), (std::pair<size_t, int>(1, 1)));
    m_Viewpoint->SetPLMViewMode(1);  // suspends the retained scene
    EXPECT_EQ(getMain(), (std::pair<size_t, int>(0, 0)));
}
