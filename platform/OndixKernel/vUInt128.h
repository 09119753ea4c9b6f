#pragma once

#include <compare>
#include <cstdint>

namespace ONK {

// 128-bit number for sort keys and sequence numbers, ordered by its high half first.
struct vUInt128 {
    uint64_t high = 0;
    uint64_t low = 0;

    constexpr auto operator<=>(const vUInt128&) const = default;

    constexpr vUInt128& operator++() {
        if (++low == 0) {
            ++high;
        }
        return *this;
    }
    constexpr vUInt128 operator++(int) {
        const vUInt128 before = *this;
        ++*this;
        return before;
    }
};

}  // namespace ONK
