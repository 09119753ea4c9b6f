/*
 * Runs windows through whole frames and compares, as one text, what was drawn and which callbacks
 * came, in their order. The views and the windows' callbacks write to one common log, so it is
 * emptied before the part that a test looks at. Frames are made in two ways: RunFrames goes
 * through the scheduler, while Record leaves a frame waiting that Finish then executes and ends.
 * On these rest the tests of partial redraws, stops of the engine, attached textures, slaves,
 * streaming and windows that are closed from within their callbacks.
 */
#include "views/vNEWindow.h"

#include <Anvil/vGraphicsCore.h>
#include <Anvil/vRasterizerManager.h>
#include <Arbor/KelCullingRender.h>
#include <Arbor/KelPooledDisplayList.h>
#include <Arbor/KelRurInfiniteEnvironment.h>
#include <Arbor/KelRurSensorEmul.h>
#include <Arbor/KelVisuTexture.h>
#include <Arbor/KelVisualizationScheduler.h>
#include <Arbor/RurSyncedCaptureDescription.h>
#include <Arbor/l_KelSupport.h>
#include <Bedrock/KelFatalError.h>
#include <Easel/KelPixelImage.h>
#include <Lintel/IVVPAlgos.h>
#include <OndixBase/Driver.h>
#include <Plinth/RurMultipipeData.h>
#include <Satchel/KelRecord.h>
#include <malloc.h>

#include <functional>
#include <map>
#include <memory>
#include <thread>
#include <utility>

#include "DrawnView.h"
#include "Reports.h"
#include "StartedWith.h"
#include "textures/vNETextureIdWrapper.h"
#include "viewdata/vNEViewpointRenderData.h"

namespace {

// A window of 20 x 10 pixels with one view of its own name, which says what it is told.
class vShownWindow : public KelEventSubscriber {
public:
    // Takes over the reference to a window that is passed in, as the destructor releases it;
    // without one it makes its own. The window has a host window and its view from here on, but it
    // shows nothing until a test calls Expose.
    explicit vShownWindow(const std::string& name, KelGraphicWindow* window = nullptr)
        : m_View(name), m_Name(name), m_Window(window ? window : Driver_CreateGraphicWindow(20, 10, 0)) {
        m_Window->Create(KelSysWidgetEx(CreateHostWindow({0, 0, 20, 10})));
        m_Window->AddViewpoint(m_View);
        for (const KelCallbackEvent event :
             {KelGraphicWindow::GRAPHICWINDOW_BEGINDRAWING, KelGraphicWindow::GRAPHICWINDOW_ENDING_DRAW,
              KelGraphicWindow::GRAPHICWINDOW_BEGINTIMEWARP, KelGraphicWindow::GRAPHICWINDOW_TIMEWARP,
              KelGraphicWindow::GRAPHICWINDOW_ENDTIMEWARP}) {
            AddCallback(m_Window->GetCallbackManager(), event, &vShownWindow::_OnEvent);
        }
    }
    ~vShownWindow() { m_Window->Release(); }

    // The cast is unchecked, so a window passed to the constructor must be a vNEWindow or derived
    // from it.
    vNEWindow* operator->() const { return static_cast<vNEWindow*>(m_Window); }
    operator vNEWindow*() const { return static_cast<vNEWindow*>(m_Window); }

    const DrawnView m_View;

private:
    void _OnEvent(KelCallbackEvent event, void*, void*) {
        // An event is a text, and moving its pointer by the 14 characters of the prefix leaves the
        // rest: GRAPHICWINDOW_BEGINDRAWING of window a is logged as a:BEGINDRAWING. All events
        // subscribed to above must therefore start with that prefix.
        GetEvents().push_back(m_Name + ":" + (event + std::string_view("GRAPHICWINDOW_").size()));
    }

    const std::string m_Name;
    KelGraphicWindow* const m_Window;
};

class vNEWindowTest : public testing::Test {
protected:
    vNEWindowTest() {
        Driver_InitializeRenderEngine();
        m_Scheduler = KelVisualizationScheduler::CreateInstance();
        // The scheduler knows nothing of the driver, so this function passes on the windows of a
        // new frame. They are notified before anything is prepared, which is why the BEGINDRAWING
        // of all windows comes ahead of their views in the logs.
        KelVisualizationScheduler::SetNewFrameFunction([](list<KelGraphicWindow>& windows) {
            Driver_NotifyNewFrame(&windows);
            Driver_PrepareNewFrame(&windows);
        });
    }

