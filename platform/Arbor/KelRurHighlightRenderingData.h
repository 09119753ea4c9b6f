#pragma once
#include <Arbor/KelRurColor.h>

#include <array>
#include <cstdint>

// Appearance of politely highlighted elements, handed whole to the culling render that draws them.
struct KelRurPoliteData {
    uint8_t m_VisibleFaceAlpha = 0;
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
    uint32_t m_HaloOn = 0;
    KelRurColor m_HaloColor;
    uint32_t m_Level = 0;
    float m_HaloSize = 0.0f;
    float m_HaloIntensity = 0.0f;
    uint32_t m_ScanOn = 0;
    KelRurColor m_ScanColor;
    float m_ScanIntensity = 0.0f;

    uint32_t m_PoliteOn = 0;
    KelRurColor m_PoliteClearColor;
    KelRurPoliteData m_PoliteData;
    int32_t m_PoliteAlpha = 0;
    uint32_t m_MultiColor = 0;
    std::array<KelRurColor, 10> m_MultiColors;
    uint32_t m_AdvancedPoliteOn = 0;
    KelRurColor m_PolitenessColor;
    KelRurColor m_PoliteOutlineColor;
    KelRurColor m_PoliteHaloColor;

    bool IsActivated() const {
        return m_Mode || m_OutlineOn || m_HaloOn || m_ScanOn || m_PoliteOn || m_AdvancedPoliteOn;
    }
};
