/*
 * Runs the texture operations on small textures and compares the texels left in memory with
 * results worked out by hand. Textures are created through vGraphicsCore and known by handle; an
 * operation changes their stored data, which the helpers then read back as plain vectors. Besides
 * the values, the tests fix which calls must be refused without touching a texel, when a texture's
 * version changes, and that opposite blits on two threads both finish.
 */
#include <Anvil/vGraphicsCore.h>
#include <Anvil/vTextureOperations.h>
#include <gtest/gtest.h>

#include <cstring>
#include <functional>
#include <numeric>
#include <thread>
#include <utility>

namespace {

using F = vTextureFormat;

// Uploads level 0 only; the other levels are left to the operation under test. T has to be named
// when the texels are a braced list, since it can't be deduced from one.
template <class T>
uint32_t MakeTexture(const vTexture::ResourceDesc& desc, const std::vector<T>& texels) {
    vTexture::TransferDesc transfer;
    transfer.m_Data = vDataBlob(texels.data(), texels.size() * sizeof(T));
    transfer.m_LevelCount = 1;
    uint32_t handle = 0;
    EXPECT_TRUE(vGraphicsCore::CreateTexture(nullptr, desc, transfer, handle));
    return handle;
}

// Copies a whole level, with all its layers or slices, from the pointer to the first. This counts
// on them lying one after another without padding.
template <class T>
std::vector<T> GetTexels(uint32_t texture, uint32_t level = 0) {
    const uint64_t size = vTexture::GetBufferSize(*vGraphicsCore::GetTextureDesc(texture), level);
    std::vector<T> texels(size / sizeof(T));
    std::memcpy(texels.data(), vGraphicsCore::GetTextureData(texture, level, 0), size);
    return texels;
}

// A mips of 0 asks for the full chain: 4x2 then has levels 1 (2x1) and 2 (1x1).
vTexture::ResourceDesc Describe(F::Type format, uint32_t width, uint32_t height, uint32_t mips = 1) {
    return {vTexture::Type2D, format, 71, width, height, 1, mips, false};
}

}  // namespace

TEST(vTextureOperations, MipsAreTheMeanOfTheirTexels) {
    const uint32_t bytes = MakeTexture<uint8_t>(
        Describe(F::RG8, 4, 2, 0), {0, 0, 10, 4, 20, 255, 30, 255, 20, 8, 30, 0, 200, 255, 210, 255});
    ASSERT_TRUE(vTextureOperations::GenerateMips(bytes));
    // The left texel is the mean of a 2x2 block: red (0 + 10 + 20 + 30) / 4 = 15, green (0 + 4 + 8
    // + 0) / 4 = 3. Level 2 gets (15 + 115) / 2 = 65 and (3 + 255) / 2 = 129.
    EXPECT_EQ(GetTexels<uint8_t>(bytes, 1), (std::vector<uint8_t>{15, 3, 115, 255}));
    EXPECT_EQ(GetTexels<uint8_t>(bytes, 2), (std::vector<uint8_t>{65, 129}));

    // Of each layer by itself; one half is rounded up.
    const uint32_t layers = MakeTexture<uint8_t>(
        {vTexture::Type2D, F::RGB8, 71, 2, 2, 2, 2, false},
        {0, 10, 20, 1, 11, 21, 1, 11, 21, 0, 10, 20, 4, 5, 6, 4, 5, 6, 4, 5, 6, 4, 5, 6});
    ASSERT_TRUE(vTextureOperations::GenerateMips(layers));
    EXPECT_EQ(GetTexels<uint8_t>(layers, 1), (std::vector<uint8_t>{1, 11, 21, 4, 5, 6}));

    const uint32_t floats = MakeTexture<float>(Describe(F::R32F, 2, 2, 2), {-1.0f, 2.0f, 4.0f, 5.0f});
    ASSERT_TRUE(vTextureOperations::GenerateMips(floats));
    EXPECT_EQ(GetTexels<float>(floats, 1), (std::vector<float>{2.5f}));

    // The middle one of an odd number falls to both its neighbours.
    const uint32_t odd = MakeTexture<float>({vTexture::Type3D, F::R32F, 71, 5, 1, 3, 2, false},
                                            {0, 0, 0, 0, 0, 15, 30, 45, 60, 75, 0, 0, 0, 0, 0});
    ASSERT_TRUE(vTextureOperations::GenerateMips(odd));
    // Five texels shrink to two, so each covers 2.5 of them: (15 + 30 + 45 / 2) / 2.5 = 27. The
    // three slices shrink to one and two are zero, which leaves 27 / 3 = 9. The other side is 63 /
    // 3 = 21.
    EXPECT_NEAR(GetTexels<float>(odd, 1)[0], 9, 1e-5f);
    EXPECT_NEAR(GetTexels<float>(odd, 1)[1], 21, 1e-5f);

    // The mean of black and white light, not of their codes.
    const uint32_t srgb = MakeTexture<uint8_t>(Describe(F::R8_SRGB, 2, 2, 2), {0, 255, 255, 0});
    ASSERT_TRUE(vTextureOperations::GenerateMips(srgb));
    // Half of full light has the sRGB code 188; the mean of the codes would be 128.
    EXPECT_EQ(GetTexels<uint8_t>(srgb, 1), (std::vector<uint8_t>{188}));

    // Slices of a volume are averaged together, unlike the layers above: (1 + 3 + 5 + 7) / 4 = 4.
    const uint32_t volume =
        MakeTexture<float>({vTexture::Type3D, F::R32F, 71, 2, 1, 2, 2, false}, {1.0f, 3.0f, 5.0f, 7.0f});
    ASSERT_TRUE(vTextureOperations::GenerateMips(volume));
    EXPECT_EQ(GetTexels<float>(volume, 1), (std::vector<float>{4.0f}));

    // No number lies between two identifiers.
    const uint32_t integers = MakeTexture<uint32_t>(Describe(F::R32UI, 2, 2, 2), {1, 2, 3, 4000000000});
    ASSERT_TRUE(vTextureOperations::GenerateMips(integers));
    // One of the four texels is taken whole, here the last. A mean would be 1000000001.5, which
    // stands for none of them.
    EXPECT_EQ(GetTexels<uint32_t>(integers, 1), (std::vector<uint32_t>{4000000000}));
}

