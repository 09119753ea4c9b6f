#pragma once
#include <Bedrock/KelBaseUnknown.h>

#include <cstddef>
#include <cstdint>
#include <cstdlib>
#include <memory>

class KelUnicodeString;

// Formats of pixels. The numbers go into files and texts, so they never change.
enum KelPixelImageFormat : uint32_t {
    R_8BIT = 0,
    RG_8BIT = 1,  // also grey and alpha
    RGB_8BIT = 2,
    RGBA_8BIT = 3,
    NO_FORMAT = 4,
    UNKNOWN_FORMAT = 5,
    RGB_S3TC_DXT1 = 6,
    RGBA_S3TC_DXT1 = 7,
    RGBA_S3TC_DXT3 = 8,
    RGBA_S3TC_DXT5 = 9,
    RGB_FLOAT = 10,
    RGBA_FLOAT = 11,
    BGR_8BIT = 12,
    BGRA_8BIT = 13,
    R_FLOAT = 14,
};

// Picture in memory. Row 0 is the bottom row, rows have no padding. Owned by count. Sizes and data that make
// no picture, or more than there is memory, give an image of 0 by 0 without pixels.
class KelPixelImage : public KelBaseUnknown {
public:
    // What the constructor does with the caller's data.
    enum DataMode {
        COPY = 0,
        ADOPT = 1,   // the image frees the block with free()
        BORROW = 2,  // the block must outlive the image
    };

    KelPixelImage() = default;
    // All pixels 0.
    KelPixelImage(int width, int height, KelPixelImageFormat format);
    KelPixelImage(int width, int height, KelPixelImageFormat format, const void* data, int mode);
    KelPixelImage(const KelPixelImage& other);
    KelPixelImage& operator=(const KelPixelImage& other);

    // Reads PNG, JPEG, BMP, TGA, HDR and TIFF; what the file is shows in its content, not in the extension.
    // Null for other, damaged and too large files. The numbers ask for a read-only image and change nothing.
    static KelPixelImage* CreateFromFile(const char* extension, const char* path, int readOnly = 1, int = 0);
    static KelPixelImage* CreateFromFile(const char* path, int readOnly = 1, int = 0);
    static KelPixelImage* CreateFromFileEx(const KelUnicodeString& path, int readOnly = 1, int = 0);

    static const KelMetaClass* MetaObject();
    const KelMetaClass* GetMetaObject() const override { return MetaObject(); }

    void GetSize(int& width, int& height) const;
    KelPixelImageFormat GetFormat() const { return m_Format; }
    // Bytes per pixel; 0 for blocks and for no format.
    int GetPixelSize() const { return GetPixelSize(m_Format); }
    static int GetPixelSize(KelPixelImageFormat format);

    // Each null when the format is of another kind. Whoever writes through them then calls
    // OnPixelsChanged, for a physical material its UpdateFloat3Texture or the like, and last NotifyModified
    // of the materials that show the image.
    uint8_t* GetPixels() { return _GetData<uint8_t>(Kind::Bytes); }
    const uint8_t* GetPixels() const { return _GetData<uint8_t>(Kind::Bytes); }
    float* GetFloatPixels() { return _GetData<float>(Kind::Floats); }
    const float* GetFloatPixels() const { return _GetData<float>(Kind::Floats); }
    uint8_t* GetCompressedPixels() { return _GetData<uint8_t>(Kind::Blocks); }
    const uint8_t* GetCompressedPixels() const { return _GetData<uint8_t>(Kind::Blocks); }

    // These answer 0, or a negative code and leave the image as it was.

    // Adopt 1 takes the block over, to free it with free(); after a failure it is still the caller's.
    int SetPixels(int width, int height, KelPixelImageFormat format, const void* data, int adopt);
    // To R_8BIT or RGBA_8BIT, from every format but blocks. Floats are clamped to 0..1.
    int ConvertTo(KelPixelImageFormat format);
    // Puts an image of the same format in with its lower left corner at (x, y); what sticks out is cut off.
    int CopyFrom(const KelPixelImage& image, int x, int y);

    // The pixels are others than before: whoever derives from them something of their own drops it here.
    virtual void OnPixelsChanged() {}

    // The following give a new image of the same format, with the creator's reference, or null.

    // Averages where it shrinks, interpolates where it grows; every filter does. Blocks can't be zoomed.
    KelPixelImage* CreateZoomedImage(int width, int height, int filter) const;
    KelPixelImage* CreateZoomedImage(double factor, int = 1) const;
    // The pixels between two opposite corners, as far as they lie in the image.
    KelPixelImage* Extract(int x0, int y0, int x1, int y1) const;

private:
    enum class Kind : uint8_t { None, Bytes, Floats, Blocks };
    struct FormatInfo {
        Kind m_Kind;
        uint8_t m_Bytes;  // per pixel, or per block of 4 x 4 pixels
    };
    struct Deleter {
        Deleter() : m_IsBorrowed(false) {}
        explicit Deleter(bool isBorrowed) : m_IsBorrowed(isBorrowed) {}
        void operator()(uint8_t* data) const {
            if (!m_IsBorrowed)
                std::free(data);
        }
        bool m_IsBorrowed;
    };
    using Data = std::unique_ptr<uint8_t, Deleter>;

    static FormatInfo _GetInfo(KelPixelImageFormat format);
    // 0 when there is nothing to store.
    static size_t _GetDataSize(int width, int height, KelPixelImageFormat format);
    static Data _Copy(const void* data, size_t size);
    void _Set(int width, int height, KelPixelImageFormat format, Data data);
    // Of the size and format given, with undefined pixels; null when there is no room or nothing to store.
    static KelPixelImage* _Create(int width, int height, KelPixelImageFormat format);

    template <typename T>
    T* _GetData(Kind kind) const {
        return _GetInfo(m_Format).m_Kind == kind ? reinterpret_cast<T*>(m_Data.get()) : nullptr;
    }

    int m_Width = 0;
    int m_Height = 0;
    KelPixelImageFormat m_Format = UNKNOWN_FORMAT;
    Data m_Data;
};
