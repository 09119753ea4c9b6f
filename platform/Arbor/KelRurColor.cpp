/*
 * Converts colours between RGB and HSL without clamping, as lightness may exceed 1.
 */
#include <Arbor/KelRurColor.h>

#include <algorithm>
#include <cmath>

void KelConvertFloatRGBToFloatHSL(float red, float green, float blue, float& hue, float& saturation,
                                  float& lightness) {
    const float largest = std::max({red, green, blue});
    const float chroma = largest - std::min({red, green, blue});
    lightness = largest - chroma / 2;
    // Negative for a lightness above 1, and so is the saturation then: the way back multiplies them.
    const float range = 1.0f - std::abs(2.0f * lightness - 1.0f);
    // Both would be divisors below. Range is also 0 at a lightness of exactly 1, so 1.5, 0.5, 0.5
    // is treated as a grey.
    if (chroma == 0.0f || range == 0.0f) {
        hue = saturation = 0.0f;
        return;
    }
    saturation = chroma / range;
    float sixths;
    if (largest == red) {
        // Reds that lean to blue would be negative: 1, 0, 0.5 gives -0.5 + 6 = 5.5.
        sixths = (green - blue) / chroma + (green < blue ? 6.0f : 0.0f);
    } else if (largest == green) {
        sixths = (blue - red) / chroma + 2.0f;
    } else {
        sixths = (red - green) / chroma + 4.0f;
    }
    hue = sixths / 6.0f;
}

void KelConvertFloatHSLToFloatRGB(float hue, float saturation, float lightness, float& red, float& green,
                                  float& blue) {
    const float chroma = (1.0f - std::abs(2.0f * lightness - 1.0f)) * saturation;
    const auto channel = [&](float offset) {
        const float sixths = std::fmod(hue * 6.0f + offset, 6.0f);
        // Full within one sixth of the channel's own hue, none beyond two. Orange, with hue 1/12,
        // gives red 1, green 0.5 and blue 0.
        const float share = std::clamp(std::abs(sixths - 3.0f) - 1.0f, 0.0f, 1.0f);
        return lightness + chroma * (share - 0.5f);
    };
    red = channel(0.0f);
    green = channel(4.0f);
    blue = channel(2.0f);
}
