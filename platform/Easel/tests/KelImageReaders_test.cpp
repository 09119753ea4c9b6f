/*
 * Checks how pictures load from files: other libraries write them, some bytes are patched by hand,
 * and the picture read back is compared with known pixels. The ImageFile fixture owns one
 * temporary path per process. Its Read with bytes puts them there and loads them, while TIFFs are
 * written to the path directly and loaded by the Read without arguments. CheckDamage takes
 * whatever file lies at the path and tries it cut short and changed. Images hold their lowest row
 * first, so expected rows often run against the order in the file.
 */
#include <Easel/KelImageReaders.h>
#include <Easel/KelPixelImage.h>
#include <Spindle/KelUnicodeString.h>
#include <gtest/gtest.h>
#include <tiffio.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

// Needs <cstdio> before it.
#include <jpeglib.h>

#define STB_IMAGE_WRITE_STATIC
#define STB_IMAGE_WRITE_IMPLEMENTATION
#include <stb/stb_image_write.h>

namespace {

using namespace std::string_view_literals;
using Bytes = std::vector<uint8_t>;
using Image = std::unique_ptr<KelPixelImage, void (*)(KelPixelImage*)>;

// Two columns and three rows, the top row first as files have it.
constexpr int kWidth = 2, kHeight = 3;
constexpr uint8_t kTopDown[] = {10,  20,  30,  40,  50,  60,  70,  80,  90,
                                100, 110, 120, 130, 140, 150, 160, 170, 180};
// The same rows in the order of an image, lowest first.
constexpr uint8_t kBottomUp[] = {130, 140, 150, 160, 170, 180, 70, 80, 90,
                                 100, 110, 120, 10,  20,  30,  40, 50, 60};
// Values that the shared exponent of HDR keeps exactly: 4, 8 and 16 become 32, 64 and 128 with a
// common factor of 1/8.
constexpr float kFloats[] = {0.5f, 1, 2, 4, 8, 16, 0.25f, 0, 3, 6, 12, 24, 1, 1, 1, 2, 2, 2};

Bytes GetPixels(const KelPixelImage& image) {
    int width, height;
    image.GetSize(width, height);
    const uint8_t* const pixels =
        image.GetPixels() ? image.GetPixels() : reinterpret_cast<const uint8_t*>(image.GetFloatPixels());
    return {pixels, pixels + size_t(width) * height * image.GetPixelSize()};
}

class ImageFile : public testing::Test {
protected:
    ~ImageFile() override { std::filesystem::remove(m_Path); }

    Image Read(const Bytes& bytes) {
        // Some file systems write a file to the disk at once when it replaces its old content.
        std::filesystem::remove(m_Path);
        // The stream is a temporary: it closes, and so writes out everything, before Read() opens
        // the file.
        std::ofstream(m_Path, std::ios::binary)
            .write(reinterpret_cast<const char*>(bytes.data()), bytes.size());
        return Read();
    }
    Image Read() {
        return {KelPixelImage::CreateFromFile(m_Path.c_str(), 1, 0), [](KelPixelImage* image) {
                    if (image)
                        image->Release();
                }};
    }
    Bytes GetFile() {
        std::ifstream file(m_Path, std::ios::binary);
        return {std::istreambuf_iterator<char>(file), {}};
    }

    // A shorter file is refused, unless it lacks nothing of the picture; no changed one does harm.
    void CheckDamage(const char* what) {
        // Works on the file that the last reading left at m_Path and needs it to be readable,
        // since the image is used without a test for null. Afterwards a damaged file lies there.
        const Bytes file = GetFile();
        const Bytes pixels = GetPixels(*Read(file));
        for (size_t size = 0; size < file.size(); ++size) {
            const Image image = Read(Bytes(file.begin(), file.begin() + size));
            EXPECT_TRUE(!image || GetPixels(*image) == pixels) << what << " cut to " << size;
        }
        // One byte at a time has all its bits flipped, 0x0A to 0xF5. The result is ignored, as a
        // changed file may still be a picture; what counts is that reading it ends without a
        // crash.
        for (size_t i = 0; i < file.size(); ++i) {
            Bytes changed = file;
            changed[i] ^= 0xFF;
            Read(changed);
        }
    }

