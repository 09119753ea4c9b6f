/*
 * Tests how the texture manager shares textures between images and when it lets them go. Pictures
 * are matched by content, so equal images get one texture, and an image whose pixels change in
 * place gets another at its next request. Textures go when no image uses them any longer, in some
 * cases only at a call of Clean, while drawn ones are kept for a while longer. Weak pointers watch
 * for this, since a strong one would itself keep the texture alive.
 */
#include "vTextureResourceManager.h"

#include <Easel/KelPixelImage.h>
#include <gtest/gtest.h>

namespace {

using Image = KelReference<KelPixelImage>;
using Texture = ONK::vSmartPtr<vTextureResource>;
using WeakTexture = ONK::vWeakPtr<vTextureResource>;

// The vector dies on return, hence COPY. Its 256 bytes exceed what the pictures here need: 4 x 2
// RGB takes 24, and 5 x 5 DXT1 takes 2 x 2 blocks of 8 bytes, 32 in all.
Image MakeImage(int width, int height, KelPixelImageFormat format, uint8_t value) {
    const std::vector<uint8_t> pixels(256, value);
    return Image::Adopt(new KelPixelImage(width, height, format, pixels.data(), KelPixelImage::COPY));
}

// The manager is a single instance, made and destroyed around each test so that no cached texture
// passes from one to the next.
class TextureResources : public testing::Test {
protected:
    TextureResources() { vTextureResourceManager::CreateInstance(); }
    ~TextureResources() override { vTextureResourceManager::DestroyInstance(); }
    static Texture Get(const Image& image) { return Manager().GetTexture(image.Get()); }
    static vTextureResourceManager& Manager() { return *vTextureResourceManager::GetInstance(); }
};

TEST_F(TextureResources, EqualPicturesShareATexture) {
    const Image image = MakeImage(4, 2, RGB_8BIT, 1);
    const Texture texture = Get(image);
    ASSERT_TRUE(texture);
    EXPECT_EQ(Get(image), texture);
    EXPECT_EQ(Get(MakeImage(4, 2, RGB_8BIT, 1)), texture);
    // The same bytes in another shape or order are another picture.
    EXPECT_NE(Get(MakeImage(2, 4, RGB_8BIT, 1)), texture);
    EXPECT_NE(Get(MakeImage(4, 2, BGR_8BIT, 1)), texture);
    EXPECT_NE(Get(MakeImage(4, 2, RGB_8BIT, 2)), texture);
    // So is a converted one.
    const Texture converted = Manager().GetTexture(image.Get(), true);
    EXPECT_EQ(converted->GetDesc().m_Format, vTextureFormat::RGBA8);
    EXPECT_EQ(Manager().GetTexture(image.Get(), true), converted);
    // The converted texture stands beside the plain one and doesn't replace it.
    EXPECT_EQ(Get(image), texture);
}

TEST_F(TextureResources, RefusesWhatHasNoPixels) {
    EXPECT_FALSE(Get({}));
    EXPECT_FALSE(Get(Image::Adopt(new KelPixelImage)));
    EXPECT_FALSE(Get(Image::Adopt(new KelPixelImage(0, 0, RGB_8BIT))));
    // A block-compressed picture may have sides that are no multiple of 4.
    EXPECT_TRUE(Get(MakeImage(5, 5, RGB_S3TC_DXT1, 1)));
}

TEST_F(TextureResources, PurgeDropsTexturesOfDeadImages) {
    Image first = MakeImage(1, 1, R_8BIT, 1), second = MakeImage(1, 1, R_8BIT, 1);
    // The strong pointer that Get returns ends with this statement; from here on the manager alone
    // keeps the texture.
    const WeakTexture texture = Get(first);
    Get(second);
    first = {};
    Manager().Clean();
    // The second image, equal to the first, still uses it.
    EXPECT_TRUE(texture.Lock());
    second = {};
    // The death of the last image alone drops nothing; that waits for Clean.
    EXPECT_TRUE(texture.Lock());
    Manager().Clean();
    EXPECT_FALSE(texture.Lock());
}

TEST_F(TextureResources, ChangedImagesLeaveTheirOldTexture) {
    const Image image = MakeImage(1, 1, R_8BIT, 1), neighbour = MakeImage(1, 1, R_8BIT, 1);
    const Texture texture = Get(image);
    Get(neighbour);
    // Written straight into the pixels, without telling the manager, which has to notice at the
    // next Get.
    image->GetPixels()[0] = 2;
    const WeakTexture changed = Get(image);
    EXPECT_NE(changed.Lock(), texture);
    EXPECT_EQ(Get(neighbour), texture);
    // Also for one that is there already.
    image->GetPixels()[0] = 1;
    EXPECT_EQ(Get(image), texture);
    // Its one image has gone back to the old picture, so this texture goes at once, without a
    // Clean.
    EXPECT_FALSE(changed.Lock());
}

TEST_F(TextureResources, DrawnPicturesStayForTheNextFrame) {
    const Image image = MakeImage(1, 1, R_8BIT, 0);
    // The return type is spelled out to hand back a weak pointer; a deduced one would be strong
    // and keep the texture alive.
    const auto draw = [&](uint8_t picture) -> WeakTexture {
        image->GetPixels()[0] = picture;
        const Texture texture = Get(image);
        Manager().AddDrawnTexture(texture.Get());
        return texture;
    };
    const WeakTexture first = draw(1);
    draw(2);
    Manager().NotifyNewFrame();
    // A second frame in which nothing was drawn must not push out the last drawn pictures, and the
    // single Clean after it doesn't either.
    Manager().NotifyNewFrame();
    Manager().Clean();
    EXPECT_TRUE(first.Lock());
    const WeakTexture third = draw(3);
    draw(4);
    // Pictures 3 and 4 now take the place of 1 and 2 as the last drawn ones.
    Manager().NotifyNewFrame();
    EXPECT_FALSE(first.Lock());
    // When nothing more is drawn
    Manager().Clean();
    // The first Clean after a frame spares the drawn textures, the second one drops them.
    EXPECT_TRUE(third.Lock());
    Manager().Clean();
    EXPECT_FALSE(third.Lock());
}

}  // namespace
