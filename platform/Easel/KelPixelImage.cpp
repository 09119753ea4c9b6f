/*
 * Keeps a picture's size, format and pixel block in step. The format table tells how many bytes a
 * block needs, and _Set replaces size, format and block together, so that impossible combinations
 * end without pixels. SetPixels, assignment and CopyFrom call OnPixelsChanged once the new pixels
 * are in place; the constructors don't. Pictures from files come from KelReadImageFile, and a
 * failure there is also reported.
 */
#include <Bedrock/KelFiles.h>
#include <Bedrock/KelReports.h>
#include <Easel/KelImageReaders.h>
#include <Easel/KelPixelImage.h>
#include <Spindle/KelUnicodeString.h>

#include <algorithm>
#include <cstring>
#include <filesystem>
#include <string>
#include <utility>

namespace {

KelPixelImage* ReadFile(const char* path) {
    KelPixelImage* const image = KelReadImageFile(path);
    if (!image) {
        std::error_code error;
        const bool exists = std::filesystem::exists(KelNativePath(path), error);
        KelReport report;
        report.channel = "LogDefault";
        report.level = 4;
        report.text = (exists ? "This file can't be read as a picture: " : "There is no picture file ") +
                      std::string(path);
        KelReports::AddOnce(std::move(report));
    }
    return image;
}

}  // namespace

KelPixelImage::KelPixelImage(int width, int height, KelPixelImageFormat format) {
    const size_t size = _GetDataSize(width, height, format);
    _Set(width, height, format, Data(size ? static_cast<uint8_t*>(std::calloc(size, 1)) : nullptr));
}

KelPixelImage::KelPixelImage(int width, int height, KelPixelImageFormat format, const void* data, int mode) {
    if (mode == COPY) {
        _Set(width, height, format, _Copy(data, _GetDataSize(width, height, format)));
    } else {
        // Other modes hand over memory that may be written.
        uint8_t* const block = static_cast<uint8_t*>(const_cast<void*>(data));
        // Every mode but COPY and BORROW adopts. If the size or format is unusable, _Set frees an
        // adopted block at once.
        _Set(width, height, format, Data(block, Deleter(mode == BORROW)));
    }
}

KelPixelImage::KelPixelImage(const KelPixelImage& other) : KelBaseUnknown(other) {
    _Set(other.m_Width, other.m_Height, other.m_Format,
         _Copy(other.m_Data.get(), _GetDataSize(other.m_Width, other.m_Height, other.m_Format)));
}

KelPixelImage& KelPixelImage::operator=(const KelPixelImage& other) {
    if (this != &other) {
        // Copied first, then moved over: without memory for the copy, this image becomes 0 by 0
        // too.
        KelPixelImage copy(other);
        _Set(copy.m_Width, copy.m_Height, copy.m_Format, std::move(copy.m_Data));
        OnPixelsChanged();
    }
    return *this;
}

KelPixelImage* KelPixelImage::CreateFromFile(const char*, const char* path, int, int) {
    return path ? ReadFile(path) : nullptr;
}

KelPixelImage* KelPixelImage::CreateFromFile(const char* path, int, int) {
    return path ? ReadFile(path) : nullptr;
}

KelPixelImage* KelPixelImage::CreateFromFileEx(const KelUnicodeString& path, int, int) {
    return ReadFile(path.ToUtf8().c_str());
}

const KelMetaClass* KelPixelImage::MetaObject() {
    static const KelMetaClass s_MetaObject("KelPixelImage", KelBaseUnknown::MetaObject());
    return &s_MetaObject;
}

void KelPixelImage::GetSize(int& width, int& height) const {
    width = m_Width;
    height = m_Height;
}

int KelPixelImage::GetPixelSize(KelPixelImageFormat format) {
    const FormatInfo info = _GetInfo(format);
    return info.m_Kind == Kind::Blocks ? 0 : info.m_Bytes;
}

int KelPixelImage::SetPixels(int width, int height, KelPixelImageFormat format, const void* data, int adopt) {
    const size_t size = _GetDataSize(width, height, format);
    if (!size || !data)
        return -1;
    // What can fail with an adopted block is checked above, so a failure leaves it with the
    // caller. A copy is made before _Set frees the old block, so data may point into this image.
    Data pixels = adopt ? Data(static_cast<uint8_t*>(const_cast<void*>(data))) : _Copy(data, size);
    if (!pixels)
        return -1;
    _Set(width, height, format, std::move(pixels));
    OnPixelsChanged();
    return 0;
}

