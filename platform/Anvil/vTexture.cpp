/*
 * Derives mip counts and byte sizes from a description alone and keeps no state. Each step builds
 * on the one before: the level count bounds the extents, an extent gives the row size, rows give
 * an image and images a level. A level that doesn't exist has an extent of zeros, so its sizes are
 * 0 too.
 */
#include <Anvil/vTexture.h>

#include <algorithm>
#include <bit>
#include <limits>

namespace {

constexpr uint32_t kBlockSide = 4;

// Stays at the largest number on overflow, so that a huge size can't wrap around to a small one.
uint64_t Multiply(uint64_t a, uint64_t b) {
    uint64_t product;
    return __builtin_mul_overflow(a, b, &product) ? std::numeric_limits<uint64_t>::max() : product;
}

// Texels, or blocks of texels, along a side.
uint64_t GetUnits(const vTextureFormat::Info& format, uint64_t side) {
    // Rounds up, as a partly used block is stored whole: 5 texels take (5 + 3) / 4 = 2 blocks.
    return format.IsBlockCompressed() ? (side + kBlockSide - 1) / kBlockSide : side;
}

uint32_t GetFullChain(const vTexture::ResourceDesc& desc) {
    const uint32_t depth = desc.m_Type == vTexture::Type3D ? desc.m_Depth : 1;
    return static_cast<uint32_t>(std::bit_width(std::max({desc.m_Width, desc.m_Height, depth, 1u})));
}

}  // namespace

uint32_t vTexture::GetGivenLevelCount(const ResourceDesc& desc) {
    const uint32_t fullChain = GetFullChain(desc);
    return desc.m_MipCount == 0 ? fullChain : std::min(desc.m_MipCount, fullChain);
}

uint32_t vTexture::GetLevelCount(const ResourceDesc& desc) {
    // 0x67 without the bits of 0x47 is 0x20. The default bits alone must not ask for a chain.
    constexpr uint32_t kMipsBit = UsageGenerateMips & ~UsageDefault;
    const bool makesChain = (desc.m_GenerateMips || (desc.m_Usage & kMipsBit)) && desc.m_MipCount == 1 &&
                            !vTextureFormat::GetInfo(desc.m_Format).IsBlockCompressed();
    return makesChain ? GetFullChain(desc) : GetGivenLevelCount(desc);
}

vTexture::LevelExtent vTexture::GetLevelExtent(const ResourceDesc& desc, uint32_t level) {
    if (level >= GetLevelCount(desc)) {
        return {};
    }
    const uint32_t depth = std::max(desc.m_Depth, 1u);
    // A chain has at most 32 levels, so the shift stays below the 32 bits of a side.
    LevelExtent extent{std::max(desc.m_Width >> level, 1u), std::max(desc.m_Height >> level, 1u), depth};
    if (desc.m_Type == TypeCube) {
        extent.m_Layers *= 6;
    } else if (desc.m_Type == Type3D) {
        // The slices of a volume halve with each level, the layers of an array or cube don't.
        extent.m_Layers = std::max(depth >> level, 1u);
    }
    return extent;
}

uint64_t vTexture::GetRowSize(const ResourceDesc& desc, uint32_t level) {
    const vTextureFormat::Info& format = vTextureFormat::GetInfo(desc.m_Format);
    return GetUnits(format, GetLevelExtent(desc, level).m_Width) * format.m_Bytes;
}

uint64_t vTexture::GetImageSize(const ResourceDesc& desc, uint32_t level) {
    const vTextureFormat::Info& format = vTextureFormat::GetInfo(desc.m_Format);
    return Multiply(GetRowSize(desc, level), GetUnits(format, GetLevelExtent(desc, level).m_Height));
}

uint64_t vTexture::GetBufferSize(const ResourceDesc& desc, uint32_t level) {
    return Multiply(GetImageSize(desc, level), GetLevelExtent(desc, level).m_Layers);
}