    // Without one of the known extensions: the content decides.
    const std::filesystem::path m_Path =
        std::filesystem::temp_directory_path() / ("ondix-image-" + std::to_string(getpid()));
};

// Serves as the callback of the stb writers, which may call it several times for one file; bytes
// is the Bytes object they were given as context.
void Append(void* bytes, void* data, int size) {
    const uint8_t* const begin = static_cast<uint8_t*>(data);
    static_cast<Bytes*>(bytes)->insert(static_cast<Bytes*>(bytes)->end(), begin, begin + size);
}

TEST_F(ImageFile, ReadsCommonFormats) {
    const struct {
        const char* m_Name;
        std::function<int(Bytes&)> m_Write;
    } cases[] = {
        {"PNG", [](Bytes& b) { return stbi_write_png_to_func(Append, &b, kWidth, kHeight, 3, kTopDown, 6); }},
        {"BMP", [](Bytes& b) { return stbi_write_bmp_to_func(Append, &b, kWidth, kHeight, 3, kTopDown); }},
        {"BMP that begins at its top row",
         [](Bytes& b) {
             // BMP stores the bottom row first. Flipping the picture puts the top row first
             // instead, and the negative height at offset 22 says so. The flip is a global
             // setting, so it is taken back for the next writer.
             stbi_flip_vertically_on_write(1);
             const int isWritten = stbi_write_bmp_to_func(Append, &b, kWidth, kHeight, 3, kTopDown);
             stbi_flip_vertically_on_write(0);
             const int32_t height = -kHeight;
             std::memcpy(&b[22], &height, sizeof(height));
             return isWritten;
         }},
        {"TGA", [](Bytes& b) { return stbi_write_tga_to_func(Append, &b, kWidth, kHeight, 3, kTopDown); }},
    };
    for (const auto& c : cases) {
        Bytes file;
        ASSERT_TRUE(c.m_Write(file));
        const Image image = Read(file);
        ASSERT_NE(image, nullptr) << c.m_Name;
        int width, height;
        image->GetSize(width, height);
        EXPECT_EQ(width, kWidth);
        EXPECT_EQ(height, kHeight);
        EXPECT_EQ(image->GetFormat(), RGB_8BIT);
        EXPECT_EQ(GetPixels(*image), Bytes(std::begin(kBottomUp), std::end(kBottomUp))) << c.m_Name;
        CheckDamage(c.m_Name);
    }
}

// Two channels come out as four, with the grey repeated: 10 with alpha 20 becomes 10, 10, 10, 20.
TEST_F(ImageFile, GreyPicturesMayHaveAlpha) {
    constexpr uint8_t pixels[] = {10, 20, 30, 40};
    Bytes file;
    ASSERT_TRUE(stbi_write_png_to_func(Append, &file, 2, 1, 2, pixels, 4));
    const Image image = Read(file);
    ASSERT_NE(image, nullptr);
    EXPECT_EQ(image->GetFormat(), RGBA_8BIT);
    EXPECT_EQ(GetPixels(*image), (Bytes{10, 10, 10, 20, 30, 30, 30, 40}));
}

TEST_F(ImageFile, OneColourMayBeTransparent) {
    // The first pixel has the transparent colour and gets alpha 0. In the RGB case the second
    // differs by just 1 in blue and must stay opaque.
    const struct {
        int m_Channels;
        Bytes m_Pixels;
        Bytes m_Expected;
    } cases[] = {
        {3, {10, 20, 30, 10, 20, 31}, {10, 20, 30, 0, 10, 20, 31, 255}},
        {1, {10, 20}, {10, 10, 10, 0, 20, 20, 20, 255}},
    };
    for (const auto& [channels, pixels, expected] : cases) {
        Bytes file;
        ASSERT_TRUE(stbi_write_png_to_func(Append, &file, 2, 1, channels, pixels.data(), 0));
        // A chunk has its length, its name, its data and a checksum. The data are two bytes a
        // channel, high byte first, so 6 bytes for RGB and 2 for grey.
        Bytes chunk = {0, 0, 0, uint8_t(channels * 2), 't', 'R', 'N', 'S'};
        for (int i = 0; i < channels; ++i)
            chunk.insert(chunk.end(), {0, pixels[i]});
        chunk.resize(chunk.size() + 4);  // nobody reads the checksum
        // The signature has 8 bytes and the header chunk 25, so the new chunk lands right after
        // the header and before the pixel data.
        constexpr int headerSize = 33;
        file.insert(file.begin() + headerSize, chunk.begin(), chunk.end());
        const Image image = Read(file);
        ASSERT_NE(image, nullptr);
        EXPECT_EQ(image->GetFormat(), RGBA_8BIT);
        EXPECT_EQ(GetPixels(*image), expected);
        CheckDamage("PNG with a transparent colour");
    }
}

TEST_F(ImageFile, ReadsJpegAndHDR) {
    const Bytes grey(16 * 16, 100);
    Bytes file;
    ASSERT_TRUE(stbi_write_jpg_to_func(Append, &file, 16, 16, 1, grey.data(), 90));
    Image image = Read(file);
    ASSERT_NE(image, nullptr);
    ASSERT_NE(image->GetPixels(), nullptr);
    EXPECT_NEAR(image->GetPixels()[0], 100, 2);
    CheckDamage("JPEG");

    file.clear();
    ASSERT_TRUE(stbi_write_hdr_to_func(Append, &file, kWidth, kHeight, 3, kFloats));
    image = Read(file);
    ASSERT_NE(image, nullptr);
    EXPECT_EQ(image->GetFormat(), RGB_FLOAT);
    // Index 0 is in the lowest row, the third of kFloats; 17 is the last value of the top row.
    EXPECT_EQ(image->GetFloatPixels()[0], 1.0f);
    EXPECT_EQ(image->GetFloatPixels()[17], 16.0f);
    CheckDamage("HDR");

    // Rows of 8 pixels and more are packed.
    const std::vector<float> row(8 * 3, 0.5f);
    file.clear();
    ASSERT_TRUE(stbi_write_hdr_to_func(Append, &file, 8, 1, 3, row.data()));
    image = Read(file);
    ASSERT_NE(image, nullptr);
    EXPECT_EQ(image->GetFloatPixels()[23], 0.5f);
    CheckDamage("packed HDR");
}

// A black picture in two scans.
Bytes MakeProgressiveJpeg(uint32_t size, bool isArithmetic = false) {
    constexpr jpeg_scan_info scans[] = {{1, {0}, 0, 0, 0, 0}, {1, {0}, 1, 63, 0, 0}};
    jpeg_error_mgr errors;
    jpeg_compress_struct info;
    info.err = jpeg_std_error(&errors);
    jpeg_create_compress(&info);
    uint8_t* file = nullptr;
    unsigned long fileSize = 0;
    jpeg_mem_dest(&info, &file, &fileSize);
    info.image_width = info.image_height = size;
    info.input_components = 1;
    info.in_color_space = JCS_GRAYSCALE;
    // Resets the scan list and the arithmetic coding, so both are set after it. It works from the
    // colour space, so that comes before.
    jpeg_set_defaults(&info);
    info.scan_info = scans;
    info.num_scans = int(std::size(scans));
    info.arith_code = isArithmetic;
    jpeg_start_compress(&info, TRUE);
    Bytes row(size);
    for (uint32_t i = 0; i < size; ++i) {
        uint8_t* rows = row.data();
        jpeg_write_scanlines(&info, &rows, 1);
    }
    jpeg_finish_compress(&info);
    jpeg_destroy_compress(&info);
    // The pointer and the size are final once jpeg_finish_compress is done. The library took the
    // buffer with malloc, so free gives it back.
    Bytes bytes(file, file + fileSize);
    std::free(file);
    return bytes;
}

TEST_F(ImageFile, ArithmeticCodingNeedsHardlyAnyBytes) {
    EXPECT_NE(Read(MakeProgressiveJpeg(2000, true)), nullptr);
}

TEST_F(ImageFile, ProgressiveJpegsEnd) {
    Bytes file = MakeProgressiveJpeg(64);
    ASSERT_NE(Read(file), nullptr);
    constexpr uint8_t startOfScan[] = {0xFF, 0xDA};
    // The last scan begins at the last such marker. Coded data cannot contain one by chance, since
    // a 0xFF in them is followed by a 0.
    const auto last = std::find_end(file.begin(), file.end(), std::begin(startOfScan), std::end(startOfScan));
    ASSERT_NE(last, file.end());
    const Bytes scan(last, file.end() - 2);
    const auto repeat = [&](int count) {
        Bytes longer(file.begin(), last);
        for (int i = 0; i < count; ++i)
            longer.insert(longer.end(), scan.begin(), scan.end());
        longer.insert(longer.end(), file.end() - 2, file.end());
        return longer;
    };
    // Repeated scans cost a pass over the picture each while the file grows by few bytes, so the
    // reader has to give up somewhere between these two counts.
    EXPECT_NE(Read(repeat(100)), nullptr);
    EXPECT_EQ(Read(repeat(1000)), nullptr);

    // A few bytes that claim a picture of 16384 x 16384
    constexpr uint8_t startOfFrame[] = {0xFF, 0xC2};
    const auto frame =
        std::search(file.begin(), file.end(), std::begin(startOfFrame), std::end(startOfFrame));
    ASSERT_NE(frame, file.end());
    // After the marker come two bytes of length and one of precision, then height and width with
    // the high byte first: 0x4000 is 16384.
    frame[5] = frame[7] = 0x40;
    frame[6] = frame[8] = 0;
    const auto first = std::search(file.begin(), file.end(), std::begin(startOfScan), std::end(startOfScan));
    file.erase(first, last);
    EXPECT_EQ(Read(file), nullptr);
}

// One TIFF to write and what it should be read as. A tile size of 0 means strips. m_Format is what
// the reader should give; WriteTiff does not use it.
struct TiffCase {
    const char* m_Name;
    int m_Samples, m_Bits, m_TileSize, m_Orientation;
    KelPixelImageFormat m_Format;
};

void WriteTiff(const char* path, const TiffCase& c, const void* pixels) {
    TIFF* const file = TIFFOpen(path, "w");
    TIFFSetField(file, TIFFTAG_IMAGEWIDTH, kWidth);
    TIFFSetField(file, TIFFTAG_IMAGELENGTH, kHeight);
    TIFFSetField(file, TIFFTAG_SAMPLESPERPIXEL, c.m_Samples);
    TIFFSetField(file, TIFFTAG_BITSPERSAMPLE, c.m_Bits);
    TIFFSetField(file, TIFFTAG_SAMPLEFORMAT, c.m_Bits == 32 ? SAMPLEFORMAT_IEEEFP : SAMPLEFORMAT_UINT);
    TIFFSetField(file, TIFFTAG_PHOTOMETRIC, c.m_Samples < 3 ? PHOTOMETRIC_MINISBLACK : PHOTOMETRIC_RGB);
    TIFFSetField(file, TIFFTAG_PLANARCONFIG, PLANARCONFIG_CONTIG);
    TIFFSetField(file, TIFFTAG_ORIENTATION, c.m_Orientation);
    const size_t rowSize = kWidth * c.m_Samples * c.m_Bits / 8;
    if (c.m_TileSize) {
        TIFFSetField(file, TIFFTAG_TILEWIDTH, c.m_TileSize);
        TIFFSetField(file, TIFFTAG_TILELENGTH, c.m_TileSize);
        // This tile has to cover the whole picture, since no other is written; TIFF wants its
        // sides to be multiples of 16. What lies beyond the picture stays 0.
        Bytes tile(TIFFTileSize(file));
        for (int row = 0; row < kHeight; ++row)
            std::memcpy(&tile[row * TIFFTileRowSize(file)],
                        static_cast<const uint8_t*>(pixels) + row * rowSize, rowSize);
        TIFFWriteTile(file, tile.data(), 0, 0, 0, 0);
    } else {
        // Three rows make two strips, the second with a single row.
        TIFFSetField(file, TIFFTAG_ROWSPERSTRIP, 2);
        for (int row = 0; row < kHeight; ++row)
            TIFFWriteScanline(file, const_cast<uint8_t*>(static_cast<const uint8_t*>(pixels)) + row * rowSize,
                              row);
    }
    TIFFClose(file);
}

TEST_F(ImageFile, ReadsTiff) {
    const TiffCase cases[] = {
        {"rows", 3, 8, 0, ORIENTATION_TOPLEFT, RGB_8BIT},
        {"rows from the bottom", 3, 8, 0, ORIENTATION_BOTLEFT, RGB_8BIT},
        {"tiles", 3, 8, 16, ORIENTATION_TOPLEFT, RGB_8BIT},
        {"grey", 1, 8, 0, ORIENTATION_TOPLEFT, R_8BIT},
        {"floats", 3, 32, 0, ORIENTATION_TOPLEFT, RGB_FLOAT},
        {"one float", 1, 32, 16, ORIENTATION_TOPLEFT, R_FLOAT},
    };
    for (const TiffCase& c : cases) {
        const uint8_t* const pixels = c.m_Bits == 32 ? reinterpret_cast<const uint8_t*>(kFloats) : kTopDown;
        WriteTiff(m_Path.c_str(), c, pixels);
        const Image image = Read();
        ASSERT_NE(image, nullptr) << c.m_Name;
        EXPECT_EQ(image->GetFormat(), c.m_Format) << c.m_Name;
        const Bytes read = GetPixels(*image);
        const size_t rowSize = kWidth * image->GetPixelSize();
        for (int row = 0; row < kHeight; ++row) {
            // Row 0 of the image is row 2 of the file, unless the file itself begins at the
            // bottom.
            const int fileRow = c.m_Orientation == ORIENTATION_BOTLEFT ? row : kHeight - 1 - row;
            EXPECT_EQ(std::memcmp(&read[row * rowSize], pixels + fileRow * rowSize, rowSize), 0) << c.m_Name;
        }
        CheckDamage(c.m_Name);
    }
}

// By orientation. The picture's first row is its lowest one; the file has 12, 34 and 56.
constexpr std::string_view kTurnedPictures[] = {"563412", "654321", "214365", "123456",
                                                "246135", "642531", "531642", "135246"};

TEST_F(ImageFile, TurnsTiffsAsTheyAsk) {
    // One sample is read as it lies, two have to be converted, from strips and from tiles; all of
    // them must turn alike.
    for (int i = 0; i < 8; ++i)
        for (const auto& [samples, tileSize] : {std::pair{1, 0}, {2, 0}, {2, 16}}) {  // grey and alpha
            const std::string text = samples == 1 ? "123456" : "1a2a3a4a5a6a";
            WriteTiff(m_Path.c_str(), {"", samples, 8, tileSize, i + 1, R_8BIT}, text.data());
            const Image image = Read();
            ASSERT_NE(image, nullptr);
            int width, height;
            image->GetSize(width, height);
            // From orientation 5 on, rows and columns change places, so the picture is 3 wide and
            // 2 high.
            EXPECT_EQ(width, i < 4 ? kWidth : kHeight);
            std::string picture;
            for (int pixel = 0; pixel < kWidth * kHeight; ++pixel)
                picture += char(image->GetPixels()[pixel * image->GetPixelSize()]);
            EXPECT_EQ(picture, kTurnedPictures[i]) << i + 1 << " " << samples << " " << tileSize;
        }
}

TEST_F(ImageFile, TurnsJpegsAsTheCameraWasHeld) {
    // Each digit becomes an even block of 8 x 8, the unit that JPEG codes, so its grey survives
    // well: 40 for 1 up to 240 for 6.
    constexpr int block = 8;
    constexpr int step = 40;
    Bytes pixels;
    for (int i = 0; i < kWidth * kHeight * block * block; ++i)
        pixels.push_back(uint8_t(step * (i / (kWidth * block * block) * kWidth + i / block % kWidth + 1)));
    Bytes file;
    ASSERT_TRUE(
        stbi_write_jpg_to_func(Append, &file, kWidth * block, kHeight * block, 1, pixels.data(), 100));
    // Behind another entry, in both byte orders
    constexpr std::string_view notes[] = {
        "\xFF\xE1\0\x2A"
        "Exif\0\0MM\0*\0\0\0\x08\0\x02\1\1\0\3\0\0\0\1\0\7\0\0\1\x12\0\3\0\0\0\1\0\0\0\0"sv,
        "\xFF\xE1\0\x2A"
        "Exif\0\0II*\0\x08\0\0\0\x02\0\1\1\3\0\1\0\0\0\7\0\0\0\x12\1\3\0\1\0\0\0\0\0\0\0"sv};
    for (int i = 0; i < 8; ++i)
        for (const bool isLowFirst : {false, true}) {
            Bytes turned = file;
            // The segment goes right behind the two bytes of the start marker. The sv suffix of
            // the notes keeps their zero bytes, at which a plain C string would end.
            turned.insert(turned.begin() + 2, notes[isLowFirst].begin(), notes[isLowFirst].end());
            // The orientation is a two-byte number at the start of the last four bytes. With the
            // high byte first its low byte is third from the end, otherwise fourth.
            turned[2 + notes[isLowFirst].size() - (isLowFirst ? 4 : 3)] = uint8_t(i + 1);
            const Image image = Read(turned);
            ASSERT_NE(image, nullptr);
            int width, height;
            image->GetSize(width, height);
            EXPECT_EQ(width, block * (i < 4 ? kWidth : kHeight));
            std::string picture;
            // Takes the middle of each block and rounds to the nearest step: 118 gives (118 + 20)
            // / 40 = 3.
            for (int y = block / 2; y < height; y += block)
                for (int x = block / 2; x < width; x += block)
                    picture += char('0' + (image->GetPixels()[(y * width + x) * 3] + step / 2) / step);
            EXPECT_EQ(picture, kTurnedPictures[i]) << i + 1 << " " << isLowFirst;
        }
    CheckDamage("turned JPEG");
}

TEST_F(ImageFile, ConvertsOtherTiffs) {
    // Black and white only, so the result is exactly 0 or 255 however 16 bits are scaled to 8.
    const uint16_t pixels[] = {0xFFFF, 0, 0xFFFF, 0, 0, 0xFFFF};
    for (const int tileSize : {0, 16}) {
        WriteTiff(m_Path.c_str(), {"16 bits", 1, 16, tileSize, ORIENTATION_TOPLEFT, RGBA_8BIT}, pixels);
        const Image image = Read();
        ASSERT_NE(image, nullptr);
        ASSERT_EQ(image->GetFormat(), RGBA_8BIT);
        for (int i = 0; i < kWidth * kHeight; ++i) {
            // i counts from the lowest row: i = 1 is in file row 2, where the value is 0xFFFF, and
            // must read 255.
            const int fileRow = kHeight - 1 - i / kWidth;
            EXPECT_EQ(image->GetPixels()[4 * i], pixels[fileRow * kWidth + i % kWidth] >> 8) << tileSize;
        }
    }
}

TEST_F(ImageFile, RefusesTiffsOfEndlessWork) {
    // Many tiles, all of them the same bytes, and each far higher than the picture.
    constexpr int count = 1000;
    constexpr int tileHeight = 1 << 20;
    TIFF* const file = TIFFOpen(m_Path.c_str(), "w");
    // The picture itself is just 16000 x 1, so its own size is no reason to refuse it; its 1000
    // tiles of 16 MiB come to over 16 billion bytes.
    TIFFSetField(file, TIFFTAG_IMAGEWIDTH, 16 * count);
    TIFFSetField(file, TIFFTAG_IMAGELENGTH, 1);
    TIFFSetField(file, TIFFTAG_BITSPERSAMPLE, 8);
    TIFFSetField(file, TIFFTAG_PHOTOMETRIC, PHOTOMETRIC_MINISBLACK);
    TIFFSetField(file, TIFFTAG_COMPRESSION, COMPRESSION_ADOBE_DEFLATE);
    TIFFSetField(file, TIFFTAG_TILEWIDTH, 16);
    TIFFSetField(file, TIFFTAG_TILELENGTH, tileHeight);
    Bytes tile(16 * tileHeight);
    TIFFWriteTile(file, tile.data(), 0, 0, 0, 0);
    // The library hands out its own arrays, so changing them changes what TIFFClose writes: every
    // tile then points to the one that exists.
    for (const uint32_t tag : {TIFFTAG_TILEOFFSETS, TIFFTAG_TILEBYTECOUNTS}) {
        uint64_t* values = nullptr;
        ASSERT_EQ(TIFFGetField(file, tag, &values), 1);
        std::fill_n(values, count, values[0]);
    }
    TIFFClose(file);
    EXPECT_EQ(Read(), nullptr);
}

TEST_F(ImageFile, RefusesLyingSizesAndBombs) {
    Bytes file;
    ASSERT_TRUE(stbi_write_bmp_to_func(Append, &file, kWidth, kHeight, 3, kTopDown));
    const uint32_t side = 10000;
    // Offsets 18 and 22 hold width and height. The file now claims 100 million pixels and has 6.
    std::memcpy(&file[18], &side, 4);
    std::memcpy(&file[22], &side, 4);
    EXPECT_EQ(Read(file), nullptr);
    // Long enough for its size, but above the limit.
    const uint32_t large = 20000;
    std::memcpy(&file[18], &large, 4);
    std::memcpy(&file[22], &large, 4);
    std::ofstream(m_Path, std::ios::binary).write(reinterpret_cast<const char*>(file.data()), file.size());
    // Grows the file with zeros instead of building 1.2 billion bytes in memory; the 1000 more
    // leave room for the header.
    std::filesystem::resize_file(m_Path, 20000ull * 20000 * 3 + 1000);
    EXPECT_EQ(Read(), nullptr);

    // A PNG of 2 x 3 pixels whose data are those of 3000 x 3000.
    file.clear();
    const Bytes black(3000 * 3000 * 3);
    ASSERT_TRUE(stbi_write_png_to_func(Append, &file, 3000, 3000, 3, black.data(), 9000));
    ASSERT_NE(Read(file), nullptr);
    // Width and height end at bytes 19 and 23, high byte first. Three rows of 2 RGB pixels need 21
    // bytes with their filter bytes, but the data unpack to 27 million.
    file[18] = file[22] = 0;
    file[19] = kWidth;
    file[23] = kHeight;
    EXPECT_EQ(Read(file), nullptr);
}

TEST_F(ImageFile, AnythingElseIsNull) {
    // No path, a directory and a missing file each have to give null.
    EXPECT_EQ(KelPixelImage::CreateFromFile("PNG", nullptr, 1, 0), nullptr);
    EXPECT_EQ(KelPixelImage::CreateFromFileEx(KelUnicodeString("/"), 1, 0), nullptr);
    EXPECT_EQ(KelPixelImage::CreateFromFile("PNG", "no such file", 1, 0), nullptr);
    const std::string text = "GIF89a and more text, which is no picture at all";
    EXPECT_EQ(Read(Bytes(text.begin(), text.end())), nullptr);
}

}  // namespace
