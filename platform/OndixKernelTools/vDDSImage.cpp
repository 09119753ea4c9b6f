/*
 * Reads DDS textures into one buffer that holds each level with all its layers, and turns images
 * upside down, including those in compressed blocks. load empties the image, lets ReadHeader check
 * the header, places the levels with GetLevels, and compares their total with the file's size
 * before it allocates and reads. The members are set at the very end, so a failure on the way
 * leaves an empty image. flip works on one slice and returns without a change when size and format
 * don't fit together. Both look formats up in kFormats by number.
 */
#include <Bedrock/KelFiles.h>
#include <Bedrock/KelWideLoop.h>
#include <OndixKernelTools/vDDSImage.h>

#include <algorithm>
#include <bit>
#include <cstdio>
#include <cstring>
#include <new>
#include <optional>
#include <span>
#include <utility>
#include <vector>

using Format = ONK::SUPPORTED_FORMAT;

namespace {

// The headers are read straight into structs and the index bits straight into integers, so the
// byte order must match the file's.
static_assert(std::endian::native == std::endian::little, "DDS files are read as they lie");

// --- Formats

// Where 8 bytes of a block keep the indices of its four rows of texels.
struct IndexRows {
    // Counted from the lowest bit of the first byte.
    int m_FirstBit;
    int m_BitsPerRow;
};
// A colour block has two 16-bit colours, then four rows of four 2-bit indices.
constexpr IndexRows kColorRows = {32, 8};
// Four rows of four 4-bit alpha values fill all 64 bits.
constexpr IndexRows kExplicitAlphaRows = {0, 16};
// Two 8-bit end values come first, then four rows of four 3-bit indices: 16 + 4 * 12 = 64 bits.
constexpr IndexRows kInterpolatedRows = {16, 12};

// Reverses the first `count` rows of texels in 8 bytes of a block.
constexpr uint64_t FlipIndexRows(uint64_t bits, IndexRows rows, uint32_t count) {
    // With kColorRows and a count of 2, the rows at bits 32 and 40 change places; the colours
    // below them and the rows at 48 and 56 stay.
    const uint64_t mask = (uint64_t(1) << rows.m_BitsPerRow) - 1;
    uint64_t flipped = bits;
    for (uint32_t row = 0; row < count; ++row) {
        const int from = rows.m_FirstBit + int(row) * rows.m_BitsPerRow;
        const int to = rows.m_FirstBit + int(count - 1 - row) * rows.m_BitsPerRow;
        // Reads from the untouched input, so that a row already overwritten in the result is not
        // lost.
        flipped = (flipped & ~(mask << to)) | ((bits >> from & mask) << to);
    }
    return flipped;
}

// Exchanges 8 bytes of one block with those of another and turns both. The blocks may be the same.
void ExchangeHalfBlocks(uint8_t* upper, uint8_t* lower, IndexRows rows, uint32_t count) {
    // Both halves are loaded before either is stored. When upper and lower are the same block,
    // both stores write the same turned value, so it is turned once and not twice.
    uint64_t upperBits, lowerBits;
    std::memcpy(&upperBits, upper, sizeof(upperBits));
    std::memcpy(&lowerBits, lower, sizeof(lowerBits));
    upperBits = FlipIndexRows(upperBits, rows, count);
    lowerBits = FlipIndexRows(lowerBits, rows, count);
    std::memcpy(upper, &lowerBits, sizeof(lowerBits));
    std::memcpy(lower, &upperBits, sizeof(upperBits));
}

// The same for two rows of blocks. The layouts of the blocks' first and second 8 bytes are template
// arguments, so that whole blocks take a few shifts, on every lane.
template <IndexRows first, IndexRows second = first>
void ExchangeBlocks(uint8_t* upper, uint8_t* lower, size_t size, uint32_t texelRows) {
    size_t offset = 0;
    // Only an image of fewer than 4 rows turns part of a block. The others use the constant count
    // of 4, in steps of 16 bytes: one large block or two small ones.
    if (texelRows >= 4) {
        offset = size / 16 * 16;
        KelRunWideLoop(
            [](uint8_t* a, uint8_t* b, size_t count) {
                for (size_t i = 0; i < count; ++i) {
                    ExchangeHalfBlocks(a + i * 16, b + i * 16, first, 4);
                    ExchangeHalfBlocks(a + i * 16 + 8, b + i * 16 + 8, second, 4);
                }
            },
            upper, lower, size / 16);
    }
    // Takes all the bytes of a low image, otherwise the 8 that remain when a row has an odd number
    // of small blocks. The offset tells which half of 16 bytes is next.
    for (; offset < size; offset += 8)
        ExchangeHalfBlocks(upper + offset, lower + offset, offset % 16 ? second : first,
                           std::min(texelRows, 4u));
}

struct FormatInfo {
    uint8_t m_Bytes;  // per pixel, or per block of 4 x 4 pixels
    bool m_IsBlock = false;
    // Null when the rows of a block can't be told apart.
    void (*m_ExchangeBlocks)(uint8_t* upper, uint8_t* lower, size_t size, uint32_t texelRows) = nullptr;
};

// Indexed by the number of the format, so the entries must stand in the order of Format::Type. For
// the last four, flip leaves the pixels as they are, and load still succeeds.
constexpr FormatInfo kFormats[] = {
    {1},
    {3},
    {4},
    {4},
    {8},
    {4},
    {12},
    {16},
    {8, true, ExchangeBlocks<kColorRows>},
    {16, true, ExchangeBlocks<kExplicitAlphaRows, kColorRows>},
    {16, true, ExchangeBlocks<kInterpolatedRows, kColorRows>},
    {8, true, ExchangeBlocks<kInterpolatedRows>},
    {8, true, ExchangeBlocks<kInterpolatedRows>},
    {16, true, ExchangeBlocks<kInterpolatedRows>},
    {16, true, ExchangeBlocks<kInterpolatedRows>},
    {16, true},
    {16, true},
    {16, true},
    {16, true},
};

// Linear and sRGB numbers share a format, such as 71 and 72 for BC1; BC7 alone keeps them apart,
// as 98 and 99.
constexpr std::pair<uint32_t, Format::Type> kDxgiFormats[] = {
    {2, Format::RGBA32F},      {6, Format::RGB32F}, {10, Format::RGBA16F},    {28, Format::RGBA8},
    {29, Format::RGBA8},       {41, Format::R32F},  {61, Format::R8},         {71, Format::BC1},
    {72, Format::BC1},         {74, Format::BC2},   {75, Format::BC2},        {77, Format::BC3},
    {78, Format::BC3},         {80, Format::BC4},   {81, Format::BC4_SIGNED}, {83, Format::BC5},
    {84, Format::BC5_SIGNED},  {87, Format::BGRA8}, {91, Format::BGRA8},      {95, Format::BC6H},
    {96, Format::BC6H_SIGNED}, {98, Format::BC7},   {99, Format::BC7_SRGB}};

// Puts the first letter into the lowest byte, as the file has it: "DDS " gives 0x20534444.
constexpr uint32_t FourCC(const char (&text)[5]) {
    return uint32_t(text[0]) | uint32_t(text[1]) << 8 | uint32_t(text[2]) << 16 | uint32_t(text[3]) << 24;
}

// The plain numbers are Direct3D 9 format codes, which stand in the same field for floating-point
// pixels.
constexpr std::pair<uint32_t, Format::Type> kFourCCFormats[] = {
    {FourCC("DXT1"), Format::BC1}, {FourCC("DXT3"), Format::BC2}, {FourCC("DXT5"), Format::BC3},
    {FourCC("ATI1"), Format::BC4}, {FourCC("BC4U"), Format::BC4}, {FourCC("BC4S"), Format::BC4_SIGNED},
    {FourCC("ATI2"), Format::BC5}, {FourCC("BC5U"), Format::BC5}, {FourCC("BC5S"), Format::BC5_SIGNED},
    {113, Format::RGBA16F},        {114, Format::R32F},           {116, Format::RGBA32F}};

// An unknown code gives NONE, which ReadHeader refuses.
Format::Type Find(std::span<const std::pair<uint32_t, Format::Type>> formats, uint32_t code) {
    const auto found = std::ranges::find(formats, code, &std::pair<uint32_t, Format::Type>::first);
    return found != formats.end() ? found->second : Format::NONE;
}

// --- The file's headers

struct FilePixelFormat {
    uint32_t m_Size, m_Flags, m_FourCC, m_BitCount, m_RedMask, m_GreenMask, m_BlueMask, m_AlphaMask;
};

// The four bytes of the magic and a header of 124 bytes. All fields are 32 bits wide, so no
// padding shifts them.
struct FileHeader {
    uint32_t m_Magic, m_Size, m_Flags, m_Height, m_Width, m_Pitch, m_Depth, m_MipCount, m_Reserved[11];
    FilePixelFormat m_PixelFormat;
    uint32_t m_Caps, m_Caps2, m_Reserved2[3];
};
static_assert(sizeof(FileHeader) == 128);

// Follows the basic header only when the four-character code is "DX10".
struct FileHeaderDX10 {
    uint32_t m_DxgiFormat, m_Dimension, m_MiscFlags, m_ArraySize, m_MiscFlags2;
};

constexpr uint32_t kHasMipCount = 0x20000;
constexpr uint32_t kPixelsHaveAlpha = 0x1, kPixelsAreAlpha = 0x2, kPixelsHaveFourCC = 0x4,
                   kPixelsAreRGB = 0x40, kPixelsAreLuminance = 0x20000;
// kAllFaces has one bit for each of the six faces; a cubemap that lacks one is refused.
constexpr uint32_t kIsCubemap = 0x200, kAllFaces = 0xFC00, kIsVolume = 0x200000;
// The same number in two fields: the dimension is compared with it as a whole, the other is one
// bit among flags.
constexpr uint32_t kDX10IsVolume = 4, kDX10IsCubemap = 0x4;

// Far above what any texture can have; keeps every product below 64 bits.
constexpr uint32_t kMaxSide = 1 << 18;

void ReadUncompressedFormat(const FilePixelFormat& pixels, vDDSImage::Header& header) {
    if (pixels.m_BitCount == 8 &&
        (pixels.m_Flags & (kPixelsAreLuminance | kPixelsAreAlpha | kPixelsAreRGB))) {
        header.m_Format = Format::R8;
        return;
    }
    const bool redFirst = pixels.m_RedMask == 0xFF && pixels.m_BlueMask == 0xFF0000;
    const bool blueFirst = pixels.m_RedMask == 0xFF0000 && pixels.m_BlueMask == 0xFF;
    // Leaves the format at NONE, so that ReadHeader refuses the file.
    if (!(pixels.m_Flags & kPixelsAreRGB) || pixels.m_GreenMask != 0xFF00 || !(redFirst || blueFirst))
        return;
    if (pixels.m_BitCount == 24) {
        header.m_Format = Format::RGB8;
        // There is one 24-bit format, so pixels with blue first are marked here and exchanged
        // later by FixChannels. For 32 bits both orders have a format.
        header.m_SwapRedBlue = blueFirst;
    } else if (pixels.m_BitCount == 32) {
        header.m_Format = redFirst ? Format::RGBA8 : Format::BGRA8;
        // The fourth byte has no meaning without the alpha flag; FixChannels makes it 255.
        header.m_IsOpaque = !(pixels.m_Flags & kPixelsHaveAlpha);
    }
}

// On success the file stands at the first byte of the pixels, and load measures and reads from
// there. That is why the DX10 part is read only when it is announced.
std::optional<vDDSImage::Header> ReadHeader(std::FILE* file) {
    FileHeader read;
    if (std::fread(&read, sizeof(read), 1, file) != 1 || read.m_Magic != FourCC("DDS ") ||
        read.m_Size != 124 || read.m_PixelFormat.m_Size != 32)
        return std::nullopt;

    vDDSImage::Header header;
    header.m_Width = read.m_Width;
    header.m_Height = read.m_Height;
    header.m_ArraySize = 1;
    // Many writers leave the count of a single level at 0, without the flag.
    header.m_MipCount = read.m_Flags & kHasMipCount ? read.m_MipCount : 1;

    if (!(read.m_PixelFormat.m_Flags & kPixelsHaveFourCC)) {
        ReadUncompressedFormat(read.m_PixelFormat, header);
    } else if (read.m_PixelFormat.m_FourCC != FourCC("DX10")) {
        header.m_Format = Find(kFourCCFormats, read.m_PixelFormat.m_FourCC);
    } else {
        FileHeaderDX10 more;
        if (std::fread(&more, sizeof(more), 1, file) != 1)
            return std::nullopt;
        header.m_Format = Find(kDxgiFormats, more.m_DxgiFormat);
        header.m_ArraySize = more.m_ArraySize;
        header.m_IsCubemap = more.m_MiscFlags & kDX10IsCubemap;
        header.m_IsVolume = more.m_Dimension == kDX10IsVolume;
    }
    if (read.m_Caps2 & kIsCubemap) {
        header.m_IsCubemap = true;
        if ((read.m_Caps2 & kAllFaces) != kAllFaces)
            return std::nullopt;
    }
    header.m_IsVolume = header.m_IsVolume || read.m_Caps2 & kIsVolume;
    // Flat images often carry a depth of 0, which must not fail the check below.
    header.m_Depth = header.m_IsVolume ? read.m_Depth : 1;

    const auto isCount = [](uint32_t count) { return count >= 1 && count <= kMaxSide; };
    // Zero fails isCount as well. A volume can have neither faces nor layers.
    if (header.m_Format == Format::NONE || !isCount(header.m_Width) || !isCount(header.m_Height) ||
        !isCount(header.m_Depth) || !isCount(header.m_ArraySize) ||
        (header.m_IsVolume && (header.m_IsCubemap || header.m_ArraySize != 1)))
        return std::nullopt;
    // A side of 8 allows 4 levels (8, 4, 2, 1), a side of 5 allows 3 (5, 2, 1). With sides up to
    // kMaxSide that is at most 19, which also keeps the shifts in GetLevels below 32 bits.
    const int levels = std::bit_width(std::max({header.m_Width, header.m_Height, header.m_Depth}));
    if (header.m_MipCount < 1 || header.m_MipCount > uint32_t(levels))
        return std::nullopt;
    return header;
}

// --- Pixels

size_t GetSliceSize(const FormatInfo& format, size_t width, size_t height) {
    // Blocks at the edge count in full: 5 x 3 pixels take 2 x 1 blocks, 16 bytes in BC1.
    return format.m_IsBlock ? (width + 3) / 4 * ((height + 3) / 4) * format.m_Bytes
                            : width * height * format.m_Bytes;
}

// One mip level in the buffer.
struct Level {
    uint32_t m_Width, m_Height, m_Depth;
    size_t m_SliceSize;
    // Where the level's first layer starts; the others follow at distances of GetLayerSize.
    size_t m_Offset;

