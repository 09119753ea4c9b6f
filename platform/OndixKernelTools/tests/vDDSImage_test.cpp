/*
 * Writes small DDS files from hand-made headers and checks what vDDSImage makes of them, then
 * tests its flip on memory and the size computation of vTextureUtils. MakeHeader gives a valid
 * header as 32-bit words, a test overwrites single words by their place in Word, and DDSFile keeps
 * the result on disk while it lives. The pixel data counts up from 0, so an expected byte also
 * tells where in the data it came from.
 */
#include <OndixKernelTools/vDDSImage.h>
#include <OndixKernelTools/vTextureUtils.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <cstdio>
#include <filesystem>
#include <fstream>
#include <numeric>
#include <string>
#include <vector>

namespace {

using Format = ONK::SUPPORTED_FORMAT;
using Bytes = std::vector<uint8_t>;

// Places of the header's numbers, counted in 32-bit words.
enum Word {
    kMagic,
    kSize,
    kFlags,
    kHeight,
    kWidth,
    kDepth = 6,
    kMips,
    kPixelSize = 19,
    kPixelFlags,
    kFourCC,
    kBits,
    kRed,
    kGreen,
    kBlue,
    kAlpha,
    kCaps2 = 28,
    kWords = 32,
    // The DX10 words begin right after the 32 basic ones, so they exist only when MakeHeader gets
    // a dxgi number.
    kDxgi = 32,
    kDimension,
    kMisc,
    kArraySize,
    kWordsDX10 = 37
};

std::vector<uint32_t> MakeHeader(uint32_t width, uint32_t height, uint32_t mips, uint32_t dxgi = 0,
                                 uint32_t arraySize = 1) {
    std::vector<uint32_t> words(dxgi ? kWordsDX10 : kWords);
    words[kMagic] = 0x20534444;
    words[kSize] = 124;
    // Says that the count of levels is valid. Without this flag load takes one level, whatever the
    // count says.
    words[kFlags] = 0x20000;
    words[kWidth] = width;
    words[kHeight] = height;
    words[kMips] = mips;
    words[kPixelSize] = 32;
    if (dxgi) {
        words[kPixelFlags] = 4;
        // The letters "DX10" with the first in the lowest byte; they announce the five words that
        // follow the basic header.
        words[kFourCC] = 0x30315844;
        words[kDxgi] = dxgi;
        words[kDimension] = 3;
        words[kArraySize] = arraySize;
    }
    return words;
}

// A file of the given header and `size` bytes 0, 1, 2...
class DDSFile {
public:
    // The name depends on the process alone, so only one DDSFile may exist at a time: a second
    // would overwrite the first, and whichever goes first deletes the file.
    DDSFile(const std::vector<uint32_t>& header, size_t size)
        : m_Path(std::filesystem::temp_directory_path() / ("ondix-" + std::to_string(getpid()) + ".dds")) {
        Bytes data(size);
        std::iota(data.begin(), data.end(), uint8_t(0));
        // Closed at the end of the constructor, which writes everything out before a test loads
        // the file.
        std::ofstream file(m_Path, std::ios::binary);
        file.write(reinterpret_cast<const char*>(header.data()), header.size() * 4);
        file.write(reinterpret_cast<const char*>(data.data()), data.size());
    }
    ~DDSFile() { std::filesystem::remove(m_Path); }
    const char* GetPath() const { return m_Path.c_str(); }

private:
    std::filesystem::path m_Path;
};

// Gives an empty vector after a failed load, where the buffer is null and the size 0.
Bytes GetBytes(const vDDSImage& image) {
    return {image.get_buffer().get(), image.get_buffer().get() + image.get_size()};
}

TEST(vDDSImage, LevelsComeBeforeLayers) {
    // Two layers of 2 x 2 and 1 x 1 pixels of one byte; in the file each layer has its levels after it.
    const DDSFile file(MakeHeader(2, 2, 2, 61, 2), 10);
    vDDSImage image;
    ASSERT_TRUE(image.load(file.GetPath(), false, false));
    // Layer 0 is bytes 0 to 3 and its small level 4, layer 1 is 5 to 8 and 9. In the buffer both
    // large levels come first, then 4 and 9.
    EXPECT_EQ(GetBytes(image), (Bytes{0, 1, 2, 3, 5, 6, 7, 8, 4, 9}));
    ASSERT_TRUE(image.load(file.GetPath(), true, false));
    // Flipping exchanges the two rows of two bytes inside each layer; a level of one row stays as
    // it is.
    EXPECT_EQ(GetBytes(image), (Bytes{2, 3, 0, 1, 7, 8, 5, 6, 4, 9}));
    EXPECT_EQ(image.get_array_size(), 2u);
    EXPECT_EQ(image.get_mip_count(), 2u);
    EXPECT_EQ(image.get_depth(), 1u);
}

TEST(vDDSImage, FlipsEachSliceOfAVolume) {
    std::vector<uint32_t> header = MakeHeader(1, 2, 1, 61);
    header[kDepth] = 2;
    header[kDimension] = 4;
    vDDSImage image;
    // The temporary file lives until the end of the whole expression, so it is still there while
    // load reads it.
    ASSERT_TRUE(image.load(DDSFile(header, 4).GetPath(), true, false));
    EXPECT_TRUE(image.is_volume());
    // Slice 0 is bytes 0 and 1, slice 1 is 2 and 3. Rows change places within a slice, while the
    // slices keep their order.
    EXPECT_EQ(GetBytes(image), (Bytes{1, 0, 3, 2}));
}

// Without a four-character code the masks decide. Blue in the low byte is swapped to RGB8 at 24
// bits but stays BGRA8 at 32, a fourth byte without the alpha flag becomes 255, and 16-bit colour
// is refused.
TEST(vDDSImage, ReadsOldPixelFormats) {
    const struct {
        uint32_t m_Flags, m_Bits, m_Red, m_Blue;
        Format::Type m_Format;
        Bytes m_Pixel;
    } cases[] = {{0x20000, 8, 0xFF, 0, Format::R8, {0}},
                 {0x40, 24, 0xFF, 0xFF0000, Format::RGB8, {0, 1, 2}},
                 {0x40, 24, 0xFF0000, 0xFF, Format::RGB8, {2, 1, 0}},
                 {0x41, 32, 0xFF0000, 0xFF, Format::BGRA8, {0, 1, 2, 3}},
                 {0x40, 32, 0xFF, 0xFF0000, Format::RGBA8, {0, 1, 2, 255}},
                 {0x40, 16, 0xF800, 0x1F, Format::NONE, {}}};
    for (const auto& c : cases) {
        std::vector<uint32_t> header = MakeHeader(1, 1, 0);
        // Clears the flag for the level count, so that the count of 0 passes as a single level.
        header[kFlags] = 0;
        header[kPixelFlags] = c.m_Flags;
        header[kBits] = c.m_Bits;
        header[kRed] = c.m_Red;
        header[kGreen] = 0xFF00;
        header[kBlue] = c.m_Blue;
        vDDSImage image;
        EXPECT_EQ(image.load(DDSFile(header, 4).GetPath(), false, false), c.m_Format != Format::NONE);
        EXPECT_EQ(image.get_format(), c.m_Format);
        EXPECT_EQ(GetBytes(image), c.m_Pixel);
    }
}

TEST(vDDSImage, RefusesDamagedFiles) {
    constexpr uint32_t kBC1 = 71;
    const struct {
        const char* m_What;
        int m_Word;
        uint32_t m_Value;
        // True where the header is valid by itself but asks for more pixels than the file has:
        // loading only the header then succeeds, and loading the pixels fails.
        bool m_HeaderIsGood = false;
    } cases[] = {
        {"magic", kMagic, 0x20534445},
        {"header size", kSize, 0},
        {"width", kWidth, 0},
        {"height", kHeight, 0},
        {"wide as a lie", kWidth, 0xFFFFFFFF},
        {"wider than the file", kWidth, 12, true},
        {"taller than the file", kHeight, 1 << 18, true},
        {"no level", kMips, 0},
        {"more levels than the size allows", kMips, 5},
        {"unknown format", kDxgi, 1},
        {"no layer", kArraySize, 0},
        {"more layers than the file", kArraySize, 2, true},
        {"six faces", kMisc, 4, true},
        {"a single face of a cube", kCaps2, 0x600},
        {"a volume without depth", kDimension, 4},
    };
    vDDSImage image;
    EXPECT_FALSE(image.load(nullptr, false, false));
    EXPECT_FALSE(image.load("/", false, false));
    for (const auto& c : cases) {
        // 8 x 8 pixels in four blocks, then one block for each of the smaller levels.
        std::vector<uint32_t> header = MakeHeader(8, 8, 4, kBC1);
        // Four blocks and three single ones, 8 bytes each, make 56 bytes, so the file with 55 is
        // one byte short.
        ASSERT_TRUE(image.load(DDSFile(header, 56).GetPath(), true, false));
        EXPECT_FALSE(image.load(DDSFile(header, 55).GetPath(), true, false));
        header[c.m_Word] = c.m_Value;
        const DDSFile file(header, 56);
        EXPECT_FALSE(image.load(file.GetPath(), true, false)) << c.m_What;
        EXPECT_EQ(image.get_buffer(), nullptr);
        EXPECT_EQ(image.get_width() + image.get_size(), 0u) << c.m_What;
        EXPECT_EQ(image.load(file.GetPath(), true, true), c.m_HeaderIsGood) << c.m_What;
    }
    std::vector<uint32_t> cut = MakeHeader(8, 8, 4, kBC1);
    // Leaves 36 of the 37 words, so the DX10 part is incomplete and even reading only the header
    // fails.
    cut.pop_back();
    EXPECT_FALSE(image.load(DDSFile(cut, 0).GetPath(), false, true));
}

// In BC1 the first four bytes are colours and stay, while the four index bytes reverse. At height
// 2 just the first two index bytes change places, as the others belong to no row of the image. At
// height 8 the two blocks also swap. BC7 blocks come back unchanged.
TEST(vDDSImage, FlipsBlocksAndTheirRows) {
    const struct {
        Format::Type m_Format;
        uint32_t m_Height;
        Bytes m_Block, m_Flipped;
    } cases[] = {
        {Format::BC1, 4, {1, 2, 3, 4, 5, 6, 7, 8}, {1, 2, 3, 4, 8, 7, 6, 5}},
        {Format::BC1, 2, {1, 2, 3, 4, 5, 6, 7, 8}, {1, 2, 3, 4, 6, 5, 7, 8}},
        {Format::BC1,
         8,
         {1, 1, 1, 1, 1, 2, 3, 4, 2, 2, 2, 2, 5, 6, 7, 8},
         {2, 2, 2, 2, 8, 7, 6, 5, 1, 1, 1, 1, 4, 3, 2, 1}},
        {Format::BC2,
         4,
         {1, 2, 3, 4, 5, 6, 7, 8, 1, 2, 3, 4, 5, 6, 7, 8},
         {7, 8, 5, 6, 3, 4, 1, 2, 1, 2, 3, 4, 8, 7, 6, 5}},
        // Rows of 12 bits: 0x321, 0x654, 0x987, 0xCBA.
        {Format::BC4,
         4,
         {1, 2, 0x21, 0x43, 0x65, 0x87, 0xA9, 0xCB},
         {1, 2, 0xBA, 0x7C, 0x98, 0x54, 0x16, 0x32}},
        {Format::BC7, 4, Bytes(16, 1), Bytes(16, 1)},
    };
    for (const auto& c : cases) {
        Bytes block = c.m_Block;
        vDDSImage::flip(block.data(), 4, c.m_Height, block.size(), c.m_Format, true);
        EXPECT_EQ(block, c.m_Flipped) << c.m_Format << ", " << c.m_Height;

        // Three blocks beside each other are turned like one.
        if (c.m_Height <= 4) {
            // At full height three blocks of 8 bytes take both paths of the flip: 16 bytes go
            // through the wide loop and the last 8 through the loop after it.
            Bytes row, flipped;
            for (int i = 0; i < 3; ++i) {
                row.insert(row.end(), c.m_Block.begin(), c.m_Block.end());
                flipped.insert(flipped.end(), c.m_Flipped.begin(), c.m_Flipped.end());
            }
            vDDSImage::flip(row.data(), 12, c.m_Height, row.size(), c.m_Format, true);
            EXPECT_EQ(row, flipped) << c.m_Format << ", " << c.m_Height;
        }
    }
}

// Refused in turn: an unknown format marked compressed, 6 bytes that don't divide into 4 rows, a
// size that isn't 1 x 3 pixels, an empty image, and RGB8 marked compressed. The last two flips
// exchange the rows of 3 bytes and then bring them back, the second by size and height alone.
TEST(vDDSImage, FlipLeavesWhatDoesNotFit) {
    const Bytes pixels = {1, 2, 3, 4, 5, 6};
    Bytes copy = pixels;
    vDDSImage::flip(copy.data(), 1, 2, 6, Format::NONE, true);
    vDDSImage::flip(copy.data(), 1, 4, 6, Format::NONE, false);
    vDDSImage::flip(copy.data(), 1, 3, 6, Format::RGB8, false);
    vDDSImage::flip(copy.data(), 0, 0, 6, Format::RGB8, false);
    vDDSImage::flip(copy.data(), 1, 2, 6, Format::RGB8, true);
    EXPECT_EQ(copy, pixels);
    vDDSImage::flip(copy.data(), 1, 2, 6, Format::RGB8, false);
    EXPECT_EQ(copy, (Bytes{4, 5, 6, 1, 2, 3}));
    vDDSImage::flip(copy.data(), 1, 2, 6, Format::NONE, false);
    EXPECT_EQ(copy, pixels);
}

// Sides halve per level, rounding down but not below 1: 5 x 3 x 4 at level 1 is 2 x 1 x 2 pixels
// of 3 bytes, 12 in all. Blocks round up, so 5 x 3 takes two blocks of BC1. Level 40 and the
// result of 2 to the power of 36 check that neither the shift nor the product is cut to 32 bits.
TEST(vTextureUtils, SizesOfMipLevels) {
    const struct {
        uint32_t m_Width, m_Height, m_Depth, m_Level;
        vTextureFormat::Type m_Format;
        size_t m_Size;
    } cases[] = {{5, 3, 1, 0, vTextureFormat::RGBA8, 60},
                 {5, 3, 4, 1, vTextureFormat::RGB8, 12},
                 {5, 3, 1, 0, vTextureFormat::BC1, 16},
                 {5, 3, 1, 40, vTextureFormat::BC7, 16},
                 {65536, 65536, 1, 0, vTextureFormat::RGBA32F, size_t(1) << 36},
                 {5, 3, 1, 0, vTextureFormat::None, 0}};
    for (const auto& c : cases)
        EXPECT_EQ(
            vTextureUtils::ComputeImageSizeInBytes(c.m_Width, c.m_Height, c.m_Depth, c.m_Level, c.m_Format),
            c.m_Size);
}

}  // namespace
