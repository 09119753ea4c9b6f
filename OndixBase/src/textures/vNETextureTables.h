#pragma once
#include <Anvil/vTexture.h>
#include <Anvil/vTextureFormat.h>
#include <Arbor/IRurTexture.h>
#include <Arbor/KelVisuTexture.h>
#include <Easel/KelPixelImage.h>
#include <OndixKernelTools/vDDSImage.h>

#include <algorithm>
#include <array>
#include <bit>
#include <cstdint>
#include <iterator>
#include <optional>
#include <utility>

// How the textures of the host (pixel images, engine textures, visu textures), of DDS files and of the
// rasterizer translate into each other. From the host's texture formats to the rasterizer's leads
// IRurTextureUtils::ConvertFormatTo_vTexture.
namespace vNETextureTables {

// --- Pixel images

// A number that is no format counts as RGBA8_SRGB.
constexpr vTextureFormat::Type FromPixelImage(KelPixelImageFormat format) {
    constexpr vTextureFormat::Type formats[] = {
        vTextureFormat::R8,       vTextureFormat::RG8,      vTextureFormat::RGB8,
        vTextureFormat::RGBA8,    vTextureFormat::None,     vTextureFormat::None,
        vTextureFormat::BC1_SRGB, vTextureFormat::BC1_SRGB, vTextureFormat::BC2_SRGB,
        vTextureFormat::BC3_SRGB, vTextureFormat::RGB32F,   vTextureFormat::RGBA32F,
        vTextureFormat::BGR8,     vTextureFormat::BGRA8,    vTextureFormat::R32F,
    };
    return format < std::size(formats) ? formats[format] : vTextureFormat::RGBA8_SRGB;
}

// Empty for formats that no pixel image has.
constexpr std::optional<KelPixelImageFormat> ToPixelImage(vTextureFormat::Type format) {
    switch (format) {
        case vTextureFormat::None:
            return UNKNOWN_FORMAT;
        case vTextureFormat::R8:
            return R_8BIT;
        case vTextureFormat::RG8:
            return RG_8BIT;
        case vTextureFormat::RGB8:
            return RGB_8BIT;
        case vTextureFormat::RGBA8:
            return RGBA_8BIT;
        case vTextureFormat::BGR8:
            return BGR_8BIT;
        case vTextureFormat::BGRA8:
            return BGRA_8BIT;
        case vTextureFormat::R32F:
            return R_FLOAT;
        case vTextureFormat::RGB32F:
            return RGB_FLOAT;
        case vTextureFormat::RGBA32F:
            return RGBA_FLOAT;
        case vTextureFormat::BC1_SRGB:
            return RGBA_S3TC_DXT1;
        case vTextureFormat::BC2_SRGB:
            return RGBA_S3TC_DXT3;
        case vTextureFormat::BC3_SRGB:
            return RGBA_S3TC_DXT5;
        default:
            return std::nullopt;
    }
}

// The texels, whatever kind they are of; null for an image without any.
inline const void* GetTexels(const KelPixelImage& image) {
    if (const void* blocks = image.GetCompressedPixels()) {
        return blocks;
    }
    const void* floats = image.GetFloatPixels();
    return floats != nullptr ? floats : image.GetPixels();
}

// --- DDS files and the flip

// None for an unknown format.
constexpr vTextureFormat::Type FromDDS(ONK::SUPPORTED_FORMAT::Type format) {
    constexpr vTextureFormat::Type formats[] = {
        vTextureFormat::R8,      vTextureFormat::RGB8, vTextureFormat::RGBA8,    vTextureFormat::BGRA8,
        vTextureFormat::RGBA16F, vTextureFormat::R32F, vTextureFormat::RGB32F,   vTextureFormat::RGBA32F,
        vTextureFormat::BC1,     vTextureFormat::BC2,  vTextureFormat::BC3,      vTextureFormat::BC4,
        vTextureFormat::BC4S,    vTextureFormat::BC5,  vTextureFormat::BC5S,     vTextureFormat::BC6H,
        vTextureFormat::BC6HS,   vTextureFormat::BC7,  vTextureFormat::BC7_SRGB,
    };
    const auto index = static_cast<uint32_t>(format);  // the format -1 becomes a large one
    return index < std::size(formats) ? formats[index] : vTextureFormat::None;
}

// --- Textures of the host

namespace detail {
template <class Key, class Value, size_t count>
constexpr Value Find(const std::pair<Key, Value> (&table)[count], Key key, Value missing) {
    for (const auto& [entry, value] : table) {
        if (entry == key) {
            return value;
        }
    }
    return missing;
}
}  // namespace detail

// The format under which vDDSImage::flip turns texels of a host format; NONE when it has no name for it.
constexpr ONK::SUPPORTED_FORMAT::Type GetFlipFormat(IRurTextureFormat::Type format) {
    using Host = IRurTextureFormat;
    using Flip = ONK::SUPPORTED_FORMAT;
    // The last three are one off, which changes nothing: their blocks stay as they are under any name.
    constexpr std::pair<Host::Type, Flip::Type> formats[] = {
        {Host::eR8, Flip::R8},         {Host::eRGB8, Flip::RGB8},       {Host::eRGBA8, Flip::RGBA8},
        {Host::eBGRA8, Flip::BGRA8},   {Host::eDXT1, Flip::BC1},        {Host::eDXT3, Flip::BC2},
        {Host::eDXT5, Flip::BC3},      {Host::eRGBA16F, Flip::RGBA16F}, {Host::eR32F, Flip::R32F},
        {Host::eRGB32F, Flip::RGB32F}, {Host::eRGBA32F, Flip::RGBA32F}, {Host::eBC4, Flip::BC4},
        {Host::eBC5, Flip::BC5},       {Host::eBC6HS, Flip::BC6H},      {Host::eBC6H, Flip::BC7},
        {Host::eBC7, Flip::BC7_SRGB},
    };
    return detail::Find(formats, format, Flip::NONE);
}

// The form in which the rasterizer stores a texture's texels, and how samplers put them back in order.
struct AdjustedFormat {
    vTextureFormat::Type m_Format = vTextureFormat::None;
    vTexture::Swizzle m_Swizzle = vTexture::kIdentitySwizzle;