    size_t GetLayerSize() const { return m_SliceSize * m_Depth; }
};

// Two layers of 2 x 2 and 1 x 1 pixels of one byte give offsets 0 and 8 and a total of 10.
std::vector<Level> GetLevels(const vDDSImage::Header& header, size_t layers, size_t& totalSize) {
    std::vector<Level> levels;
    totalSize = 0;
    for (uint32_t i = 0; i < header.m_MipCount; ++i) {
        Level level = {std::max(header.m_Width >> i, 1u), std::max(header.m_Height >> i, 1u),
                       std::max(header.m_Depth >> i, 1u), 0, totalSize};
        level.m_SliceSize = GetSliceSize(kFormats[header.m_Format], level.m_Width, level.m_Height);
        totalSize += level.GetLayerSize() * layers;
        levels.push_back(level);
    }
    return levels;
}

// Walks through all levels at once, which works because rows and levels follow each other without
// gaps. The first mark is set only for pixels of 3 bytes, the second only for pixels of 4.
void FixChannels(std::span<uint8_t> pixels, const vDDSImage::Header& header) {
    if (header.m_SwapRedBlue)
        for (size_t i = 0; i + 2 < pixels.size(); i += 3)
            std::swap(pixels[i], pixels[i + 2]);
    if (header.m_IsOpaque)
        for (size_t i = 3; i < pixels.size(); i += 4)
            pixels[i] = 255;
}

// With an odd number of rows the middle one stays: of 3 rows only the first and the last change
// places.
void SwapRows(uint8_t* address, size_t rowSize, size_t rows) {
    for (size_t row = 0; row < rows / 2; ++row)
        std::swap_ranges(address + row * rowSize, address + (row + 1) * rowSize,
                         address + (rows - 1 - row) * rowSize);
}

}  // namespace

