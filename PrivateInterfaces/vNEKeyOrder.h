#pragma once
#include <algorithm>
#include <cmath>
#include <compare>
#include <concepts>
#include <cstdint>
#include <ranges>
#include <span>

// How floating-point values and lists of indices are compared in the keys of ordered maps. The language's own
// comparison of floats is no order once a NaN is among them, and would corrupt such a map.

// A NaN equals a NaN and comes after all numbers.
template <std::floating_point T>
constexpr std::weak_ordering vNECompareKeyValues(T a, T b) {
    if (a < b) {
        return std::weak_ordering::less;
    }
    if (a > b) {
        return std::weak_ordering::greater;
    }
    return a == b ? std::weak_ordering::equivalent : std::isnan(a) <=> std::isnan(b);
}

// Value by value; the first difference decides.
template <std::ranges::contiguous_range Range>
constexpr std::weak_ordering vNECompareKeyValues(const Range& a, const Range& b) {
    return std::lexicographical_compare_three_way(std::ranges::begin(a), std::ranges::end(a),
                                                  std::ranges::begin(b), std::ranges::end(b),
                                                  [](auto x, auto y) { return vNECompareKeyValues(x, y); });
}

// Lists of one length that end at their first -1; what stands behind it doesn't count.
constexpr std::weak_ordering vNECompareKeyIndices(std::span<const int32_t> a, std::span<const int32_t> b) {
    for (size_t i = 0; i < a.size(); ++i) {
        if (a[i] != b[i]) {
            return a[i] <=> b[i];
        }
        if (a[i] == -1) {
            break;
        }
    }
    return std::weak_ordering::equivalent;
}