TEST(vTextureOperations, UploadsMakeTheLevelsBehindThem) {
    // The mip count is 1 and the last argument true, yet levels 1 and 2 can be read after the
    // upload without a call to GenerateMips.
    const vTexture::ResourceDesc desc(vTexture::Type2D, F::R8, 0x67, 4, 1, 1, 1, true);
    const uint32_t texture = MakeTexture<uint8_t>(desc, {0, 2, 4, 6});
    EXPECT_EQ(GetTexels<uint8_t>(texture, 1), (std::vector<uint8_t>{1, 5}));
    EXPECT_EQ(GetTexels<uint8_t>(texture, 2), (std::vector<uint8_t>{3}));
}

TEST(vTextureOperations, EachChangeOfTexelsGivesAnotherVersion) {
    const uint32_t source = MakeTexture<uint8_t>(Describe(F::R8, 2, 1, 2), {1, 2});
    const uint32_t target = MakeTexture<uint8_t>(Describe(F::R8, 2, 1, 2), {3, 4});
    const uint32_t depths = MakeTexture<float>(Describe(F::D32F, 1, 1), {1});
    const uint8_t texels[] = {5, 6};
    vTexture::TransferDesc transfer;
    transfer.m_Data = vDataBlob(texels, sizeof(texels));
    transfer.m_LevelCount = 1;
    // Pairs each call with the texture it writes. The calls run only in the loop below, so the
    // version can be read just before each one.
    const std::pair<uint32_t, std::function<bool()>> changes[] = {
        {target, [&] { return vGraphicsCore::UpdateTexture(nullptr, target, transfer); }},
        {target, [&] { return vTextureOperations::GenerateMips(target); }},
        {target,
         [&] {
             return vTextureOperations::Clear(target, 0, 0, {1, 1, 1, 1});
         }},
        {target, [&] { return vTextureOperations::Blit({source}, {target}, vFilter::Nearest); }},
        {target, [&] { return vTextureOperations::Resolve({source}, {target}); }},
        {depths, [&] { return vTextureOperations::Clear(depths, 0, 0, 0.5f, std::nullopt); }},
    };
    const uint64_t ofSource = vGraphicsCore::GetTextureVersion(source);
    for (const auto& [texture, change] : changes) {
        const uint64_t before = vGraphicsCore::GetTextureVersion(texture);
        // Asking for the version must not change it.
        EXPECT_EQ(vGraphicsCore::GetTextureVersion(texture), before);
        EXPECT_TRUE(change());
        EXPECT_NE(vGraphicsCore::GetTextureVersion(texture), before) << &change - &changes[0].second;
    }
    // The source was only read by Blit and Resolve, so its version stays.
    EXPECT_EQ(vGraphicsCore::GetTextureVersion(source), ofSource);
}

