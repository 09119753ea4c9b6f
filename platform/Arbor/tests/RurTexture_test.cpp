/*
 * Checks textures held in main memory: how they are counted, made from images or encoded files,
 * and updated in part or as a whole. Most tests make a texture through a factory or from a header,
 * write to it with Update and then read single bytes of the raw data. These tests therefore depend
 * on how layers, levels and channels follow one another in memory. Several pass sizes or counts
 * that don't match the data, which must lead to an empty result or a partial update.
 */
#include <Arbor/KelReference.h>
#include <Arbor/KelTexturePixelImage.h>
#include <Arbor/RurTextureFactory.h>
#include <gtest/gtest.h>
#include <sys/resource.h>

#include <array>
#include <cstdlib>

namespace {

KelReference<KelPixelImage> MakeImage(int width, int height, uint8_t value) {
    // The buffer ends with this function, so the image has to hold its own copy.
    const std::vector<uint8_t> pixels(static_cast<size_t>(width * height * 4), value);
    return KelReference<KelPixelImage>::Adopt(new KelPixelImage(width, height, RGBA_8BIT, pixels.data(), 0));
}

const uint8_t* GetBytes(const IRurTexturePtr& texture) {
    return static_cast<const uint8_t*>(texture->GetRawData());
}

}  // namespace

TEST(IRurTexturePtr, SharesTheTextureAndEndsIt) {
    // Counts the living objects, which shows when the last pointer ends its texture.
    struct Counted : RurTexture {
        explicit Counted(int& alive) : m_Alive(alive) { ++m_Alive; }
        ~Counted() override { --m_Alive; }
        int& m_Alive;
    };
    int alive = 0;
    IRurTexturePtr texture(new Counted(alive));
    IRurTexturePtr copy = texture;
    EXPECT_EQ(texture, copy);
    EXPECT_EQ(texture->GetReferenceCount(), 2);
    texture = {};
    EXPECT_EQ(alive, 1);
    // Assigning the empty pointer drops the last reference, just as a destructor would.
    copy = texture;
    EXPECT_EQ(alive, 0);
    EXPECT_FALSE(copy);
}

TEST(RurTextureFactory, ImagesComeBackAsTheyWere) {
    EXPECT_FALSE(RurTextureFactory::CreateTexture(nullptr, false, true));
    RurTextureFactoryImpl factory;
    RurTextureFactory::SetImplementation(&factory);
    const auto image = MakeImage(3, 2, 200);
    const IRurTexturePtr texture = RurTextureFactory::CreateTexture(image.Get(), true, true);
    ASSERT_TRUE(texture);
    EXPECT_TRUE(texture->IsTransparent());
    const auto exported = KelReference<KelPixelImage>::Adopt(IRurTextureExporter::Export(texture));
    ASSERT_TRUE(exported);
    EXPECT_EQ(exported->GetFormat(), RGBA_8BIT);
    // The last byte of 3 x 2 pixels with 4 bytes each, so nothing was cut off.
    EXPECT_EQ(exported->GetPixels()[23], 200);
    // The factory is a local object, and the static pointer to it must not outlast it.
    RurTextureFactory::SetImplementation(nullptr);
}

TEST(RurTextureFactory, LayersMustFitTogether) {
    RurTextureFactoryImpl factory;
    const auto first = MakeImage(4, 4, 1), second = MakeImage(4, 4, 2), other = MakeImage(4, 2, 3);
    const KelPixelImage* fitting[] = {first.Get(), second.Get()};
    const IRurTexturePtr texture = factory.CreateTextureLayer(fitting, 2, false, true);
    ASSERT_TRUE(texture);
    uint32_t size[3];
    EXPECT_EQ(texture->GetSize(size), 2u);
    // A layer takes 4 x 4 x 4 = 64 bytes, so this is the first byte of the second one.
    EXPECT_EQ(GetBytes(texture)[64], 2);
    const KelPixelImage* odd[] = {first.Get(), other.Get()};
    // One image of another height is enough to refuse the whole texture.
    EXPECT_FALSE(factory.CreateTextureLayer(odd, 2, false, true));
    const KelPixelImage* missing[] = {first.Get(), nullptr};
    EXPECT_FALSE(factory.CreateTextureLayer(missing, 2, false, true));
}

