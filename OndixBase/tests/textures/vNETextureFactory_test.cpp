/*
 * Exercises vNETextureFactory and the textures it creates, comparing the GPU side, read through
 * vGraphicsCore, with the copy in memory. The first tests follow the cache of files: who shares a
 * resource, when an update separates the sharers and when an entry is dropped. The next ones feed
 * buffers, images and update descriptions into textures and check row order, channel order, levels
 * and layers. The last ones cover shapes without pixels, sparse and external textures, and
 * hardware limits, where vCapabilitiesManager must be set up before the calls that ask it.
 */
#include "textures/vNETextureFactory.h"

#include <Anvil/vCapabilitiesManager.h>
#include <Anvil/vGraphicsCore.h>
#include <Arbor/KelReference.h>
#include <Easel/KelPixelImage.h>
#include <gtest/gtest.h>

#include <functional>

#include "PictureFiles.h"
#include "Reports.h"
#include "StartedWith.h"
#include "textures/vNETexture.h"

namespace {

using Bytes = PictureFiles::Bytes;

// Installs its own factory as the global one for the length of a test. The destructor body runs
// before the members are destroyed, so the global pointer is cleared while m_Factory still exists.
class vNETextureFactoryTest : public testing::Test {
protected:
    vNETextureFactoryTest() { RurTextureFactory::SetImplementation(&m_Factory); }
    ~vNETextureFactoryTest() override { RurTextureFactory::SetImplementation(nullptr); }

    IRurTexturePtr Load(const std::string& path, bool keep) {
        return m_Factory.CreateTextureFromFile(path.c_str(), false, keep, ONK::EUsageFormat::eDefault);
    }
    static uint32_t GetHandle(const IRurTexturePtr& texture) {
        return vNETexture_GetResource(texture)->GetHandle();
    }
    // Returns the first byte of level 0 in layer 0, which belongs to the lower row.
    static uint8_t GetTexel(const IRurTexturePtr& texture) {
        return *vGraphicsCore::GetTextureData(GetHandle(texture), 0, 0);
    }

