/*
 * Keeps the texels of a texture in one packed block and finds the images in it by arithmetic on
 * the header. Queries about one level look it up through _GetCopiedLevel or _GetLevel, which
 * answer empty when the block can't hold it. Updates of single images settle the channel order and
 * the header first, then look the level up and hand it to _Write, which takes a private block
 * before it changes a shared one. m_CopiedLevels falls when the GPU is to make the later levels,
 * and a new block puts it back to its maximum.
 */
#include <Arbor/RurTexture.h>
#include <Easel/KelPixelImage.h>
#include <OndixKernel/vHash.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <utility>

namespace {

// In the order of KelPixelImageFormat.
constexpr IRurTextureFormat::Type kFormatsOfImages[] = {
    IRurTextureFormat::eR8,    IRurTextureFormat::eRG8,    IRurTextureFormat::eRGB8,
    IRurTextureFormat::eRGBA8, IRurTextureFormat::eNone,   IRurTextureFormat::eNone,
    IRurTextureFormat::eDXT1,  IRurTextureFormat::eDXT1,   IRurTextureFormat::eDXT3,
    IRurTextureFormat::eDXT5,  IRurTextureFormat::eRGB32F, IRurTextureFormat::eRGBA32F,
    IRurTextureFormat::eBGR8,  IRurTextureFormat::eBGRA8,  IRurTextureFormat::eR32F,
};

// The first source that isn't null wins: floats, then plain bytes, then compressed blocks. The
// result is null when the last one is, too.
const void* GetTexels(const KelPixelImage& image) {
    if (const void* floats = image.GetFloatPixels()) {
        return floats;
    }
    const void* bytes = image.GetPixels();
    return bytes ? bytes : image.GetCompressedPixels();
}

// Same layout in memory: textures of several images count them in the depth, cubes have six a layer.
uint32_t CountImages(const IRurTextureHeader& header, uint32_t level) {
    switch (header.m_Type) {
        case IRurTextureType::e3D:
            // A volume halves its depth with each level, so 8 slices are 2 at level 2, while
            // layers and cube faces keep their number. Shifting 32 bits by 32 or more is
            // undefined, hence the test. The result is at least 1 in each case, and _GetLevel
            // divides by it.
            return std::max(level < 32 ? header.m_Depth >> level : 0, 1u);
        case IRurTextureType::eCube:
            return 6 * std::max(header.m_Depth, 1u);
        default:
            return std::max(header.m_Depth, 1u);
    }
}

}  // namespace

std::shared_ptr<RurTextureCPUData> RurTextureCPUData::Create(uint64_t size) {
    auto data = std::make_shared<RurTextureCPUData>();
    // calloc may answer null for 0 bytes, which would look like a lack of memory, so an empty
    // request still takes one byte. m_Size stays 0 then.
    data->m_Bytes.reset(static_cast<uint8_t*>(std::calloc(size ? size : 1, 1)));
    data->m_Size = size;
    return data->m_Bytes ? data : nullptr;
}

RurTexture::RurTexture(const IRurTextureHeader& header, std::shared_ptr<RurTextureCPUData> cpuData,
                       bool gpuOnly)
    : m_Header(header), m_CPUData(std::move(cpuData)), m_GPUOnly(gpuOnly) {}

void RurTexture::GetMipMapDimensions(uint32_t level, uint32_t width, uint32_t height, uint32_t& levelWidth,
                                     uint32_t& levelHeight, bool compressed) {
    // A compressed level is never smaller than one block.
    const uint32_t smallest = compressed ? 4 : 1;
    // The compressed case only raises the minimum and doesn't round up to whole blocks: 20 x 6 at
    // level 2 is 5 x 1, or 5 x 4 when compressed.
    levelWidth = std::max(level < 32 ? width >> level : 0, smallest);
    levelHeight = std::max(level < 32 ? height >> level : 0, smallest);
}

bool RurTexture::_IsCompressedFormat(IRurTextureFormat::Type format) {
    return vTextureFormat::GetInfo(IRurTextureUtils::ConvertFormatTo_vTexture(format)).IsBlockCompressed();
}

bool RurTexture::_IsFloatFormat(IRurTextureFormat::Type format) {
    return vTextureFormat::GetInfo(IRurTextureUtils::ConvertFormatTo_vTexture(format)).m_Encoding ==
           vTextureFormat::Encoding::Float;
}

