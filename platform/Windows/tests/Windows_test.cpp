/*
 * Checks the platform layer by its calls: handles of a destroyed window must lead nowhere rather
 * than to a later window, text metrics must follow the selected font, and a seed must give a known
 * row of numbers.
 */
#include <Windows/Runtime.h>
#include <Windows/Windows.h>
#include <Windows/WindowsFonts.h>
#include <gtest/gtest.h>

namespace {

TEST(Windows, HandlesOfDestroyedWindowsStaySafe) {
    const HWND window = CreateHostWindow({0, 0, 1, 1});
    const HDC context = GetDC(window);
    MoveHostWindow(window, {1, 2, 30, 40});
    RECT rectangle{};
    EXPECT_TRUE(GetWindowRect(window, &rectangle));
    EXPECT_EQ(rectangle.bottom, 40);
    EXPECT_EQ(WindowFromDC(context), window);
    EXPECT_EQ(CWnd::FromHandle(window)->m_hWnd, window);

    DestroyHostWindow(window);
    const HWND next = CreateHostWindow({0, 0, 1, 1});
    // With the same value, the old handle would lead to the new window below.
    EXPECT_NE(next, window);
    EXPECT_EQ(WindowFromDC(context), nullptr);
    EXPECT_EQ(GetDC(window), nullptr);
    EXPECT_EQ(CWnd::FromHandle(window), nullptr);
    EXPECT_FALSE(GetWindowRect(window, &rectangle));
    EXPECT_EQ(rectangle.bottom, 0);

    EXPECT_NE(GetDC(nullptr), nullptr);
    EXPECT_EQ(GetDC(nullptr), GetDC(nullptr));
    EXPECT_EQ(WindowFromDC(GetDC(nullptr)), nullptr);
}

TEST(Windows, MetricsFollowTheSelectedFont) {
    const HDC screen = GetDC(nullptr);
    const HFONT font = CreateFontW(-40, 0, 0, 0, 400, 0, 0, 0, 1, 4, 0, 3, 0, u"Face");
    TEXTMETRICW metrics{};
    EXPECT_EQ(SelectObject(screen, font), nullptr);
    EXPECT_TRUE(GetTextMetricsW(screen, &metrics));
    // From the requested 40 come a descent of 40 / 5 = 8 and a leading of 40 / 8 = 5.
    EXPECT_EQ(metrics.tmHeight, 40);
    EXPECT_EQ(metrics.tmDescent, 8);
    EXPECT_EQ(metrics.tmInternalLeading, 5);
    // The screen's context is the same for each caller, so a font left in it would stay selected.
    EXPECT_EQ(SelectObject(screen, nullptr), font);
    EXPECT_TRUE(GetTextMetricsW(screen, &metrics));
    EXPECT_EQ(metrics.tmHeight, 16);
}

TEST(Random15, GivesTheSameTableForTheSameSeed) {
    Random15 random(1);
    // The row that rand() of Microsoft's C runtime gives after srand(1).
    for (const int expected : {41, 18467, 6334, 26500})
        EXPECT_EQ(random.Next(), expected);
}

}  // namespace
