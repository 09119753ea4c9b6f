/*
 * Creates textures in memory and checks which bytes an upload, an update or a readback touches.
 * The data counts up from 1, so a value found in a texture tells which input byte arrived there
 * and a 0 tells that nothing did. CreateTexture hands out a handle, and UpdateTexture,
 * SyncedReadback and GetTextureData then work on it. Refused calls matter as much as accepted
 * ones: sizes lie one byte beside the limit, and ranges run past the levels and layers there are.
 */
#include <Anvil/vGraphicsCore.h>
#include <gtest/gtest.h>

#include <cstring>
#include <numeric>

namespace {

using F = vTextureFormat;

// Byte i holds i + 1 modulo 256, so the first 255 bytes differ from each other and from the zeros
// of a texture made without data.
vDataBlob MakeBlob(uint64_t size) {
    vDataBlob blob(size);
    std::iota(blob.GetData(), blob.GetData() + size, uint8_t{1});
    return blob;
}

// The level and layer range keeps its defaults. Tests that need another range set it on the
// result.
vTexture::TransferDesc MakeTransfer(uint64_t size) {
    vTexture::TransferDesc transfer;
    transfer.m_Data = MakeBlob(size);
    return transfer;
}

}  // namespace

// Each size is tried twice: one byte less has to fail and leave the handle at 0, the exact size
// has to succeed. The bytes are then read back level by level.
TEST(vGraphicsCoreTextures, AsksForAsManyBytesAsTheDescriptionHas) {
    // Sides halve from level to level but stay at least 1, and a count of 0 for levels means the
    // whole chain: 4 x 4 in R8 gives 16 + 4 + 1 = 21 bytes for each of 3 layers. A cube counts six
    // faces for each layer, so 2 layers are 12 faces of 4 + 1 bytes. BC1 rounds up to blocks of 4
    // x 4 texels with 8 bytes each: 5 x 8 takes 2 x 2 blocks, 32 bytes, and its next level of 2 x
    // 4 one block.
    const struct {
        vTexture::ResourceDesc m_Desc;
        uint64_t m_Size;
    } cases[] = {
        {{vTexture::Type2D, F::RGB8, 71, 3, 2, 1, 1, false}, 18},
        {{vTexture::Type1D, F::RGBA8, 71, 4, 0, 0, 3, false}, 28},
        {{vTexture::Type2D, F::R8, 71, 4, 4, 3, 0, false}, 3 * 21},
        {{vTexture::TypeCube, F::R8, 71, 2, 2, 2, 2, false}, 12 * 5},
        {{vTexture::Type3D, F::R8, 71, 4, 2, 4, 3, false}, 32 + 4 + 1},
        {{vTexture::Type2D, F::BC1, 71, 5, 8, 1, 2, false}, 32 + 8},
        {{vTexture::Type2D, F::R8, 71, 4, 4, 1, 1, true}, 16},
    };
    for (const auto& c : cases) {
        uint32_t texture = 0;
        EXPECT_FALSE(vGraphicsCore::CreateTexture(nullptr, c.m_Desc, MakeTransfer(c.m_Size - 1), texture));
        EXPECT_EQ(texture, 0u);
        ASSERT_TRUE(vGraphicsCore::CreateTexture(nullptr, c.m_Desc, MakeTransfer(c.m_Size), texture))
            << c.m_Size;
        const vDataBlob expected = MakeBlob(c.m_Size);
        // The upload holds level after level, each with its layers together. For 4 x 4 with 3
        // layers, level 0 takes bytes 0 to 47, level 1 begins at 48 and level 2 at 60.
        uint64_t offset = 0;
        for (uint32_t level = 0; level < vTexture::GetGivenLevelCount(c.m_Desc); ++level) {
            vDataBlob read(vTexture::GetBufferSize(c.m_Desc, level));
            ASSERT_TRUE(
                vGraphicsCore::SyncedReadback(texture, level, c.m_Desc.m_Format, read.GetSize(), read));
            EXPECT_EQ(std::memcmp(read.GetData(), expected.GetData() + offset, read.GetSize()), 0);
            offset += read.GetSize();
        }
        // The levels together have to use up the upload, or the sizes for creating and for reading
        // would disagree.
        EXPECT_EQ(offset, c.m_Size);
        vGraphicsCore::DeleteTexture(nullptr, texture);
    }
}

