#pragma once
#include <array>
#include <cstdint>
#include <optional>

// How the user's desktop renders text.
class KelFreeTypeFontManager {
public:
    struct GlobalFontOptions {
        uint32_t m_RenderMode = 0;  // 32 or more: text with subpixels
    };

    static KelFreeTypeFontManager* Get();
    // Null takes the manager away, without which text can't be drawn; it isn't owned.
    static void Set(KelFreeTypeFontManager* manager);

    float GetFontGamma() const { return m_FontGamma; }
    // Leaves the caller's weights alone when the desktop has none of its own.
    void GetLCDFilter(float weights[9]) const {
        if (m_LCDFilter) {
            for (size_t i = 0; i < m_LCDFilter->size(); ++i) {
                weights[i] = (*m_LCDFilter)[i];
            }
        }
    }
    GlobalFontOptions GetGlobalFontOptions(int /*formatHint*/) const { return m_Options; }

    float m_FontGamma = 1.0f;
    std::optional<std::array<float, 9>> m_LCDFilter;
    GlobalFontOptions m_Options;
};
