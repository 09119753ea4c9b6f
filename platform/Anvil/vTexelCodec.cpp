/*
 * Turns raw bytes of uncompressed texels into four doubles and back, a run of texels at a time.
 * Decode and Encode pack their arguments into a Reader or Writer and hand it to RunByEncoding,
 * which picks a component kind and size and lets Run loop over the texels. Encodings that it
 * doesn't take are handled texel by texel as one 64-bit word by DecodeWord and EncodeWord. The two
 * directions mirror each other, so a change to a layout or scale has to be made in both. Apart
 * from a table of sRGB values, nothing is kept between calls.
 */
#include <Anvil/vSmallFloat.h>
#include <Anvil/vTexelCodec.h>

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>
#include <limits>
#include <type_traits>

namespace {

using Format = vTextureFormat;

constexpr vTexel kEmptyTexel = {0.0, 0.0, 0.0, 1.0};

// The integer of T nearest to the value.
template <class T>
T ToInteger(double value) {
    // Has to come before the clamp, which passes a NaN on, and converting a NaN to an integer is
    // undefined.
    if (std::isnan(value)) {
        return 0;
    }
    constexpr double kLowest = std::numeric_limits<T>::lowest();
    constexpr double kLargest = std::numeric_limits<T>::max();
    // Limiting first keeps the conversion within T. Halves go up, also below zero: 2.5 becomes 3
    // and -2.5 becomes -2.
    return static_cast<T>(std::floor(std::clamp(value, kLowest, kLargest) + 0.5));
}

uint32_t ToFraction(double value, uint32_t largest) {
    return std::isnan(value) ? 0 : static_cast<uint32_t>(std::clamp(value, 0.0, 1.0) * largest + 0.5);
}

double ToLinear(double value) {
    return value <= 0.04045 ? value / 12.92 : std::pow((value + 0.055) / 1.055, 2.4);
}

double ToSRGB(double value) {
    // Negative values take the straight part, so pow gets no negative base; ToFraction then limits
    // them to 0.
    return value <= 0.0031308 ? value * 12.92 : 1.055 * std::pow(value, 1.0 / 2.4) - 0.055;
}

const std::array<double, 256>& GetLinearValues() {
    static const std::array<double, 256> s_Values = [] {
        std::array<double, 256> values;
        for (size_t i = 0; i < values.size(); ++i) {
            values[i] = ToLinear(static_cast<double>(i) / 255.0);
        }
        return values;
    }();
    return s_Values;
}

// How a component of type T stands for a number: one Decode and one Encode each.
template <class T>
struct Fraction {
    using Stored = T;
    static double Decode(T value, uint32_t) {
        // The lowest signed code and its neighbour both stand for -1.
        return std::max(static_cast<double>(value) / std::numeric_limits<T>::max(), -1.0);
    }
    // For int8_t a 1 becomes 127 and a -1 becomes -127, so the code -128 is read but never
    // written.
    static T Encode(double value, uint32_t) {
        constexpr double kLowest = std::is_signed_v<T> ? -1.0 : 0.0;
        return std::isnan(value)
                   ? 0
                   : ToInteger<T>(std::clamp(value, kLowest, 1.0) * std::numeric_limits<T>::max());
    }
};

template <class T>
struct Integer {
    using Stored = T;
    static double Decode(T value, uint32_t) { return value; }
    static T Encode(double value, uint32_t) { return ToInteger<T>(value); }
};

struct SRGB {
    using Stored = uint8_t;
    // The component is the place in the texel, not in the bytes, so alpha is found in any order;
    // it is stored without the curve.
    static constexpr uint32_t kAlpha = 3;

    static double Decode(uint8_t value, uint32_t component) {
        return component == kAlpha ? value / 255.0 : GetLinearValues()[value];
    }
    static uint8_t Encode(double value, uint32_t component) {
        return static_cast<uint8_t>(ToFraction(component == kAlpha ? value : ToSRGB(value), 255));
    }
};

struct Half {
    using Stored = uint16_t;
    static double Decode(uint16_t value, uint32_t) { return vSmallFloat::Decode(value, 10); }
    static uint16_t Encode(double value, uint32_t) {
        return static_cast<uint16_t>(vSmallFloat::Encode(value, 10));
    }
};

struct Float {
    using Stored = float;
    static double Decode(float value, uint32_t) { return value; }
    static float Encode(double value, uint32_t) { return static_cast<float>(value); }
};

// Where each component of a format belongs in a texel.
std::array<uint32_t, 4> GetOrder(Format::Type format) {
    switch (format) {
        case Format::A8:
            // Byte 0 goes to alpha, so red, green and blue keep the zeros of kEmptyTexel.
            return {3};
        case Format::BGR8:
        case Format::BGRA8:
            return {2, 1, 0, 3};
        default:
            return {0, 1, 2, 3};
    }
}

// A run of texels to read or write, and the one function that either does by the kind of the components.
struct Reader {
    Format::Type m_Format;
    const uint8_t* m_Bytes;
    size_t m_Count;
    vTexel* m_Texels;