// The large sizes have to be caught before they wrap around. In the last one, 2^29 x 2^29 blocks x
// 2^31 slices x 16 bytes are 2^93, which is 0 in 64 bits and would look like a tiny texture.
TEST(vGraphicsCoreTextures, RefusesDescriptionsWithoutTexelsOrBeyondTheMemory) {
    const uint32_t all = 0xFFFFFFFF;
    const vTexture::ResourceDesc descs[] = {
        {},
        {vTexture::Type2D, F::RGBA8, 71, 0, 4, 1, 1, false},
        {vTexture::Type2D, F::RGBA8, 71, 4, 0, 1, 1, false},
        {vTexture::Type2D, static_cast<F::Type>(65), 71, 4, 4, 1, 1, false},
        {static_cast<vTexture::Type>(4), F::RGBA8, 71, 4, 4, 1, 1, false},
        {vTexture::Type2D, F::RGBA32F, 71, all, all, 1, 1, false},
        {vTexture::TypeCube, F::RGBA32F, 71, all, all, all, all, true},
        {vTexture::Type3D, F::BC7, 71, 1u << 31, 1u << 31, 1u << 31, 0, false},
    };
    for (const vTexture::ResourceDesc& desc : descs) {
        // Starts at a value other than 0, so that the check below proves that a refusal writes the
        // handle.
        uint32_t texture = 7;
        EXPECT_FALSE(vGraphicsCore::CreateTexture(nullptr, desc, {}, texture));
        EXPECT_EQ(texture, 0u);
    }
}

// A refused update must leave the texture as it was: the cases share one texture, and its memory
// is compared after the last of them.
TEST(vGraphicsCoreTextures, UpdatesOnlyTheLevelsAndLayersAskedFor) {
    const uint32_t all = vTexture::kAll;
    uint32_t texture = 0;
    ASSERT_TRUE(
        vGraphicsCore::CreateTexture(nullptr, {vTexture::Type2D, F::R8, 71, 2, 2, 3, 2, false}, {}, texture));
    // 64 bytes are more than the texture has, so those cases can fail by their range alone. kAll
    // means the rest from the first one on, while kAll - 1 is a plain count and far too large. Of
    // the last three, one byte too few fails for a layer of 2 x 2, four bytes pass, and level 1 of
    // layer 2 needs a single byte.
    const struct {
        uint32_t m_FirstLevel, m_LevelCount, m_FirstLayer, m_LayerCount;
        uint64_t m_Size;
        bool m_IsAccepted;
    } cases[] = {
        {0, 1, 3, 1, 64, false},     {0, 1, 2, 2, 64, false},       {0, 3, 0, 1, 64, false},
        {2, all, 0, all, 64, false}, {1, all - 1, 0, 1, 64, false}, {0, 1, all, all - 1, 64, false},
        {0, 0, 0, 1, 64, false},     {0, 1, 1, 1, 3, false},        {0, 1, 1, 1, 4, true},
        {1, all, 2, all, 1, true},
    };
    for (const auto& c : cases) {
        vTexture::TransferDesc transfer = MakeTransfer(c.m_Size);
        transfer.m_FirstLevel = c.m_FirstLevel;
        transfer.m_LevelCount = c.m_LevelCount;
        transfer.m_FirstLayer = c.m_FirstLayer;
        transfer.m_LayerCount = c.m_LayerCount;
        EXPECT_EQ(vGraphicsCore::UpdateTexture(nullptr, texture, transfer), c.m_IsAccepted)
            << c.m_FirstLevel << ' ' << c.m_LevelCount << ' ' << c.m_FirstLayer << ' ' << c.m_LayerCount;
    }
    // Level 0 comes first with 4 bytes for each of its 3 layers, then level 1 with one byte for
    // each. The accepted updates fill bytes 4 to 7, layer 1, and byte 14, the last layer of level
    // 1.
    const uint8_t expected[] = {0, 0, 0, 0, 1, 2, 3, 4, 0, 0, 0, 0, 0, 0, 1};
    EXPECT_EQ(std::memcmp(vGraphicsCore::GetTextureData(texture, 0, 0), expected, sizeof(expected)), 0);
}

