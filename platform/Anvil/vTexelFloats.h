#pragma once
#include <Anvil/vTextureFormat.h>

#include <array>
#include <cstdint>

// Access to texels for drawing and sampling: the formats that most pictures have are read and
// written without the exact codec's doubles.
class vTexelFloats {
public:
    using Float4 = std::array<float, 4>;
    using Decode = Float4 (*)(const uint8_t* texel);
    using Encode = void (*)(const Float4& color, uint8_t* texel);

    using DecodeRow = void (*)(const uint8_t* texels, size_t count, Float4* colors);
    // Red, green, blue and alpha of all texels, each in an array of its own.
    using DecodeChannels = void (*)(const uint8_t* texels, size_t count, const std::array<float*, 4>& colors);
    using EncodeRow = void (*)(const Float4* colors, size_t count, uint8_t* texels);

    // Null for block-compressed formats and None.
    static Decode GetDecode(vTextureFormat::Type format);
    static Encode GetEncode(vTextureFormat::Type format);
    static DecodeRow GetDecodeRow(vTextureFormat::Type format);
    static DecodeChannels GetDecodeChannels(vTextureFormat::Type format);
    static EncodeRow GetEncodeRow(vTextureFormat::Type format);
};
