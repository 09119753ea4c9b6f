/*
 * Decodes single texels of the BC1 to BC5 formats to four floats. GetDecode picks the function for
 * a format, which then takes the start of a block and a place in it, and keeps nothing between
 * calls. Colours are first unpacked to 8-bit channels and then go through the decoder of RGBA8 or
 * RGBA8_SRGB, the only difference between the two variants of a format. Separately stored channels
 * become floats directly.
 */
#include <Anvil/vTexelBlocks.h>

#include <algorithm>
#include <cstring>
#include <limits>
#include <type_traits>

namespace {

using Format = vTextureFormat;
using Float4 = vTexelFloats::Float4;

constexpr uint32_t kSide = vTexelBlocks::kSide;

struct Bytes {
    uint8_t m_Channels[4];
};

// The upper bits are repeated in the free lower ones, so that the range is filled: red 31 gives
// 248 | 7 = 255, and 16 gives 128 | 4 = 132.
Bytes FromWord(uint32_t word) {
    const uint32_t red = word >> 11 & 31;
    const uint32_t green = word >> 5 & 63;
    const uint32_t blue = word & 31;
    return {{static_cast<uint8_t>(red << 3 | red >> 2), static_cast<uint8_t>(green << 2 | green >> 4),
             static_cast<uint8_t>(blue << 3 | blue >> 2), 255}};
}

Bytes Mix(const Bytes& a, const Bytes& b, uint32_t shareOfB, uint32_t whole) {
    Bytes mixed;
    for (size_t c = 0; c < 4; ++c) {
        // Half of the whole is added to round to the nearest: a third of the way from 0 to 255 is
        // 256 / 3 = 85.
        mixed.m_Channels[c] = static_cast<uint8_t>(
            (a.m_Channels[c] * (whole - shareOfB) + b.m_Channels[c] * shareOfB + whole / 2) / whole);
    }
    return mixed;
}

// Two colours and for each texel one of four steps between them. Where a block may say so by the order of its
// colours, the fourth is no colour at all.
Bytes DecodeColor(const uint8_t* block, uint32_t x, uint32_t y, bool mayBeEmpty) {
    uint16_t words[2];
    std::memcpy(words, block, sizeof(words));
    const Bytes first = FromWord(words[0]);
    const Bytes second = FromWord(words[1]);
    // Each row has one byte, with its first texel in the lowest bits: x = 2 reads bits 4 and 5.
    const uint32_t step = block[4 + y] >> (2 * x) & 3;
    if (step < 2) {
        return step == 0 ? first : second;
    }
    // Here step 3 has alpha 0 as well, while all other results have 255.
    if (mayBeEmpty && words[0] <= words[1]) {
        return step == 2 ? Mix(first, second, 1, 2) : Bytes{};
    }
    // Step 2 takes one third of the second colour, step 3 two thirds.
    return Mix(first, second, step - 1, 3);
}

// One channel: two values, and for each texel one of eight steps. T: how they are stored.
template <class T>
float DecodeChannel(const uint8_t* block, uint32_t x, uint32_t y) {
    constexpr float kLargest = std::numeric_limits<T>::max();
    const auto first = static_cast<T>(block[0]);
    const auto second = static_cast<T>(block[1]);
    uint64_t steps = 0;
    // Sixteen steps of 3 bits fill these 6 bytes; the upper two of the integer stay 0. The texel
    // at x = 1, y = 2 is number 9 and starts at bit 27.
    std::memcpy(&steps, block + 2, 6);
    const auto step = static_cast<uint32_t>(steps >> (3 * (y * kSide + x)) & 7);
    // Signed values reach -128, which would give less than -1; so -128 and -127 mean the same.
    const float from = std::max(first / kLargest, -1.0f);
    const float to = std::max(second / kLargest, -1.0f);
    if (step < 2) {
        return step == 0 ? from : to;
    }
    // The stored integers are compared, as -128 and -127 are equal once they are floats. In this
    // order steps 2 to 7 are sevenths of the way; otherwise 2 to 5 are fifths, and 6 and 7 are the
    // ends of the range.
    if (first > second) {
        return from + (to - from) * static_cast<float>(step - 1) / 7;
    }
    if (step > 5) {
        return step == 7 ? 1.0f : std::is_signed_v<T> ? -1.0f : 0.0f;
    }
    return from + (to - from) * static_cast<float>(step - 1) / 5;
}

template <Format::Type bytes>
Float4 DecodeBC1(const uint8_t* block, uint32_t x, uint32_t y) {
    return vTexelFloats::GetDecode(bytes)(DecodeColor(block, x, y, true).m_Channels);
}

template <Format::Type bytes>
Float4 DecodeBC2(const uint8_t* block, uint32_t x, uint32_t y) {
    Float4 color = vTexelFloats::GetDecode(bytes)(DecodeColor(block + 8, x, y, false).m_Channels);
    // Four bits a texel, two bytes a row: x = 3, y = 1 reads the upper half of byte 3.
    color[3] = static_cast<float>(block[2 * y + x / 2] >> (4 * (x % 2)) & 15) / 15;
    return color;
}

template <Format::Type bytes>
Float4 DecodeBC3(const uint8_t* block, uint32_t x, uint32_t y) {
    Float4 color = vTexelFloats::GetDecode(bytes)(DecodeColor(block + 8, x, y, false).m_Channels);
    // Set after the colour is decoded, so that alpha stays linear in the sRGB variant too.
    color[3] = DecodeChannel<uint8_t>(block, x, y);
    return color;
}

template <class T>
Float4 DecodeBC4(const uint8_t* block, uint32_t x, uint32_t y) {
    return {DecodeChannel<T>(block, x, y), 0, 0, 1};
}

template <class T>
Float4 DecodeBC5(const uint8_t* block, uint32_t x, uint32_t y) {
    return {DecodeChannel<T>(block, x, y), DecodeChannel<T>(block + 8, x, y), 0, 1};
}

}  // namespace

vTexelBlocks::Decode vTexelBlocks::GetDecode(vTextureFormat::Type format) {
    switch (format) {
        case Format::BC1:
            return DecodeBC1<Format::RGBA8>;
        case Format::BC1_SRGB:
            return DecodeBC1<Format::RGBA8_SRGB>;
        case Format::BC2:
            return DecodeBC2<Format::RGBA8>;
        case Format::BC2_SRGB:
            return DecodeBC2<Format::RGBA8_SRGB>;
        case Format::BC3:
            return DecodeBC3<Format::RGBA8>;
        case Format::BC3_SRGB:
            return DecodeBC3<Format::RGBA8_SRGB>;
        case Format::BC4:
            return DecodeBC4<uint8_t>;
        case Format::BC4S:
            return DecodeBC4<int8_t>;
        case Format::BC5:
            return DecodeBC5<uint8_t>;
        case Format::BC5S:
            return DecodeBC5<int8_t>;
        default:
            return nullptr;
    }
}