    vNETextureFactory m_Factory;
    PictureFiles m_Files;
};

TEST_F(vNETextureFactoryTest, FilesAreLoadedOnceWhileATextureLives) {
    const std::string path = m_Files.Write("a.tif", PictureFiles::MakeTIFF(2, 2, Bytes(12, 50)));
    IRurTexturePtr first = Load(path, false);
    ASSERT_TRUE(first);
    EXPECT_EQ(first->GetRawData(), nullptr);
    // Kept as a plain number, so it can be compared after first has let go.
    const uint32_t handle = GetHandle(first);
    const IRurTexturePtr second = Load(path, false);
    EXPECT_EQ(GetHandle(second), handle);
    EXPECT_EQ(second->GetHeader(), first->GetHeader());

    // Any texture of the file keeps it known.
    first = {};
    // The entry was made without a copy in memory, yet asking for one now must supply it and still
    // share the GPU texture.
    const IRurTexturePtr kept = Load(path, true);
    EXPECT_EQ(GetHandle(kept), handle);
    ASSERT_NE(kept->GetRawData(), nullptr);
    EXPECT_EQ(Load(path, true)->GetRawData(), kept->GetRawData());

    // The cache goes by the path as written: \"/./a.tif\" names the same file but gets an entry
    // and a texture of its own.
    const std::string samePath = std::filesystem::path(path).parent_path().string() + "/./a.tif";
    const IRurTexturePtr other = Load(samePath, false);
    EXPECT_NE(GetHandle(other), handle);
    EXPECT_EQ(m_Factory.GetCacheSize(), 2u);
    EXPECT_TRUE(m_Factory.RemoveFromCache(samePath.c_str()));
    EXPECT_FALSE(m_Factory.RemoveFromCache(samePath.c_str()));
}

TEST_F(vNETextureFactoryTest, ChangedTexturesLeaveTheOthersAlone) {
    const std::string path = m_Files.Write("a.tif", PictureFiles::MakeTIFF(1, 2, Bytes(6, 50)));
    const IRurTexturePtr changed = Load(path, true);
    const IRurTexturePtr other = Load(path, true);
    const IRurTexturePtr clone = changed->Clone();
    EXPECT_TRUE(clone->HasSameResource(*changed));
    // Holds the resource across the update. The changed texture must keep this very object and
    // renew its content, so that holders see 99, while the clone and the other texture move away
    // from it.
    const auto shown = vNETexture_GetResource(changed);  // by a material
    Bytes texels(3, 99);
    auto& engineTexture = static_cast<vNETexture&>(*changed);
    engineTexture._UpdateFromBuffer(texels.data(), IRurTextureFormat::eRGB8, 1, 1, 0, 0, false, false, true);
    EXPECT_EQ(GetTexel(changed), 99);
    EXPECT_EQ(vNETexture_GetResource(changed), shown);
    EXPECT_EQ(GetTexel(clone), 50);
    EXPECT_FALSE(clone->HasSameResource(*changed));
    EXPECT_EQ(*static_cast<const uint8_t*>(changed->GetRawData()), 99);
    EXPECT_EQ(GetTexel(other), 50);
    EXPECT_EQ(*static_cast<const uint8_t*>(other->GetRawData()), 50);
    // The changed texture no longer matches its file, so the entry is gone although other still
    // lives. The next load reads 50 from the file again.
    EXPECT_EQ(m_Factory.GetCacheSize(), 0u);
    EXPECT_EQ(GetTexel(Load(path, false)), 50);
}

TEST_F(vNETextureFactoryTest, TexturesTakeOtherFiles) {
    const std::string path = m_Files.Write("a.tif", PictureFiles::MakeTIFF(1, 1, Bytes(3, 50)));
    const std::string newPath = m_Files.Write("b.tif", PictureFiles::MakeTIFF(2, 1, Bytes(6, 99)));
    const IRurTexturePtr other = Load(path, false);
    for (const bool keep : {false, true}) {
        const IRurTexturePtr texture = Load(path, keep);
        // The new file is 2 x 1 instead of 1 x 1. Whether a copy in memory exists afterwards
        // follows from the first load, and other must keep the old picture.
        texture->Update(newPath.c_str(), ONK::EUsageFormat::eDefault, false);
        EXPECT_EQ(texture->GetFileName(), newPath);
        EXPECT_EQ(texture->GetHeader().m_Width, 2u);
        EXPECT_EQ(texture->GetRawData() != nullptr, keep);
        EXPECT_EQ(GetTexel(texture), 99);
        EXPECT_EQ(GetTexel(other), 50);
    }
}

TEST_F(vNETextureFactoryTest, QueuedUpdatesPartTexturesOfOneFile) {
    if (!StartedWith("RurTexturePipelinedUpdate", "1")) {
        return;
    }
    // Has to exist before the updates, which then wait until EndPipelinedUpdates.
    vNETextureManager::CreateInstance();
    const std::string path = m_Files.Write("a.tif", PictureFiles::MakeTIFF(2, 1, Bytes(6, 50)));
    const IRurTexturePtr first = Load(path, false);
    const IRurTexturePtr second = first->Clone();
    Bytes texels(6, 99);
    // Queued only: first will become 1 x 1 and filled with 99, while second still shares its
    // resource.
    first->Update(texels.data(), IRurTextureFormat::eRGB8, 1, 1, 0, 0, false, false);
    // Of the size that this one still has.
    IRurTextureUpdateData data;
    // make_shared zeroes the array. The update carries no description, so its 6 bytes are taken
    // for the 2 x 1 RGB texels of second, not for the new size of first.
    data.m_data = std::make_shared<std::array<uint8_t, 6>>();
    data.m_DataSize = 6;
    second->Update(data);
    // Cloned after the update of first was queued but before it runs, and still expected to show
    // 99.
    const IRurTexturePtr third = first->Clone();
    vNETextureManager::EndPipelinedUpdates();
    EXPECT_EQ(GetTexel(first), 99);
    EXPECT_EQ(GetTexel(second), 0);
    EXPECT_EQ(GetTexel(third), 99);
    EXPECT_EQ(second->GetHeader().m_Width, 2u);
    vNETextureManager::DestroyInstance();
}

TEST_F(vNETextureFactoryTest, DeadEntriesAreForgotten) {
    const std::string path = m_Files.Write("a.tif", PictureFiles::MakeTIFF(1, 1, Bytes(3, 1)));
    // The texture dies at the end of this statement, but its entry is still counted. The next load
    // must notice that and read the file anew, which gives 2 instead of 1.
    Load(path, true);
    EXPECT_EQ(m_Factory.GetCacheSize(), 1u);
    m_Files.Write("a.tif", PictureFiles::MakeTIFF(1, 1, Bytes(3, 2)));
    EXPECT_EQ(GetTexel(Load(path, false)), 2);
    m_Factory.PurgeCache();
    EXPECT_EQ(m_Factory.GetCacheSize(), 0u);
    // A failed load returns null and must leave no entry behind.
    EXPECT_FALSE(Load(path + ".missing", true));
    EXPECT_EQ(m_Factory.GetCacheSize(), 0u);
}

TEST_F(vNETextureFactoryTest, DDSFilesComeWithoutACopyInMemory) {
    const std::string path = m_Files.Write("a.dds", PictureFiles::MakeDDS(1, 1, 1, Bytes(3, 8)));
    const IRurTexturePtr first = Load(path, true);
    const IRurTexturePtr second = Load(path, true);
    ASSERT_TRUE(first && second);
    EXPECT_EQ(GetHandle(first), GetHandle(second));
    // A copy was asked for, but a DDS file gives none. Sharing through the cache works all the
    // same.
    EXPECT_EQ(second->GetRawData(), nullptr);
    EXPECT_EQ(GetTexel(second), 8);
}

TEST_F(vNETextureFactoryTest, CopiesInMemoryAndOnTheGPUAgree) {
    // The upper row is 1 to 4 and the lower one 5 to 8, so a first byte of 5 means that the rows
    // were turned.
    const Bytes texels = {1, 2, 3, 4, 5, 6, 7, 8};
    const auto image =
        KelReference<KelPixelImage>::Adopt(new KelPixelImage(1, 2, BGRA_8BIT, texels.data(), 0));
    for (const bool keep : {false, true}) {
        const IRurTexturePtr texture = m_Factory.CreateTexture(image.Get(), false, keep);
        ASSERT_TRUE(texture);
        EXPECT_EQ(texture->GetRawData() != nullptr, keep);
        EXPECT_EQ(texture->GetFormat(), IRurTextureFormat::eBGRA8);
        // BGRA is expressed as a swizzle on the GPU texture, which GetFormat has to translate
        // back.
        EXPECT_EQ(vNETexture_GetResource(texture)->GetDesc().m_Swizzle, vTexture::kRedBlueSwizzle);

        // Buffers start with the upper row, textures with the lower one.
        Bytes buffer = texels;
        texture->Update(buffer.data(), IRurTextureFormat::eBGRA8, 1, 2, 0, 0, false, false);
        const IRurTextureData data = texture->GetMipData(vTexture::kAll);
        ASSERT_EQ(data.m_DataSize, 8u);
        EXPECT_EQ(*static_cast<const uint8_t*>(data.m_data.get()), 5);
        EXPECT_EQ(GetTexel(texture), 5);
        // The rows must be turned in a copy, as the caller's buffer has to stay as it was.
        EXPECT_EQ(buffer, texels);
    }
}

TEST_F(vNETextureFactoryTest, BuffersOfEveryFormatAreTurned) {
    const struct {
        IRurTextureFormat::Type m_Format;
        uint8_t m_TexelSize;
    } cases[] = {{IRurTextureFormat::eRG8, 2},
                 {IRurTextureFormat::eBGR8, 3},
                 {IRurTextureFormat::eRGBA8, 4},
                 {IRurTextureFormat::eRGBA8_SRGB, 4},
                 {IRurTextureFormat::eR16F, 2}};
    for (const auto& [format, texelSize] : cases) {
        const IRurTexturePtr texture = m_Factory.CreateTextureGPUOnly(format, 1, 2, 1);
        // Each byte holds its own index. With one texel per row the lower row starts at byte
        // texelSize, so that number must come first: 3 for eBGR8. Eight bytes are enough for two
        // rows of the largest format.
        Bytes texels = {0, 1, 2, 3, 4, 5, 6, 7};
        texture->Update(texels.data(), format, 1, 2, 0, 0, false, false);
        EXPECT_EQ(GetTexel(texture), texelSize) << format;
    }
}

TEST_F(vNETextureFactoryTest, OtherChannelOrderIsAnotherFormat) {
    const IRurTexturePtr texture = m_Factory.CreateTextureGPUOnly(IRurTextureFormat::eRGBA8, 1, 1, 1);
    Bytes texels(4, 1);
    // The texel size is equal, but the channel order is not, so the texture has to change its
    // format instead of just taking the bytes.
    texture->Update(texels.data(), IRurTextureFormat::eBGRA8, 1, 1, 0, 0, false, false);
    EXPECT_EQ(texture->GetFormat(), IRurTextureFormat::eBGRA8);
    EXPECT_EQ(vNETexture_GetResource(texture)->GetDesc().m_Swizzle, vTexture::kRedBlueSwizzle);
}

TEST_F(vNETextureFactoryTest, LevelsMayComeInAnyOrder) {
    const IRurTexturePtr texture = m_Factory.CreateTextureGPUOnly(IRurTextureFormat::eR8, 2, 2, 0);
    Bytes texels(4, 7);
    // Level 1 arrives before level 0, and the later update must not discard it.
    texture->Update(texels.data(), IRurTextureFormat::eR8, 1, 1, 0, 1, false, false);
    texture->Update(texels.data(), IRurTextureFormat::eR8, 2, 2, 0, 0, false, false);
    EXPECT_EQ(GetTexel(texture), 7);
    EXPECT_EQ(*vGraphicsCore::GetTextureData(GetHandle(texture), 1, 0), 7);
}

TEST_F(vNETextureFactoryTest, SmallCompressedLevelsComeInTheirSizeOrThatOfABlock) {
    constexpr auto format = IRurTextureFormat::eDXT1;
    const IRurTexturePtr texture = m_Factory.CreateTextureGPUOnly(format, 4, 4, 0);
    // Level 1 of a 4 x 4 texture is 2 x 2 but still takes a whole DXT1 block of 8 bytes, so both
    // sizes are accepted. The fill value tells the two updates apart.
    for (const uint8_t size : {2, 4}) {
        Bytes texels(8, size);
        texture->Update(texels.data(), format, size, size, 0, 1, false, false);
        EXPECT_EQ(*vGraphicsCore::GetTextureData(GetHandle(texture), 1, 0), size);
    }
}

TEST_F(vNETextureFactoryTest, UpdatesMakeTheMipsTheyAreAskedFor) {
    constexpr auto format = IRurTextureFormat::eR8;
    Bytes texels(16, 7);
    const auto image = KelReference<KelPixelImage>::Adopt(new KelPixelImage(4, 4, R_8BIT, texels.data(), 0));
    IRurTextureUpdateData data;
    // The aliasing constructor with an empty owner gives a pointer that frees nothing, so texels
    // must outlive data.
    data.m_data = std::shared_ptr<void>(std::shared_ptr<void>(), texels.data());
    data.m_DataSize = texels.size();
    data.m_DescriptionGiven = data.m_GenerateMipMaps = true;
    data.m_Width = data.m_Height = 4;
    data.m_Format = format;
    const auto expectChain = [](IRurTexture& texture) {
        // A 4 x 4 texture has levels of 4, 2 and 1, so level 2 is a single byte.
        const IRurTextureData last = texture.GetMipData(2);
        ASSERT_EQ(last.m_DataSize, 1u);
        EXPECT_EQ(*static_cast<const uint8_t*>(last.m_data.get()), 7);
    };
    const std::function<void(IRurTexture&)> updates[] = {
        [&](IRurTexture& texture) { texture.Update(texels.data(), format, 4, 4, 0, 0, true, false); },
        [&](IRurTexture& texture) { texture.Update(image.Get(), 0, true, false); },
        [&](IRurTexture& texture) { texture.Update(data); },
    };
    for (const auto& update : updates) {
        SCOPED_TRACE(&update - updates);
        // One texture starts without any resource and one with three levels, so an update has both
        // to create the chain and to refill an existing one.
        const IRurTexturePtr empty = new vNETexture(nullptr);
        const IRurTexturePtr chain = m_Factory.CreateTextureGPUOnly(format, 4, 4, 3);
        for (const IRurTexturePtr& texture : {empty, chain}) {
            update(*texture);
            expectChain(*texture);
        }
    }

    // A copy in memory has no texels for the levels that the GPU makes.
    const IRurTexturePtr copied = m_Factory.CreateTexture(image.Get(), false, true);
    data.m_MipMapCount = 3;
    copied->Update(data);
    expectChain(*copied);
}

TEST_F(vNETextureFactoryTest, OneLayerIsNoCopyOfTheTexture) {
    const IRurTexturePtr texture = m_Factory.CreateTextureLayerGPUOnly(IRurTextureFormat::eR8, 1, 1, 2, 1);
    // Layers count from 1 in this call: layer 1 ends up in byte 0 and layer 2 in byte 1. The value
    // doubles as the texel.
    for (const uint8_t layer : {1, 2}) {
        const auto image = KelReference<KelPixelImage>::Adopt(new KelPixelImage(1, 1, R_8BIT, &layer, 0));
        texture->Update(image.Get(), layer, false, layer == 2);
    }
    // The last argument above is true for the second layer only. Both bytes must still come back,
    // not just the one layer passed last.
    const IRurTextureData data = texture->GetMipData(0);
    ASSERT_EQ(data.m_DataSize, 2u);
    EXPECT_EQ(static_cast<const uint8_t*>(data.m_data.get())[0], 1);
    EXPECT_EQ(static_cast<const uint8_t*>(data.m_data.get())[1], 2);
}

TEST_F(vNETextureFactoryTest, ShapesWithoutPixels) {
    constexpr auto format = IRurTextureFormat::eRGBA8;
    // A level count of 0 asks for the full chain: 1024 halves ten times down to 1, which makes 11
    // levels, and a 4 x 4 x 16 volume gets 5 from its depth. m_Images is 6 for a cube and the
    // layer count for an array. The third size is 0 except for volumes.
    const struct {
        IRurTexturePtr m_Texture;
        IRurTextureType::Type m_Type;
        std::array<uint32_t, 3> m_Size;
        uint32_t m_Images;
        uint32_t m_Levels;
    } shapes[] = {
        {m_Factory.CreateTextureGPUOnly(format, 1024, 512, 0), IRurTextureType::e2D, {1024, 512, 0}, 1, 11},
        {m_Factory.CreateTextureGPUOnly(format, 1024, 512, 3), IRurTextureType::e2D, {1024, 512, 0}, 1, 3},
        {m_Factory.CreateTextureGPUOnly(format, 1, 1, 0), IRurTextureType::e2D, {1, 1, 0}, 1, 1},
        {m_Factory.CreateTextureLayerGPUOnly(format, 4, 4, 5, 1), IRurTextureType::e2D, {4, 4, 0}, 5, 1},
        {m_Factory.CreateTextureCubeGPUOnly(format, 256, 0), IRurTextureType::eCube, {256, 256, 0}, 6, 9},
        {m_Factory.CreateTexture3DGPUOnly(format, 4, 4, 16, 0), IRurTextureType::e3D, {4, 4, 16}, 1, 5},
        // Beyond any memory: a texture without a GPU side.
        {m_Factory.CreateTextureGPUOnly(format, ~0u, ~0u, 0), IRurTextureType::eNone, {0, 0, 0}, 0, 0},
    };
    for (const auto& shape : shapes) {
        // Holds even for the impossible size: the texture object exists, but its type is eNone and
        // its sizes are 0.
        ASSERT_TRUE(shape.m_Texture);
        EXPECT_EQ(shape.m_Texture->GetType(), shape.m_Type);
        std::array<uint32_t, 3> size;
        EXPECT_EQ(shape.m_Texture->GetSize(size.data()), shape.m_Images);
        EXPECT_EQ(size, shape.m_Size);
        EXPECT_EQ(shape.m_Texture->GetMipMapCount(), shape.m_Levels);
    }
}

TEST_F(vNETextureFactoryTest, SparseTexturesTakeRegionsOnly) {
    // The last field is the number of levels. Unlike in the calls above, 0 is refused here and
    // reported.
    IRurSparseDescription description{IRurTextureFormat::eRGBA8, {1, 2, 3}, 64, 64, 1, 0};
    EXPECT_FALSE(m_Factory.CreateSparseTexture(description));
    EXPECT_TRUE(WasReported(
        "vNETextureFactory::CreateSparseTexture : Something got wrong during sparse texture desc creation, "
        "IRurTexture creation aborted"));

    description.m_MipMapCount = 2;
    const IRurTexturePtr texture = m_Factory.CreateSparseTexture(description);
    ASSERT_TRUE(texture && texture->IsSparse());
    uint32_t texel = 5;
    // A plain update of a sparse texture is turned down with a report that points to
    // UpdateSparsely.
    texture->Update(&texel, IRurTextureFormat::eRGBA8, 64, 64, 0, 0, false, false);
    EXPECT_TRUE(WasReported("Invalid call, use \"IRurTexture::UpdateSparsely\" instead : \n "));

    std::vector<IRurSparseRegion> regions(3);
    regions[0].m_Data = regions[2].m_Data = &texel;
    regions[0].m_DataSize = regions[2].m_DataSize = sizeof(texel);
    regions[1].m_DataSize = 100;  // of nothing
    texture->UpdateSparsely(regions);
    const auto& update = vGraphicsCore::GetTextureRecord(GetHandle(texture))->m_LastSparseUpdate;
    ASSERT_EQ(update.m_Regions.size(), 3u);
    // The regions must point at copies, so the caller's texel need not outlive the call. The
    // middle region has a size but no data and has to be passed on without being read.
    EXPECT_NE(update.m_Regions[2].m_Data, &texel);
    EXPECT_EQ(*static_cast<const uint32_t*>(update.m_Regions[2].m_Data), 5u);
}

TEST_F(vNETextureFactoryTest, ExternalTexturesNeedTheHardware) {
    constexpr auto format = IRurTextureFormat::eRGBA8;
    uint8_t identifier[16] = {1};
    const auto createGL = [&] {
        return m_Factory.CreateTextureFromExternalGLCtx(format, 4, 4, 10, 11, 12, identifier);
    };
    const auto createVK = [&] {
        return m_Factory.CreateTextureFromExternalVKCtx(format, 4, 4, {{1, 2, 3}, 4}, 5, 6, 7, 8);
    };
    // Refused already without a vCapabilitiesManager. With one, the features still have to be
    // switched on below before either call succeeds.
    EXPECT_FALSE(createGL());
    vCapabilitiesManager::CreateInstance();
    EXPECT_FALSE(createGL());
    EXPECT_FALSE(createVK());
    EXPECT_TRUE(WasReported(
        "The CopyFromExternalGLCtx extension is not supported. It's not possible to create the texture"));
    EXPECT_TRUE(WasReported(
        "The eExternalMemoryObject extension is not supported. It's not possible to create the texture"));

    vCapabilitiesManager::GetInstance()->SetFeatureSupported(vCapabilitiesManager::eCopyFromExternalGLContext,
                                                             true);
    vCapabilitiesManager::GetInstance()->SetFeatureSupported(vCapabilitiesManager::eExternalMemoryObjects,
                                                             true);
    // The handles have distinct numbers, so arguments passed on in the wrong order would not
    // compare equal.
    const vTexture::ExternalGLSource gl = {10, 11, {0, 1}, 12};
    EXPECT_EQ(vNETexture_GetResource(createGL())->GetDesc().m_ExternalGL, gl);
    const IRurTexturePtr texture = createVK();
    const vTexture::ExternalVKSource vk = {1, 4, 2, 3, 5, 6, 1};
    EXPECT_EQ(vNETexture_GetResource(texture)->GetDesc().m_ExternalVK, vk);
    // The last two arguments do not go into the description but are recorded with the texture.
    const std::array<uint64_t, 2> values = {7, 8};
    EXPECT_EQ(vGraphicsCore::GetTextureRecord(GetHandle(texture))->m_ExternalValues, values);
}

TEST_F(vNETextureFactoryTest, OldHardwareGetsPowersOfTwo) {
    vCapabilitiesManager::CreateInstance();
    vCapabilitiesManager::GetInstance()->SetFeatureSupported(vCapabilitiesManager::eNonPowerOfTwoTextures,
                                                             false);
    const auto image = KelReference<KelPixelImage>::Adopt(new KelPixelImage(30, 20, RGBA_8BIT));
    const IRurTexturePtr texture = m_Factory.CreateTexture(image.Get(), true, false);
    // Both sides are rounded up, 30 and 20 to 32 each, and the format must survive the resize.
    EXPECT_EQ(texture->GetHeader().m_Width, 32u);
    EXPECT_EQ(texture->GetHeader().m_Height, 32u);
    EXPECT_EQ(texture->GetFormat(), IRurTextureFormat::eRGBA8);
}

}  // namespace
