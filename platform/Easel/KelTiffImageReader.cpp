/*
 * Turns a TIFF file into a KelPixelImage, or null when it is refused or cannot be read. Samples
 * that already lie as an image holds them go through PlainReader, which copies rows or tiles as
 * they are; the rest go through the library's conversion to four bytes a pixel. Both give tightly
 * packed rows in the file's order, which Arrange then turns by the orientation tag.
 * KelReadTiffImage checks the sizes first, and the steps after it count on that: ReadConverted
 * divides by the height and ReadPlain multiplies the sizes unchecked.
 */
#include <Easel/KelImageOrientation.h>
#include <Easel/KelImageReaders.h>
#include <Easel/KelPixelImage.h>
#include <tiffio.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <optional>

namespace {

using File = std::unique_ptr<TIFF, void (*)(TIFF*)>;
using Block = std::unique_ptr<uint8_t, void (*)(void*)>;

Block Allocate(size_t size) {
    return {static_cast<uint8_t*>(std::malloc(size)), std::free};
}

// A damaged file is an answer, not something to print.
int IgnoreMessage(TIFF*, void*, const char*, const char*, va_list) {
    return 1;
}

File Open(const char* path) {
    const std::unique_ptr<TIFFOpenOptions, void (*)(TIFFOpenOptions*)> options(TIFFOpenOptionsAlloc(),
                                                                               TIFFOpenOptionsFree);
    // Caps each single allocation the library makes, so that a size claimed in the file cannot ask
    // for more.
    TIFFOpenOptionsSetMaxSingleMemAlloc(options.get(), kKelMaxImageBytes);
    TIFFOpenOptionsSetErrorHandlerExtR(options.get(), IgnoreMessage, nullptr);
    TIFFOpenOptionsSetWarningHandlerExtR(options.get(), IgnoreMessage, nullptr);
    return {TIFFOpenExt(path, "r", options.get()), TIFFClose};
}

template <typename T>
T GetField(TIFF* file, uint32_t tag) {
    // T has to be the exact type the library stores for the tag, since it writes through an
    // untyped pointer. The 0 stays when the tag has neither a value nor a default.
    T value = 0;
    TIFFGetFieldDefaulted(file, tag, &value);
    return value;
}

// The format in which the file's samples lie as an image holds them; empty when they have to be converted.
std::optional<KelPixelImageFormat> GetPlainFormat(TIFF* file) {
    const auto samples = GetField<uint16_t>(file, TIFFTAG_SAMPLESPERPIXEL);
    const auto bits = GetField<uint16_t>(file, TIFFTAG_BITSPERSAMPLE);
    const auto encoding = GetField<uint16_t>(file, TIFFTAG_SAMPLEFORMAT);
    const auto meaning = GetField<uint16_t>(file, TIFFTAG_PHOTOMETRIC);
    // With one sample a pixel, separate planes and interleaved samples are the same bytes.
    if (GetField<uint16_t>(file, TIFFTAG_PLANARCONFIG) != PLANARCONFIG_CONTIG && samples != 1)
        return std::nullopt;
    if (bits == 32 && encoding == SAMPLEFORMAT_IEEEFP)
        switch (samples) {
            case 1:
                return R_FLOAT;
            case 3:
                return RGB_FLOAT;
            case 4:
                return RGBA_FLOAT;
            default:
                return std::nullopt;
        }
    const bool isGrey = meaning == PHOTOMETRIC_MINISBLACK && samples == 1;
    const bool isColor = meaning == PHOTOMETRIC_RGB && (samples == 3 || samples == 4);
    // The cast needs the 8-bit formats numbered by channels minus one: grey gives 0, RGB 2 and
    // RGBA 3.
    if (bits == 8 && encoding == SAMPLEFORMAT_UINT && (isGrey || isColor))
        return KelPixelImageFormat(samples - 1);
    return std::nullopt;
}

class PlainReader {
public:
    PlainReader(TIFF* file, uint32_t width, uint32_t height, size_t pixelSize, uint8_t* pixels)
        : m_File(file), m_Width(width), m_Height(height), m_PixelSize(pixelSize), m_Pixels(pixels) {}

