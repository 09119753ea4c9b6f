#pragma once
#include <Arbor/KelReference.h>
#include <Arbor/KelTexturePixelImage.h>
#include <OndixBase/Export.h>
#include <Windows/HResult.h>

#include <cstdint>
#include <optional>
#include <vector>

// One 8-bit image that many small ones, in practice glyphs, are packed into. When it is full it starts anew
// and loses them all: users compare the generation that they packed in with TextureID. Shared by count. Main
// thread only.
class ONDIXBASE_API vTextureAtlas : public KelBaseUnknown {
public:
    // Largest side of what can be packed, padding included, and the side at which an atlas stops growing.
    static constexpr std::uint32_t kMaxSize = 16384;

    vTextureAtlas() = default;
    // The image has one channel, whatever the format.
    vTextureAtlas(std::uint32_t width, std::uint32_t height, int format);
    vTextureAtlas(const vTextureAtlas&) = delete;
    vTextureAtlas& operator=(const vTextureAtlas&) = delete;
    ~vTextureAtlas() override;

    // Starts a generation with an empty image of the atlas's size. Only the given part of it is packed.
    HRESULT CreateTexture(std::uint32_t width, std::uint32_t height, int format);
    void DestroyTexture();
    // Drops the image; the next one has sides twice as long. Fails when both are as long as they may get.
    HRESULT Grow();

    // Packs an image with packed rows and tells where it lies: left, bottom, right and top in parts of the
    // atlas. Starts the atlas anew, and then once at twice the size, when there is no room.
    HRESULT Pack(const std::uint8_t* pixels, std::uint32_t width, std::uint32_t height, std::uint32_t padX,
                 std::uint32_t padY, float uv[4]);

    // Empty border on each side of every image packed from now on.
    void SetPaddingX(std::uint32_t padding) { m_PaddingX = padding; }
    void SetPaddingY(std::uint32_t padding) { m_PaddingY = padding; }

    float Width() const { return static_cast<float>(m_Width); }
    float Height() const { return static_cast<float>(m_Height); }
    // The generation; 0 before the first image.
    std::uint32_t TextureID() const { return m_Generation; }
    // Null while there is no image.
    KelTexturePixelImage* Texture() const { return m_Image.Get(); }

private:
    struct Rectangle {
        std::int32_t m_X;
        std::int32_t m_Y;
        std::int32_t m_Width;
        std::int32_t m_Height;
    };

    std::optional<Rectangle> _Insert(std::int32_t width, std::int32_t height);

    std::uint32_t m_Width = 256;
    std::uint32_t m_Height = 256;
    int m_Format = 4;
    KelReference<KelTexturePixelImage> m_Image;
    std::uint32_t m_Generation = 0;
    std::vector<Rectangle> m_FreeRectangles;
    std::uint32_t m_BinWidth = 0;
    std::uint32_t m_BinHeight = 0;
    std::uint32_t m_PaddingX = 0;
    std::uint32_t m_PaddingY = 0;
};
