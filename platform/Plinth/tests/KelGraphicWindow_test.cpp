/*
 * Checks in which order a scheduler frame calls its windows and callbacks, and that slave and
 * virtual windows drop their links when one of them is destroyed. The test window and the
 * end-of-frame subscriber write their calls into s_Calls, and the tests compare the whole list, so
 * an extra call fails as well as a lacking one.
 */
#include <Arbor/KelVisualizationScheduler.h>
#include <Plinth/KelFrameManager.h>
#include <Plinth/KelGraphicWindow.h>
#include <gtest/gtest.h>

#include <memory>
#include <string>
#include <vector>

namespace {

std::vector<std::string> s_Calls;

struct Window : KelGraphicWindow {
    explicit Window(std::string name) : KelGraphicWindow(10, 10, 1), m_Name(std::move(name)) {}
    void DrawRequest() override { s_Calls.push_back("request " + m_Name); }
    void _PerformDraw(int, int, int) override {
        s_Calls.push_back("draw " + m_Name);
        // Destroys the other window, if there is one, while the scheduler is in the middle of its
        // frame.
        m_Victim.reset();
    }
    void ExecuteAndEnd() override { s_Calls.push_back("end " + m_Name); }

    std::string m_Name;
    std::unique_ptr<Window> m_Victim;
};

struct FrameEnd : KelEventSubscriber {
    FrameEnd() {
        AddCallback(KelFrameManager::GetInstance().GetCallbackManager(),
                    KelFrameManager::FRAMEMANAGER_ENDFRAME(), &FrameEnd::OnEndFrame);
    }
    void OnEndFrame(KelCallbackEvent, void*, void*) {
        s_Calls.push_back("frame end");
        KelVisualizationScheduler::GetInstance()->RegisterGenericDelayedDestructor(
            [] { s_Calls.push_back("destructor"); });
    }
};

}  // namespace

TEST(KelGraphicWindow, IsDrawnOnceInTheNextFrame) {
    KelVisualizationScheduler* scheduler = KelVisualizationScheduler::CreateInstance();
    EXPECT_EQ(scheduler->GetFrameManager(), &KelFrameManager::GetInstance());
    const FrameEnd frameEnd;
    Window window("a");
    scheduler->DrawRequest(&window);
    // Asking twice before the frame must still lead to a single draw.
    scheduler->DrawRequest(&window);
    EXPECT_TRUE(s_Calls.empty());
    scheduler->RunFrame();
    EXPECT_EQ(s_Calls, (std::vector<std::string>{"request a", "draw a", "end a", "frame end"}));
    s_Calls.clear();
    scheduler->RunFrame();
    // Without a new request the window isn't drawn. Two destructors have been registered by now
    // but only one has run: one registered at the end of a frame waits for the next.
    EXPECT_EQ(s_Calls, (std::vector<std::string>{"frame end", "destructor"}));
}

TEST(KelGraphicWindow, MayEndInTheMiddleOfAFrame) {
    KelVisualizationScheduler* scheduler = KelVisualizationScheduler::CreateInstance();
    Window window("a");
    window.m_Victim = std::make_unique<Window>("b");
    scheduler->DrawRequest(&window);
    scheduler->DrawRequest(window.m_Victim.get());
    scheduler->RunFrame();
    // Both windows get their request before either draws. The draw of a destroys b, which then
    // gets neither draw nor end.
    EXPECT_EQ(s_Calls, (std::vector<std::string>{"request a", "request b", "draw a", "end a"}));
}

TEST(KelGraphicWindow, SlavesAndVirtualWindowForgetEachOther) {
    Window master("master");
    {
        Window slave("slave");
        master.AddSlaveWindow(&slave);
        EXPECT_TRUE(master.IsVirtualWindow());
        EXPECT_EQ(slave.GetVirtualWindow(), &master);
    }
    // The slave went first here; below, the virtual window does.
    EXPECT_EQ(master.GetSlaveWindow(0), nullptr);
    Window slave("slave");
    {
        Window other("other");
        other.AddSlaveWindow(&slave);
    }
    EXPECT_FALSE(slave.IsSlaveWindow());
}