    template <class Component>
    void Run() const {
        const uint32_t components = Format::GetInfo(m_Format).m_Components;
        const auto order = GetOrder(m_Format);
        const uint8_t* bytes = m_Bytes;
        for (size_t i = 0; i < m_Count; ++i) {
            m_Texels[i] = kEmptyTexel;
            // The pointer moves on with each component, so texels must follow each other without
            // gaps. The copy through memcpy allows any alignment.
            for (uint32_t c = 0; c < components; ++c, bytes += sizeof(typename Component::Stored)) {
                typename Component::Stored value;
                std::memcpy(&value, bytes, sizeof(value));
                m_Texels[i][order[c]] = Component::Decode(value, order[c]);
            }
        }
    }
};

struct Writer {
    Format::Type m_Format;
    const vTexel* m_Texels;
    size_t m_Count;
    uint8_t* m_Bytes;

    template <class Component>
    void Run() const {
        const uint32_t components = Format::GetInfo(m_Format).m_Components;
        const auto order = GetOrder(m_Format);
        uint8_t* bytes = m_Bytes;
        for (size_t i = 0; i < m_Count; ++i) {
            for (uint32_t c = 0; c < components; ++c, bytes += sizeof(typename Component::Stored)) {
                const typename Component::Stored value = Component::Encode(m_Texels[i][order[c]], order[c]);
                std::memcpy(bytes, &value, sizeof(value));
            }
        }
    }
};

template <template <class> class Kind, class T1, class T2, class T4, class Run>
void RunBySize(const Run& run, uint32_t size) {
    switch (size) {
        case 1:
            return run.template Run<Kind<T1>>();
        case 2:
            return run.template Run<Kind<T2>>();
        default:
            return run.template Run<Kind<T4>>();
    }
}

// For the formats whose components are whole numbers of bytes. True when the format is one.
template <class Run>
bool RunByEncoding(const Run& run) {
    const Format::Info& info = Format::GetInfo(run.m_Format);
    // Bytes per component, such as 8 / 4 = 2 for RGBA16F, which selects Half below. The test
    // avoids dividing by 0.
    const uint32_t size = info.m_Components != 0 ? info.m_Bytes / info.m_Components : 0;
    switch (info.m_Encoding) {
        case Format::Encoding::UNorm:
            RunBySize<Fraction, uint8_t, uint16_t, uint32_t>(run, size);
            return true;
        case Format::Encoding::SNorm:
            RunBySize<Fraction, int8_t, int16_t, int32_t>(run, size);
            return true;
        case Format::Encoding::UInt:
            RunBySize<Integer, uint8_t, uint16_t, uint32_t>(run, size);
            return true;
        case Format::Encoding::SInt:
            RunBySize<Integer, int8_t, int16_t, int32_t>(run, size);
            return true;
        case Format::Encoding::SRGB:
            run.template Run<SRGB>();
            return true;
        case Format::Encoding::Float:
            size == 2 ? run.template Run<Half>() : run.template Run<Float>();
            return true;
        default:
            return false;
    }
}

// Three mantissas of nine bits under one exponent of five.
namespace SharedExponent {

// The mantissas are whole numbers without a hidden leading bit, so their nine places are part of
// the bias. For 1.0 the exponent is 16 and the mantissa 256: 256 * 2^(16 - 24) = 1.
constexpr int kBias = 15 + 9;
// This is 65408, which encodes as exponent 31 and mantissa 511. Anything larger could need an
// exponent beyond five bits.
constexpr double kLargest = 511.0 / 512.0 * 65536.0;

vTexel Decode(uint32_t word) {
    const int exponent = static_cast<int>(word >> 27) - kBias;
    return {std::ldexp(word & 0x1FF, exponent), std::ldexp(word >> 9 & 0x1FF, exponent),
            std::ldexp(word >> 18 & 0x1FF, exponent), 1.0};
}

uint32_t Encode(const vTexel& texel) {
    std::array<double, 3> values;
    for (size_t c = 0; c < values.size(); ++c) {
        values[c] = std::isnan(texel[c]) ? 0.0 : std::clamp(texel[c], 0.0, kLargest);
    }
    const double largest = *std::max_element(values.begin(), values.end());
    // The power of two at or below the largest value, moved up by 16 so that it starts at 0.
    // Values smaller than 2^-16 share exponent 0, and zero is kept from ilogb, which has no real
    // result for it.
    int exponent = largest > 0.0 ? std::max(-16, std::ilogb(largest)) + 16 : 0;
    // Rounding may give 512, a tenth bit that would spill into the next component. For 1.999 the
    // exponent is 16 and 511.74 rounds to 512; with 17 the mantissa is 256, which stands for 2.
    if (std::floor(std::ldexp(largest, kBias - exponent) + 0.5) == 512.0) {
        ++exponent;
    }
    uint32_t word = static_cast<uint32_t>(exponent) << 27;
    for (size_t c = 0; c < values.size(); ++c) {
        word |= static_cast<uint32_t>(std::floor(std::ldexp(values[c], kBias - exponent) + 0.5)) << (9 * c);
    }
    return word;
}

}  // namespace SharedExponent

// Formats that pack their components, or depth and stencil, into one word.
vTexel DecodeWord(Format::Type format, uint64_t word64) {
    const auto word = static_cast<uint32_t>(word64);
    switch (format) {
        case Format::RGB10A2:
            return {(word & 0x3FF) / 1023.0, (word >> 10 & 0x3FF) / 1023.0, (word >> 20 & 0x3FF) / 1023.0,
                    (word >> 30) / 3.0};
        case Format::RGB10A2UI:
            return {double(word & 0x3FF), double(word >> 10 & 0x3FF), double(word >> 20 & 0x3FF),
                    double(word >> 30)};
        case Format::R11G11B10F:
            return {vSmallFloat::Decode(word & 0x7FF, 6), vSmallFloat::Decode(word >> 11 & 0x7FF, 6),
                    vSmallFloat::Decode(word >> 22, 5), 1.0};
        case Format::RGB9E5:
            return SharedExponent::Decode(word);
        case Format::D32F_S8:
        case Format::D32F:
            // Stencil stays a whole number from 0 to 255. For a texel of four bytes the upper half
            // was zeroed by vTexelCodec::Decode, which gives a stencil of 0.
            return {std::bit_cast<float>(word), double(word64 >> 32 & 0xFF), 0.0, 1.0};
        case Format::D24_S8:
        case Format::D24:
            return {(word & 0xFFFFFF) / double(0xFFFFFF), double(word >> 24), 0.0, 1.0};
        case Format::D16:
            return {(word & 0xFFFF) / double(0xFFFF), 0.0, 0.0, 1.0};
        default:
            return kEmptyTexel;
    }
}

// Each part has to fit its own bits before it is shifted, as one that is too large would change
// its neighbour when they are joined.
uint64_t EncodeWord(Format::Type format, const vTexel& texel) {
    switch (format) {
        case Format::RGB10A2:
            return ToFraction(texel[0], 1023) | ToFraction(texel[1], 1023) << 10 |
                   ToFraction(texel[2], 1023) << 20 | ToFraction(texel[3], 3) << 30;
        case Format::RGB10A2UI: {
            const auto limit = [&](size_t c, uint32_t largest) {
                return std::min(ToInteger<uint32_t>(texel[c]), largest);
            };
            return limit(0, 1023) | limit(1, 1023) << 10 | limit(2, 1023) << 20 | limit(3, 3) << 30;
        }
        case Format::R11G11B10F:
            return vSmallFloat::Encode(texel[0], 6) | vSmallFloat::Encode(texel[1], 6) << 11 |
                   vSmallFloat::Encode(texel[2], 5) << 22;
        case Format::RGB9E5:
            return SharedExponent::Encode(texel);
        case Format::D32F_S8:
        case Format::D32F:
            // Widened before the shift, since moving a 32-bit value by 32 is undefined. With a
            // texel of four bytes vTexelCodec::Encode leaves this half out.
            return std::bit_cast<uint32_t>(static_cast<float>(texel[0])) |
                   uint64_t{ToInteger<uint8_t>(texel[1])} << 32;
        case Format::D24_S8:
        case Format::D24:
            return ToFraction(texel[0], 0xFFFFFF) | uint32_t{ToInteger<uint8_t>(texel[1])} << 24;
        case Format::D16:
            return ToFraction(texel[0], 0xFFFF);
        default:
            return 0;
    }
}

}  // namespace