bool vDDSImage::load(const char* path, bool flip, bool headerOnly) {
    *this = {};
    const std::unique_ptr<std::FILE, void (*)(std::FILE*)> file(path ? KelFOpen(path, "rb") : nullptr,
                                                                KelFClose);
    if (!file)
        return false;
    const std::optional<Header> header = ReadHeader(file.get());
    if (!header)
        return false;
    // The six faces of a cube count as layers of their own; the array size counts whole cubes.
    const size_t layers = size_t(header->m_ArraySize) * (header->m_IsCubemap ? 6 : 1);
    size_t size = 0;
    const std::vector<Level> levels = GetLevels(*header, layers, size);

    std::shared_ptr<uint8_t[]> buffer;
    if (!headerOnly) {
        // Before anything is allocated: the header may ask for more than there is.
        const long position = std::ftell(file.get());
        // Only what lies behind the headers counts. Extra bytes at the end are accepted.
        if (position < 0 || KelFSize(file.get()) < size_t(position) + size)
            return false;
        // Null instead of an exception when memory runs out, so that load just returns false.
        buffer.reset(new (std::nothrow) uint8_t[size]);
        if (!buffer)
            return false;
        // The file holds each layer with all its levels, textures want each level with all its layers.
        for (size_t layer = 0; layer < layers; ++layer)
            for (const Level& level : levels) {
                uint8_t* const address = buffer.get() + level.m_Offset + layer * level.GetLayerSize();
                // Read as a single item, so that a partly read level counts as a failure.
                if (std::fread(address, level.GetLayerSize(), 1, file.get()) != 1)
                    return false;
                if (flip)
                    for (uint32_t slice = 0; slice < level.m_Depth; ++slice)
                        vDDSImage::flip(address + slice * level.m_SliceSize, level.m_Width, level.m_Height,
                                        level.m_SliceSize, header->m_Format,
                                        kFormats[header->m_Format].m_IsBlock);
            }
        FixChannels({buffer.get(), size}, *header);
    }
    m_Header = *header;
    // Also set when only the header was wanted: the size then tells what the pixels would take,
    // while the buffer stays null.
    m_Size = size;
    m_Buffer = std::move(buffer);
    return true;
}