IRurTextureFormat::Type RurTexture::_ConvertFormat(const KelPixelImage& image) {
    const auto format = static_cast<size_t>(image.GetFormat());
    // A format past the end of the table gives eNone, and so does a negative one, which becomes
    // huge as size_t.
    return format < std::size(kFormatsOfImages) ? kFormatsOfImages[format] : IRurTextureFormat::eNone;
}

RurTexture::Level RurTexture::_ComputeLevel(const IRurTextureHeader& header, uint32_t level) {
    const auto& format = vTextureFormat::GetInfo(IRurTextureUtils::ConvertFormatTo_vTexture(header.m_Format));
    Level result{};
    // Each round first steps over the level before it; in the first round that is still zero
    // bytes. For one 8 x 8 image in RGBA8, level 0 has 256 bytes at 0, level 1 has 64 at 256 and
    // level 2 has 16 at 320. Block formats count started blocks, so a width of 10 takes 3.
    for (uint32_t i = 0; i <= level; ++i) {
        result.m_Offset += result.m_ImageSize * result.m_ImageCount;
        GetMipMapDimensions(i, header.m_Width, header.m_Height, result.m_Width, result.m_Height, false);
        result.m_ImageCount = CountImages(header, i);
        const uint64_t units = format.IsBlockCompressed()
                                   ? uint64_t{(result.m_Width + 3) / 4} * ((result.m_Height + 3) / 4)
                                   : uint64_t{result.m_Width} * result.m_Height;
        result.m_ImageSize = units * format.m_Bytes;
    }
    return result;
}

std::optional<RurTexture::Level> RurTexture::_GetLevel(uint32_t level) const {
    if (!m_CPUData || level >= std::min(m_Header.m_MipMapCount, 32u)) {
        return {};
    }
    const Level result = _ComputeLevel(m_Header, level);
    // The texels may come from the host, with a header that promises more than there is.
    const uint64_t size = m_CPUData->m_Size;
    // The offset is tested first, or the subtraction would wrap round. Dividing what is left,
    // instead of multiplying the image size, keeps the second test from overflowing.
    if (result.m_Offset > size || result.m_ImageSize > (size - result.m_Offset) / result.m_ImageCount) {
        return {};
    }
    return result;
}

std::optional<RurTexture::Level> RurTexture::_GetCopiedLevel(uint32_t level) const {
    return level < m_CopiedLevels ? _GetLevel(level) : std::nullopt;
}

void RurTexture::_ForgetLevels(uint64_t first) {
    // Only ever lowers the limit: after an upload to level 0 it is 1, and a later one to level 2
    // leaves it there. The callers add in 64 bits, so that their sum can't wrap to a small level.
    m_CopiedLevels = static_cast<uint32_t>(std::min<uint64_t>(m_CopiedLevels, first));
}

uint32_t RurTexture::GetSize(uint32_t size[3]) const {
    size[0] = size[1] = size[2] = 0;
    if (!m_CPUData) {
        return 0;
    }
    size[0] = m_Header.m_Width;
    size[1] = m_Header.m_Height;
    if (m_Header.m_Type == IRurTextureType::e3D) {
        size[2] = m_Header.m_Depth;
        return 1;
    }
    // A plain texture answers its layers here and leaves size[2] at 0; a cube with a depth of 1
    // answers 6.
    return CountImages(m_Header, 0);
}

uint64_t RurTexture::GetSizeInBytes(uint32_t level) const {
    const auto place = _GetCopiedLevel(level);
    return place ? place->m_ImageSize * place->m_ImageCount : 0;
}

void* RurTexture::GetData(uint32_t level, bool) const {
    const auto place = _GetCopiedLevel(level);
    // Not GetSizeInBytes: the engine's textures have a size without a copy too.
    const uint64_t size = place ? place->m_ImageSize * place->m_ImageCount : 0;
    // The caller owns this memory and has to release it with free, as it comes from malloc.
    void* data = size ? std::malloc(size) : nullptr;
    if (data) {
        std::memcpy(data, m_CPUData->m_Bytes.get() + place->m_Offset, size);
    }
    return data;
}

