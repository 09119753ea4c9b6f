#pragma once
#include <Arbor/KelRurColor.h>

// Colour and transparency that the view mode gives to everything.
struct RurAppearance {
    KelRurColorf m_ViewModeColor;
    float m_ViewModeAlpha = 0.0f;

    bool operator==(const RurAppearance&) const = default;
};