void vDDSImage::flip(void* address, uint32_t width, uint32_t height, size_t size, Format::Type format,
                     bool compressed) {
    // With NONE and no compression the pixels needn't be known: each row is size / height bytes,
    // such as 3 for 6 bytes in 2 rows.
    uint8_t* const bytes = static_cast<uint8_t*>(address);
    if (bytes && format == Format::NONE && !compressed && height != 0 && size % height == 0)
        SwapRows(bytes, size / height, height);
    if (!bytes || format < 0 || size_t(format) >= std::size(kFormats))
        return;
    const FormatInfo& info = kFormats[format];
    // The size must be exactly that of one slice, so that no row outside it is touched. As it
    // isn't 0, the height isn't either, and the divisions below are defined.
    if (compressed != info.m_IsBlock || size == 0 || size != GetSliceSize(info, width, height))
        return;
    if (!info.m_IsBlock) {
        SwapRows(bytes, size / height, height);
        return;
    }
    if (!info.m_ExchangeBlocks)
        return;
    // A height of 12 gives 3 rows of blocks and two rounds: the first exchanges the outer rows,
    // the second turns the middle one in place.
    const size_t blockRows = (size_t(height) + 3) / 4;
    const size_t rowSize = size / blockRows;
    // The row in the middle changes places with itself.
    for (size_t row = 0; row < (blockRows + 1) / 2; ++row)
        info.m_ExchangeBlocks(bytes + row * rowSize, bytes + (blockRows - 1 - row) * rowSize, rowSize,
                              height);
}