// Some callers count a volume as one layer, others its slices.
TEST(vGraphicsCoreTextures, TakesAVolumeAsOneLayerOrBySlices) {
    uint32_t texture = 0;
    ASSERT_TRUE(
        vGraphicsCore::CreateTexture(nullptr, {vTexture::Type3D, F::R8, 71, 2, 1, 2, 1, false}, {}, texture));
    // One layer from layer 0 with 4 bytes is the whole volume of 2 x 1 x 2. Its second slice
    // begins at the third byte, so it reads 3.
    vTexture::TransferDesc transfer = MakeTransfer(4);
    transfer.m_LayerCount = 1;
    ASSERT_TRUE(vGraphicsCore::UpdateTexture(nullptr, texture, transfer));
    EXPECT_EQ(*vGraphicsCore::GetTextureData(texture, 0, 1), 3);
    // Now the same layer count means one slice, as the first layer isn't 0. Two bytes are enough
    // for it, slice 0 keeps its 1, and slice 1 changes from 3 to 1.
    transfer.m_Data = MakeBlob(2);
    transfer.m_FirstLayer = 1;
    ASSERT_TRUE(vGraphicsCore::UpdateTexture(nullptr, texture, transfer));
    EXPECT_EQ(*vGraphicsCore::GetTextureData(texture, 0, 0), 1);
    EXPECT_EQ(*vGraphicsCore::GetTextureData(texture, 0, 1), 1);
}

TEST(vGraphicsCoreTextures, ReadsBackNoMoreThanThereIsRoomFor) {
    uint32_t texture = 0;
    ASSERT_TRUE(vGraphicsCore::CreateTexture(nullptr, {vTexture::Type2D, F::RG8, 71, 3, 2, 1, 1, false},
                                             MakeTransfer(12), texture));
    uint8_t memory[8] = {};
    // The blob covers 7 of the 8 bytes, so a write past its end would show in the last one.
    vDataBlob blob = vDataBlob::Wrap(memory, 7);
    uint32_t rowPitch = 0;
    uint32_t slicePitch = 0;
    // Refused in turn: 12 bytes into room for 7, a format that isn't the texture's though its
    // texels are as large, and a level that doesn't exist.
    EXPECT_FALSE(vGraphicsCore::SyncedReadback(texture, 0, F::RG8, 12, blob));
    EXPECT_FALSE(vGraphicsCore::SyncedReadback(texture, 0, F::R16, 7, blob));
    EXPECT_FALSE(vGraphicsCore::SyncedReadback(texture, 1, F::RG8, 7, blob));
    // Fewer bytes than the level has are fine and end within a row. The pitches still describe the
    // whole level: 3 texels of 2 bytes are 6 for a row, and two rows are 12.
    EXPECT_TRUE(vGraphicsCore::SyncedReadback(texture, 0, F::RG8, 7, blob, &rowPitch, &slicePitch));
    EXPECT_EQ(memory[6], 7);
    EXPECT_EQ(memory[7], 0);
    EXPECT_EQ(rowPitch, 6u);
    EXPECT_EQ(slicePitch, 12u);
}

TEST(vGraphicsCoreTextures, SparseUpdatesReadTheirRegionsAtOnce) {
    uint32_t texture = 0;
    ASSERT_TRUE(
        vGraphicsCore::CreateTexture(nullptr, {vTexture::Type2D, F::R8, 71, 2, 2, 1, 1, false}, {}, texture));
    {
        // The inner scope ends the life of the description and its staging memory before the
        // record is looked at, so the regions kept in the record must point at bytes that outlive
        // both.
        vTextureUpdate::SparseDesc desc;
        desc.m_Texture = texture;
        desc.m_Staging.reset(ONK::DefaultAllocator::Allocate(3, 16));
        std::memcpy(desc.m_Staging.get(), "abc", 3);
        desc.m_Regions.resize(3);
        desc.m_Regions[0].m_Data = desc.m_Staging.get();
        // The region without data claims 100 bytes, which must not be read. It still counts, so
        // the region after it keeps its place at index 2.
        desc.m_Regions[0].m_Size = 1;
        desc.m_Regions[1].m_Size = 100;  // without data
        desc.m_Regions[2].m_Data = static_cast<const char*>(desc.m_Staging.get()) + 1;
        desc.m_Regions[2].m_Size = 2;
        vGraphicsCore::UpdateTexture(nullptr, desc, 1);
    }
    const auto& regions = vGraphicsCore::GetTextureRecord(texture)->m_LastSparseUpdate.m_Regions;
    ASSERT_EQ(regions.size(), 3u);
    EXPECT_EQ(std::memcmp(regions[2].m_Data, "bc", 2), 0);
}
