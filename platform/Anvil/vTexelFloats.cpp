/*
 * Gives each uncompressed format functions that read and write texels as floats, singly, in rows
 * or split into channels. GetAccess chooses them: common formats have their own conversions, the
 * others go through vTexelCodec one texel at a time. The row functions are loops around the single
 * ones, so all forms of a format agree. MakeTable collects the choices in kAccess at compile time,
 * and the getters look up a pointer there. The sRGB table is built at run time, on first use.
 */
#include <Anvil/vTexelCodec.h>
#include <Anvil/vTexelFloats.h>
#include <Bedrock/KelWideLoop.h>

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>
#include <utility>

namespace {

using Format = vTextureFormat;
using Float4 = vTexelFloats::Float4;

// Any format, through the exact codec.
template <Format::Type format>
Float4 DecodeAny(const uint8_t* bytes) {
    vTexel texel;
    vTexelCodec::Decode(format, bytes, 1, &texel);
    return {static_cast<float>(texel[0]), static_cast<float>(texel[1]), static_cast<float>(texel[2]),
            static_cast<float>(texel[3])};
}

template <Format::Type format>
void EncodeAny(const Float4& color, uint8_t* bytes) {
    const vTexel texel = {color[0], color[1], color[2], color[3]};
    vTexelCodec::Encode(format, &texel, 1, bytes);
}

// The comparisons are written so that a NaN becomes 0.
uint8_t ToByte(float value) {
    return static_cast<uint8_t>((value > 0.0f ? std::min(value, 1.0f) : 0.0f) * 255.0f + 0.5f);
}

// red, blue: where they lie in the texel.
template <int red, int blue, bool hasAlpha = true>
Float4 DecodeBytes(const uint8_t* bytes) {
    constexpr float kScale = 1.0f / 255.0f;
    // Without alpha the fourth byte is already the next texel's, or lies behind the last one, so
    // it isn't read.
    return {bytes[red] * kScale, bytes[1] * kScale, bytes[blue] * kScale,
            hasAlpha ? bytes[3] * kScale : 1.0f};
}

template <int red, int blue, bool hasAlpha = true>
void EncodeBytes(const Float4& color, uint8_t* bytes) {
    bytes[red] = ToByte(color[0]);
    bytes[1] = ToByte(color[1]);
    bytes[blue] = ToByte(color[2]);
    if constexpr (hasAlpha) {
        bytes[3] = ToByte(color[3]);
    }
}

// The codes of sRGB and where in linear light the next one begins.
struct SRGBTable {
    // A power of two, so that scaling a float by it is exact. A step of 1/4096 is also smaller
    // than the narrowest distance between entries of m_Next, 1 / 255 / 12.92 or about 0.0003, so
    // at most one of them lies within it.
    static constexpr uint32_t kGuesses = 4096;

    SRGBTable() {
        for (uint32_t i = 0; i < m_Linear.size(); ++i) {
            m_Linear[i] = static_cast<float>(ToLinear(i / 255.0));
            // A code ends halfway to the next one on the curve, not in linear light. The last
            // entry lies above 1, the largest value looked up, and so ends both searches.
            m_Next[i] = i < 255 ? static_cast<float>(ToLinear((i + 0.5) / 255.0)) : 2.0f;
        }
        // Not reset in the loop: the starts of the steps rise, so the search goes on from the last
        // code.
        uint32_t code = 0;
        for (uint32_t i = 0; i < kGuesses; ++i) {
            while (m_Next[code] <= static_cast<float>(i) / kGuesses) {
                ++code;
            }
            m_Guesses[i] = static_cast<uint8_t>(code);
        }
    }

    static double ToLinear(double value) {
        return value <= 0.04045 ? value / 12.92 : std::pow((value + 0.055) / 1.055, 2.4);
    }

    uint8_t Encode(float value) const {
        const float limited = value > 0.0f ? std::min(value, 1.0f) : 0.0f;
        // The guess is the code at the start of the step, so it is never too high and going up is
        // enough. For 0.0002 the step is 0 and the guess 0; m_Next[0] is about 0.00015, so the
        // code becomes 1. A value of 1 would give step 4096, hence the limit.
        uint32_t code = m_Guesses[std::min(static_cast<uint32_t>(limited * kGuesses), kGuesses - 1)];
        while (m_Next[code] <= limited) {
            ++code;
        }
        return static_cast<uint8_t>(code);
    }

