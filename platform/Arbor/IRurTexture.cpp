/*
 * Translates the host's texture formats into the engine's and copies a texture's first image into
 * a pixel image. Export uses the translation to learn how many bytes a pixel or block takes, and
 * checks the level's data against that before it builds the image.
 */
#include <Arbor/IRurTexture.h>
#include <Easel/KelPixelImage.h>

// Formats without a case, eNone and eNotComputed among them, end as None.
vTextureFormat::Type IRurTextureUtils::ConvertFormatTo_vTexture(IRurTextureFormat::Type format) {
    switch (format) {
        case IRurTextureFormat::eR8:
            return vTextureFormat::R8;
        case IRurTextureFormat::eRG8:
            return vTextureFormat::RG8;
        case IRurTextureFormat::eRGB8:
            return vTextureFormat::RGB8;
        case IRurTextureFormat::eRGBA8:
            return vTextureFormat::RGBA8;
        case IRurTextureFormat::eBGR8:
            return vTextureFormat::BGR8;
        case IRurTextureFormat::eBGRA8:
            return vTextureFormat::BGRA8;
        case IRurTextureFormat::eRGBA8_SRGB:
            return vTextureFormat::RGBA8_SRGB;
        case IRurTextureFormat::eDXT1:
            return vTextureFormat::BC1;
        case IRurTextureFormat::eDXT3:
            return vTextureFormat::BC2;
        case IRurTextureFormat::eDXT5:
            return vTextureFormat::BC3;
        case IRurTextureFormat::eR16F:
            return vTextureFormat::R16F;
        case IRurTextureFormat::eRGBA16F:
            return vTextureFormat::RGBA16F;
        case IRurTextureFormat::eR32F:
            return vTextureFormat::R32F;
        case IRurTextureFormat::eRGB32F:
            return vTextureFormat::RGB32F;
        case IRurTextureFormat::eRGBA32F:
            return vTextureFormat::RGBA32F;
        case IRurTextureFormat::eBC4:
            return vTextureFormat::BC4;
        case IRurTextureFormat::eBC5:
            return vTextureFormat::BC5;
        case IRurTextureFormat::eBC6HS:
            return vTextureFormat::BC6HS;
        case IRurTextureFormat::eBC6H:
            return vTextureFormat::BC6H;
        case IRurTextureFormat::eBC7:
            return vTextureFormat::BC7;
        default:
            return vTextureFormat::None;
    }
}

KelPixelImage* IRurTextureExporter::Export(IRurTexturePtr texture) {
    // Only formats listed here can be exported; the 16-bit float ones and BC4 to BC7 give null.
    // eRGBA8_SRGB shares RGBA_8BIT with eRGBA8, so the image doesn't tell that its values are
    // sRGB. Each format listed also needs a case in ConvertFormatTo_vTexture, since the size check
    // relies on its info.
    static constexpr struct {
        IRurTextureFormat::Type m_Texture;
        KelPixelImageFormat m_Image;
    } formats[] = {
        {IRurTextureFormat::eR8, R_8BIT},
        {IRurTextureFormat::eRG8, RG_8BIT},
        {IRurTextureFormat::eRGB8, RGB_8BIT},
        {IRurTextureFormat::eRGBA8, RGBA_8BIT},
        {IRurTextureFormat::eRGBA8_SRGB, RGBA_8BIT},
        {IRurTextureFormat::eBGR8, BGR_8BIT},
        {IRurTextureFormat::eBGRA8, BGRA_8BIT},
        {IRurTextureFormat::eDXT1, RGB_S3TC_DXT1},
        {IRurTextureFormat::eDXT3, RGBA_S3TC_DXT3},
        {IRurTextureFormat::eDXT5, RGBA_S3TC_DXT5},
        {IRurTextureFormat::eR32F, R_FLOAT},
        {IRurTextureFormat::eRGB32F, RGB_FLOAT},
        {IRurTextureFormat::eRGBA32F, RGBA_FLOAT},
    };
    if (!texture) {
        return nullptr;
    }
    const IRurTextureFormat::Type format = texture->GetFormat();
    uint32_t size[3];
    texture->GetSize(size);
    const auto& info = vTextureFormat::GetInfo(IRurTextureUtils::ConvertFormatTo_vTexture(format));
    // Blocks cover 4 by 4 pixels and partial ones count in full: 10 by 6 pixels take 3 * 2 = 6
    // blocks. The product is formed in 64 bits, as two 32-bit sizes can overflow 32.
    const uint64_t units = info.IsBlockCompressed() ? uint64_t{(size[0] + 3) / 4} * ((size[1] + 3) / 4)
                                                    : uint64_t{size[0]} * size[1];
    const IRurTextureData data = texture->GetMipData(0);
    for (const auto& entry : formats) {
        // An empty size, missing data or too few bytes lead to null. More bytes than needed are
        // accepted, as a level with several layers or slices has them; the depth in size[2] isn't
        // used.
        if (entry.m_Texture == format && units && data.m_data && data.m_DataSize >= units * info.m_Bytes) {
            // COPY, because the local `data` gives up its share of the bytes on return while the
            // image lives on with the caller.
            return new KelPixelImage(static_cast<int>(size[0]), static_cast<int>(size[1]), entry.m_Image,
                                     data.m_data.get(), KelPixelImage::COPY);
        }
    }
    return nullptr;
}
