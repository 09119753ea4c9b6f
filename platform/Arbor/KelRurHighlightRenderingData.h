#pragma once
#include <Arbor/KelRurColor.h>

#include <algorithm>
#include <array>
#include <cstdint>

// Appearance of politely highlighted elements, handed whole to the culling render that draws them.
struct KelRurPoliteData {
    uint8_t m_VisibleFaceAlpha = 0;
    // With m_AdvancedPoliteOn, of what lies behind other parts. It needs an m_TransparencyMode from 1 on.
    uint8_t m_OccludedAlpha = 0;
    float m_FaceThickness = 0.0f;
    float m_HaloIntensity = 0.0f;
    uint8_t m_Line = 0;
    uint8_t m_Marker = 0;
};

// How a support draws its highlighted, or its pre-highlighted, elements. Marks are seen through what lies
// before them. Switches are on at 1. A colour's alpha, which is 1 of 255 at first, says how much of it is
// seen.
struct KelRurHighlightRenderingData {
    uint32_t m_Mode = 0;  // 1: inverted colours, of pre-highlighted elements only
    uint32_t m_OutlineOn = 0;
    KelRurColor m_OutlineColor;
    uint32_t m_HaloOn = 0;  // seen with a level from 2 on, a size in pixels and an intensity
    KelRurColor m_HaloColor;
    uint32_t m_Level = 0;
    float m_HaloSize = 0.0f;
    float m_HaloIntensity = 0.0f;
    uint32_t m_ScanOn = 0;
    KelRurColor m_ScanColor;
    float m_ScanIntensity = 0.0f;

    // Polite marks look like the others, only gentler, but for what is set here. The first kind isn't seen
    // through what lies before it. They have no halo; m_FaceThickness, m_HaloIntensity, m_PoliteAlpha and
    // m_PoliteHaloColor change nothing.
    uint32_t m_PoliteOn = 0;  // the first kind, in the next colour
    KelRurColor m_PoliteClearColor;
    KelRurPoliteData m_PoliteData;
    int32_t m_PoliteAlpha = 0;
    // The reps of GetMultiColorHighlightRepList have these colours, the first one the first. After the last
    // one they begin again.
    uint32_t m_MultiColor = 0;
    std::array<KelRurColor, 10> m_MultiColors;
    uint32_t m_AdvancedPoliteOn = 0;  // the other kind: its faces and outlines have the next two colours
    KelRurColor m_PolitenessColor;
    KelRurColor m_PoliteOutlineColor;
    KelRurColor m_PoliteHaloColor;

    // With the values of polite marks that the host leaves out.
    KelRurHighlightRenderingData GetComplete() const {
        KelRurHighlightRenderingData data = *this;
        const auto complete = [](KelRurColor& color, const KelRurColor& usual) {
            color = color == KelRurColor() ? usual : color;
        };
        complete(data.m_PoliteClearColor, m_ScanOn ? m_ScanColor : m_OutlineColor);
        complete(data.m_PolitenessColor, m_ScanColor);
        complete(data.m_PoliteOutlineColor,
                 {m_OutlineColor.m_Red, m_OutlineColor.m_Green, m_OutlineColor.m_Blue,
                  static_cast<uint8_t>(m_OutlineOn ? m_OutlineColor.m_Alpha / 2 : 0)});
        if (m_ScanOn && m_PoliteData.m_VisibleFaceAlpha == 0 && m_PoliteData.m_OccludedAlpha == 0) {
            const float alpha = 255 * std::clamp(m_ScanIntensity, 0.0f, 1.0f);
            data.m_PoliteData.m_VisibleFaceAlpha = static_cast<uint8_t>(alpha / 2);
            data.m_PoliteData.m_OccludedAlpha = static_cast<uint8_t>(alpha / 4);
        }
        return data;
    }

    bool IsActivated() const {
        return m_Mode || m_OutlineOn || m_HaloOn || m_ScanOn || m_PoliteOn || m_AdvancedPoliteOn;
    }
};
