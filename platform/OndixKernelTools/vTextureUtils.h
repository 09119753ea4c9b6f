#pragma once
#include <Anvil/vTextureFormat.h>

#include <cstddef>
#include <cstdint>

// Sizes of texture data.
struct vTextureUtils {
    // Bytes of one mip level with all its slices; width, height and depth are those of level 0. 0 for a
    // format without a size.
    static size_t ComputeImageSizeInBytes(uint32_t width, uint32_t height, uint32_t depth, uint32_t level,
                                          vTextureFormat::Type format);
};