    bool Read() const { return TIFFIsTiled(m_File) ? _ReadTiles() : _ReadRows(); }

private:
    uint8_t* _GetRow(uint32_t row) const { return m_Pixels + row * (m_Width * m_PixelSize); }

    bool _ReadRows() const {
        // TIFFReadScanline writes a scanline of the library's size, so a different one would run
        // past the row or leave a gap.
        if (TIFFScanlineSize64(m_File) != m_Width * m_PixelSize)
            return false;
        for (uint32_t row = 0; row < m_Height; ++row)
            if (TIFFReadScanline(m_File, _GetRow(row), row, 0) != 1)
                return false;
        return true;
    }

    bool _ReadTiles() const {
        const uint32_t tileWidth = GetField<uint32_t>(m_File, TIFFTAG_TILEWIDTH);
        const uint32_t tileHeight = GetField<uint32_t>(m_File, TIFFTAG_TILELENGTH);
        const uint64_t tileRowSize = tileWidth * uint64_t(m_PixelSize);
        const uint64_t tileSize = TIFFTileSize64(m_File);
        // A size of 0 is refused too, as a tile without width or height would keep the loops below
        // from advancing. The last test makes sure that the row steps used for copying stay within
        // the tile.
        if (tileSize == 0 || tileSize > kKelMaxImageBytes || tileSize != tileRowSize * tileHeight)
            return false;
        const Block tile = Allocate(tileSize);
        if (!tile)
            return false;
        for (uint64_t y = 0; y < m_Height; y += tileHeight)
            for (uint64_t x = 0; x < m_Width; x += tileWidth) {
                if (TIFFReadTile(m_File, tile.get(), uint32_t(x), uint32_t(y), 0, 0) < 0)
                    return false;
                // Tiles are stored whole even where they reach beyond the picture, so just the
                // part inside is copied: of a 16 x 16 tile over 2 x 3 pixels, 2 columns and 3
                // rows.
                const size_t size = std::min<uint64_t>(tileWidth, m_Width - x) * m_PixelSize;
                const uint64_t rows = std::min<uint64_t>(tileHeight, m_Height - y);
                for (uint64_t row = 0; row < rows; ++row)
                    std::memcpy(_GetRow(uint32_t(y + row)) + x * m_PixelSize, tile.get() + row * tileRowSize,
                                size);
            }
        return true;
    }

