/*
 * Checks the life of a texture resource from its creation to the release of the GPU texture. The
 * helpers describe a one-row texture, wrap a few bytes as its content and read single texels back
 * through the handle. The tests then follow refused descriptions, mip updates, clones that part
 * from their origin and the moment when a handle stops being known to vGraphicsCore.
 */
#include <Anvil/vCapabilitiesManager.h>
#include <Anvil/vGraphicsCore.h>
#include <Kiln/vTextureResource.h>
#include <gtest/gtest.h>

namespace {

using Texture = ONK::vSmartPtr<vTextureResource>;

// R8 has one byte a texel, so the width is also the number of bytes that level 0 needs.
vTexture::ResourceDesc MakeDesc(uint32_t width, uint32_t levels = 1, bool mips = false) {
    return {vTexture::Type2D, vTextureFormat::R8, vTexture::UsageDefault, width, 1, 1, levels, mips};
}

vTexture::TransferDesc MakeData(std::initializer_list<uint8_t> bytes) {
    vTexture::TransferDesc transfer;
    transfer.m_Data = vDataBlob(std::data(bytes), bytes.size());
    transfer.m_LevelCount = 1;
    return transfer;
}

// The -1 can't be mistaken for a texel, which is 0 to 255. The position x isn't checked against
// the width.
int Read(const Texture& texture, uint32_t level, uint32_t x) {
    const uint8_t* const data = vGraphicsCore::GetTextureData(texture->GetHandle(), level, 0);
    return data ? data[x] : -1;
}

TEST(vTextureResource, RefusesWhatIsNoTexture) {
    EXPECT_EQ(vTextureResource::CreateInstance(MakeDesc(0)), nullptr);
    EXPECT_EQ(vTextureResource::CreateInstance(vTexture::ResourceDesc()), nullptr);
    // Three texels need three bytes, and two are given.
    EXPECT_EQ(vTextureResource::CreateInstance(MakeDesc(3), MakeData({1, 2})), nullptr);
    EXPECT_EQ(vTextureResource::CreateInstance(vInteropTexture::Desc()), nullptr);

    vCapabilitiesManager::CreateInstance();
    // The test doesn't put the limit back, so a width above 5 in a later test of the same process
    // may be refused. Those below use at most 4.
    vCapabilitiesManager::GetInstance()->SetCapability(0, vCapabilitiesManager::eMaxTextureSize, 5);
    EXPECT_EQ(vTextureResource::CreateInstance(MakeDesc(6)), nullptr);
    EXPECT_TRUE(Texture(vTextureResource::CreateInstance(MakeDesc(5))));
}

TEST(vTextureResource, UploadsOnFirstUseAndUpdatesTheMipChain) {
    const Texture texture = vTextureResource::CreateInstance(MakeDesc(2, 2, true), MakeData({10, 30}));
    ASSERT_TRUE(texture);
    EXPECT_EQ(Read(texture, 0, 1), 30);
    // Only level 0 was supplied. Level 1 is the mean of its two texels: (10 + 30) / 2 = 20, and
    // after the update (50 + 70) / 2 = 60.
    EXPECT_EQ(Read(texture, 1, 0), 20);
    EXPECT_TRUE(texture->Update(MakeData({50, 70}), nullptr));
    EXPECT_EQ(Read(texture, 1, 0), 60);
}

TEST(vTextureResource, ClonesShareUntilGenerated) {
    const Texture texture = vTextureResource::CreateInstance(MakeDesc(2), MakeData({1, 2}));
    texture->SetShared(true);
    const Texture clone = texture->Clone();
    EXPECT_EQ(clone->GetHandle(), texture->GetHandle());
    EXPECT_TRUE(clone->IsShared());

    // The same description keeps the texels, another one doesn't.
    EXPECT_TRUE(clone->Generate(texture->GetDesc(), {}, nullptr));
    clone->SetShared(false);
    EXPECT_TRUE(texture->IsShared());
    EXPECT_NE(clone->GetHandle(), texture->GetHandle());
    // Writes to the clone must not reach the texture that it came from, whose second texel stays
    // 2.
    EXPECT_TRUE(clone->Update(MakeData({9, 9}), nullptr));
    EXPECT_EQ(Read(texture, 0, 1), 2);
    EXPECT_TRUE(texture->Generate(texture->GetDesc(), {}, nullptr));
    EXPECT_EQ(Read(texture, 0, 1), 2);
    EXPECT_TRUE(texture->Generate(MakeDesc(4), {}, nullptr));
    EXPECT_EQ(Read(texture, 0, 1), 0);
    EXPECT_FALSE(texture->Generate(MakeDesc(0), {}, nullptr));
    // A refused description leaves the previous one in place, here the width of 4.
    EXPECT_EQ(texture->GetDesc().m_Width, 4u);
}

TEST(vTextureResource, TheLastHolderEndsTheGPUTexture) {
    Texture texture = vTextureResource::CreateInstance(MakeDesc(2));
    const Texture clone = texture->Clone();
    // Kept as a plain number, since the resource is gone when the handle is looked up.
    const uint32_t handle = texture->GetHandle();
    texture.Reset();
    EXPECT_NE(vGraphicsCore::GetTextureDesc(handle), nullptr);
    // Generating another size makes the clone let go of the old texture, which nobody else holds
    // by now.
    clone->Generate(MakeDesc(1), {}, nullptr);
    EXPECT_EQ(vGraphicsCore::GetTextureDesc(handle), nullptr);
}

}  // namespace
