#include <Bedrock/KelWideLoop.h>
#include <Easel/KelPixelImage.h>

#include <algorithm>
#include <bit>
#include <cstring>
#include <utility>

namespace {

// Places of the channels in a pixel of bytes; without an alpha channel the pixel is opaque.
struct Channels {
    int m_Size, m_Red, m_Green, m_Blue, m_Alpha = -1;
};

// How bright a colour looks. The weights add up to 256, so that grey stays what it is.
uint8_t GetLuminance(uint8_t red, uint8_t green, uint8_t blue) {
    return static_cast<uint8_t>(static_cast<uint16_t>(77 * red + 150 * green + 29 * blue + 128) >> 8);
}

// To grey pixels or to RGBA ones. One loop for each layout, so that it runs on every lane.
template <Channels channels>
void ConvertBytes(const uint8_t* from, uint8_t* to, size_t count, bool isGrey) {
    static_assert(std::endian::native == std::endian::little, "red is the lowest byte of a pixel");
    const auto toGrey = [](const uint8_t* __restrict source, uint8_t* __restrict target, size_t pixels) {
        for (size_t i = 0; i < pixels; ++i) {
            const uint8_t* const pixel = source + i * channels.m_Size;
            target[i] = GetLuminance(pixel[channels.m_Red], pixel[channels.m_Green], pixel[channels.m_Blue]);
        }
    };
    // Whole pixels are written at once: the compiler doesn't find that out from single bytes.
    const auto toColor = [](const uint8_t* __restrict source, uint8_t* __restrict target, size_t pixels) {
        size_t i = 0;
        if constexpr (channels.m_Size == 3) {
            // Four pixels of a vector; it reads 4 bytes more than they have.
            using Bytes [[gnu::vector_size(16)]] = uint8_t;
            constexpr uint8_t r = channels.m_Red, g = channels.m_Green, b = channels.m_Blue;
            constexpr Bytes opaque = {0, 0, 0, 255, 0, 0, 0, 255, 0, 0, 0, 255, 0, 0, 0, 255};
            for (; i + 6 <= pixels; i += 4) {
                Bytes four;
                std::memcpy(&four, source + i * 3, sizeof(four));
                four = __builtin_shufflevector(four, four, r, g, b, 0, r + 3, g + 3, b + 3, 0, r + 6, g + 6,
                                               b + 6, 0, r + 9, g + 9, b + 9, 0) |
                       opaque;
                std::memcpy(target + i * 4, &four, sizeof(four));
            }
        }
        for (; i < pixels; ++i) {
            const uint8_t* const pixel = source + i * channels.m_Size;
            uint32_t color;
            // Only the ends of a word may change places.
            if constexpr (channels.m_Size == 4) {
                uint32_t word;
                std::memcpy(&word, pixel, sizeof(word));
                color = (word >> channels.m_Red * 8 & 0xFF) | (word & 0xFF00FF00) |
                        (word >> channels.m_Blue * 8 & 0xFF) << 16;
            } else {
                const uint32_t alpha = channels.m_Alpha < 0 ? 255 : pixel[std::max(channels.m_Alpha, 0)];
                color = pixel[channels.m_Red] | uint32_t{pixel[channels.m_Green]} << 8 |
                        uint32_t{pixel[channels.m_Blue]} << 16 | alpha << 24;
            }
            std::memcpy(target + i * 4, &color, sizeof(color));
        }
    };
    if (isGrey)
        KelRunWideLoop(toGrey, from, to, count);
    else
        KelRunWideLoop(toColor, from, to, count);
}

constexpr size_t kBlock = 1024;

// Clamps to 0..1; a NaN gives 0. At most kBlock values.
void ConvertFloats(const float* from, uint8_t* to, size_t count) {
    KelRunWideLoop(
        [](const float* source, uint8_t* __restrict target, size_t values) {
            // Step by step: in one loop the comparisons become branches, which don't fit into lanes.
            float clamped[kBlock];
            for (size_t i = 0; i < values; ++i)
                clamped[i] = source[i] > 0 ? source[i] : 0;
            for (size_t i = 0; i < values; ++i)
                clamped[i] = clamped[i] < 1 ? clamped[i] : 1;
            for (size_t i = 0; i < values; ++i)
                target[i] = static_cast<uint8_t>(static_cast<int32_t>(clamped[i] * 255 + 0.5f));
        },
        from, to, count);
}

void ConvertFloatPixels(KelPixelImageFormat byteFormat, const uint8_t* from, uint8_t* to, size_t count,
                        bool isGrey);

// Of the formats with pixels.
void ConvertPixels(KelPixelImageFormat format, const uint8_t* from, uint8_t* to, size_t count, bool isGrey) {
    switch (format) {
        case R_8BIT:
            return ConvertBytes<Channels{1, 0, 0, 0}>(from, to, count, isGrey);
        case RG_8BIT:
            return ConvertBytes<Channels{2, 0, 0, 0, 1}>(from, to, count, isGrey);
        case RGB_8BIT:
            return ConvertBytes<Channels{3, 0, 1, 2}>(from, to, count, isGrey);
        case BGR_8BIT:
            return ConvertBytes<Channels{3, 2, 1, 0}>(from, to, count, isGrey);
        case BGRA_8BIT:
            return ConvertBytes<Channels{4, 2, 1, 0, 3}>(from, to, count, isGrey);
        case R_FLOAT:
            return ConvertFloatPixels(R_8BIT, from, to, count, isGrey);
        case RGB_FLOAT:
            return ConvertFloatPixels(RGB_8BIT, from, to, count, isGrey);
        case RGBA_FLOAT:
            return ConvertFloatPixels(RGBA_8BIT, from, to, count, isGrey);
        default:
            return ConvertBytes<Channels{4, 0, 1, 2, 3}>(from, to, count, isGrey);
    }
}

// Through bytes of the same channels, some pixels at a time, so that these stay in the cache.
void ConvertFloatPixels(KelPixelImageFormat byteFormat, const uint8_t* from, uint8_t* to, size_t count,
                        bool isGrey) {
    const size_t channels = KelPixelImage::GetPixelSize(byteFormat);
    constexpr size_t pixels = kBlock / 4;
    uint8_t bytes[kBlock];
    for (size_t done = 0; done < count; done += pixels) {
        const size_t part = std::min(count - done, pixels);
        ConvertFloats(reinterpret_cast<const float*>(from) + done * channels, bytes, part * channels);
        ConvertPixels(byteFormat, bytes, to + done * (isGrey ? 1 : 4), part, isGrey);
    }
}

}  // namespace

int KelPixelImage::ConvertTo(KelPixelImageFormat format) {
    if (!m_Data || !GetPixelSize() || (format != R_8BIT && format != RGBA_8BIT))
        return -1;
    if (format == m_Format)
        return 0;
    const size_t count = size_t(m_Width) * m_Height;
    Data converted(static_cast<uint8_t*>(std::malloc(count * GetPixelSize(format))));
    if (!converted)
        return -1;
    ConvertPixels(m_Format, m_Data.get(), converted.get(), count, format == R_8BIT);
    _Set(m_Width, m_Height, format, std::move(converted));
    OnPixelsChanged();
    return 0;
}
