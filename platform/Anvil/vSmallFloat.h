#pragma once
#include <cstdint>

// Floating-point numbers of 16, 11 and 10 bits: a five-bit exponent and 10, 6 or 5 bits of mantissa. Only the
// longest kind has a sign.
class vSmallFloat {
public:
    static double Decode(uint32_t bits, uint32_t mantissaBits);
    // Rounds to the nearest, ties to even. Too large numbers become infinite, in the kinds without sign the
    // largest one; there negative numbers become 0.
    static uint32_t Encode(double value, uint32_t mantissaBits);
};