IRurTextureData RurTexture::GetMipData(uint32_t level) const {
    IRurTextureData data;
    if (const auto place = _GetCopiedLevel(level)) {
        // Points at the level but shares ownership of the whole block. While the caller holds it,
        // the use count is above 1, so the next change goes to a fresh block and these texels stay
        // as they are.
        data.m_data = std::shared_ptr<void>(m_CPUData, m_CPUData->m_Bytes.get() + place->m_Offset);
        data.m_DataSize = place->m_ImageSize * place->m_ImageCount;
        const uint32_t rows =
            _IsCompressedFormat(m_Header.m_Format) ? (place->m_Height + 3) / 4 : place->m_Height;
        // A row of a compressed image is a row of blocks: 8 x 8 in DXT1 has 32 bytes in 2 such
        // rows, so the pitch is 16.
        data.m_RowPitch = static_cast<uint32_t>(place->m_ImageSize / rows);
        data.m_SlicePitch = static_cast<uint32_t>(place->m_ImageSize);
    }
    return data;
}

uint32_t RurTexture::ComputeHash() const {
    return m_CPUData ? ONK::MurmurHash3_x86_32(m_CPUData->m_Bytes.get(), m_CPUData->m_Size, 0) : 0;
}

bool RurTexture::IsEqual(const IRurTexture& other) const {
    if (this == &other) {
        return true;
    }
    const uint64_t size = m_CPUData ? m_CPUData->m_Size : 0;
    // Both copies have the size that the header gives.
    return m_Header == other.GetHeader() && size && other.GetRawData() &&
           ComputeHash() == other.ComputeHash() && std::memcmp(GetRawData(), other.GetRawData(), size) == 0;
}

bool RurTexture::IsTransparent() const {
    // Looks at the largest level alone, but at all of its images. Without a copy the texture
    // counts as opaque.
    const auto place = _GetLevel(0);
    if (!place) {
        return false;
    }
    const uint8_t* texels = m_CPUData->m_Bytes.get();
    const uint64_t count = uint64_t{place->m_Width} * place->m_Height * place->m_ImageCount;
    switch (m_Header.m_Format) {
        case IRurTextureFormat::eRGBA8:
        case IRurTextureFormat::eBGRA8:
        case IRurTextureFormat::eRGBA8_SRGB:
            for (uint64_t i = 0; i < count; ++i) {
                if (texels[i * 4 + 3] != 255) {
                    return true;
                }
            }
            return false;
        case IRurTextureFormat::eRGBA32F:
            for (uint64_t i = 0; i < count; ++i) {
                float alpha;
                // The block is an array of bytes, so the float is copied out instead of being read
                // through a cast pointer. Values above 1 count as opaque, and so does NaN, for
                // which the comparison is false.
                std::memcpy(&alpha, texels + i * 16 + 12, sizeof(alpha));
                if (alpha < 1.0f) {
                    return true;
                }
            }
            return false;
        default:
            // Blocks with an alpha part are only chosen for pictures that need it.
            return m_Header.m_Format == IRurTextureFormat::eDXT3 ||
                   m_Header.m_Format == IRurTextureFormat::eDXT5;
    }
}

void RurTexture::_Allocate(const IRurTextureHeader& header) {
    // The header is taken over even if no block can be made, so format and size stay known while
    // the queries for texels answer empty.
    m_Header = header;
    m_CPUData.reset();
    m_CopiedLevels = ~0u;
    // More than any process can hold; below it all sizes fit in 64 bits.
    constexpr double kMostTexels = 0x1p44;
    // Multiplied as double, because the product of three 32-bit numbers can exceed 64 bits. Only
    // below the limit is it sound to let _ComputeLevel work in integers.
    if (double(header.m_Width) * header.m_Height * CountImages(header, 0) <= kMostTexels) {
        const Level last = _ComputeLevel(header, std::clamp(header.m_MipMapCount, 1u, 32u) - 1);
        // The end of the last level is the size of the whole block. It starts zeroed, so images
        // that no update has reached yet read as zeros.
        m_CPUData = RurTextureCPUData::Create(last.m_Offset + last.m_ImageSize * last.m_ImageCount);
    }
}

bool RurTexture::_OwnCopy() {
    // The use count doesn't tell about the file cache, so its flag forces a copy even when this
    // texture seems to be the only holder.
    if (m_CPUData && (m_CPUData.use_count() > 1 || m_CPUData->m_SharedWithFileCache)) {
        // Holds the old block until its bytes are copied. If there is no room for the new one, the
        // texture ends up without a copy and the callers see false.
        const std::shared_ptr<RurTextureCPUData> shared = std::move(m_CPUData);
        m_CPUData = RurTextureCPUData::Create(shared->m_Size);
        if (m_CPUData) {
            std::memcpy(m_CPUData->m_Bytes.get(), shared->m_Bytes.get(), shared->m_Size);
        }
    }
    return m_CPUData != nullptr;
}

