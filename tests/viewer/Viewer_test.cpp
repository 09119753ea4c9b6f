// The sample's window, with SDL's dummy driver: it is fed events, and its pixels are looked at.
#define main RunViewer
#include <viewer.cpp>
#undef main

#include <gtest/gtest.h>

#include <memory>
#include <vector>

namespace {

// Where a colour is seen: in the middle, in pixels from the upper left corner.
struct Spot {
    int m_X = 0;
    int m_Y = 0;
    int m_Size = 0;
};

// The position is the mean of the matching pixels, with rows counted in the order of the buffer.
// Without a match all members are 0, so m_Size has to tell whether (0, 0) is a place at all.
template <class Function>
Spot Find(const uint8_t* pixels, int width, int height, int pixelSize, const Function& isMeant) {
    int64_t x = 0;
    int64_t y = 0;
    int size = 0;
    for (int i = 0; i < width * height; ++i, pixels += pixelSize) {
        if (isMeant(pixels[0], pixels[1], pixels[2])) {
            x += i % width;
            y += i / width;
            ++size;
        }
    }
    return size == 0 ? Spot() : Spot{static_cast<int>(x / size), static_cast<int>(y / size), size};
}

bool IsSelected(int red, int green, int blue) {
    return red > 220 && green > 100 && green < 180 && blue < 60;
}
bool IsBrass(int red, int green, int blue) {
    return red > 200 && green > 150 && green < 200 && blue > 50 && blue < 110;
}
// The low red keeps marked pixels out of both other ranges, so a part below the pointer loses
// pixels when its selection is counted.
bool IsMarked(int red, int green, int blue) {
    return red < 20 && green > 180 && blue > 230;
}

class ViewerTest : public testing::Test {
protected:
    ViewerTest() {
        // SDL chooses its video driver in SDL_Init, so the variable has to be set before.
        setenv("SDL_VIDEODRIVER", "dummy", 1);
        setenv("KelInstallPath", ONDIX_SAMPLE_INSTALLATION, 1);
        EXPECT_EQ(SDL_Init(SDL_INIT_VIDEO), 0);
        m_Viewer = std::make_unique<Viewer>(480, 300);
        m_Selected = Look(IsSelected);
    }
    ~ViewerTest() override {
        // Members are destroyed only after this body, which would be after SDL_Quit. The viewer
        // has to go while SDL is still running.
        m_Viewer.reset();
        SDL_Quit();
    }

    void Move(int x, int y, uint32_t buttons = 0) {
        SDL_Event event = {};
        event.type = SDL_MOUSEMOTION;
        event.motion.x = x;
        event.motion.y = y;
        event.motion.state = buttons;
        m_Viewer->Handle(event);
    }
    // From the selected part.
    void Drag(uint8_t button, int x, int y) {
        // The button events below carry no position of their own, so the pointer is brought to the
        // start first.
        Move(m_Selected.m_X, m_Selected.m_Y);
        SDL_Event event = {};
        event.button.button = button;
        event.type = SDL_MOUSEBUTTONDOWN;
        m_Viewer->Handle(event);
        // The state is a mask, not the button's number: the right button is 3 and its mask is 1 <<
        // 2 = 4.
        Move(m_Selected.m_X + x, m_Selected.m_Y + y, SDL_BUTTON(button));
        event.type = SDL_MOUSEBUTTONUP;
        m_Viewer->Handle(event);
    }
    // A click is a drag of no length, including a motion with the button held. It overwrites the
    // stored position, but not m_Size, and leaves the pointer at the place clicked.
    void Click(int x, int y) {
        m_Selected.m_X = x;
        m_Selected.m_Y = y;
        Drag(SDL_BUTTON_LEFT, 0, 0);
    }
    void PressKey(SDL_Keycode key) {
        SDL_Event event = {};
        event.type = SDL_KEYDOWN;
        event.key.keysym.sym = key;
        m_Viewer->Handle(event);
    }

    template <class Function>
    Spot Look(const Function& isMeant) {
        m_Viewer->Show();
        // SDL numbers windows from 1 after each start of its video part, so the id holds for every
        // test as long as the fixture shuts SDL down.
        SDL_Renderer* const renderer = SDL_GetRenderer(SDL_GetWindowFromID(1));
        int width = 0;
        int height = 0;
        SDL_GetRendererOutputSize(renderer, &width, &height);
        std::vector<uint8_t> pixels(size_t{4} * width * height);
        // RGBA32 means this order of bytes in memory on any machine, as Find expects, and the rows
        // come from the top.
        SDL_RenderReadPixels(renderer, nullptr, SDL_PIXELFORMAT_RGBA32, pixels.data(), 4 * width);
        return Find(pixels.data(), width, height, 4, isMeant);
    }
    // The outline grows with the length only, when the rest grows with the area.
    void ExpectSelected(int x, int y, double growth = 1, int tolerance = 3) {
        // The pointer leaves the parts, as a mark would hide some of the selection's colour.
        Move(5, 5);
        const Spot spot = Look(IsSelected);
        EXPECT_NEAR(spot.m_X, x, tolerance);
        EXPECT_NEAR(spot.m_Y, y, tolerance);
        // The bounds are growth and its square, with a tenth to spare. For 1.15 cubed, about 1.52,
        // the size must be between 1.37 and 2.54 times the first.
        EXPECT_GT(spot.m_Size, m_Selected.m_Size * growth * 0.9);
        EXPECT_LT(spot.m_Size, m_Selected.m_Size * growth * growth * 1.1);
    }

