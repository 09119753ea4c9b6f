#pragma once
#include <Anvil/vTextureFormat.h>

#include <array>
#include <cstddef>
#include <cstdint>

// The components of a texel as numbers: red, green, blue and alpha in linear space, or depth and stencil.
// Doubles, because they hold 32-bit integers exactly.
using vTexel = std::array<double, 4>;

// Reads and writes the texels of every uncompressed format.
class vTexelCodec {
public:
    static bool IsSupported(vTextureFormat::Type format);

    // Which byte of a texel, behind its depth, is the stencil; 0 for a format without one.
    static constexpr uint32_t GetStencilByte(vTextureFormat::Type format) {
        return format == vTextureFormat::D32F_S8 ? 4 : format == vTextureFormat::D24_S8 ? 3 : 0;
    }

    // A component that the format doesn't have is 0, a missing alpha 1.
    static void Decode(vTextureFormat::Type format, const uint8_t* bytes, size_t count, vTexel* texels);
    // Values are limited to what the format can hold and rounded to the nearest; a value that is no number
    // counts as 0 where the format has none.
    static void Encode(vTextureFormat::Type format, const vTexel* texels, size_t count, uint8_t* bytes);
};