    std::array<float, 256> m_Linear;
    std::array<float, 256> m_Next;
    std::array<uint8_t, kGuesses> m_Guesses;
};

const SRGBTable& GetSRGBTable() {
    static const SRGBTable s_Table;
    return s_Table;
}

Float4 DecodeSRGB(const uint8_t* bytes) {
    const SRGBTable& table = GetSRGBTable();
    return {table.m_Linear[bytes[0]], table.m_Linear[bytes[1]], table.m_Linear[bytes[2]], bytes[3] / 255.0f};
}

void EncodeSRGB(const Float4& color, uint8_t* bytes) {
    const SRGBTable& table = GetSRGBTable();
    for (int c = 0; c < 3; ++c) {
        bytes[c] = table.Encode(color[c]);
    }
    bytes[3] = ToByte(color[3]);
}

// Half floats by their bits: exponents are moved by a multiplication, which also makes the smallest ones
// right.
float FromHalf(uint32_t half) {
    // The shifted exponent is still biased by 15 but read with 127, which makes the number 2^112
    // too small. 0x3C00 becomes 2^-112 and then 1; the smallest half, 0x0001, becomes 2^-136 as a
    // denormal float and then 2^-24. Denormals must not be flushed to zero for this.
    const float magnitude = std::bit_cast<float>((half & 0x7FFF) << 13) * 0x1p112f;
    // Infinity and NaN come out of the multiplication as finite numbers, so their exponent is set
    // again; the mantissa of a NaN stays.
    const uint32_t special = (half & 0x7C00) == 0x7C00 ? 0x7F800000 : 0;
    return std::bit_cast<float>(std::bit_cast<uint32_t>(magnitude) | special | (half & 0x8000) << 16);
}

uint16_t ToHalf(float value) {
    constexpr uint32_t kInfinity = 0x7F800000;
    const uint32_t bits = std::bit_cast<uint32_t>(value);
    const uint32_t magnitude = bits & 0x7FFFFFFF;
    uint32_t half;
    if (magnitude > kInfinity) {
        return 0x7E00;
    }
    // Values from 65520 up to here also end as infinity, by rounding in the last branch. Below
    // 2^-14 the sum with 0.5 works because floats from 0.5 to 1 are 2^-24 apart, the step of small
    // halfs: 2^-15 gives 512.
    if (magnitude >= std::bit_cast<uint32_t>(65536.0f)) {
        half = 0x7C00;
    } else if (magnitude < std::bit_cast<uint32_t>(0x1p-14f)) {
        // The sum rounds to the last bit that a small half float has.
        half =
            std::bit_cast<uint32_t>(std::bit_cast<float>(magnitude) + 0.5f) - std::bit_cast<uint32_t>(0.5f);
    } else {
        constexpr uint32_t kExponents = (127u - 15u) << 23;
        // Rounds to the nearest, ties to even: half a step, 0x1000, carries when the lowest kept
        // bit is 1. A carry may run into the exponent, which is right: 65520 goes from the largest
        // finite half to 0x7C00, infinity.
        half = (magnitude - kExponents + 0xFFF + (magnitude >> 13 & 1)) >> 13;
    }
    return static_cast<uint16_t>(half | (bits >> 16 & 0x8000));
}

Float4 DecodeHalfs(const uint8_t* bytes) {
    std::array<uint16_t, 4> halfs;
    std::memcpy(halfs.data(), bytes, sizeof(halfs));
    return {FromHalf(halfs[0]), FromHalf(halfs[1]), FromHalf(halfs[2]), FromHalf(halfs[3])};
}

void EncodeHalfs(const Float4& color, uint8_t* bytes) {
    const std::array<uint16_t, 4> halfs = {ToHalf(color[0]), ToHalf(color[1]), ToHalf(color[2]),
                                           ToHalf(color[3])};
    std::memcpy(bytes, halfs.data(), sizeof(halfs));
}

Float4 DecodeFloats(const uint8_t* bytes) {
    Float4 color;
    std::memcpy(color.data(), bytes, sizeof(color));
    return color;
}

void EncodeFloats(const Float4& color, uint8_t* bytes) {
    std::memcpy(bytes, color.data(), sizeof(color));
}

Float4 DecodeDepth(const uint8_t* bytes) {
    uint32_t word;
    std::memcpy(&word, bytes, sizeof(word));
    const auto depth = static_cast<int32_t>(word & 0xFFFFFF);  // signed ones are converted faster
    // Dividing as double and rounding once to float gives the same depth as DecodeAny would.
    return {static_cast<float>(depth / double{0xFFFFFF}), static_cast<float>(word >> 24), 0, 1};
}

struct Access {
    vTexelFloats::Decode m_Decode;
    vTexelFloats::Encode m_Encode;
    vTexelFloats::DecodeRow m_DecodeRow;
    vTexelFloats::DecodeChannels m_DecodeChannels;
    vTexelFloats::EncodeRow m_EncodeRow;
};

template <vTexelFloats::Decode decode, size_t size>
void DecodeAll(const uint8_t* texels, size_t count, Float4* colors) {
    for (size_t i = 0; i < count; ++i) {
        colors[i] = decode(texels + i * size);
    }
}

template <vTexelFloats::Decode decode, size_t size>
void DecodeChannels(const uint8_t* texels, size_t count, const std::array<float*, 4>& colors) {
    // __restrict promises that the four arrays don't overlap, which the caller has to keep; each
    // needs room for count floats.
    KelRunWideLoop(
        [](const uint8_t* bytes, size_t end, float* __restrict red, float* __restrict green,
           float* __restrict blue, float* __restrict alpha) {
            for (size_t i = 0; i < end; ++i) {
                const Float4 color = decode(bytes + i * size);
                red[i] = color[0];
                green[i] = color[1];
                blue[i] = color[2];
                alpha[i] = color[3];
            }
        },
        texels, count, colors[0], colors[1], colors[2], colors[3]);
}

template <vTexelFloats::Encode encode, size_t size>
void EncodeAll(const Float4* colors, size_t count, uint8_t* texels) {
    for (size_t i = 0; i < count; ++i) {
        encode(colors[i], texels + i * size);
    }
}

template <vTexelFloats::Decode decode, vTexelFloats::Encode encode, size_t size>
constexpr Access MakeAccess() {
    return {decode, encode, DecodeAll<decode, size>, DecodeChannels<decode, size>, EncodeAll<encode, size>};
}

template <Format::Type format>
constexpr Access GetAccess() {
    constexpr Format::Info info = Format::GetInfo(format);
    if (info.m_Bytes == 0 || info.IsBlockCompressed()) {
        return {};
    }
    switch (format) {
        case Format::RGB8:
            return MakeAccess<DecodeBytes<0, 2, false>, EncodeBytes<0, 2, false>, info.m_Bytes>();
        case Format::BGR8:
            return MakeAccess<DecodeBytes<2, 0, false>, EncodeBytes<2, 0, false>, info.m_Bytes>();
        case Format::RGBA8:
            return MakeAccess<DecodeBytes<0, 2>, EncodeBytes<0, 2>, info.m_Bytes>();
        case Format::BGRA8:
            return MakeAccess<DecodeBytes<2, 0>, EncodeBytes<2, 0>, info.m_Bytes>();
        case Format::RGBA8_SRGB:
            return MakeAccess<DecodeSRGB, EncodeSRGB, info.m_Bytes>();
        case Format::RGBA16F:
            return MakeAccess<DecodeHalfs, EncodeHalfs, info.m_Bytes>();
        case Format::RGBA32F:
            return MakeAccess<DecodeFloats, EncodeFloats, info.m_Bytes>();
        case Format::D24_S8:
            return MakeAccess<DecodeDepth, EncodeAny<format>, info.m_Bytes>();
        default:
            return MakeAccess<DecodeAny<format>, EncodeAny<format>, info.m_Bytes>();
    }
}

template <size_t... codes>
constexpr std::array<Access, sizeof...(codes)> MakeTable(std::index_sequence<codes...>) {
    // An entry's position is the number of its format, which is how the getters index the table.
    return {GetAccess<static_cast<Format::Type>(codes)>()...};
}

constexpr auto kAccess = MakeTable(std::make_index_sequence<vTextureFormat::kInfos.size()>());

}  // namespace

vTexelFloats::Decode vTexelFloats::GetDecode(vTextureFormat::Type format) {
    // Numbers behind the table are treated as None, so they give null instead of reading past its
    // end. The other getters do the same.
    return kAccess[format < kAccess.size() ? format : Format::None].m_Decode;
}

vTexelFloats::Encode vTexelFloats::GetEncode(vTextureFormat::Type format) {
    return kAccess[format < kAccess.size() ? format : Format::None].m_Encode;
}

vTexelFloats::DecodeRow vTexelFloats::GetDecodeRow(vTextureFormat::Type format) {
    return kAccess[format < kAccess.size() ? format : Format::None].m_DecodeRow;
}

vTexelFloats::DecodeChannels vTexelFloats::GetDecodeChannels(vTextureFormat::Type format) {
    return kAccess[format < kAccess.size() ? format : Format::None].m_DecodeChannels;
}

vTexelFloats::EncodeRow vTexelFloats::GetEncodeRow(vTextureFormat::Type format) {
    return kAccess[format < kAccess.size() ? format : Format::None].m_EncodeRow;
}
