#pragma once
#include <Anvil/vTexelCodec.h>
#include <Anvil/vTextureFormat.h>

#include <cstdint>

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

// The two neighbours that a position between texels, or between the slices of a volume, falls on.
struct vTexelTaps {
    // Where element `index` of `count` lies among `sourceCount` elements that cover the same length.
    static vTexelTaps Get(uint32_t index, uint32_t count, uint32_t sourceCount);

    uint32_t m_First = 0;
    uint32_t m_Second = 0;
    double m_Weight = 0.0;  // of the second
};

// Texels between the images of one or two textures. Nothing is checked here: the callers did.
namespace vTexelImages {

void Fill(const vTexelImage& image, const vTexel& texel);

// Each texel becomes the nearest one of the source.
void CopyNearest(const vTexelImage& source, const vTexelZone& from, const vTexelImage& target,
                 const vTexelZone& to);

// Each texel is interpolated between the four nearest ones; halving a side gives the exact mean. `second` is
// the neighbouring slice of a volume, with its weight.
void CopyLinear(const vTexelImage& source, const vTexelZone& from, const vTexelImage& target,
                const vTexelZone& to, const vTexelImage* second = nullptr, double secondWeight = 0.0);

}  // namespace vTexelImages