    std::unique_ptr<Viewer> m_Viewer;
    Spot m_Selected;  // at first
};

TEST_F(ViewerTest, WhatThePointerHoldsStaysBelowIt) {
    // These are copies of the first position, which all drags of this test start from too.
    const auto [x, y, size] = m_Selected;
    ASSERT_GT(size, 100);
    Drag(SDL_BUTTON_RIGHT, 50, -40);
    ExpectSelected(x + 50, y - 40);
    PressKey(SDLK_f);
    SDL_Event wheel = {};
    wheel.type = SDL_MOUSEWHEEL;
    wheel.wheel.preciseY = 3;
    // A wheel event has no position here either. The zoom has to keep the point below the pointer
    // in place, so the part must not move while it grows.
    Move(x, y);
    m_Viewer->Handle(wheel);
    ExpectSelected(x, y, std::pow(1.15, 3));
    PressKey(SDLK_f);
    ExpectSelected(x, y);

    const Spot others = Look(IsBrass);
    Drag(SDL_BUTTON_LEFT, 100, 0);
    ExpectSelected(x, y, 1, 15);  // seen from another side
    // The selected part stays near its place when the view turns about it, so the other parts have
    // to show that it turned.
    EXPECT_GT(std::abs(Look(IsBrass).m_X - others.m_X), 10);
    Drag(SDL_BUTTON_RIGHT, -1000, 1000);  // beyond the window
    EXPECT_EQ(Look(IsSelected).m_Size, 0);
}

TEST_F(ViewerTest, PartsAreMarkedBelowThePointerAndSelectedByAClick) {
    EXPECT_EQ(Look(IsMarked).m_Size, 0);
    Move(m_Selected.m_X, m_Selected.m_Y);
    EXPECT_GT(Look(IsMarked).m_Size, 50);
    Move(5, 5);
    EXPECT_EQ(Look(IsMarked).m_Size, 0);

    const int size = m_Selected.m_Size;
    Click(240, 180);
    // The click left the pointer on the part, where the mark would reduce the count.
    Move(5, 5);
    EXPECT_GT(Look(IsSelected).m_Size, 1.5 * size);
    Click(5, 5);
    EXPECT_EQ(Look(IsSelected).m_Size, 0);
}

TEST_F(ViewerTest, TheWindowsSizeAndPrintsShowTheSame) {
    Move(m_Selected.m_X, m_Selected.m_Y);
    ASSERT_GT(Look(IsMarked).m_Size, 50);
    PressKey(SDLK_p);
    EXPECT_GT(Look(IsMarked).m_Size, 50);
    EXPECT_EQ(SDL_GetWindowTitle(SDL_GetWindowFromID(1)), std::filesystem::absolute("print.png"));
    const auto print = KelReference<KelPixelImage>::Adopt(KelPixelImage::CreateFromFile("print.png"));
    ASSERT_TRUE(print);
    const Spot larger = Find(print->GetPixels(), 2 * 480, 2 * 300, print->GetPixelSize(), IsSelected);
    EXPECT_NEAR(larger.m_X, 2 * m_Selected.m_X, 4);
    // The image's rows start at the bottom, so the height is turned over: at twice the size, y =
    // 100 in the window is row 400 of 600.
    EXPECT_NEAR(2 * 300 - larger.m_Y, 2 * m_Selected.m_Y, 4);
    EXPECT_GT(larger.m_Size, 2.5 * m_Selected.m_Size);
    // The mark belongs to the window only, which still showed it after printing.
    EXPECT_EQ(Find(print->GetPixels(), 2 * 480, 2 * 300, print->GetPixelSize(), IsMarked).m_Size, 0);

    // The scale follows the height, which doubles, and not the width, which grows by a quarter.
    // Distances from the middle double: x = 270 is 30 from 240 and becomes 300 + 60 = 360.
    const int x = 300 + 2 * (m_Selected.m_X - 240);
    const int y = 300 + 2 * (m_Selected.m_Y - 150);
    Move(x, y);  // the window grows below the pointer
    SDL_SetWindowSize(SDL_GetWindowFromID(1), 600, 600);
    SDL_Event event;
    // SDL queues the events of the new size itself, and they reach the viewer only through this
    // loop. No motion follows, so the mark has to be found from the last known position.
    while (SDL_PollEvent(&event) != 0) {
        m_Viewer->Handle(event);
    }
    EXPECT_GT(Look(IsMarked).m_Size, 50);
    ExpectSelected(x, y, 2);
}

TEST(SceneTest, PartsHideAllOfTheNote) {
    setenv("KelInstallPath", ONDIX_SAMPLE_INSTALLATION, 1);
    Driver_InitializeRenderEngine();
    const auto lookFromBelow = [](bool hasNote) {
        Scene scene;
        scene.LookFrom({0, -100, -300});
        if (!hasNote) {
            // The parts stay in the picture without this list. Equal pixels then mean that nothing
            // of the note shows through them.
            scene.GetViewpoint().GetRepList().Clear();
        }
        KelPixelImage picture(480, 300, RGB_8BIT);
        scene.ShowIn(picture)->Draw();
        return std::vector(picture.GetPixels(), picture.GetPixels() + 3 * 480 * 300);
    };
    EXPECT_TRUE(lookFromBelow(true) == lookFromBelow(false));
}

TEST(ViewerLoop, EndsWhenTheWindowIsClosed) {
    setenv("SDL_VIDEODRIVER", "dummy", 1);
    SDL_Init(SDL_INIT_VIDEO);
    SDL_Event event = {};
    event.type = SDL_QUIT;
    // The event waits in the queue before the loop starts, which would otherwise have nothing to
    // end it. RunViewer is the main function of viewer.cpp, renamed by the macro above.
    SDL_PushEvent(&event);
    EXPECT_EQ(RunViewer(0, nullptr), EXIT_SUCCESS);
}

}  // namespace
