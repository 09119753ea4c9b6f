/*
 * Packs images into an atlas and checks where they land by comparing the returned texture
 * coordinates with pixel positions divided by the atlas's sides. A fixture makes a source image of
 * one repeated value and takes the coordinates, so a test names little more than sizes and
 * paddings. The texture ID works as a generation: it stays while images are added and moves on
 * when the atlas starts over, which makes earlier coordinates useless. The last test joins the
 * atlas to the texture manager, which must exist for as long as the atlases that use it.
 */
#include <Anvil/vGraphicsCore.h>
#include <Kiln/vTextureResource.h>
#include <OndixBase/vNETextureManager.h>
#include <OndixBase/vTextureAtlas.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <array>

namespace {

using UV = std::array<float, 4>;

class vTextureAtlasTest : public testing::Test {
protected:
    // Both the source pixels and m_UV are overwritten by each call, so check the coordinates
    // before packing again.
    HRESULT Pack(vTextureAtlas& atlas, uint32_t width, uint32_t height, uint32_t padX = 0, uint32_t padY = 0,
                 uint8_t value = 255) {
        // Images that are refused are never read.
        const size_t size = size_t{width} * height;
        // The product is taken in size_t, so that 0xFFFFFFFF squared doesn't wrap at 32 bits and
        // slip under the limit of 2^24 bytes.
        m_Pixels.assign(size <= (1u << 24) ? size : 0, value);
        return atlas.Pack(m_Pixels.data(), width, height, padX, padY, m_UV.data());
    }