// Texels with red and blue the other way round replace some of the images, and the others stay.
void RurTexture::_TakeChannelOrder(IRurTextureFormat::Type format) {
    using Format = IRurTextureFormat;
    const auto isOneOf = [&](Format::Type a, Format::Type b) {
        return (format == a && m_Header.m_Format == b) || (format == b && m_Header.m_Format == a);
    };
    const uint64_t size = isOneOf(Format::eRGBA8, Format::eBGRA8) ? 4
                          : isOneOf(Format::eRGB8, Format::eBGR8) ? 3
                                                                  : 0;
    if (size != 0 && _OwnCopy()) {
        uint8_t* const bytes = m_CPUData->m_Bytes.get();
        // Goes over the whole block, with every level and image, which works because there is no
        // padding anywhere. An RGBA8 texel 10, 20, 30, 40 becomes 30, 20, 10, 40.
        for (uint64_t i = 0; i + size <= m_CPUData->m_Size; i += size) {
            std::swap(bytes[i], bytes[i + 2]);
        }
        m_Header.m_Format = format;
    }
}

void RurTexture::_Write(const Level& level, uint32_t image, const void* texels) {
    // _OwnCopy may replace the block, so the address is taken only after it. The level's offsets
    // still hold, as the new block has the same layout. The caller must have m_ImageSize bytes
    // ready at texels.
    if (image >= level.m_ImageCount || !_OwnCopy()) {
        return;
    }
    std::memcpy(m_CPUData->m_Bytes.get() + level.m_Offset + level.m_ImageSize * image, texels,
                level.m_ImageSize);
}

void RurTexture::Update(const char* path, ONK::EUsageFormat usage, bool) {
    // The usage is taken over even when the file can't be loaded; header and texels then stay as
    // they were.
    m_Usage = usage;
    KelPixelImage* image = path ? KelPixelImage::CreateFromFile(path) : nullptr;
    if (!image) {
        return;
    }
    if (auto loaded = _LoadImages(&image, 1, IRurTextureType::e2D)) {
        m_Header = loaded->m_Header;
        m_CPUData = std::move(loaded->m_CPUData);
        m_CopiedLevels = ~0u;
    }
    image->Release();
}

void RurTexture::Update(const IRurTextureUpdateData& data) {
    if (!m_CPUData || !data.m_data) {
        return;
    }
    if (data.m_DescriptionGiven) {
        // Has to come before the headers are compared. Otherwise a mere swap of red and blue would
        // look like a new format, and _Allocate would drop the images that this update doesn't
        // bring.
        _TakeChannelOrder(data.m_Format);
        const bool volume = data.m_Depth >= 2;
        const IRurTextureHeader header = {data.m_Width,
                                          data.m_Height,
                                          volume ? data.m_Depth : std::max(data.m_LayerCount, 1u),
                                          volume ? IRurTextureType::e3D : IRurTextureType::e2D,
                                          volume ? 1 : std::max(data.m_MipMapCount, 1u),
                                          data.m_Format};
        if (header != m_Header) {
            _Allocate(header);
        }
    }
    if (data.m_GenerateMipMaps) {
        // Comes after _Allocate, which would set the limit back to its maximum.
        _ForgetLevels(uint64_t{data.m_FirstMipMap} + data.m_MipMapsToUpload);
    }
    const auto* texels = static_cast<const uint8_t*>(data.m_data.get());
    uint64_t left = data.m_DataSize;
    for (uint32_t i = 0; i < data.m_MipMapsToUpload; ++i) {
        const auto level = _GetLevel(data.m_FirstMipMap + i);
        if (!level) {
            return;
        }
        // Clamped to the images that exist: with 6 of them, first layer 4 and 5 to upload, 2 are
        // left. A first layer past the end gives 0 instead of wrapping round.
        uint32_t count = std::min(data.m_LayersToUpload,
                                  level->m_ImageCount - std::min(data.m_FirstLayer, level->m_ImageCount));
        // A whole volume may also come as one layer.
        if (m_Header.m_Type == IRurTextureType::e3D && data.m_FirstLayer == 0 && count == 1 &&
            left / level->m_ImageCount >= level->m_ImageSize) {
            // For 8 slices, one layer with data for all 8 fills the volume; with less data only
            // the first slice is written.
            count = level->m_ImageCount;
        }
        for (uint32_t j = 0; j < count; ++j) {
            // The source is read on from image to image and from level to level. When it runs
            // short, what has been written stays and the rest keeps its old texels.
            if (left < level->m_ImageSize) {
                return;
            }
            _Write(*level, data.m_FirstLayer + j, texels);
            texels += level->m_ImageSize;
            left -= level->m_ImageSize;
        }
    }
}

