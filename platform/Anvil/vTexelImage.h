#pragma once
#include <Anvil/vTexelCodec.h>
#include <Anvil/vTextureFormat.h>

#include <cstdint>
#include <span>

// One two-dimensional image of an uncompressed texture, with packed rows. It doesn't own the texels.
struct vTexelImage {
    uint8_t* GetTexel(uint32_t x, uint32_t y) const {
        return m_Texels + (uint64_t{y} * m_Width + x) * vTextureFormat::GetInfo(m_Format).m_Bytes;
    }

    vTextureFormat::Type m_Format = vTextureFormat::None;
    uint8_t* m_Texels = nullptr;
    uint32_t m_Width = 0;
    uint32_t m_Height = 0;
};

// A rectangle of an image, not empty and inside it.
struct vTexelZone {
    uint32_t m_X = 0;
    uint32_t m_Y = 0;
    uint32_t m_Width = 0;
    uint32_t m_Height = 0;
};

// Texels between the images of one or two textures. Nothing is checked here: the callers did.
namespace vTexelImages {

void Fill(const vTexelImage& image, const vTexel& texel);

// Which of `sourceCount` texels is nearest to texel `index` of `count` that cover the same length.
inline uint32_t FindNearest(uint32_t index, uint32_t count, uint32_t sourceCount) {
    return static_cast<uint32_t>((uint64_t{index} * 2 + 1) * sourceCount / (uint64_t{count} * 2));
}

// Each texel becomes the nearest one of the source.
void CopyNearest(const vTexelImage& source, const vTexelZone& from, const vTexelImage& target,
                 const vTexelZone& to);

// Each texel is interpolated between the four nearest ones; halving a side gives the exact mean.
void CopyLinear(const vTexelImage& source, const vTexelZone& from, const vTexelImage& target,
                const vTexelZone& to);

// From the images of a level to those of the next smaller one. Each texel becomes the mean of all that it
// covers, in a volume also those of several slices.
void CopyMean(std::span<const vTexelImage> source, std::span<const vTexelImage> target);

}  // namespace vTexelImages