bool vTexelCodec::IsSupported(vTextureFormat::Type format) {
    const Format::Info& info = Format::GetInfo(format);
    return info.m_Bytes != 0 && !info.IsBlockCompressed();
}

void vTexelCodec::Decode(vTextureFormat::Type format, const uint8_t* bytes, size_t count, vTexel* texels) {
    // RunByEncoding does the whole job when it returns true; the loop below is for packed formats.
    if (!IsSupported(format) || RunByEncoding(Reader{format, bytes, count, texels})) {
        return;
    }
    const uint32_t size = Format::GetInfo(format).m_Bytes;
    for (size_t i = 0; i < count; ++i) {
        // Zeroed for each texel, as fewer than eight bytes may be copied. A texel must not be
        // larger than the word, and its first byte has to be the lowest one, as on little-endian
        // machines.
        uint64_t word = 0;
        std::memcpy(&word, bytes + i * size, size);
        texels[i] = DecodeWord(format, word);
    }
}

void vTexelCodec::Encode(vTextureFormat::Type format, const vTexel* texels, size_t count, uint8_t* bytes) {
    if (!IsSupported(format) || RunByEncoding(Writer{format, texels, count, bytes})) {
        return;
    }
    const uint32_t size = Format::GetInfo(format).m_Bytes;
    for (size_t i = 0; i < count; ++i) {
        const uint64_t word = EncodeWord(format, texels[i]);
        // Copies just the low bytes that belong to the texel, so its neighbour stays untouched.
        std::memcpy(bytes + i * size, &word, size);
    }
}