    TIFF* m_File;
    uint64_t m_Width;
    uint64_t m_Height;
    size_t m_PixelSize;
    uint8_t* m_Pixels;
};

// A small file could ask for endless work, with samples that nobody needs or tiles far larger than the
// picture.
bool HasSensibleSize(TIFF* file) {
    constexpr uint64_t kMostBytes = 4 * uint64_t(kKelMaxImageBytes);
    const bool isTiled = TIFFIsTiled(file);
    const uint64_t count = isTiled ? TIFFNumberOfTiles(file) : TIFFNumberOfStrips(file);
    const uint64_t size = isTiled ? TIFFTileSize64(file) : TIFFStripSize64(file);
    // Dividing instead of multiplying keeps a huge count times a huge size from overflowing; the
    // test for 0 has to come first.
    return count != 0 && size <= kMostBytes / count;
}

// Four samples a pixel, whatever the file has: palettes, other depths, other colour models. The library
// garbles many of them in tiles that reach beyond the picture, so it gets room for whole ones.
Block ReadConverted(TIFF* file, uint32_t width, uint32_t height) {
    constexpr size_t kPixelSize = 4;
    const uint64_t tileWidth = TIFFIsTiled(file) ? GetField<uint32_t>(file, TIFFTAG_TILEWIDTH) : 1;
    // Rounded up to whole tiles: a width of 2 with tiles of 16 becomes 16. Strips count as tiles
    // of width 1 and leave the width as it is.
    const uint64_t fullWidth = (width + tileWidth - 1) / tileWidth * tileWidth;
    const bool fits = fullWidth <= kKelMaxImageBytes / kPixelSize / height;
    Block pixels = Allocate(fits ? fullWidth * height * kPixelSize : 0);
    TIFFRGBAImage image;
    char message[1024];
    if (!fits || !pixels || !TIFFRGBAImageOK(file, message) || !TIFFRGBAImageBegin(&image, file, 1, message))
        return {nullptr, std::free};
    image.width = uint32_t(fullWidth);
    // Asks for the orientation the file has, so the library turns nothing and Arrange can treat
    // these pixels like plain ones.
    image.req_orientation = image.orientation;
    if (!TIFFRGBAImageGet(&image, reinterpret_cast<uint32_t*>(pixels.get()), image.width, height))
        pixels.reset();
    TIFFRGBAImageEnd(&image);
    // Closes the gaps that the extra columns leave. Going up from row 1, no write reaches a row
    // still to be moved, but a row may overlap its own old place, hence memmove: with 10 of 16
    // columns, row 1 moves from pixel 16 to 10.
    for (size_t row = 1; pixels && fullWidth != width && row < height; ++row)
        std::memmove(pixels.get() + row * width * kPixelSize, pixels.get() + row * fullWidth * kPixelSize,
                     width * kPixelSize);
    return pixels;
}

// The samples as they lie in the file.
Block ReadPlain(TIFF* file, uint32_t width, uint32_t height, size_t pixelSize) {
    Block pixels = Allocate(size_t(width) * height * pixelSize);
    if (pixels && !PlainReader(file, width, height, pixelSize, pixels.get()).Read())
        pixels.reset();
    return pixels;
}

// Puts the file's pixels into the picture's order. False without memory.
bool Arrange(const KelImageOrientation& orientation, size_t pixelSize, uint32_t& width, uint32_t& height,
             Block& pixels) {
    const size_t rowSize = width * pixelSize;
    if (!orientation.m_IsTurned && !orientation.m_AreColumnsBackwards) {
        uint8_t* const rows = pixels.get();
        // Rows swap in place without a second block; of three rows, 0 and 2 change places and 1
        // stays. The height must not be 0, or high would wrap around.
        for (uint32_t low = 0, high = height - 1; orientation.m_AreRowsBackwards && low < high; ++low, --high)
            std::swap_ranges(rows + low * rowSize, rows + (low + 1) * rowSize, rows + high * rowSize);
        return true;
    }
    Block arranged = Allocate(rowSize * height);
    if (!arranged)
        return false;
    for (uint32_t row = 0; row < height; ++row)
        orientation.PutRow(pixels.get() + row * rowSize, row, width, height, pixelSize, arranged.get());
    pixels = std::move(arranged);
    // Comes after the loop, because PutRow is given the size as the file has it.
    if (orientation.m_IsTurned)
        std::swap(width, height);
    return true;
}

}  // namespace

KelPixelImage* KelReadTiffImage(const char* nativePath) {
    const File file = Open(nativePath);
    if (!file)
        return nullptr;
    uint32_t width = GetField<uint32_t>(file.get(), TIFFTAG_IMAGEWIDTH);
    uint32_t height = GetField<uint32_t>(file.get(), TIFFTAG_IMAGELENGTH);
    const std::optional<KelPixelImageFormat> plainFormat = GetPlainFormat(file.get());
    const KelPixelImageFormat format = plainFormat.value_or(RGBA_8BIT);
    const size_t pixelSize = KelPixelImage::GetPixelSize(format);
    if (width == 0 || height == 0 || uint64_t(width) * height > kKelMaxImageBytes / pixelSize ||
        !HasSensibleSize(file.get()))
        return nullptr;

    Block pixels = plainFormat ? ReadPlain(file.get(), width, height, pixelSize)
                               : ReadConverted(file.get(), width, height);
    const KelImageOrientation orientation(GetField<uint16_t>(file.get(), TIFFTAG_ORIENTATION));
    // Arrange may exchange width and height, so the image is built from them afterwards.
    if (!pixels || !Arrange(orientation, pixelSize, width, height, pixels))
        return nullptr;
    return new KelPixelImage(int(width), int(height), format, pixels.release(), KelPixelImage::ADOPT);
}
