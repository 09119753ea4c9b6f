/*
 * Converts between doubles and codes with a five-bit exponent by taking their bit patterns apart.
 * The mantissa width alone selects the kind: 10 bits bring a sign, other widths none. Both
 * directions treat the mantissa as a whole number scaled by a power of two.
 */
#include <Anvil/vSmallFloat.h>

#include <algorithm>
#include <bit>
#include <cmath>
#include <limits>

namespace {

constexpr uint32_t kHalfMantissaBits = 10;
constexpr uint32_t kSignBit = 0x8000;
constexpr uint32_t kLargestExponent = 31;
constexpr int kSmallestPower = -14;

// 2 to a power in the range of normal numbers.
double PowerOfTwo(int power) {
    return std::bit_cast<double>(static_cast<uint64_t>(1023 + power) << 52);
}

// A set sign bit would spoil the exponent; zero gives -1023, which Encode raises to
// kSmallestPower.
int GetPower(double positive) {
    return static_cast<int>(std::bit_cast<uint64_t>(positive) >> 52) - 1023;
}

}  // namespace

double vSmallFloat::Decode(uint32_t bits, uint32_t mantissaBits) {
    const double sign = mantissaBits == kHalfMantissaBits && (bits & kSignBit) != 0 ? -1.0 : 1.0;
    const uint32_t one = 1u << mantissaBits;
    const uint32_t mantissa = bits & (one - 1);
    const uint32_t exponent = (bits >> mantissaBits) & kLargestExponent;
    if (exponent == kLargestExponent) {
        return mantissa != 0 ? std::numeric_limits<double>::quiet_NaN()
                             : sign * std::numeric_limits<double>::infinity();
    }
    // Exponents 0 and 1 share a power, as only the implicit one differs: 0x3C00 gives 1024 * 2^-10
    // = 1.
    const int power = std::max(static_cast<int>(exponent), 1) - 15 - static_cast<int>(mantissaBits);
    return sign * (exponent != 0 ? one + mantissa : mantissa) * PowerOfTwo(power);
}

uint32_t vSmallFloat::Encode(double value, uint32_t mantissaBits) {
    const bool isSigned = mantissaBits == kHalfMantissaBits;
    const uint32_t infinity = kLargestExponent << mantissaBits;
    if (std::isnan(value)) {
        return infinity | 1u << (mantissaBits - 1);
    }
    if (!isSigned && value <= 0.0) {
        return 0;
    }
    const uint32_t sign = std::signbit(value) ? kSignBit : 0;
    const double magnitude = std::fabs(value);
    uint32_t code = infinity;
    if (magnitude < 65536.0) {
        const int power = std::max(GetPower(magnitude), kSmallestPower);
        // Includes the leading one, which adds 1 to the exponent field: 1.0 gives (14 << 10) +
        // 1024 = 0x3C00. Below 2^-14 it is missing, so the field stays 0.
        const double mantissa =
            std::nearbyint(magnitude * PowerOfTwo(static_cast<int>(mantissaBits) - power));
        // A mantissa that rounds up to the next power of two carries into the exponent by itself.
        code =
            (static_cast<uint32_t>(power - kSmallestPower) << mantissaBits) + static_cast<uint32_t>(mantissa);
    }
    // Rounding can reach infinity too: 65535 with 6 bits gives (29 << 6) + 128 = 1984, lowered to
    // 1983.
    if (!isSigned && code >= infinity && std::isfinite(value)) {
        code = infinity - 1;
    }
    return sign | code;
}
