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
    static constexpr uint32_t kMaxSize = 16384;

    vTextureAtlas() = default;
    // The image has one channel, whatever the format.
    vTextureAtlas(uint32_t width, uint32_t height, int format);
    vTextureAtlas(const vTextureAtlas&) = delete;
    vTextureAtlas& operator=(const vTextureAtlas&) = delete;
    ~vTextureAtlas() override;

    // Starts a generation with an empty image of the atlas's size. Only the given part of it is packed.
    HRESULT CreateTexture(uint32_t width, uint32_t height, int format);
    void DestroyTexture();
    // Drops the image; the next one has sides twice as long. Fails when both are as long as they may get.
    HRESULT Grow();

    // Packs an image with packed rows and tells where it lies: left, bottom, right and top in parts of the
    // atlas. Starts the atlas anew, and then once at twice the size, when there is no room.
    HRESULT Pack(const uint8_t* pixels, uint32_t width, uint32_t height, uint32_t padX, uint32_t padY,
                 float uv[4]);

    // Empty border on each side of every image packed from now on.
    void SetPaddingX(uint32_t padding) { m_PaddingX = padding; }
    void SetPaddingY(uint32_t padding) { m_PaddingY = padding; }

    float Width() const { return static_cast<float>(m_Width); }
    float Height() const { return static_cast<float>(m_Height); }
    // The generation; 0 before the first image.
    uint32_t TextureID() const { return m_Generation; }
    // Null while there is no image.
    KelTexturePixelImage* Texture() const { return m_Image.Get(); }

private:
    struct Rectangle {
        int32_t m_X;
        int32_t m_Y;
        int32_t m_Width;
        int32_t m_Height;
    };

    std::optional<Rectangle> _Insert(int32_t width, int32_t height);

    uint32_t m_Width = 256;
    uint32_t m_Height = 256;
    int m_Format = 4;
    KelReference<KelTexturePixelImage> m_Image;
    uint32_t m_Generation = 0;
    std::vector<Rectangle> m_FreeRectangles;
    uint32_t m_BinWidth = 0;
    uint32_t m_BinHeight = 0;
    uint32_t m_PaddingX = 0;
    uint32_t m_PaddingY = 0;
};
