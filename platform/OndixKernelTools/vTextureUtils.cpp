/*
 * Finds the bytes of a mip level by counting texels, or 4 x 4 blocks, per side.
 */
#include <OndixKernelTools/vTextureUtils.h>

#include <algorithm>

size_t vTextureUtils::ComputeImageSizeInBytes(uint32_t width, uint32_t height, uint32_t depth, uint32_t level,
                                              vTextureFormat::Type format) {
    // Shifting 32 bits by 32 or more is undefined, hence the test.
    const auto getSide = [level](uint32_t side) -> size_t {
        return std::max(level < 32 ? side >> level : 0, 1u);
    };
    const vTextureFormat::Info& info = vTextureFormat::GetInfo(format);
    const size_t texels = info.IsBlockCompressed() ? 4 : 1;
    // Rounds up to whole blocks: 5 compressed texels take (5 + 3) / 4 = 2.
    const size_t columns = (getSide(width) + texels - 1) / texels;
    const size_t rows = (getSide(height) + texels - 1) / texels;
    return columns * rows * getSide(depth) * info.m_Bytes;
}