void RurTexture::_UpdateImage(const void* texels, IRurTextureFormat::Type format, uint32_t width,
                              uint32_t height, uint32_t layer, uint32_t level, bool generateMipMaps,
                              bool keep) {
    // Without a copy there is nothing to change, unless the caller asks for one with keep; the
    // lookup below then fails and a block is allocated.
    if (!texels || (!m_CPUData && !keep)) {
        return;
    }
    _TakeChannelOrder(format);
    auto place = _GetLevel(level);
    // Small compressed levels may come with the size of their one block.
    uint32_t blockWidth = 0, blockHeight = 0;
    GetMipMapDimensions(level, m_Header.m_Width, m_Header.m_Height, blockWidth, blockHeight,
                        _IsCompressedFormat(format));
    // Level 2 of an 8 x 8 compressed texture is 2 x 2 but is stored as one block, so both 2 x 2
    // and 4 x 4 are accepted for it.
    const bool fits = place && m_Header.m_Format == format &&
                      ((width == place->m_Width && height == place->m_Height) ||
                       (width == blockWidth && height == blockHeight));
    if (!fits) {
        // Only the largest level can define a new texture, so a smaller one that doesn't fit is
        // dropped.
        if (level != 0) {
            return;
        }
        // Layers count from 1 here, and 0 also means the first. Layer 3 on a texture of depth 1
        // makes room for 3 images and is written to index 2; the other two are zeros, since
        // _Allocate keeps no old texels.
        const IRurTextureHeader header = {
            width, height, std::max(m_Header.m_Depth, layer), IRurTextureType::e2D, 1, format};
        _Allocate(header);
        place = _GetLevel(0);
    }
    if (place) {
        _Write(*place, layer ? layer - 1 : 0, texels);
    }
    if (generateMipMaps) {
        _ForgetLevels(uint64_t{level} + 1);
    }
}

void RurTexture::Update(void* pixels, IRurTextureFormat::Type format, uint32_t width, uint32_t height,
                        uint32_t layer, uint32_t level, bool generateMipMaps, bool keep) {
    _UpdateImage(pixels, format, width, height, layer, level, generateMipMaps, keep);
}

void RurTexture::Update(const KelPixelImage* image, uint32_t layer, bool generateMipMaps, bool keep) {
    if (image) {
        int width, height;
        image->GetSize(width, height);
        _UpdateImage(GetTexels(*image), _ConvertFormat(*image), static_cast<uint32_t>(width),
                     static_cast<uint32_t>(height), layer, 0, generateMipMaps, keep);
    }
}

std::optional<RurTexture::CPUDataWithHeader> RurTexture::_LoadImages(const KelPixelImage* const* images,
                                                                     uint32_t count,
                                                                     IRurTextureType::Type type) {
    if (!images || count == 0 || !images[0]) {
        return {};
    }
    int width, height;
    images[0]->GetSize(width, height);
    const IRurTextureFormat::Type format = _ConvertFormat(*images[0]);
    // Checked before the casts below, which would turn a negative size into a huge one.
    if (format == IRurTextureFormat::eNone || width <= 0 || height <= 0) {
        return {};
    }
    // A local texture lends its _Allocate and _Write. Nobody else holds its block, so the writes
    // don't copy it, and at the end it is moved out.
    RurTexture texture;
    texture._Allocate({static_cast<uint32_t>(width), static_cast<uint32_t>(height), count, type, 1, format});
    if (!texture.m_CPUData) {
        return {};
    }
    const Level place = _ComputeLevel(texture.m_Header, 0);
    for (uint32_t i = 0; i < count; ++i) {
        int otherWidth = 0, otherHeight = 0;
        if (images[i]) {
            images[i]->GetSize(otherWidth, otherHeight);
        }
        // A null image keeps the size 0 x 0, which never matches, so the test ends before the
        // pointer is used.
        if (otherWidth != width || otherHeight != height || _ConvertFormat(*images[i]) != format) {
            return {};
        }
        texture._Write(place, i, GetTexels(*images[i]));
    }
    return CPUDataWithHeader{texture.m_Header, std::move(texture.m_CPUData)};
}
