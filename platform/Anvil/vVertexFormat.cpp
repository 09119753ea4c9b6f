/*
 * Turns the stored numbers of a vertex attribute into floats through a constant table indexed by
 * the layout's format number. Find checks the number against the table and returns a pointer into
 * it, which nobody has to free. The entry's reader then copies the packed components out of the
 * bytes and passes each through ToFloat.
 */
#include <Anvil/vSmallFloat.h>
#include <Anvil/vVertexFormat.h>

#include <algorithm>
#include <cstring>
#include <iterator>
#include <limits>
#include <type_traits>

namespace {

using Float4 = std::array<float, 4>;

// A type of its own, because a plain uint16_t would be read as an integer. It must stay two bytes
// large: Read copies raw bytes over it and kFormat derives m_Size from it.
struct Half {
    uint16_t m_Bits;
};

template <class T, bool isFraction>
float ToFloat(T value) {
    if constexpr (std::is_same_v<T, Half>) {
        return static_cast<float>(vSmallFloat::Decode(value.m_Bits, 10));
    } else if constexpr (isFraction) {
        // For int8_t, 127 gives 1 and -128 gives -1.008, which the clamp raises to -1.
        return std::max(static_cast<float>(value) / std::numeric_limits<T>::max(), -1.0f);
    } else {
        return static_cast<float>(value);
    }
}

template <class T, size_t components, bool isFraction>
void Read(const uint8_t* bytes, Float4& value) {
    T values[components];
    // Copied rather than cast, since an attribute may start at an unaligned address.
    std::memcpy(values, bytes, sizeof(values));
    for (size_t i = 0; i < components; ++i) {
        value[i] = ToFloat<T, isFraction>(values[i]);
    }
}

template <class T, size_t components, bool isFraction = false>
constexpr vVertexFormat kFormat = {Read<T, components, isFraction>, components, sizeof(T) * components};

// By the numbers that layouts have.
constexpr vVertexFormat kFormats[] = {
    kFormat<float, 1>,          kFormat<float, 2>,          kFormat<float, 3>,
    kFormat<float, 4>,          kFormat<Half, 1>,           kFormat<Half, 2>,
    kFormat<Half, 4>,           kFormat<double, 1>,         kFormat<double, 2>,
    kFormat<double, 3>,         kFormat<double, 4>,         kFormat<int8_t, 4>,
    kFormat<uint8_t, 4>,        kFormat<int8_t, 4, true>,   kFormat<uint8_t, 4, true>,
    kFormat<int16_t, 2>,        kFormat<int16_t, 4>,        kFormat<uint16_t, 2>,
    kFormat<uint16_t, 4>,       kFormat<int16_t, 2, true>,  kFormat<int16_t, 4, true>,
    kFormat<uint16_t, 2, true>, kFormat<uint16_t, 4, true>, kFormat<int32_t, 1>,
    kFormat<int32_t, 2>,        kFormat<int32_t, 3>,        kFormat<int32_t, 4>,
    kFormat<uint32_t, 1>,       kFormat<uint32_t, 2>,       kFormat<uint32_t, 3>,
    kFormat<uint32_t, 4>,
};

}  // namespace

// The position in the table is the format number, 0 to 30, so an entry inserted in the middle
// would renumber those after it.
const vVertexFormat* vVertexFormat::Find(uint32_t format) {
    return format < std::size(kFormats) ? &kFormats[format] : nullptr;
}
