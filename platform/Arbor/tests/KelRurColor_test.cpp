/*
 * Converts colors to hue, saturation and lightness and back, checking both directions against a
 * table.
 */
#include <Arbor/KelRurColor.h>
#include <gtest/gtest.h>

TEST(KelRurColor, HueSaturationAndLightnessComeBackAsTheSameColor) {
    // Hue runs from 0 to 1: {1, 0, 0.5} lies at -1/12, which wraps to 11/12. Greys get hue and
    // saturation 0. For {3, 1, 1} the lightness is 2 and the saturation 2 / (1 - 3) = -1, which
    // must survive the way back.
    constexpr struct {
        float m_RGB[3];
        float m_HSL[3];
    } cases[] = {
        {{1, 0, 0}, {0, 1, 0.5f}},
        {{0, 1, 0}, {1 / 3.0f, 1, 0.5f}},
        {{0.25f, 0.25f, 0.75f}, {2 / 3.0f, 0.5f, 0.5f}},
        {{1, 0, 0.5f}, {11 / 12.0f, 1, 0.5f}},
        {{0.3f, 0.3f, 0.3f}, {0, 0, 0.3f}},
        {{2.5f, 2.5f, 2.5f}, {0, 0, 2.5f}},
        {{3, 1, 1}, {0, -1, 2}},  // brighter than white
    };
    for (const auto& [rgb, hsl] : cases) {
        float h, s, l, r, g, b;
        KelConvertFloatRGBToFloatHSL(rgb[0], rgb[1], rgb[2], h, s, l);
        EXPECT_NEAR(h, hsl[0], 1e-6f);
        EXPECT_NEAR(s, hsl[1], 1e-6f);
        EXPECT_NEAR(l, hsl[2], 1e-6f);
        KelConvertFloatHSLToFloatRGB(h, s, l, r, g, b);
        EXPECT_NEAR(r, rgb[0], 1e-5f);
        EXPECT_NEAR(g, rgb[1], 1e-5f);
        EXPECT_NEAR(b, rgb[2], 1e-5f);
    }
}