int KelPixelImage::CopyFrom(const KelPixelImage& image, int x, int y) {
    const size_t pixelSize = GetPixelSize();
    if (!m_Data || !image.m_Data || image.m_Format != m_Format || !pixelSize)
        return -1;
    // memcpy must not overlap, so the image is copied first; without memory the copy has no pixels
    // and the inner call gives -1.
    if (&image == this)
        return CopyFrom(KelPixelImage(image), x, y);
    // In 64 bits x + width can't overflow. An image 5 wide at x = -2 covers columns 0 to 2 of one
    // 10 wide, and is read from its own column x0 - x = 2 on.
    const int64_t x0 = std::max(x, 0), x1 = std::min<int64_t>(int64_t(x) + image.m_Width, m_Width);
    const int64_t y0 = std::max(y, 0), y1 = std::min<int64_t>(int64_t(y) + image.m_Height, m_Height);
    if (x0 >= x1 || y0 >= y1)
        return 0;
    for (int64_t row = y0; row < y1; ++row)
        std::memcpy(m_Data.get() + (row * m_Width + x0) * pixelSize,
                    image.m_Data.get() + ((row - y) * image.m_Width + x0 - x) * pixelSize,
                    (x1 - x0) * pixelSize);
    OnPixelsChanged();
    return 0;
}

KelPixelImage* KelPixelImage::Extract(int x0, int y0, int x1, int y1) const {
    // The braces matter: minmax of a list gives values, but of two arguments references, here to
    // temporaries gone by the next line. Corners 8 and -3 in a width of 6 give 0 and 6.
    const auto [left, right] = std::minmax({std::clamp(x0, 0, m_Width), std::clamp(x1, 0, m_Width)});
    const auto [bottom, top] = std::minmax({std::clamp(y0, 0, m_Height), std::clamp(y1, 0, m_Height)});
    KelPixelImage* const part = GetPixelSize() ? _Create(right - left, top - bottom, m_Format) : nullptr;
    // The negative offsets bring the part's corner to (0, 0). The part lies within this image, so
    // all its undefined pixels are overwritten.
    if (part)
        part->CopyFrom(*this, -left, -bottom);
    return part;
}

KelPixelImage::FormatInfo KelPixelImage::_GetInfo(KelPixelImageFormat format) {
    // In the order of the enum's numbers, which are the index.
    static constexpr FormatInfo kFormats[] = {
        {Kind::Bytes, 1},   {Kind::Bytes, 2},   {Kind::Bytes, 3},  {Kind::Bytes, 4},   {Kind::None, 0},
        {Kind::None, 0},    {Kind::Blocks, 8},  {Kind::Blocks, 8}, {Kind::Blocks, 16}, {Kind::Blocks, 16},
        {Kind::Floats, 12}, {Kind::Floats, 16}, {Kind::Bytes, 3},  {Kind::Bytes, 4},   {Kind::Floats, 4}};
    return format < std::size(kFormats) ? kFormats[format] : FormatInfo{Kind::None, 0};
}

size_t KelPixelImage::_GetDataSize(int width, int height, KelPixelImageFormat format) {
    if (width <= 0 || height <= 0)
        return 0;
    const FormatInfo info = _GetInfo(format);
    // Blocks at the edges count in full: 5 x 3 pixels at 8 bytes a block take 2 * 1 * 8 = 16.
    if (info.m_Kind == Kind::Blocks)
        return (size_t(width) + 3) / 4 * ((size_t(height) + 3) / 4) * info.m_Bytes;
    return size_t(width) * height * info.m_Bytes;
}

KelPixelImage::Data KelPixelImage::_Copy(const void* data, size_t size) {
    Data copy(data && size ? static_cast<uint8_t*>(std::malloc(size)) : nullptr);
    if (copy)
        std::memcpy(copy.get(), data, size);
    return copy;
}

void KelPixelImage::_Set(int width, int height, KelPixelImageFormat format, Data data) {
    // A format without pixels keeps its size though it has no data; otherwise no data means 0 by
    // 0.
    const bool isFormatless = width > 0 && height > 0 && _GetInfo(format).m_Kind == Kind::None;
    if (isFormatless || !data || !_GetDataSize(width, height, format))
        data.reset();
    m_Width = data || isFormatless ? width : 0;
    m_Height = data || isFormatless ? height : 0;
    m_Format = format;
    // The deleter moves along with the block, and the old block is freed by its own.
    m_Data = std::move(data);
}

KelPixelImage* KelPixelImage::_Create(int width, int height, KelPixelImageFormat format) {
    const size_t size = _GetDataSize(width, height, format);
    Data data(size ? static_cast<uint8_t*>(std::malloc(size)) : nullptr);
    // Checked here, as _Set would leave an image of 0 by 0 where callers expect null.
    if (!data)
        return nullptr;
    KelPixelImage* const image = new KelPixelImage;
    image->_Set(width, height, format, std::move(data));
    return image;
}
