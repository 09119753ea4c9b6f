#include "vTextureResourceManager.h"

#include <Easel/KelPixelImage.h>
#include <gtest/gtest.h>

namespace {

using Image = KelReference<KelPixelImage>;
using Texture = ONK::vSmartPtr<vTextureResource>;

Image MakeImage(int width, int height, KelPixelImageFormat format, uint8_t value) {
    const std::vector<uint8_t> pixels(256, value);
    return Image::Adopt(new KelPixelImage(width, height, format, pixels.data(), KelPixelImage::COPY));
}

class TextureResources : public testing::Test {
protected:
    TextureResources() { vTextureResourceManager::CreateInstance(); }
    ~TextureResources() override { vTextureResourceManager::DestroyInstance(); }
    Texture Get(const Image& image, bool update = false) {
        return vTextureResourceManager::GetInstance()->GetTexture(image.Get(), update);
    }
    // The manager's own reference and the test's.
    static constexpr int kCached = 2;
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
}

TEST_F(TextureResources, RefusesWhatHasNoPixels) {
    EXPECT_FALSE(Get({}));
    EXPECT_FALSE(Get(Image::Adopt(new KelPixelImage)));
    EXPECT_FALSE(Get(Image::Adopt(new KelPixelImage(0, 0, RGB_8BIT))));
    EXPECT_TRUE(Get(MakeImage(5, 5, RGB_S3TC_DXT1, 1)));
}

TEST_F(TextureResources, PurgeDropsTexturesOfDeadImages) {
    Image first = MakeImage(1, 1, R_8BIT, 1), second = MakeImage(1, 1, R_8BIT, 1);
    const Image other = MakeImage(1, 1, R_8BIT, 2);
    const Texture texture = Get(first), otherTexture = Get(other);
    Get(second);
    first = {};
    vTextureResourceManager::GetInstance()->Clean();
    EXPECT_EQ(texture->GetReferenceCount(), kCached);
    second = {};
    EXPECT_EQ(texture->GetReferenceCount(), kCached);
    vTextureResourceManager::GetInstance()->Clean();
    EXPECT_EQ(texture->GetReferenceCount(), 1);
    EXPECT_NE(Get(MakeImage(1, 1, R_8BIT, 1)), texture);
    // It moved to another place in the table.
    EXPECT_EQ(Get(other), otherTexture);
}

TEST_F(TextureResources, ChangedImagesLeaveTheirOldTexture) {
    const Image image = MakeImage(1, 1, R_8BIT, 1), neighbour = MakeImage(1, 1, R_8BIT, 1);
    const Texture texture = Get(image);
    Get(neighbour);
    image->GetPixels()[0] = 2;
    const Texture changed = Get(image, true);
    EXPECT_NE(changed, texture);
    EXPECT_EQ(Get(neighbour), texture);

    image->GetPixels()[0] = 3;
    EXPECT_NE(Get(image, true), changed);
    EXPECT_EQ(changed->GetReferenceCount(), 1);
}

}  // namespace