    bool operator==(const AdjustedFormat&) const = default;
};

// Blue-first texels are stored as red-first ones, grey ones answer in every channel.
constexpr AdjustedFormat AdjustFormat(vTextureFormat::Type format) {
    switch (format) {
        case vTextureFormat::R8:
        case vTextureFormat::R32F:
            return {format, vTexture::kRedOnlySwizzle};
        case vTextureFormat::BGR8:
            return {vTextureFormat::RGB8, vTexture::kRedBlueSwizzle};
        case vTextureFormat::BGRA8:
            return {vTextureFormat::RGBA8, vTexture::kRedBlueSwizzle};
        default:
            return {format, vTexture::kIdentitySwizzle};
    }
}

// eNone for formats that the host doesn't know. Undoes the adjustment.
constexpr IRurTextureFormat::Type ToHostFormat(const AdjustedFormat& format) {
    using Raster = vTextureFormat;
    using Host = IRurTextureFormat;
    if (format.m_Swizzle == vTexture::kRedBlueSwizzle) {
        return format.m_Format == Raster::RGBA8  ? Host::eBGRA8
               : format.m_Format == Raster::RGB8 ? Host::eBGR8
                                                 : Host::eNone;
    }
    constexpr std::pair<Raster::Type, Host::Type> formats[] = {
        {Raster::R8, Host::eR8},
        {Raster::RG8, Host::eRG8},
        {Raster::RGB8, Host::eRGB8},
        {Raster::RGBA8, Host::eRGBA8},
        {Raster::BGR8, Host::eBGR8},
        {Raster::BGRA8, Host::eBGRA8},
        {Raster::RGBA8_SRGB, Host::eRGBA8_SRGB},
        {Raster::R16F, Host::eR16F},
        {Raster::RGBA16F, Host::eRGBA16F},
        {Raster::R32F, Host::eR32F},
        {Raster::RGB32F, Host::eRGB32F},
        {Raster::RGBA32F, Host::eRGBA32F},
        {Raster::BC1, Host::eDXT1},
        {Raster::BC1_SRGB, Host::eDXT1},
        {Raster::BC2, Host::eDXT3},
        {Raster::BC2_SRGB, Host::eDXT3},
        {Raster::BC3, Host::eDXT5},
        {Raster::BC3_SRGB, Host::eDXT5},
        {Raster::BC4, Host::eBC4},
        {Raster::BC5, Host::eBC5},
        {Raster::BC6HS, Host::eBC6HS},
    };
    return detail::Find(formats, format.m_Format, Host::eNone);
}

constexpr IRurTextureType::Type ToHostType(vTexture::Type type) {
    switch (type) {
        case vTexture::Type2D:
            return IRurTextureType::e2D;
        case vTexture::TypeCube:
            return IRurTextureType::eCube;
        case vTexture::Type3D:
            return IRurTextureType::e3D;
        default:
            return IRurTextureType::eNone;
    }
}

constexpr vTexture::Type FromHostType(IRurTextureType::Type type) {
    switch (type) {
        case IRurTextureType::e2D:
            return vTexture::Type2D;
        case IRurTextureType::e3D:
            return vTexture::Type3D;
        case IRurTextureType::eCube:
            return vTexture::TypeCube;
        default:
            return vTexture::Type1D;
    }
}

// --- Visu textures

// The format of the GPU texture behind a visu texture; None for an unknown one.
constexpr vTextureFormat::Type FromVisuTexture(KelTextureFormat format, uint8_t dataType) {
    using Raster = vTextureFormat;
    // One column a data type: bytes, half floats, floats, integers, any other.
    using Row = std::array<Raster::Type, 5>;
    constexpr Row grey = {Raster::R8, Raster::R16F, Raster::R32F, Raster::R8, Raster::R8};
    constexpr Row rows[] = {
        grey,
        grey,
        grey,
        {Raster::A8, Raster::R16F, Raster::R32F, Raster::A8, Raster::A8},
        {Raster::RGB8, Raster::RGB32F, Raster::RGB32F, Raster::RGB32F, Raster::RGB32F},
        {Raster::RGBA8, Raster::RGBA16F, Raster::RGBA32F, Raster::RGBA8, Raster::RGBA8},
        grey,
        grey,
        {Raster::RG8, Raster::RG16F, Raster::RG32F, Raster::RG8, Raster::RG8},
        {Raster::D32F, Raster::D32F, Raster::D32F, Raster::D24, Raster::D32F},
        {Raster::D32F_S8, Raster::D32F_S8, Raster::D32F_S8, Raster::D24_S8, Raster::D32F_S8},
    };
    return format < std::size(rows) ? rows[format][std::min<uint8_t>(dataType, 4)] : Raster::None;
}

// --- Sizes and descriptions

// Pixels by which a picture may grow to powers of two before it is shrunk instead.
inline constexpr uint32_t kPOTTolerance = 0x40000;

constexpr bool HasPowerOfTwoSides(uint32_t width, uint32_t height) {
    return std::has_single_bit(width) && std::has_single_bit(height);
}

// Levels of a texture whose largest side is given; 0 asks for the full chain.
constexpr uint32_t GetMipCount(uint32_t requested, uint32_t largestSide) {
    const auto fullChain = static_cast<uint32_t>(std::bit_width(std::max(largestSide, 1u)));
    return requested == 0 ? fullChain : std::min(requested, fullChain);
}

// One two-dimensional image of one level.
inline vTexture::ResourceDesc MakeDesc(uint32_t width, uint32_t height, const AdjustedFormat& format) {
    vTexture::ResourceDesc desc(vTexture::Type2D, format.m_Format, vTexture::UsageDefault, width, height, 1,
                                1, false);
    desc.m_Swizzle = format.m_Swizzle;
    return desc;
}

}  // namespace vNETextureTables
