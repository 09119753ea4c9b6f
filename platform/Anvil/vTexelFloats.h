#pragma once
#include <Anvil/vTextureFormat.h>

#include <array>
#include <cstdint>

// Access to one texel at a time, for drawing and sampling: the formats that most pictures have are read and
// written without the exact codec's doubles.
class vTexelFloats {
public:
    using Float4 = std::array<float, 4>;
    using Decode = Float4 (*)(const uint8_t* texel);
    using Encode = void (*)(const Float4& color, uint8_t* texel);

    // Null for block-compressed formats and None.
    static Decode GetDecode(vTextureFormat::Type format);
    static Encode GetEncode(vTextureFormat::Type format);
};
