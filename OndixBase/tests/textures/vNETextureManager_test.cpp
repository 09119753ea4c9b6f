/*
 * Checks how the manager ties textures to images, shares samplers and keeps volatile textures for
 * a frame. An image announces new pixels with OnPixelsChanged, and the next GetTexture brings them
 * into its texture, or makes another one when size or kind no longer fit. Changing textures take
 * their new pixels later, in UpdateChangingTextures or on removal. The manager is a single
 * instance, which the fixture creates and destroys around each of its tests.
 */
#include <Anvil/vGraphicsCore.h>
#include <Arbor/KelReference.h>
#include <Arbor/KelTexturePixelImage.h>
#include <Kiln/vTextureResource.h>
#include <OndixBase/vNETextureManager.h>
#include <gtest/gtest.h>

#include <limits>

namespace {

using Image = KelReference<KelTexturePixelImage>;

class vNETextureManagerTest : public testing::Test {
protected:
    // Create runs in the initializer, because the reference can only be bound once the instance
    // exists.
    vNETextureManagerTest() : m_Manager(Create()) {}
    ~vNETextureManagerTest() override { vNETextureManager::DestroyInstance(); }

    static vNETextureManager& Create() {
        vNETextureManager::CreateInstance();
        return *vNETextureManager::GetInstance();
    }
    static Image MakeImage(int width, int height, KelPixelImageFormat format = RGBA_8BIT) {
        return Image::Adopt(new KelTexturePixelImage(width, height, format));
    }

