#pragma once
#include <Arbor/KelRurColor.h>

// Colour and opacity of the borders that eKelViewWireframeOnMesh draws.
struct RurAppearance {
    KelRurColorf m_ViewModeColor;
    float m_ViewModeAlpha = 1.0f;

    bool operator==(const RurAppearance&) const = default;
};
