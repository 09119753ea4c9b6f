#pragma once
#include <algorithm>
#include <array>
#include <cmath>
#include <compare>
#include <concepts>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <ranges>
#include <span>

// How the keys of ordered maps are compared. The language's own comparison of floats is no order once a NaN
// is among them, and would corrupt such a map.

template <class T>
constexpr std::weak_ordering vNECompareKeyValues(const T& a, const T& b) {
    if constexpr (std::floating_point<T>) {  // a NaN equals a NaN and comes after all numbers
        return a < b    ? std::weak_ordering::less
               : a > b  ? std::weak_ordering::greater
               : a == b ? std::weak_ordering::equivalent
                        : std::isnan(a) <=> std::isnan(b);
    } else if constexpr (std::ranges::contiguous_range<T>) {
        return std::lexicographical_compare_three_way(
            std::ranges::begin(a), std::ranges::end(a), std::ranges::begin(b), std::ranges::end(b),
            [](const auto& x, const auto& y) { return vNECompareKeyValues(x, y); });
    } else {
        return std::compare_three_way()(a, b);
    }
}

// The first member that differs decides: those that differ most often stand first. Each is a pointer to a
// member, or a function that makes of a key what is compared.
template <class Key, class... Members>
constexpr std::weak_ordering vNECompareKeys(const Key& a, const Key& b, const Members&... members) {
    std::weak_ordering order = std::weak_ordering::equivalent;
    static_cast<void>(
        ((order = vNECompareKeyValues(std::invoke(members, a), std::invoke(members, b)), order != 0) || ...));
    return order;
}

// A list that ends at its first -1; what stands behind it doesn't count.
template <class Key, size_t Count>
constexpr auto vNEKeyIndices(std::array<int32_t, Count> Key::*member) {
    return [member](const Key& key) {
        const std::array<int32_t, Count>& indices = key.*member;
        return std::span(indices.begin(), std::ranges::find(indices, -1));
    };
}
