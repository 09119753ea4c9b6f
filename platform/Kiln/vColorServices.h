#pragma once

// Conversion of colours from the sRGB curve, in which hosts give them, to linear space. Alpha is never
// converted.
class vColorServices {
public:
    static float ConvertGammaToLinearSpace(float value);
    static void ConvertGammaToLinearSpace(float& r, float& g, float& b);
};