// On several threads.
TEST(vTextureOperations, LargeImagesAreFilledAndCopiedWhole) {
    constexpr uint32_t width = 300;
    constexpr uint32_t height = 701;
    // Each texel holds its own index, so a row that is skipped, repeated or misplaced shows. The
    // height of 701 is prime, so a few bands of equal height can't cover it.
    std::vector<uint32_t> numbers(width * height);
    std::iota(numbers.begin(), numbers.end(), 0u);
    const uint32_t source = MakeTexture(Describe(F::R32UI, width, height), numbers);
    const uint32_t target =
        MakeTexture(Describe(F::R32UI, width, height), std::vector<uint32_t>(numbers.size()));
    ASSERT_TRUE(vTextureOperations::Blit({source}, {target}, vFilter::Nearest));
    EXPECT_TRUE(GetTexels<uint32_t>(target) == numbers);
    ASSERT_TRUE(vTextureOperations::Clear(target, 0, 0, {7, 0, 0, 0}));
    EXPECT_TRUE(GetTexels<uint32_t>(target) == std::vector<uint32_t>(numbers.size(), 7));
}

TEST(vTextureOperations, BlitScalesAndConverts) {
    const uint32_t source = MakeTexture<uint8_t>(Describe(F::R8, 4, 1), {0, 51, 102, 255});
    const uint32_t floats = MakeTexture<float>(Describe(F::RG32F, 2, 1), {9, 9, 9, 9});

    ASSERT_TRUE(vTextureOperations::Blit({source, 0, 0, 1}, {floats, 0, 0, 1}, vFilter::Nearest));
    // The source region runs from x = 1 to the edge: 51, 102, 255. Its middle, 102 / 255 = 0.4,
    // lands in the second texel; green, which R8 lacks, becomes 0, and the first texel keeps its
    // nines.
    EXPECT_EQ(GetTexels<float>(floats), (std::vector<float>{9, 9, 0.4f, 0}));
    ASSERT_TRUE(vTextureOperations::Blit({source, 0, 0, 1, 0, 2}, {floats, 0, 0, 0, 0, 1}, vFilter::Linear));
    // The single target texel samples midway between 51 and 102: 76.5 / 255 = 0.3.
    EXPECT_EQ(GetTexels<float>(floats), (std::vector<float>{0.3f, 0, 0.4f, 0}));

    const uint32_t large = MakeTexture<uint8_t>(Describe(F::R8, 4, 2), std::vector<uint8_t>(8));
    ASSERT_TRUE(vTextureOperations::Blit({source, 0, 0, 0, 0, 2}, {large}, vFilter::Nearest));
    EXPECT_EQ(GetTexels<uint8_t>(large), (std::vector<uint8_t>{0, 0, 51, 51, 0, 0, 51, 51}));
    ASSERT_TRUE(vTextureOperations::Blit({source, 0, 0, 2}, {large, 0, 0, 0, 1}, vFilter::Linear));
    // Only row 1 is written, from the source texels 102 and 255. The four samples fall at 0.25,
    // 0.75, 1.25 and 1.75, with texel centres at 0.5 and 1.5. The second is 102 + 0.25 * 153 =
    // 140.25. The first is held at 102 and does not mix in the 51 that lies just outside the
    // region.
    EXPECT_EQ(GetTexels<uint8_t>(large), (std::vector<uint8_t>{0, 0, 51, 51, 102, 140, 217, 255}));

    const uint32_t swapped = MakeTexture<uint8_t>(Describe(F::BGRA8, 1, 1), {0, 0, 0, 0});
    const uint32_t colour = MakeTexture<uint8_t>(Describe(F::RGBA8, 1, 1), {1, 2, 3, 4});
    ASSERT_TRUE(vTextureOperations::Resolve({colour}, {swapped}));
    // Components are matched by meaning and not by position, so red and blue change places in
    // memory.
    EXPECT_EQ(GetTexels<uint8_t>(swapped), (std::vector<uint8_t>{3, 2, 1, 4}));
}

