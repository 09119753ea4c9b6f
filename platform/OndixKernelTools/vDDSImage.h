#pragma once
#include <cstddef>
#include <cstdint>
#include <memory>

namespace ONK {

// Pixel formats of the DDS reader and of the flip.
struct SUPPORTED_FORMAT {
    enum Type : int32_t {
        NONE = -1,
        R8,
        RGB8,
        RGBA8,
        BGRA8,
        RGBA16F,
        R32F,
        RGB32F,
        RGBA32F,
        BC1,
        BC2,
        BC3,
        BC4,
        BC4_SIGNED,
        BC5,
        BC5_SIGNED,
        BC6H_SIGNED,
        BC6H,
        BC7,
        BC7_SRGB,
    };
};

}  // namespace ONK

// Reads a DDS file, with the old header or the DX10 one, into the order in which textures take their data:
// level by level, in a level layer by layer (a cube has six), with packed rows.
class vDDSImage {
public:
    // False for a file that isn't there, is no DDS file, has an unknown format or contradicts itself; the
    // image is empty then. `flip` puts the bottom row first; `headerOnly` leaves the pixels in the file.
    bool load(const char* path, bool flip, bool headerOnly);

    uint32_t get_width() const { return m_Header.m_Width; }
    uint32_t get_height() const { return m_Header.m_Height; }
    // Above 1 for volumes only.
    uint32_t get_depth() const { return m_Header.m_Depth; }
    // Images of an array; cubes, not faces, of a cube map.
    uint32_t get_array_size() const { return m_Header.m_ArraySize; }
    uint32_t get_mip_count() const { return m_Header.m_MipCount; }
    ONK::SUPPORTED_FORMAT::Type get_format() const { return m_Header.m_Format; }
    bool is_cubemap() const { return m_Header.m_IsCubemap; }
    bool is_volume() const { return m_Header.m_IsVolume; }
    // Bytes of all levels and layers, also when only the header was read.
    size_t get_size() const { return m_Size; }
    // Null when only the header was read.
    std::shared_ptr<uint8_t[]> get_buffer() const { return m_Buffer; }

    // Turns one slice upside down in place. Uncompressed texels need no known format: with NONE the size
    // tells how long a row is. Slices whose size doesn't fit the format, and formats whose blocks can't be
    // turned (BC6H, BC7), stay as they are. So that small mip levels come out right, `height` is the true
    // one, not rounded up to whole blocks.
    static void flip(void* address, uint32_t width, uint32_t height, size_t size,
                     ONK::SUPPORTED_FORMAT::Type format, bool compressed);

    struct Header {
        uint32_t m_Width = 0;
        uint32_t m_Height = 0;
        uint32_t m_Depth = 0;
        uint32_t m_ArraySize = 0;
        uint32_t m_MipCount = 0;
        ONK::SUPPORTED_FORMAT::Type m_Format = ONK::SUPPORTED_FORMAT::NONE;
        bool m_IsCubemap = false;
        bool m_IsVolume = false;
        // The file's pixels differ from the format: blue comes first, or the fourth byte means nothing.
        bool m_SwapRedBlue = false;
        bool m_IsOpaque = false;
    };

private:
    Header m_Header;
    size_t m_Size = 0;
    std::shared_ptr<uint8_t[]> m_Buffer;
};
