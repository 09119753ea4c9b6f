#pragma once
#include <cstdint>

// Colour of the host's settings, one byte a channel.
struct KelRurColor {
    uint8_t m_Red = 0;
    uint8_t m_Green = 0;
    uint8_t m_Blue = 0;
    uint8_t m_Alpha = 1;

    bool operator==(const KelRurColor&) const = default;

    static constexpr float GetRatioToFloat() { return 1.0f / 255.0f; }
};

// The same in floating point. Values may exceed 1.
struct KelRurColorf {
    float m_Red = 0.0f;
    float m_Green = 0.0f;
    float m_Blue = 0.0f;
    float m_Alpha = 0.0f;

    constexpr KelRurColorf() = default;
    constexpr KelRurColorf(float red, float green, float blue, float alpha)
        : m_Red(red), m_Green(green), m_Blue(blue), m_Alpha(alpha) {}
    constexpr KelRurColorf(const KelRurColor& color)
        : m_Red(static_cast<float>(color.m_Red) * KelRurColor::GetRatioToFloat()),
          m_Green(static_cast<float>(color.m_Green) * KelRurColor::GetRatioToFloat()),
          m_Blue(static_cast<float>(color.m_Blue) * KelRurColor::GetRatioToFloat()),
          m_Alpha(static_cast<float>(color.m_Alpha) * KelRurColor::GetRatioToFloat()) {}

    bool operator==(const KelRurColorf&) const = default;

    void MultiplyRGB(float factor) {
        m_Red *= factor;
        m_Green *= factor;
        m_Blue *= factor;
    }
};
static_assert(sizeof(KelRurColorf) == 16);

// Standard conversion between RGB and hue, saturation, lightness, each 0 to 1. A grey has saturation 0.
// Lightness may exceed 1 and comes back unchanged.
void KelConvertFloatRGBToFloatHSL(float red, float green, float blue, float& hue, float& saturation,
                                  float& lightness);
void KelConvertFloatHSLToFloatRGB(float hue, float saturation, float lightness, float& red, float& green,
                                  float& blue);
