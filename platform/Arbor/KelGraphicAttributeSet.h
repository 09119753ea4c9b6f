#pragma once
#include <array>
#include <cstdint>

// Colour and layer of what is drawn next.
struct KelGraphicAttributeSet {
    static constexpr uint8_t kUseRGB = 255;

    uint8_t m_ColorIndex = kUseRGB;  // into the support's colour map
    std::array<uint8_t, 3> m_RGB = {255, 255, 255};
    uint8_t m_Alpha = 255;
    uint32_t m_Layer = 0;  // 0 to 15
};