    std::vector<uint8_t> m_Pixels;
    // First corner u and v, then the opposite corner, as fractions of the atlas.
    UV m_UV = {};
};

TEST_F(vTextureAtlasTest, PacksWhereTheShortestRestStays) {
    vTextureAtlas atlas;
    // The first three images use up 64 + 64 + 128 = 256 columns. The fourth then fills columns 0
    // to 199 down to row 256, which leaves a gap 56 wide that the last one fits exactly.
    const struct {
        uint32_t width, height;
        int x, y;
    } cases[] = {{64, 64, 0, 0},
                 {64, 64, 64, 0},
                 {128, 64, 128, 0},  // the row is full
                 {200, 192, 0, 64},
                 {56, 100, 200, 64}};
    for (const auto& c : cases) {
        ASSERT_EQ(Pack(atlas, c.width, c.height), S_OK);
        EXPECT_EQ(m_UV,
                  (UV{c.x / 256.0f, c.y / 256.0f, (c.x + c.width) / 256.0f, (c.y + c.height) / 256.0f}));
    }
    EXPECT_EQ(atlas.TextureID(), 1u);

    // Nothing to pack takes no room.
    EXPECT_EQ(Pack(atlas, 0, 32), S_OK);
    // The height still counts: 32 / 256 = 0.125, at the origin although another image lies there.
    EXPECT_EQ(m_UV, (UV{0, 0, 0, 0.125f}));
}

TEST_F(vTextureAtlasTest, KeepsABorderAndNothingElseInIt) {
    vTextureAtlas atlas;
    atlas.SetPaddingX(2);
    atlas.SetPaddingY(2);
    ASSERT_EQ(Pack(atlas, 10, 10, 1, 1, 7), S_OK);
    // Atlas padding 2 plus the image's own 1 puts the first pixel at 3.
    EXPECT_EQ(m_UV, (UV{3 / 256.0f, 3 / 256.0f, 13 / 256.0f, 13 / 256.0f}));
    ASSERT_EQ(Pack(atlas, 1, 1), S_OK);
    // The first image takes 3 + 10 + 3 = 16 columns, and the atlas padding of 2 follows.
    EXPECT_EQ(m_UV[0], 18 / 256.0f);
    const uint8_t* const pixels = atlas.Texture()->GetPixels();
    // Exactly 10 * 10 texels hold a 7. The second image is filled with 255 and doesn't disturb the
    // count.
    EXPECT_EQ(std::count(pixels, pixels + 256 * 256, 7), 100);
    EXPECT_EQ(pixels[3 * 256 + 3], 7);
    EXPECT_EQ(pixels[12 * 256 + 12], 7);
}

TEST_F(vTextureAtlasTest, StartsAnewAndGrows) {
    vTextureAtlas atlas;
    ASSERT_EQ(Pack(atlas, 200, 200), S_OK);
    ASSERT_EQ(Pack(atlas, 200, 200), S_OK);
    // Beside the first image only 56 columns are left, so the second needs a new generation of the
    // same size.
    EXPECT_EQ(atlas.TextureID(), 2u);
    EXPECT_EQ(atlas.Width(), 256);

    // Neither the rest of the image, nor a new one, nor one of twice the size.
    EXPECT_EQ(Pack(atlas, 600, 600), E_FAIL);
    // A failure here leaves the atlas without an image but with the doubled size.
    EXPECT_EQ(atlas.Texture(), nullptr);
    EXPECT_EQ(atlas.Width(), 512);

    vTextureAtlas other;
    ASSERT_EQ(Pack(other, 300, 10), S_OK);
    EXPECT_EQ(m_UV, (UV{0, 0, 300 / 512.0f, 10 / 512.0f}));
    EXPECT_EQ(other.TextureID(), 3u);
}

TEST_F(vTextureAtlasTest, RefusesWhatCanNeverFitWithoutLosingAnything) {
    vTextureAtlas atlas;
    ASSERT_EQ(Pack(atlas, 10, 10), S_OK);
    // The limit of 16384 a side includes the padding on both sides: 16384 + 2 * 1 is already too
    // much. A refusal must come before the old image is dropped, hence the unchanged ID.
    const struct {
        uint32_t width, height, padX, padY;
    } cases[] = {{16385, 1, 0, 0},
                 {1, 16385, 0, 0},
                 {16384, 1, 1, 0},
                 {1, 1, 0x80000000u, 0},  // twice that is 0 in 32 bits
                 {0xFFFFFFFFu, 0xFFFFFFFFu, 0, 0xFFFFFFFFu}};
    for (const auto& c : cases) {
        EXPECT_EQ(Pack(atlas, c.width, c.height, c.padX, c.padY), E_FAIL);
    }
    EXPECT_EQ(atlas.TextureID(), 1u);
    EXPECT_EQ(atlas.Width(), 256);

    // A long thin atlas grows until the longest possible image fits, and no further.
    vTextureAtlas thin(8192, 2, 4);
    EXPECT_EQ(Pack(thin, 16384, 1), S_OK);
    // Ends because Grow fails at the limit; the height gets there from 2 although the width has
    // long stopped.
    while (SUCCEEDED(thin.Grow())) {
    }
    EXPECT_EQ(thin.Width(), 16384);
    EXPECT_EQ(thin.Height(), 16384);

    vTextureAtlas none(0, 0, 4);
    EXPECT_EQ(Pack(none, 1, 1), E_FAIL);
}

TEST_F(vTextureAtlasTest, PacksOnlyInsideItsImage) {
    vTextureAtlas atlas;
    ASSERT_EQ(atlas.CreateTexture(1024, 128, 4), S_OK);
    ASSERT_EQ(Pack(atlas, 200, 128), S_OK);
    ASSERT_EQ(Pack(atlas, 200, 128), S_OK);
    EXPECT_EQ(atlas.TextureID(), 2u);
    EXPECT_LE(m_UV[2], 1);
}

TEST_F(vTextureAtlasTest, NewGlyphsReachTheGPU) {
    vNETextureManager::CreateInstance();
    vNETextureManager& manager = *vNETextureManager::GetInstance();
    {
        vTextureAtlas atlas;
        ASSERT_EQ(Pack(atlas, 1, 1, 0, 0, 5), S_OK);
        manager.GetTexture(atlas.Texture(), false, false, nullptr);
        ASSERT_EQ(Pack(atlas, 1, 1, 0, 0, 6), S_OK);
        // The image is the same object as before, so the manager has to notice that its content
        // changed.
        vTextureResource* const texture = manager.GetTexture(atlas.Texture(), false, false, nullptr);
        ASSERT_NE(texture, nullptr);
        const uint8_t* const texels = vGraphicsCore::GetTextureData(texture->GetHandle(), 0, 0);
        EXPECT_EQ(std::count(texels, texels + 256 * 256, 0), 256 * 256 - 2);

        // The manager forgets an image that is gone.
        const KelReference<KelTexturePixelImage> old(atlas.Texture());
        // The extra reference keeps the image alive, so its address can still be looked up after
        // the atlas let go of it.
        atlas.DestroyTexture();
        EXPECT_FALSE(manager.RemoveTexture(old.Get()));
    }
    {
        // Nor does it take a new one for another that had its address.
        auto* const freed = new KelTexturePixelImage(1, 1, R_8BIT);
        manager.GetTexture(freed, false, false, nullptr);
        // The address is free from here on, and the allocator may give it to the next atlas's
        // image.
        freed->Release();
        vTextureAtlas atlas;
        ASSERT_EQ(Pack(atlas, 1, 1), S_OK);
        EXPECT_FALSE(manager.RemoveTexture(atlas.Texture()));
    }
    // The scopes above have ended, so no atlas outlives the manager.
    vNETextureManager::DestroyInstance();
}

}  // namespace