TEST(RurTextureFactory, DecodesPicturesInMemory) {
    // Targa, one blue pixel of 24 bits.
    const std::array<uint8_t, 21> file = {0, 0, 2, 0, 0, 0, 0, 0, 0, 0, 0, 0, 1, 0, 1, 0, 24, 0, 255, 0, 0};
    RurTextureFactoryImpl factory;
    const auto usage = ONK::EUsageFormat::eDefault;
    const IRurTexturePtr texture =
        factory.CreateTextureFromBuffer(file.data(), file.size(), false, true, usage);
    ASSERT_TRUE(texture);
    // Blue is the third channel here, while Targa stores it first, so the channels were swapped on
    // the way.
    EXPECT_EQ(GetBytes(texture)[2], 255);
    // Ten bytes are less than the 18 of a Targa header.
    EXPECT_FALSE(factory.CreateTextureFromBuffer(file.data(), 10, false, true, usage));
    EXPECT_FALSE(factory.CreateTextureFromBuffer(nullptr, 10, false, true, usage));
}

TEST(RurTexture, UpdatesLeaveSharedTexelsAlone) {
    RurTextureFactoryImpl factory;
    const auto image = MakeImage(2, 2, 1);
    const IRurTexturePtr texture = factory.CreateTexture(image.Get(), false, true);
    const IRurTexturePtr clone(texture->Clone());
    EXPECT_TRUE(texture->IsEqual(*clone));
    std::array<uint8_t, 16> texels;
    texels.fill(7);
    // The write must give the clone texels of its own, or the texture it came from would change
    // too.
    clone->Update(texels.data(), IRurTextureFormat::eRGBA8, 2, 2, 0, 0, false, false);
    EXPECT_EQ(GetBytes(clone)[0], 7);
    EXPECT_EQ(GetBytes(texture)[0], 1);
    EXPECT_FALSE(texture->IsEqual(*clone));
}

TEST(RurTexture, UpdateDataNeverReachesBeyondTheTexture) {
    RurTextureFactoryImpl factory;
    const IRurTexturePtr texture = factory.CreateTexture(MakeImage(2, 2, 1).Get(), false, true);
    IRurTextureUpdateData data;
    data.m_Width = data.m_Height = 4;
    data.m_MipMapCount = 3;
    data.m_Format = IRurTextureFormat::eR8;
    // Lets the update replace the size and format of the texture, which was 2 x 2 with four
    // channels.
    data.m_DescriptionGiven = true;
    // Both counts go beyond what is described, and the update has to limit them to the levels and
    // layers that exist.
    data.m_MipMapsToUpload = 40;
    data.m_LayersToUpload = 9;
    // The levels take 16 + 4 + 1 = 21 bytes, one more than there are here.
    const auto bytes = std::make_shared<std::array<uint8_t, 20>>();  // lacks the last level
    bytes->fill(5);
    data.m_data = bytes;
    data.m_DataSize = bytes->size();
    texture->Update(data);
    EXPECT_EQ(texture->GetSizeInBytes(2), 1u);
    EXPECT_EQ(GetBytes(texture)[19], 5);
    // The level without data stays zero, and byte 20 isn't read from behind the buffer.
    EXPECT_EQ(GetBytes(texture)[20], 0);
    void* level = texture->GetData(1, false);
    EXPECT_EQ(static_cast<uint8_t*>(level)[3], 5);
    // GetData hands out a block that the caller has to free.
    std::free(level);
}

TEST(RurTexture, UpdateDataReachTheirLayers) {
    // Two levels of a volume of four slices: whole, and one slice of each level.
    const IRurTextureHeader header = {1, 1, 4, IRurTextureType::e3D, 2, IRurTextureFormat::eR8};
    // Level 0 has four slices and level 1 has two, at one byte each, which makes six.
    const ONK::vSmartPtr<RurTexture> texture = new RurTexture(header, RurTextureCPUData::Create(6));
    IRurTextureUpdateData data;
    data.m_MipMapsToUpload = 2;
    const auto update = [&](std::vector<uint8_t> bytes) {
        const auto held = std::make_shared<std::vector<uint8_t>>(std::move(bytes));
        // Points at the bytes but shares the ownership of the vector, so they live as long as the
        // update data holds them.
        data.m_data = std::shared_ptr<void>(held, held->data());
        data.m_DataSize = held->size();
        static_cast<IRurTexture&>(*texture).Update(data);
        const auto* texels = static_cast<const uint8_t*>(texture->GetRawData());
        return std::vector<uint8_t>(texels, texels + 6);
    };
    EXPECT_EQ(update({1, 2, 3, 4, 5, 6}), (std::vector<uint8_t>{1, 2, 3, 4, 5, 6}));
    data.m_FirstLayer = 1;
    // The 8 goes to slice 1 of level 0, at index 1. The 9 goes to slice 1 of level 1, which starts
    // at index 4, so it lands at index 5.
    EXPECT_EQ(update({8, 9}), (std::vector<uint8_t>{1, 8, 3, 4, 5, 9}));
}