TEST(vTextureOperations, RefusesRegionsAndFormatsThatDontFit) {
    const uint32_t colour = MakeTexture<uint8_t>(Describe(F::R8, 4, 4), std::vector<uint8_t>(16, 1));
    const uint32_t other = MakeTexture<uint8_t>(Describe(F::R8, 4, 4), std::vector<uint8_t>(16, 2));
    const uint32_t huge = 0xFFFFFFFE;
    // After the handle come two numbers that pick the level and layer, of which these textures
    // have one each, then x, y, width and height. Regions fail when they start outside, reach past
    // an edge, as 1 + 4 > 4 does, or are empty. The last three fit but have an integer, a depth
    // and a block-compressed format, which can't be mixed with R8.
    const vTextureOperations::Region wrong[] = {
        {0},
        {colour, 1},
        {colour, huge},
        {colour, 0, 1},
        {colour, 0, 0, 4},
        {colour, 0, 0, 1, 0, 4, 1},
        {colour, 0, 0, 1, 0, huge, 1},
        {colour, 0, 0, 0, 3, 1, 2},
        {colour, 0, 0, 0, 0, 0, 1},
        {MakeTexture<uint8_t>(Describe(F::R8UI, 1, 1), {0})},
        {MakeTexture<uint16_t>(Describe(F::D16, 1, 1), {0})},
        {MakeTexture<uint64_t>(Describe(F::BC1, 4, 4), {0})},
    };
    for (const vTextureOperations::Region& region : wrong) {
        EXPECT_FALSE(vTextureOperations::Blit(region, {other}, vFilter::Linear)) << &region - wrong;
        EXPECT_FALSE(vTextureOperations::Blit({other}, region, vFilter::Nearest)) << &region - wrong;
    }
    EXPECT_FALSE(vTextureOperations::Clear(colour, 0, 1, {}));
    EXPECT_FALSE(vTextureOperations::Clear(colour, 1, vTexture::kAll, {}));
    EXPECT_FALSE(vTextureOperations::Clear(colour, 0, 0, 1.0f, 0));
    // A refused call must leave both textures as they were, so the checks have to come before the
    // first write.
    EXPECT_EQ(GetTexels<uint8_t>(colour), std::vector<uint8_t>(16, 1));
    EXPECT_EQ(GetTexels<uint8_t>(other), std::vector<uint8_t>(16, 2));
}

TEST(vTextureOperations, ClearsLayersAndKeepsThePartNotGiven) {
    const uint32_t layers =
        MakeTexture<uint8_t>({vTexture::Type2D, F::RGB8, 71, 1, 1, 3, 1, false}, std::vector<uint8_t>(9, 1));
    ASSERT_TRUE(vTextureOperations::Clear(layers, 0, 1, {1.0f, 0.0f, 1.0f, 0.0f}));
    EXPECT_EQ(GetTexels<uint8_t>(layers), (std::vector<uint8_t>{1, 1, 1, 255, 0, 255, 1, 1, 1}));
    ASSERT_TRUE(vTextureOperations::Clear(layers, 0, vTexture::kAll, {}));
    EXPECT_EQ(GetTexels<uint8_t>(layers), std::vector<uint8_t>(9, 0));

    const uint32_t depth = MakeTexture<uint32_t>(Describe(F::D24_S8, 2, 1), {0x05123456, 0x06000000});
    // The stencil is the top byte of the word and the depth the lower 24 bits. An empty optional
    // keeps its part: 0x05123456 becomes 0x09123456.
    ASSERT_TRUE(vTextureOperations::Clear(depth, 0, 0, std::nullopt, 9));
    EXPECT_EQ(GetTexels<uint32_t>(depth), (std::vector<uint32_t>{0x09123456, 0x09000000}));
    ASSERT_TRUE(vTextureOperations::Clear(depth, 0, 0, 1.0f, std::nullopt));
    EXPECT_EQ(GetTexels<uint32_t>(depth), (std::vector<uint32_t>{0x09FFFFFF, 0x09FFFFFF}));
    // Zero is a value to write, not a sign that the part is absent.
    ASSERT_TRUE(vTextureOperations::Clear(depth, 0, 0, 0.0f, 0));
    EXPECT_EQ(GetTexels<uint32_t>(depth), (std::vector<uint32_t>{0, 0}));
}

// If a blit locked its source and then its target, two opposite ones could each hold what the
// other needs. The test would then hang instead of failing.
TEST(vTextureOperations, OppositeBlitsOfTwoTexturesDontWaitForEachOther) {
    // Both textures hold the same bytes, so the result is the same however the blits interleave.
    const uint32_t first = MakeTexture<uint8_t>(Describe(F::R8, 8, 8), std::vector<uint8_t>(64, 7));
    const uint32_t second = MakeTexture<uint8_t>(Describe(F::R8, 8, 8), std::vector<uint8_t>(64, 7));
    const auto blit = [](uint32_t from, uint32_t to) {
        for (int i = 0; i < 2000; ++i) {
            EXPECT_TRUE(vTextureOperations::Blit({from}, {to}, vFilter::Nearest));
        }
    };
    std::thread other(blit, first, second);
    blit(second, first);
    // Both threads use both textures, so the texels are read only after the other one has ended.
    other.join();
    EXPECT_EQ(GetTexels<uint8_t>(first), std::vector<uint8_t>(64, 7));
}