    // What is requested is culled in one frame and drawn in the next.
    std::string RunFrames(std::initializer_list<vNEWindow*> windows = {}) {
        // Draw only asks for a frame here. With an empty list the two frames serve what is already
        // pending, for instance after Expose or a restart of the engine.
        for (vNEWindow* const window : windows) {
            window->Draw();
        }
        TakeEvents();
        m_Scheduler->RunFrame();
        m_Scheduler->RunFrame();
        return TakeEvents();
    }
    // Draws without the scheduler.
    static void Record(vNEWindow* window) { window->_PerformDraw(0, 0, 0); }
    // Drops what was logged up to now, so the result holds just what the execution and the end of
    // the recorded frame brought about. An empty result means that nothing was waiting.
    static std::string Finish(vNEWindow* window) {
        TakeEvents();
        window->ExecuteAndEnd();
        return TakeEvents();
    }
    KelVisualizationScheduler* m_Scheduler;
};

TEST_F(vNEWindowTest, DrawsAllWindowsOfAFrameTogether) {
    const vShownWindow a("a");
    const vShownWindow b("b");
    const DrawnView second("a2");
    a->AddViewpoint(second);
    EXPECT_EQ(RunFrames({a, b}), "a:BEGINDRAWING, b:BEGINDRAWING") << "they weren't shown yet";
    EXPECT_TRUE(WasReported("A window shows nothing before KelGraphicWindow::Expose"));
    a->Expose();
    b->Expose();
    // Expose is enough to get a frame without another Draw. Both windows are executed before
    // either is told of its end, and the next run is empty since nobody has asked again.
    EXPECT_EQ(RunFrames(), "a:BEGINDRAWING, b:BEGINDRAWING, a, a2, b, a:ENDING_DRAW, b:ENDING_DRAW");
    EXPECT_EQ(RunFrames(), "");

    // The forced one is complete before the next is begun.
    a->_ForceSynchro();
    EXPECT_EQ(RunFrames({a, b}), "a:BEGINDRAWING, b:BEGINDRAWING, a, a2, a:ENDING_DRAW, b, b:ENDING_DRAW");

    Record(b);
    Record(a);
    // The requests of all windows wait in one queue, so executing through a also draws b, and in
    // the order of recording: b comes first.
    a->ExecuteAndEnd();
    EXPECT_EQ(GetExecutedRequests(), "ClearQuad : Depth Stencil, b, ClearQuad : Depth Stencil, a, a2");
}

TEST_F(vNEWindowTest, EndsAFrameBeforeTheNext) {
    const vShownWindow a("a");
    a->Expose();
    Record(a);
    EXPECT_EQ(TakeEvents(), "");
    a->_ForceSynchro();
    Record(a);
    // The first a is the frame that was waiting, which is executed before the forced one is
    // recorded. The second is the forced frame, complete when the call returns, so nothing is left
    // for Finish.
    EXPECT_EQ(TakeEvents(), "a, a, a:ENDING_DRAW");
    EXPECT_EQ(Finish(a), "");

    // A capture too
    Record(a);
    // Capturing has to execute the waiting frame first, or the picture would lack it. The caller
    // owns the returned memory and gives it back with free.
    std::free(a->CaptureColor(0, 0));
    EXPECT_EQ(TakeEvents(), "a, a:ENDING_DRAW");
}

TEST_F(vNEWindowTest, KeepsARequestThatComesWhileAFrameIsRecorded) {
    const vShownWindow a("a");
    // A window announces a new frame only if one was requested, so the callback tells whether a
    // request is pending. Asking has a side effect: the log is emptied twice.
    const auto isRequested = [&] {
        TakeEvents();
        a->NotifyNewFrame();
        return TakeEvents() == "a:BEGINDRAWING";
    };
    a->Expose();
    a->DrawRequest();
    EXPECT_TRUE(isRequested());
    Record(a);
    a->ExecuteAndEnd();
    EXPECT_FALSE(isRequested());
    Record(a);
    // This request comes after the frame was recorded and can't be part of it. The end of the
    // frame may thus clear only the request it has served, otherwise the change behind this one
    // would never be shown.
    a->DrawRequest();
    a->ExecuteAndEnd();
    EXPECT_TRUE(isRequested());
}

TEST_F(vNEWindowTest, MayBeToldOfItsFrameAsItBeginsToDraw) {
    struct Subscriber : KelEventSubscriber {
        void OnBegin(KelCallbackEvent, void*, void* window) {
            // Notifies the window again from within its own notification. The request must be
            // taken as served before the callbacks are called, or this would call itself without
            // end; the log shows a single BEGINDRAWING.
            static_cast<vNEWindow*>(window)->NotifyNewFrame();
        }
    } subscriber;
    const vShownWindow a("a");
    subscriber.AddCallback<Subscriber>(a->GetCallbackManager(), KelGraphicWindow::GRAPHICWINDOW_BEGINDRAWING,
                                       &Subscriber::OnBegin, static_cast<vNEWindow*>(a));
    a->Expose();
    EXPECT_EQ(RunFrames(), "a:BEGINDRAWING, a, a:ENDING_DRAW");
}

TEST_F(vNEWindowTest, AsksAgainForWhatWasAskedWhileItDrew) {
    class Window : public vNEWindow {
    public:
        Window() : vNEWindow(20, 10, 0) {}
        void DrawRequest() override {
            GetEvents().emplace_back("request");
            vNEWindow::DrawRequest();
        }
    };
    struct Subscriber : KelEventSubscriber {
        void OnEnd(KelCallbackEvent, void*, void* window) { static_cast<vNEWindow*>(window)->DrawRequest(); }
    } subscriber;
    const vShownWindow a("a", new Window);
    a->Expose();
    // The same method is subscribed twice, so two requests arrive while the frame is ending. The
    // third one in the log comes from the window itself, which asks once afterwards and not once
    // per request.
    for (int i = 0; i < 2; ++i) {
        subscriber.AddCallback<Subscriber>(a->GetCallbackManager(),
                                           KelGraphicWindow::GRAPHICWINDOW_ENDING_DRAW, &Subscriber::OnEnd,
                                           static_cast<vNEWindow*>(a));
    }
    a->_ForceSynchro();
    // Drops the requests that showing the window or forcing it may have logged.
    TakeEvents();
    Record(a);
    EXPECT_EQ(TakeEvents(), "a, a:ENDING_DRAW, request, request, request");
}

TEST_F(vNEWindowTest, RedrawsPartiallyUnlessAskedForMore) {
    const vShownWindow a("a");
    a->m_WindowSettings.m_PartialRedraw = 1;
    a->Expose();
    const auto draw = [&] {
        Record(a);
        return Finish(a);
    };
    // A change is drawn in two frames, then the window rests and a frame draws nothing. The same
    // pattern of two draws and an empty one returns after the size is set to 20 x 10 below.
    EXPECT_EQ(draw(), "a");
    EXPECT_EQ(draw(), "a");
    EXPECT_EQ(draw(), "");
    a->ResizeWindow(30, 10);
    EXPECT_EQ(draw(), "a");
    // 2^24 x 2^24 are 2^48 pixels, so no buffer of that size can be had. The window must get over
    // that and still draw in the next frame.
    a->ResizeWindow(1 << 24, 1 << 24);  // no process has memory for it
    EXPECT_EQ(draw(), "a");
    a->SetWidthAndHeight(20, 10);
    EXPECT_EQ(draw(), "a");
    EXPECT_EQ(draw(), "a");
    EXPECT_EQ(draw(), "");
    // The frame before drew nothing, yet the capture finds the red of an earlier one: resting
    // keeps the picture.
    EXPECT_EQ(
        KelReference<KelPixelImage>::Adopt(a->CapturePixelImage(0, 0, 1, 1, nullptr, 0))->GetPixels()[0],
        255);
    // A request alone is no reason to draw again; something the window shows must have changed.
    a->DrawRequest();
    EXPECT_EQ(draw(), "");
    // The new algorithm draws under another name, which tells its picture from the old one. It
    // takes two frames to appear, one that culls and one that draws.
    a.m_View->SetAlgo(KelViewpoint::eAlgoPass, R"({"Default":[{"Action":"DrawnView","Name":"changed"}]})");
    a->DrawRequest();
    EXPECT_EQ(draw(), "") << "it is culled first";
    EXPECT_EQ(draw(), "changed, a:ENDING_DRAW");
}

TEST_F(vNEWindowTest, ComesToRestWhenItIsRedrawnPartially) {
    const vShownWindow a("a");
    a->m_WindowSettings.m_PartialRedraw = 1;
    a->Expose();
    for (int i = 0; i < 2; ++i) {
        a->Draw();
        m_Scheduler->RunFrame();
    }
    // What the second frame culled is still to be drawn. A third frame without a new request must
    // finish that and leave nothing, as a window with work left isn't at rest.
    EXPECT_TRUE(a->HasVolatileWork());
    m_Scheduler->RunFrame();
    EXPECT_FALSE(a->HasVolatileWork());
}

TEST_F(vNEWindowTest, DrawsAtOnceWhenTheSchedulerIsSwitchedOff) {
    if (StartedWith("vNEWindow_Draw_is_KelViewer_Draw", "0")) {
        const vShownWindow a("a");
        a->Expose();
        // No RunFrame follows: Draw itself records the frame here, so that Finish has something to
        // execute.
        a->Draw();
        EXPECT_EQ(Finish(a), "a");
    }
}

TEST_F(vNEWindowTest, DrawsAgainAfterAStopOfTheEngine) {
    const vShownWindow a("a");
    // A slave that is never exposed. After the restart it is notified like its master, but neither
    // its view nor an ENDING_DRAW of it may turn up in the log.
    const vShownWindow neverShown("b", Driver_CreateSlaveGraphicWindow(20, 10, a));
    a->Expose();
    Record(a);
    Driver_StopRenderEngine();
    // The frame recorded before the stop is lost, not kept for later. While the engine is stopped,
    // recording leaves nothing behind and a capture gives null, so callers have to expect that.
    EXPECT_EQ(Finish(a), "");
    Record(a);
    EXPECT_EQ(Finish(a), "");
    EXPECT_EQ(a->CaptureColor(0, 0), nullptr);
    Driver_RestartRenderEngine();
    // The restart brings the window back by itself: nobody calls Expose or Draw in between.
    EXPECT_EQ(RunFrames(), "a:BEGINDRAWING, b:BEGINDRAWING, a, a:ENDING_DRAW");

    // Unlike after a restart, the window stays empty after ReleaseAll until it is exposed again.
    a->ReleaseAll();
    Record(a);
    EXPECT_EQ(Finish(a), "");
    a->Expose();
    Record(a);
    EXPECT_EQ(Finish(a), "a");
}

TEST_F(vNEWindowTest, DrawsToAnAttachedTexture) {
    const std::unique_ptr<KelVisuContextFactory> factory(Driver_SpecificCreateVisuContextFactory());
    // The height stays at the 10 pixels of the window, so only the width decides whether a texture
    // fits.
    const auto create = [&](uint32_t width, uint32_t layers) {
        auto texture =
            KelReference<KelVisuTexture>::Adopt(factory->NewVisuTexture(width, 10, KelTextureFormat{}, 0));
        texture->SetExactSize();
        texture->SetLayerCount(layers);
        return texture;
    };
    const auto texture = create(20, 2);
    const auto larger = create(30, 1);
    const vShownWindow a("a");
    a->Expose();
    EXPECT_FALSE(Driver_AttachVisuTextureToGW(a, texture.Get(), 0)) << "it shows its own picture";

    a->m_WindowSettings.m_FBO = true;
    // 30 pixels of width don't match the window's 20, so the texture is refused even though the
    // window now draws offscreen.
    EXPECT_FALSE(Driver_AttachVisuTextureToGW(a, larger.Get(), 0));
    EXPECT_TRUE(Driver_AttachVisuTextureToGW(a, texture.Get(), 1));
    const auto getRed = [&](int mode) {
        const auto image =
            KelReference<KelPixelImage>::Adopt(a->CapturePixelImage(0, 0, 1, 1, nullptr, mode));
        return int{image->GetPixels()[0]};
    };
    Record(a);
    // Layer 1 was attached, and it is the one read for the right eye. Layer 0 stays 0, which shows
    // that the drawing didn't go to both; mode 0 finds the layer that was drawn.
    EXPECT_EQ(getRed(3), 255) << "the right eye";
    EXPECT_EQ(getRed(2), 0) << "the left eye";
    EXPECT_EQ(getRed(0), 255);

    // The texture comes back with the window that draws into it.
    Driver_StopRenderEngine();
    Driver_RestartRenderEngine();
    Record(a);
    a->ExecuteAndEnd();
    // The resource is fetched after the restart, as one taken before would belong to the stopped
    // engine. Its texels are read directly, so the result doesn't depend on the capture of the
    // window.
    const auto& drawn = static_cast<vNETextureIdWrapper&>(*texture).GetResource();
    ASSERT_TRUE(drawn);
    const uint8_t* const texels = vGraphicsCore::GetTextureData(drawn->GetHandle(), 0, 1);
    ASSERT_NE(texels, nullptr);
    EXPECT_EQ(texels[0], 255);

    Driver_StopRenderEngine();
    // Null detaches the texture, and this works while the engine is stopped. The window must then
    // draw into a buffer of its own again, or the capture below would find no red.
    EXPECT_TRUE(Driver_AttachVisuTextureToGW(a, nullptr, 0));
    Driver_RestartRenderEngine();
    Record(a);
    EXPECT_EQ(getRed(0), 255);
}

TEST_F(vNEWindowTest, DrawsItsSlavesWithItself) {
    const vShownWindow wall("wall");
    const vShownWindow left("left", Driver_CreateSlaveGraphicWindow(20, 10, wall));
    const vShownWindow right("right", Driver_CreateSlaveGraphicWindow(20, 10, wall));
    const vShownWindow hidden("hidden", Driver_CreateSlaveGraphicWindow(20, 10, wall));
    RurMultipipeData data;
    data.m_TimeWarp = true;
    data.m_SecondarySize = {5, 5};
    // The time warp is set for one slave only, but the wall is the one that announces it. The data
    // is only pointed to and has to outlive the frames.
    right->m_WindowSettings.m_MultipipeData = &data;
    for (const vShownWindow* const slave : {&left, &right, &hidden}) {
        wall->AddSlaveWindow(*slave);
    }
    for (const vShownWindow* const window : {&wall, &left, &right}) {
        (*window)->Expose();
    }
    EXPECT_TRUE(vNEWindow::IsMultipipeVirtualWindowActive());

    TakeEvents();
    Record(left);
    EXPECT_EQ(Finish(left), "") << "only the wall draws it";
    Record(wall);
    // The start of the time warp is told while recording, its other two events only when the frame
    // ends.
    EXPECT_EQ(TakeEvents(), "wall:BEGINTIMEWARP");
    // The slaves are drawn after the wall in the order they were added, and end before the warp.
    // The hidden one was never exposed and is missing.
    EXPECT_EQ(Finish(wall),
              "wall, left, right, left:ENDING_DRAW, right:ENDING_DRAW, wall:TIMEWARP, "
              "wall:ENDTIMEWARP");
    EXPECT_EQ(wall->SynchronizeSlaveWindows(), E_FAIL);
    EXPECT_EQ(vRasterizerManager::GetInstance()->GetRecord().m_Slaves.size(), 4u);
}

// The window isn't drawn again for a single part, so all of them must be done together.
TEST_F(vNEWindowTest, FinishesAllPartsOfAForcedWallTogether) {
    class Slave : public vNEWindow {
    public:
        // A class of its own gives access to the protected viewport, whose frame index counts the
        // frames of a view. The window belongs to the vShownWindow it is passed to, so the plain
        // pointer is good as long as that lives.
        explicit Slave(KelGraphicWindow* wall) : vNEWindow(20, 10, wall, 0) {}
        uint32_t GetFrameIndex(const KelViewpoint* view) const {
            return m_Viewport.FindViewpoint(view)->GetRenderData()->m_FrameIndex;
        }
    };
    const vShownWindow wall("wall");
    auto* const slave = new Slave(wall);
    const vShownWindow left("left", slave);
    wall->AddSlaveWindow(left);
    wall->Expose();
    left->Expose();
    wall->_ForceSynchro();
    Record(wall);
    const uint32_t frameIndex = slave->GetFrameIndex(left.m_View);
    // Only the slave is requested, but it can't be drawn without its wall, so both appear.
    EXPECT_EQ(RunFrames({left}),
              "wall:BEGINDRAWING, left:BEGINDRAWING, wall, left, left:ENDING_DRAW, wall:ENDING_DRAW");
    EXPECT_FALSE(wall->HasVolatileWork());
    // One more and not two: the request is served by a single frame of the whole wall, and no part
    // is left over for another.
    EXPECT_EQ(slave->GetFrameIndex(left.m_View), frameIndex + 1);
}

// A frame that waits is drawn as the displays saw it, also when they are followed in another way by then.
TEST_F(vNEWindowTest, FollowsTheDisplaysOfAWall) {
    // Counts how often the matrices of a display are asked for.
    struct vAlgorithm : IVVPMatrixAlgo {
        void Compute(Result&, const Sphere&) override { ++m_Calls; }
        int m_Calls = 0;
    };
    struct vSensor : KelRurSensorEmul {
        void Initialize(uint32_t, uint32_t) override { ++m_Calls; }
        void GetBase(uint32_t, double*, double*) override {}
        void Update() override {}
        void GetLatest(uint32_t, double*, double*) override {}
        // The sensor lives on the stack, so the counting of references does nothing and never
        // deletes it.
        int AddRef() override { return 1; }
        int Release() override { return 1; }
        int m_Calls = 0;
    } sensor;
    const auto algorithm = std::make_shared<vAlgorithm>();
    IVVPAlgoRepository::Instance().SetAlgo(0, algorithm);
    const vShownWindow wall("wall");
    const vShownWindow left("left", Driver_CreateSlaveGraphicWindow(20, 10, wall));
    const vShownWindow right("right", Driver_CreateSlaveGraphicWindow(20, 10, wall));
    // The two slaves follow their displays in different ways: left uses the registered algorithm,
    // right the sensor.
    RurMultipipeData data;
    data.m_Active = true;
    left->m_WindowSettings.m_MultipipeData = &data;
    l_KelSupportSettings& rightSettings = right->GetLetter()->m_Settings;
    rightSettings.m_SensorData = &sensor;
    wall->Expose();
    for (const vShownWindow* const slave : {&left, &right}) {
        wall->AddSlaveWindow(*slave);
        slave->m_View->SetMain3DViewpoint(1);
        (*slave)->GetLetter()->m_Settings.m_SensorMode = 1;
        (*slave)->Expose();
    }
    for (int frame = 1; frame <= 4; ++frame) {
        for (const vShownWindow* const window : {&wall, &left, &right}) {
            (*window)->DrawRequest();
        }
        // Alternates between two modes, 2, 1, 2, 1 for the frames 1 to 4, so the way of following
        // changes from each frame to the next.
        rightSettings.m_SensorMode = static_cast<uint8_t>(1 + frame % 2);
        Record(wall);
        wall->ExecuteAndEnd();
        // Both counts equal the number of the frame, so a display is asked exactly once for each
        // frame. Asking again on execution would make them run ahead.
        EXPECT_EQ(algorithm->m_Calls, frame);
        EXPECT_EQ(sensor.m_Calls, frame);
    }
}

// Callbacks may close the window that calls them and all others.
TEST_F(vNEWindowTest, MayBeClosedByItsCallbacks) {
    mallopt(M_PERTURB, 1);  // whoever still uses a closed window, fails
    using vWindows = std::map<std::string, std::unique_ptr<vShownWindow>>;
    struct vCloser : KelEventSubscriber {
        // Erasing by name destroys the window in the midst of its own callback, if it is the
        // caller. The callback may come again in a later frame; the name is gone by then and
        // nothing happens.
        void OnEvent(KelCallbackEvent, void*, void*) { m_Windows->erase(m_Closed); }
        vWindows* m_Windows;
        std::string m_Closed;
    };
    // Who closes whom: the window whose callback is used, the one it closes, and whether all
    // windows are forced. The cases cover a window closing itself, its neighbour, and a slave
    // closing its wall.
    const struct {
        KelCallbackEvent m_Event;
        const char* m_Caller;
        const char* m_Closed;
        bool m_IsForced;
    } cases[] = {
        {KelGraphicWindow::GRAPHICWINDOW_BEGINDRAWING, "a", "a", false},
        {KelGraphicWindow::GRAPHICWINDOW_BEGINDRAWING, "a", "b", false},
        {KelGraphicWindow::GRAPHICWINDOW_ENDING_DRAW, "a", "a", false},
        {KelGraphicWindow::GRAPHICWINDOW_ENDING_DRAW, "a", "a", true},
        {KelGraphicWindow::GRAPHICWINDOW_ENDING_DRAW, "slave", "slave", false},
        {KelGraphicWindow::GRAPHICWINDOW_ENDING_DRAW, "slave", "wall", true},
        {KelGraphicWindow::GRAPHICWINDOW_EXPOSE, "other", "other", false},
    };
    for (const auto& c : cases) {
        vWindows windows;
        for (const char* const name : {"a", "b", "wall", "slave", "other"}) {
            windows[name] = std::make_unique<vShownWindow>(name);
            (*windows[name])->Expose();
        }
        for (const char* const slave : {"slave", "other"}) {
            (*windows["wall"])->AddSlaveWindow(*windows[slave]);
        }
        vCloser closer;
        closer.m_Windows = &windows;
        closer.m_Closed = c.m_Closed;
        vNEWindow* const caller = *windows[c.m_Caller];
        // Subscribed after all windows were exposed, so the case with EXPOSE closes its window
        // only at the restart below.
        closer.AddCallback<vCloser>(caller->GetCallbackManager(), c.m_Event, &vCloser::OnEvent);
        if (c.m_IsForced) {
            for (const auto& [name, window] : windows) {
                (*window)->_ForceSynchro();
            }
        }
        if (c.m_Event == KelGraphicWindow::GRAPHICWINDOW_EXPOSE) {
            Driver_StopRenderEngine();
            Driver_RestartRenderEngine();  // shows them again
        }
        // These three must still exist here, as a missing name would give an empty pointer. The
        // only window closed before this line is other, in the last case.
        const std::string events = RunFrames({*windows["a"], *windows["b"], *windows["wall"]});
        EXPECT_FALSE(windows.contains(c.m_Closed));
        for (const auto& [name, window] : windows) {
            // Closing one window must not cost the others their frame, not even the slaves of a
            // closed wall. The number in the message is the index of the case.
            EXPECT_TRUE(events.find(name + ":ENDING_DRAW") != std::string::npos)
                << &c - cases << ": " << events;
        }
    }
}

// The host may have deleted all that the window showed by the time that its former frame has ended.
TEST_F(vNEWindowTest, IsNotDrawnOnceTheFrameBeforeHasClosedIt) {
    mallopt(M_PERTURB, 1);  // whoever still uses the environment, fails
    struct vCloser : KelEventSubscriber {
        // The window is told of a changed ambiance just before it goes, so there would be
        // something to update from an environment that no longer exists.
        void OnEvent(KelCallbackEvent, void*, void*) {
            (*m_Closed)->OnAmbianceModified();
            m_Closed.reset();
            m_Environment.reset();
        }
        std::unique_ptr<vShownWindow> m_Closed = std::make_unique<vShownWindow>("a");
        std::unique_ptr<KelRurInfiniteEnvironment> m_Environment =
            std::make_unique<KelRurInfiniteEnvironment>();
    } closer;
    vNEWindow* const a = *closer.m_Closed;
    closer.AddCallback<vCloser>(a->GetCallbackManager(), KelGraphicWindow::GRAPHICWINDOW_ENDING_DRAW,
                                &vCloser::OnEvent);
    closer.m_Closed->m_View->SetMain3DViewpoint(1);
    a->GetLetter()->m_Settings.m_ViewerType = eKelViewerEnvironment;
    a->GetLetter()->m_Settings.m_Environment = closer.m_Environment.get();
    a->Expose();
    a->DrawRequest();
    // Recording ends the frame that was waiting, and its callback closes the window in the middle
    // of the call. From then on a points to nothing, so the loop stops as soon as the owner is
    // empty; three rounds are the limit if the callback never comes.
    for (int i = 0; i < 3 && closer.m_Closed; ++i) {
        Record(a);
    }
    EXPECT_EQ(closer.m_Closed, nullptr);
}

TEST_F(vNEWindowTest, TellsStreamingThreadsOfEveryFrame) {
    const vShownWindow a("a");
    a->Expose();
    const uint32_t format[2] = {1, 2};
    RurSyncedCaptureDescription* const first = Driver_EnablePixelStreaming(a, 0, format);
    ASSERT_NE(first, nullptr);
    // A window has one stream at a time: the second attempt gets null and leaves the first alone.
    EXPECT_EQ(Driver_EnablePixelStreaming(a, 0, format), nullptr);
    Record(a);
    // Recording isn't enough, as the picture exists only after the execution.
    EXPECT_FALSE(first->m_PictureReady);
    a->ExecuteAndEnd();
    EXPECT_TRUE(first->m_PictureReady);

    RurSyncedCaptureDescription foreign;
    // Disabling must cope with a description that isn't the window's, and below with one that was
    // already disabled.
    Driver_DisablePixelStreaming(a, &foreign);
    RurSyncedCaptureDescription* const second = Driver_EnablePixelStreaming(a, 0, format);
    for (int i = 0; i < 2; ++i) {
        Driver_DisablePixelStreaming(a, first);
        Driver_DisablePixelStreaming(a, second);
    }
}

TEST_F(vNEWindowTest, MayEndStreamingWhileItDraws) {
    mallopt(M_PERTURB, 1);  // whoever still uses the description, fails
    struct Drawing final : KelRep {
        void FillDisplayList(KelPooledDisplayList& displayList) const override {
            // The function runs while the display list is drawn, so the entry's pointer to this
            // object has to stay valid until the frame is executed.
            displayList.m_Entries[eDLEdge].push_back({0, nullptr, [this](KelDrawRender&) { m_Draw(); }});
        }
        std::function<void()> m_Draw;
    };
    const vShownWindow a("a");
    const auto viewpoint = KelReference<Kel3DViewpoint>::Adopt(new Kel3DViewpoint);
    const auto rep = KelReference<Drawing>::Adopt(new Drawing);
    viewpoint->AddRep(rep.Get());
    a->AddViewpoint(viewpoint.Get());
    a->Expose();
    RurSyncedCaptureDescription* description = Driver_EnablePixelStreaming(a, 0, nullptr);
    // Ends the stream in the middle of the frame that would fill it. The exchange clears the
    // pointer first, so another draw can't pass the old description again; it is also how the last
    // line sees that the drawing took place.
    rep->m_Draw = [&] { Driver_DisablePixelStreaming(a, std::exchange(description, nullptr)); };
    RunFrames({a});
    EXPECT_EQ(description, nullptr);
}

// What is drawn after a frame isn't recorded as a part of it, whether or not all its windows lived to its
// end.
TEST_F(vNEWindowTest, LeavesNoFrameOpenWhenItIsClosed) {
    struct vCloser : KelEventSubscriber {
        void OnEvent(KelCallbackEvent, void*, void*) { m_Closed.reset(); }
        std::unique_ptr<vShownWindow> m_Closed = std::make_unique<vShownWindow>("b");
    } closer;
    const vShownWindow a("a");
    a->Expose();
    (*closer.m_Closed)->Expose();
    // b is closed while a is told of its end, so b belongs to a frame that it doesn't see
    // completed.
    closer.AddCallback<vCloser>(a->GetCallbackManager(), KelGraphicWindow::GRAPHICWINDOW_ENDING_DRAW,
                                &vCloser::OnEvent);
    RunFrames({a, *closer.m_Closed});
    ASSERT_EQ(closer.m_Closed, nullptr);

    const KelSupport model(20, 10, nullptr);
    const auto support = KelReference<KelSupport>::Adopt(Driver_CreateSupport(&model, nullptr, 0, 0));
    const DrawnView view("c");
    support->AddViewpoint(view);
    // A support without a window is executed at once. The log must hold its own clearing and view
    // only; with the frame of a and b still open, they would be waiting.
    support->Draw();
    EXPECT_EQ(GetExecutedRequests(), "ClearQuad : Depth Stencil, c");
}

TEST_F(vNEWindowTest, MayOnlyDrawOnTheMainThread) {
    const vShownWindow a("a");
    // Turns the fatal error into an exception that the test can catch. It has to be caught inside
    // the thread, because one that leaves a thread's function ends the process.
    KelSetFatalErrorHandler([](const char* text) { throw std::string(text); });
    std::thread([&] { EXPECT_THROW(Record(a), std::string); }).join();
}

// Sessions are replayed on machines that show nothing, and must cull as they did.
TEST(vNEWindowReplayTest, CullsWithoutBeingShown) {
    class Window : public vNEWindow {
    public:
        Window() : vNEWindow(20, 10, 0) {}
        KelRender* CreateCullingRender() override {
            GetEvents().emplace_back("cull");
            return vNEWindow::CreateCullingRender();
        }
    };
    KelRecord record(KelRecord::Mode::Replay);
    // The record is made the main one before the engine starts, which is why this test doesn't use
    // the fixture: its constructor would already have started the engine.
    KelRecord::SetMain(&record);
    Driver_InitializeRenderEngine();
    const vShownWindow a("a", new Window);
    a->_PerformDraw(0, 0, 0);
    // The window was never exposed, so it culls, but neither its view nor a callback appears in
    // the log.
    EXPECT_EQ(TakeEvents(), "cull");
    record.SetSoftwareRecordLevel("VISU_DRAW_WITHOUT_CONTEXT", 1);
    a->_PerformDraw(0, 0, 0);
    EXPECT_EQ(TakeEvents(), "");
    // The record is a local object and must not stay the main one after the test.
    KelRecord::SetMain(nullptr);
}

TEST_F(vNEWindowTest, KeepsNothingOfFormerFrames) {
    const vShownWindow a("a");
    const vShownWindow b("b");
    a->Expose();
    b->Expose();
    const auto run = [&](int frames) {
        for (int i = 0; i < frames; ++i) {
            // Lives for one round only, so whatever still refers to it in the next round is a
            // leftover.
            const DrawnView guest("guest");
            a->AddViewpoint(guest);
            // The widths go from 20 to 26. Together with the stereo mode and the forcing, which
            // change every 5 and 3 rounds, the pattern repeats after 105 rounds.
            a->ResizeWindow(20 + i % 7, 10);
            a->m_Settings.m_StereoMode = i % 5 == 0 ? 11 : 0;
            if (i % 3 == 0) {
                b->_ForceSynchro();
            }
            a->DrawRequest();
            EXPECT_NE(RunFrames({a, b}).find("guest"), std::string::npos);
            if (i % 11 == 0) {
                // Leaves a frame waiting that contains the guest, which is removed before anything
                // executes it.
                Record(a);  // and what is recorded ends with the viewpoint
            }
            a->RemoveViewpoint(guest);
            if (i % 100 == 99) {
                Driver_StopRenderEngine();
                Driver_RestartRenderEngine();
            }
        }
    };
    // The first 200 rounds let caches and pools grow to their lasting size, so they don't count as
    // a leak. They cover the pattern of 105 rounds and two restarts, after rounds 99 and 199.
    run(200);
    const size_t before = mallinfo2().uordblks;
    run(1000);
    const size_t after = mallinfo2().uordblks;
    EXPECT_LT(after, before + 100'000) << "less than 100 bytes a frame";
}

}  // namespace