TEST(RurTexture, AnotherChannelOrderLeavesTheOtherLayersAsTheyAre) {
    const IRurTextureHeader header = {1, 1, 2, IRurTextureType::e2D, 1, IRurTextureFormat::eRGBA8};
    const IRurTexturePtr texture = new RurTexture(header, RurTextureCPUData::Create(8));
    std::array<uint8_t, 4> texel = {1, 2, 3, 4};
    texture->Update(texel.data(), IRurTextureFormat::eRGBA8, 1, 1, 1, 0, false, false);
    texture->Update(texel.data(), IRurTextureFormat::eBGRA8, 1, 1, 2, 0, false, false);
    // The second update turns the whole texture to BGRA. The first layer's 1, 2, 3, 4 becomes 3,
    // 2, 1, 4, which is the same colour, and the second layer keeps its bytes as given.
    EXPECT_EQ(std::vector(GetBytes(texture), GetBytes(texture) + 8),
              (std::vector<uint8_t>{3, 2, 1, 4, 1, 2, 3, 4}));
}

TEST(RurTexture, SmallBlocksComeWithTheirFullSize) {
    const IRurTextureHeader header = {4, 4, 1, IRurTextureType::e2D, 2, IRurTextureFormat::eDXT1};
    // DXT1 stores blocks of 4 x 4 texels in 8 bytes. The second level has only 2 x 2 texels but
    // still takes a full block, hence 16.
    const IRurTexturePtr texture = new RurTexture(header, RurTextureCPUData::Create(16));
    std::array<uint8_t, 8> block;
    block.fill(7);
    texture->Update(block.data(), IRurTextureFormat::eDXT1, 4, 4, 0, 1, false, false);
    EXPECT_EQ(GetBytes(texture)[0], 0);
    EXPECT_EQ(GetBytes(texture)[8], 7);
}

TEST(RurTexture, HugeDescriptionsTakeNoMemory) {
#ifdef __SANITIZE_THREAD__
    GTEST_SKIP() << "the sanitizer's own memory would count";
#endif
    const auto getPeakMemory = [] {
        rusage usage{};
        getrusage(RUSAGE_SELF, &usage);
        return usage.ru_maxrss;  // KiB
    };
    const auto before = getPeakMemory();
    RurTextureFactoryImpl factory;
    const auto image = MakeImage(1, 1, 1);
    // With 4 bytes per layer this would be about 16 GiB, so it has to be refused before any memory
    // is filled.
    EXPECT_FALSE(factory.CreateTextureLayer(image.Get(), ~0u, false, true));

    const IRurTexturePtr texture = factory.CreateTexture(image.Get(), false, true);
    IRurTextureUpdateData data;
    data.m_DescriptionGiven = true;
    data.m_Width = data.m_Height = 1;
    // Describes 1 GiB but comes with a single texel. That texel must arrive without the rest being
    // filled, as the limit at the end is 512 MiB.
    data.m_LayerCount = 1u << 28;
    data.m_Format = IRurTextureFormat::eRGBA8;
    data.m_data = std::make_shared<uint32_t>(~0u);
    data.m_DataSize = 4;
    texture->Update(data);
    EXPECT_EQ(GetBytes(texture)[3], 255);
    // A size that can't be held leaves the texture without data, not with its former texels.
    data.m_Width = data.m_Height = ~0u;
    texture->Update(data);
    EXPECT_EQ(GetBytes(texture), nullptr);
    // The peak doesn't fall when memory is freed, so even a short-lived buffer would show here.
    EXPECT_LT(getPeakMemory() - before, 512 * 1024);
}

TEST(KelTexturePixelImage, ForgetsItsTextureWithItsPixels) {
    const auto image = KelReference<KelTexturePixelImage>::Adopt(new KelTexturePixelImage(4, 4, R_8BIT));
    image->SetStorageID(12);
    const uint8_t pixel = 9;
    const auto glyph = KelReference<KelPixelImage>::Adopt(new KelPixelImage(1, 1, R_8BIT, &pixel, 0));
    image->CopyFrom(*glyph, 1, 1);
    // The texture under the old id was made from the former pixels, so writing a single one has to
    // reset the id to 0.
    EXPECT_EQ(image->GetStorageID(), 0u);
}
