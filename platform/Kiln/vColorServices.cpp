/*
 * Decodes sRGB values: a straight line up to 0.04045 and a power curve above, channel by channel,
 * without clamping.
 */
#include <Kiln/vColorServices.h>

#include <cmath>

float vColorServices::ConvertGammaToLinearSpace(float value) {
    return value <= 0.04045f ? value / 12.92f : std::pow((value + 0.055f) / 1.055f, 2.4f);
}

void vColorServices::ConvertGammaToLinearSpace(float& r, float& g, float& b) {
    r = ConvertGammaToLinearSpace(r);
    g = ConvertGammaToLinearSpace(g);
    b = ConvertGammaToLinearSpace(b);
}