    vNETextureManager& m_Manager;
};

TEST(vNETextureManager, IsCreatedOnce) {
    // This test does without the fixture, since Clean must meet no instance here and answer
    // S_FALSE.
    EXPECT_EQ(vNETextureManager::Clean(), S_FALSE);
    EXPECT_EQ(vNETextureManager::CreateInstance(), S_OK);
    vNETextureManager* const first = vNETextureManager::GetInstance();
    EXPECT_EQ(vNETextureManager::CreateInstance(), S_OK);
    EXPECT_EQ(vNETextureManager::GetInstance(), first);
    vNETextureManager::DestroyInstance();
    EXPECT_EQ(vNETextureManager::GetInstance(), nullptr);
}

TEST_F(vNETextureManagerTest, ImagesKeepTheirTextureUntilItDoesNotFit) {
    const Image image = MakeImage(3, 2);
    bool updated = true;
    vTextureResource* const first = m_Manager.GetTexture(image.Get(), true, false, &updated);
    ASSERT_NE(first, nullptr);
    // The flag tells of new pixels in a texture that was already there, so the first creation sets
    // it to false.
    EXPECT_FALSE(updated);
    EXPECT_EQ(m_Manager.GetTexture(image.Get(), false, false, nullptr), first);

    // Other pixels go into the same texture, and into its smaller levels.
    std::fill_n(image->GetPixels(), 3 * 2 * 4, 9);
    image->OnPixelsChanged();
    EXPECT_EQ(m_Manager.GetTexture(image.Get(), true, false, &updated), first);
    EXPECT_TRUE(updated);
    // Level 0 has 3 * 2 * 4 = 24 bytes, so index 23 is the last one. Level 1 is a single texel,
    // and the mean of equal bytes is again 9.
    EXPECT_EQ(vGraphicsCore::GetTextureData(first->GetHandle(), 0, 0)[23], 9);
    EXPECT_EQ(vGraphicsCore::GetTextureData(first->GetHandle(), 1, 0)[0], 9);
    EXPECT_EQ(m_Manager.GetTexture(image.Get(), true, false, &updated), first);
    EXPECT_FALSE(updated);

    // Holding the old texture keeps its address from being used again, without which the
    // comparison of pointers below could fail by chance.
    const ONK::vSmartPtr<vTextureResource> old = first;
    const Image other = MakeImage(300, 200);
    image->SetPixels(300, 200, RGBA_8BIT, other->GetPixels(), 0);
    image->OnPixelsChanged();
    vTextureResource* const larger = m_Manager.GetTexture(image.Get(), false, false, nullptr);
    EXPECT_NE(larger, old.Get());
    EXPECT_EQ(larger->GetDesc().m_Width, 300u);
    // The third argument asks for sides that are powers of two, so the 300 by 200 texture doesn't
    // fit any more.
    const vTexture::ResourceDesc resized = m_Manager.GetTexture(image.Get(), false, true, nullptr)->GetDesc();
    EXPECT_EQ(std::pair(resized.m_Width, resized.m_Height), std::pair(512u, 256u));
    // Asking for smaller levels replaces a texture that was made without them.
    EXPECT_TRUE(m_Manager.GetTexture(image.Get(), true, false, nullptr)->GetDesc().m_GenerateMips);

    EXPECT_TRUE(m_Manager.RemoveTexture(image.Get()));
    EXPECT_FALSE(m_Manager.RemoveTexture(image.Get()));
    EXPECT_FALSE(m_Manager.RemoveTexture(nullptr));
}

TEST_F(vNETextureManagerTest, ChangingTexturesAreCompleteOnceUpdatedOrRemoved) {
    const Image image = MakeImage(1, 1, R_8BIT);
    // This reference keeps the texture, and with it the texel pointer below, valid after the
    // manager has let go of the image.
    const ONK::vSmartPtr<vTextureResource> texture(m_Manager.GetChangingTexture(image.Get()));
    const uint8_t* const texel = vGraphicsCore::GetTextureData(texture->GetHandle(), 0, 0);
    const auto change = [&](char value) {
        *image->GetPixels() = value;
        image->OnPixelsChanged();
        EXPECT_EQ(m_Manager.GetChangingTexture(image.Get()), texture.Get());
    };
    change(1);
    // GetChangingTexture returns the same texture but leaves the old texel in place until the
    // update.
    EXPECT_EQ(*texel, 0);
    m_Manager.UpdateChangingTextures();
    EXPECT_EQ(*texel, 1);
    change(2);
    // Removal must first write the pixels that still wait, or the holder would be left with 1.
    m_Manager.RemoveTexture(image.Get());
    EXPECT_EQ(*texel, 2) << "who holds the texture still draws it";
}

TEST_F(vNETextureManagerTest, AnImageHasATextureOnceItHasPixels) {
    const Image source = MakeImage(3, 2);
    // Takes either way of getting a texture through the same steps. A 0 by 0 image gives null,
    // also after a change notice, and that null must not be remembered: once SetPixels makes it 3
    // by 2, the next call has to give a texture.
    const auto expectLate = [&](const auto& getTexture) {
        const Image image = MakeImage(0, 0);
        EXPECT_EQ(getTexture(image.Get()), nullptr);
        image->OnPixelsChanged();
        EXPECT_EQ(getTexture(image.Get()), nullptr);
        image->SetPixels(3, 2, RGBA_8BIT, source->GetPixels(), 0);
        vTextureResource* const texture = getTexture(image.Get());
        ASSERT_NE(texture, nullptr);
        EXPECT_EQ(texture->GetDesc().m_Width, 3u);
        // The image dies at the end of this lambda, so its entry is taken out first.
        m_Manager.RemoveTexture(image.Get());
    };
    expectLate([&](auto* image) { return m_Manager.GetTexture(image, true, false, nullptr); });
    expectLate([&](auto* image) { return m_Manager.GetChangingTexture(image); });
}

TEST_F(vNETextureManagerTest, SomeFormatsAreNoTextures) {
    for (const KelPixelImageFormat format : {UNKNOWN_FORMAT, RGBA_S3TC_DXT1}) {
        bool updated = true;
        EXPECT_EQ(m_Manager.GetTexture(MakeImage(4, 4, format).Get(), true, false, &updated), nullptr);
        // No texture comes of these formats, and the flag still reads true as it did before the
        // call.
        EXPECT_TRUE(updated);
    }
    const Image blueFirst = MakeImage(4, 4, BGR_8BIT);
    EXPECT_NE(m_Manager.GetTexture(blueFirst.Get(), true, false, nullptr), nullptr);
}

TEST_F(vNETextureManagerTest, EqualSamplersAreOne) {
    vSampler::Desc desc;
    // NaN is unequal to itself, so comparing this field with == would never find the sampler again
    // and each call would make another one.
    desc.LODBias = std::numeric_limits<float>::quiet_NaN();
    vSampler::Desc other = desc;
    // One channel of the border color is enough to make a different sampler.
    other.BorderColor[3] = 1;
    const handletd<vSampler> sampler = m_Manager.GetSampler(desc);
    EXPECT_NE(m_Manager.GetSampler(other), sampler);
    EXPECT_EQ(m_Manager.GetSampler(desc), sampler);
    EXPECT_NE(vGraphicsCore::GetSamplerDesc(sampler), nullptr);
    // Clean also destroys the samplers, so the old handle leads to no description afterwards.
    vNETextureManager::Clean();
    EXPECT_EQ(vGraphicsCore::GetSamplerDesc(sampler), nullptr);
}

TEST_F(vNETextureManagerTest, VolatileTexturesLiveForOneFrame) {
    m_Manager.AddVolatileTexture(nullptr);
    // The test keeps only a raw pointer, which leaves the manager's reference as the one that
    // holds the texture.
    vTextureResource* const texture = vTextureResource::CreateInstance(
        {vTexture::Type2D, vTextureFormat::R8, vTexture::UsageDefault, 1, 1, 1, 1, false});
    m_Manager.AddVolatileTexture(texture);
    const ONK::vWeakPtr<vTextureResource> held(texture);
    // The locked pointer is a temporary that goes at the end of the statement, so it doesn't
    // prolong the texture's life.
    EXPECT_TRUE(held.Lock());
    m_Manager.NotifyNewFrame();
    EXPECT_FALSE(held.Lock());
}

}  // namespace
