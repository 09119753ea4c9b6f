/*
 * Computes the sample offsets of frames and the number of frames after which they repeat.
 */
#include "cameras/vNEHaltonJitter.h"

#include <algorithm>
#include <cmath>
#include <limits>

double HaltonJitter(uint32_t base, uint32_t index) {
    const double step = 1.0 / base;
    double result = 0;
    for (double digit = step; index != 0; index /= base, digit *= step) {
        // Index 6 in base 2 adds up 0, 1/4 and 1/8, so the result is -0.125.
        result += index % base * digit;
    }
    return result - 0.5;
}

uint32_t GetDLSSJitterPeriod(float scale) {
    constexpr double kMax = std::numeric_limits<uint32_t>::max();
    return static_cast<uint32_t>(std::min(std::ceil(16 * std::pow(double{scale}, 2)), kMax));
}
