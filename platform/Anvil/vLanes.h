#pragma once
#include <array>
#include <bit>
#include <cstdint>
#include <cstring>

// Four values at once, in registers that every processor has: the results are the same everywhere. Plain
// operators work on all four; a comparison gives -1 where it holds.
namespace vLanes {

using Floats [[gnu::vector_size(16)]] = float;
using Ints [[gnu::vector_size(16)]] = int32_t;

template <class To, class From>
To Convert(const From& values) {
    return __builtin_convertvector(values, To);
}

inline Floats Splat(float value) {
    return Floats{value, value, value, value};
}

inline Floats Min(const Floats& a, const Floats& b) {
    return a < b ? a : b;
}

inline Floats Max(const Floats& a, const Floats& b) {
    return a > b ? a : b;
}

inline bool IsAll(const Ints& condition) {
    const auto halves = std::bit_cast<std::array<int64_t, 2>>(condition);
    return (halves[0] & halves[1]) == -1;
}

// The first `count` of four; 0 behind them.
inline Floats Load(const float* values, uint32_t count) {
    if (count >= 4) {
        Floats loaded;
        std::memcpy(&loaded, values, sizeof(loaded));
        return loaded;
    }
    return Floats{values[0], count > 1 ? values[1] : 0, count > 2 ? values[2] : 0, 0};
}

inline void Store(const Floats& from, float* values, uint32_t count) {
    if (count >= 4) {
        std::memcpy(values, &from, sizeof(from));
        return;
    }
    values[0] = from[0];
    if (count > 1) {
        values[1] = from[1];
    }
    if (count > 2) {
        values[2] = from[2];
    }
}

// The first values of all, the second ones, ...: so four colours become channels.
inline std::array<Floats, 4> Transpose(const std::array<Floats, 4>& rows) {
    const Floats low01 = __builtin_shufflevector(rows[0], rows[1], 0, 4, 1, 5);
    const Floats high01 = __builtin_shufflevector(rows[0], rows[1], 2, 6, 3, 7);
    const Floats low23 = __builtin_shufflevector(rows[2], rows[3], 0, 4, 1, 5);
    const Floats high23 = __builtin_shufflevector(rows[2], rows[3], 2, 6, 3, 7);
    return {__builtin_shufflevector(low01, low23, 0, 1, 4, 5),
            __builtin_shufflevector(low01, low23, 2, 3, 6, 7),
            __builtin_shufflevector(high01, high23, 0, 1, 4, 5),
            __builtin_shufflevector(high01, high23, 2, 3, 6, 7)};
}

}  // namespace vLanes
