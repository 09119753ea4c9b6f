#pragma once
#include <Anvil/vTexelFloats.h>

#include <cstdint>

// Single texels of block-compressed formats, for sampling.
class vTexelBlocks {
public:
    static constexpr uint32_t kSide = 4;

    // x, y: within the block.
    using Decode = vTexelFloats::Float4 (*)(const uint8_t* block, uint32_t x, uint32_t y);

    // Null for BC6H and BC7, and formats without blocks.
    static Decode GetDecode(vTextureFormat::Type format);
};
