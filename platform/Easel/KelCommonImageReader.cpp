#include <Bedrock/KelFiles.h>
#include <Easel/KelImageReaders.h>
#include <Easel/KelPixelImage.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <limits>

namespace {

// The decoder inflates whatever a file holds, however small the picture; this stops it. Set for each picture.
thread_local size_t t_LargestBlock = 0;

void* Reallocate(void* block, size_t size) {
    return size <= t_LargestBlock ? std::realloc(block, size) : nullptr;
}

}  // namespace

#define STBI_MALLOC(size) Reallocate(nullptr, size)
#define STBI_REALLOC(block, size) Reallocate(block, size)
#define STBI_FREE(block) std::free(block)
#define STBI_ONLY_PNG
#define STBI_ONLY_BMP
#define STBI_ONLY_TGA
#define STBI_ONLY_HDR
#define STBI_NO_STDIO
#define STBI_NO_FAILURE_STRINGS
#define STB_IMAGE_STATIC
#define STB_IMAGE_IMPLEMENTATION
#include <stb/stb_image.h>

namespace {

// Feeds the decoder and notices when it asks for more than the file has: for most formats it would go on with
// zeros and call the picture good.
class Source {
public:
    explicit Source(std::FILE* file) : m_File(file), m_Left(KelFSize(file)) { std::rewind(file); }

    bool IsExhausted() const { return m_IsExhausted; }

    static const stbi_io_callbacks kCallbacks;

private:
    int _Read(char* data, int size) {
        // The first request is the decoder's buffer, which it fills ahead. Such a request may get less than
        // it asks for, as long as it gets something; any other names exactly what is needed.
        if (m_BufferSize == 0)
            m_BufferSize = size;
        if (size_t(size) > m_Left && size != m_BufferSize)
            m_IsExhausted = true;
        const size_t read = std::fread(data, 1, std::min<size_t>(size, m_Left), m_File);
        m_Left -= read;
        if (read > 0)
            return int(read);
        // At the end the decoder would help itself to zeros, and wait forever for a run of pixels that isn't
        // empty. A line end closes a header's text and counts as 10 pixels, so every loop comes to an end.
        m_IsExhausted = true;
        std::memset(data, '\n', size);
        return size;
    }

    void _Skip(int size) {
        const size_t skipped = std::min<size_t>(std::max(size, 0), m_Left);
        std::fseek(m_File, long(skipped), SEEK_CUR);
        m_Left -= skipped;
    }

    std::FILE* m_File;
    size_t m_Left;
    int m_BufferSize = 0;
    bool m_IsExhausted = false;
};

const stbi_io_callbacks Source::kCallbacks = {
    [](void* source, char* data, int size) { return static_cast<Source*>(source)->_Read(data, size); },
    [](void* source, int size) { static_cast<Source*>(source)->_Skip(size); },
    [](void* source) { return int(static_cast<Source*>(source)->m_Left == 0); }};

}  // namespace

KelPixelImage* KelReadCommonImage(std::FILE* file, bool isHDR, double mostPixelsPerByte, bool hasAlpha) {
    const size_t fileSize = KelFSize(file);
    int width = 0, height = 0, channels = 0;
    t_LargestBlock = fileSize + (1 << 20);
    Source header(file);
    if (!stbi_info_from_callbacks(&Source::kCallbacks, &header, &width, &height, &channels) || width <= 0 ||
        height == 0 || height == std::numeric_limits<int>::min() || channels < 1 || channels > 4)
        return nullptr;
    height = std::abs(height);  // negative in bitmaps that begin at their top row
    // An image's second channel would be green, not alpha.
    if (channels == 2 || hasAlpha)
        channels = 4;
    Source depth(file);
    const bool has16Bits = stbi_is_16_bit_from_callbacks(&Source::kCallbacks, &depth);
    const double pixels = double(width) * height;
    const double bytes = pixels * channels * (isHDR ? sizeof(float) : has16Bits ? 2 : 1);
    if (bytes > double(kKelMaxImageBytes) || pixels > mostPixelsPerByte * double(fileSize))
        return nullptr;

    // Room for the picture, with a byte more for each row, and for the compressed data. Both are gathered in
    // doubling steps.
    t_LargestBlock = std::max(size_t(bytes) + height, fileSize) * 2 + (1 << 20);
    stbi_set_flip_vertically_on_load_thread(1);
    Source source(file);
    int found = 0;
    void* data =
        isHDR ? static_cast<void*>(
                    stbi_loadf_from_callbacks(&Source::kCallbacks, &source, &width, &height, &found, 3))
              : stbi_load_from_callbacks(&Source::kCallbacks, &source, &width, &height, &found, channels);
    if (!data)
        return nullptr;
    if (source.IsExhausted()) {
        std::free(data);
        return nullptr;
    }
    // That a colour of a PNG file is transparent is only told with the pixels.
    if (found > channels) {
        std::free(data);
        return KelReadCommonImage(file, isHDR, mostPixelsPerByte, true);
    }
    const KelPixelImageFormat format = isHDR ? RGB_FLOAT : KelPixelImageFormat(channels - 1);
    return new KelPixelImage(width, height, format, data, KelPixelImage::ADOPT);
}
