#pragma once
#include <Arbor/KelFreeTypeFontManager.h>

#include <array>

// How much each subpixel of a text takes from its neighbours, as a matrix of the shaders.
inline std::array<float, 16> vVolGetLCDFilter(const KelFreeTypeFontManager& fonts) {
    // The desktop may have weights of its own.
    float a[9] = {3 / 9.0f, 2 / 9.0f, 1 / 9.0f, 2 / 9.0f, 3 / 9.0f, 2 / 9.0f, 1 / 9.0f, 2 / 9.0f, 3 / 9.0f};
    fonts.GetLCDFilter(a);
    return {a[0], a[1], a[1], a[2], a[3], a[4], a[4], a[5], a[6], a[7], a[7], a[8], 0, 0, 0, 0};
}
