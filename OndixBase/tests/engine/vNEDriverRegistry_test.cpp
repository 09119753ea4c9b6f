/*
 * Covers the registry of graphic windows, which windows enter when constructed and leave when
 * released. The registry has to keep each window once and survive changes to its list in the
 * middle of a redraw.
 */
#include "engine/vNEDriverRegistry.h"

#include <gtest/gtest.h>

#include <functional>

#include "views/vNEWindow.h"

namespace {

class Window : public vNEWindow {
public:
    Window() : vNEWindow(100, 100, 0) {}
    void Draw() override { m_OnDraw(); }

    // Starts as an empty lambda because calling an empty std::function would throw.
    std::function<void()> m_OnDraw = [] {};
};

TEST(DriverRegistry, KnowsEveryObjectOnce) {
    vNEDriverRegistry::CreateInstance();
    auto& registry = *vNEDriverRegistry::GetInstance();
    auto* window = new Window;
    // The constructor has registered the window already, so adding it again is refused.
    EXPECT_FALSE(registry.AddGraphicWindow(window));
    EXPECT_FALSE(registry.AddGraphicWindow(nullptr));
    EXPECT_EQ(registry.GetGraphicWindows().size(), 1u);
    EXPECT_FALSE(registry.RemoveSupport(nullptr));
    window->Release();
    EXPECT_TRUE(registry.GetGraphicWindows().empty());
}

// A draw reaches callbacks of the host, which may end windows and open others.
TEST(DriverRegistry, WindowsComeAndGoDuringARedraw) {
    vNEDriverRegistry::CreateInstance();
    Window* const windows[] = {new Window, new Window, new Window};
    Window* opened = nullptr;
    int draws = 0;
    windows[0]->m_OnDraw = [&] {
        ++draws;
        windows[1]->Release();
        opened = new Window;
    };
    windows[1]->m_OnDraw = [] { ADD_FAILURE() << "the window is gone"; };
    windows[2]->m_OnDraw = [&] { ++draws; };
    vNEDriverRegistry::GetInstance()->RedrawWindows();
    // Windows 0 and 2 count. The window opened during the pass has no counting callback, so
    // drawing it or not makes no difference here.
    EXPECT_EQ(draws, 2);
    for (Window* window : {windows[0], windows[2], opened}) {
        window->Release();
    }
}

}  // namespace
