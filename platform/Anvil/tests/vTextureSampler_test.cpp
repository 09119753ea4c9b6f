/*
 * Checks vTextureSampler against colors worked out by hand, and its group sampling against its
 * sampling of single places. The textures are small, and their texels are chosen so that the color
 * read back tells which texel, level, face or layer it came from. Groups are tried at many places,
 * steps and sizes, in formats that vByteSampler::Create takes and in others. MakeTexture and
 * Describe supply the texture and the sampler description, and a test that needs different filters
 * or wraps per axis changes the description afterwards.
 */
#include <Anvil/vGraphicsCore.h>
#include <Anvil/vTextureSampler.h>
#include <gtest/gtest.h>

#include <cmath>
#include <limits>

namespace {

using F = vTextureFormat;
using Float4 = vTextureSampler::Float4;

// Calls with a braced list must name T, which can't be deduced from braces. A failed creation
// marks the test as failed but doesn't end it, since EXPECT_TRUE doesn't return.
template <class T>
vTexturePart MakeTexture(const vTexture::ResourceDesc& desc, const std::vector<T>& texels) {
    vTexture::TransferDesc transfer;
    // The blob takes its size in bytes, not in texels.
    transfer.m_Data = vDataBlob(texels.data(), texels.size() * sizeof(T));
    uint32_t handle = 0;
    EXPECT_TRUE(vGraphicsCore::CreateTexture(nullptr, desc, transfer, handle));
    return vTexturePart::GetWhole(handle);
}

// One filter both for enlarging and reducing, a linear mix between levels, and the same wrap on
// the three axes. The border's red of -1 lies outside the 0 to 3 of the row in FiltersAndWraps, so
// a border that is mixed in shows in the result.
vSampler::Desc Describe(vFilter::Type filter, vWrapMode::Type wrap) {
    vSampler::Desc desc;
    desc.MinFilter = desc.MagFilter = filter;
    desc.MipFilter = vFilter::Linear;
    desc.WrapU = desc.WrapV = desc.WrapW = wrap;
    desc.BorderColor = {-1, 0, 0, 0};
    return desc;
}

}  // namespace

TEST(vTextureSampler, FiltersAndWraps) {
    // The value of a texel is its number, so the red that comes back names the texels that were
    // read.
    const vTexturePart row =
        MakeTexture<float>({vTexture::Type2D, F::R32F, 71, 4, 1, 1, 1, false}, {0, 1, 2, 3});
    // Texel centers lie at halves: u = 0.5 is 2 texels in, less a half 1.5, so texels 1 and 2
    // share equally. With Repeat, u = 1 gives 3.5, hence texels 3 and 0 and again 1.5. Mirror
    // turns 1.1 into 0.9, which is 3.6 and so texel 3. MirrorOnce folds -3 to 3 and then stops at
    // the edge. With the border, u = 0 takes half of -1 and half of 0. An infinite place must give
    // what a whole number gives, and a NaN texel 0.
    const struct {
        vFilter::Type m_Filter;
        vWrapMode::Type m_Wrap;
        float m_U;
        float m_Red;
    } cases[] = {
        {vFilter::Nearest, vWrapMode::ClampToEdge, 0.49f, 1},
        {vFilter::Linear, vWrapMode::ClampToEdge, 0.5f, 1.5f},
        {vFilter::Linear, vWrapMode::ClampToEdge, 2.0f, 3},
        {vFilter::Linear, vWrapMode::Repeat, 1.0f, 1.5f},
        {vFilter::Nearest, vWrapMode::Repeat, -0.1f, 3},
        {vFilter::Nearest, vWrapMode::Mirror, 1.1f, 3},
        {vFilter::Nearest, vWrapMode::Mirror, -0.3f, 1},
        {vFilter::Nearest, vWrapMode::MirrorOnce, -0.3f, 1},
        {vFilter::Nearest, vWrapMode::MirrorOnce, -3.0f, 3},
        {vFilter::Linear, vWrapMode::ClampToBorder, 0.0f, -0.5f},
        {vFilter::Linear, vWrapMode::Repeat, std::numeric_limits<float>::infinity(), 1.5f},
        {vFilter::Nearest, vWrapMode::Repeat, std::nanf(""), 0},
    };
    for (const auto& c : cases) {
        const vTextureSampler sampler(row, Describe(c.m_Filter, c.m_Wrap));
        // v = 0.5 is the center of the single row, so rows beyond it get no weight and the border
        // comes in through u alone.
        EXPECT_FLOAT_EQ(sampler.Sample({.m_U = c.m_U, .m_V = 0.5f})[0], c.m_Red) << c.m_U << ", " << c.m_Wrap;
    }
}

TEST(vTextureSampler, GreyPicturesAreOpaque) {
    vTexture::ResourceDesc desc(vTexture::Type2D, F::R8, 71, 1, 1, 1, 1, false);
    desc.m_Swizzle = vTexture::kRedOnlySwizzle;
    const vTextureSampler sampler(MakeTexture<uint8_t>(desc, {51}),
                                  Describe(vFilter::Nearest, vWrapMode::Repeat));
    // 51 / 255 is 0.2. Alpha must be 1 although R8 stores none.
    EXPECT_EQ(sampler.Sample({.m_U = 0.5f, .m_V = 0.5f}), (Float4{0.2f, 0.2f, 0.2f, 1}));
}

TEST(vTextureSampler, RowsOfPlacesGiveWhatEachOneDoes) {
    constexpr uint32_t kWidth = 300;
    constexpr uint32_t kInFirstRow = 40;
    std::vector<float> texels(size_t{2} * kWidth);
    // The difference between neighbours changes along the row, so a result that is off by a texel
    // or by a weight shows up.
    for (size_t i = 0; i < texels.size(); ++i) {
        texels[i] = static_cast<float>(i * i % 101);
    }
    const vTexturePart texture =
        MakeTexture<float>({vTexture::Type2D, F::R32F, 71, kWidth, 2, 1, 1, false}, texels);
    // vByteSampler::Create takes no R32F, so its arithmetic isn't what is compared here.
    for (const vFilter::Type filter : {vFilter::Nearest, vFilter::Linear}) {
        // Walks the wrap modes by their numbers, from Repeat to MirrorOnce.
        for (uint32_t wrap = vWrapMode::Repeat; wrap <= vWrapMode::MirrorOnce; ++wrap) {
            const vTextureSampler sampler(texture, Describe(filter, static_cast<vWrapMode::Type>(wrap)));
            // In texels from one place to the next: below 1 texels repeat, above 1 some are
            // skipped, and -1 runs backwards. No neighbours are passed, so the step doesn't tell
            // the sampler a level.
            for (const float step : {0.25f, 0.7f, 1.0f, 4.0f, 9.0f, -1.0f}) {
                // Left of the texture, inside it, across its right edge at 300, and far away. At
                // 1e10 floats lie 1024 apart, so adding the steps, at most 9 * 39 = 351, changes
                // nothing.
                for (const float start : {-9.5f, 0.25f, 20.5f, 290.0f, 1e10f}) {
                    // In rows of texels: the upper edge, the center of the first row, the border
                    // between the two rows, and near the lower edge.
                    for (const float row : {0.0f, 0.5f, 1.0f, 1.9f}) {
                        std::array<float, vTextureSampler::kGroup> u;
                        std::array<float, vTextureSampler::kGroup> v;
                        for (uint32_t i = 0; i < u.size(); ++i) {
                            // u starts over after 40 places, and v changes once, after the first
                            // 40. A group that took its first v for the whole of it would fail
                            // from place 40 on.
                            u[i] = (start + step * static_cast<float>(i % kInFirstRow)) / kWidth;
                            v[i] = (i < kInFirstRow ? row : 0.6f) / 2;
                        }
                        vTextureSampler::Colors colors;
                        sampler.SampleGroup({u.data(), v.data()}, 0, vTextureSampler::kGroup, colors);
                        for (size_t i = 0; i < u.size(); ++i) {
                            // Ends the test at the first difference, or one mistake would print
                            // thousands of lines.
                            ASSERT_FLOAT_EQ(colors[0][i], sampler.Sample({u[i], v[i]})[0])
                                << filter << wrap << ' ' << step << ' ' << start << ' ' << row << ' ' << i;
                        }
                    }
                }
            }
        }
    }
}

// Near and far from the texture, enlarged and reduced, and groups of any size.
TEST(vTextureSampler, AGroupGivesWhatEachOfItsTexelsDoes) {
    // More than the largest case needs: 100 by 100 texels of one byte come to 13315 bytes with all
    // levels down to 1 by 1.
    std::vector<uint8_t> bytes(20000);
    for (size_t i = 0; i < bytes.size(); ++i) {
        bytes[i] = static_cast<uint8_t>(i * i >> 4);
    }
    std::array<std::array<float, vTextureSampler::kGroup>, 6> places;
    // A fixed start, so that each run tests the same places. The product wraps at 32 bits, and the
    // upper 24 bits fit a float exactly, which gives -0.5 up to but not including 0.5.
    uint32_t random = 1;
    const auto getRandom = [&] {
        random = random * 1664525 + 1013904223;
        return static_cast<float>(random >> 8) / (1 << 24) - 0.5f;
    };
    for (uint32_t i = 0; i < vTextureSampler::kGroup; ++i) {
        // From 2^-9 to 2^2 of the texture's size. At 64 texels the neighbours are then at most
        // 1/16 of a texel away for the smallest step and 128 texels for the largest, so both
        // enlarging and several levels occur.
        const float step = std::exp2(static_cast<float>(i % 12) - 9);
        // The order is u, v, then u and v of the right neighbour, then of the next one. The first
        // two must be set before the neighbours, which are offsets from them. The first 32 places
        // lie within half a texture of the origin, the others up to 150 textures away.
        for (size_t value = 0; value < places.size(); ++value) {
            places[value][i] = value < 2 ? getRandom() * (i < 32 ? 1.0f : 300.0f)
                                         : places[value % 2][i] + getRandom() * step;
        }
    }
    const struct {
        F::Type m_Format;
        uint32_t m_Width;
        uint32_t m_Height;
        vTexture::Swizzle m_Swizzle;
        vFilter::Type m_Min;
        vFilter::Type m_Mag;
        vFilter::Type m_Mip;
        // Factor for the u of place 5, to move it far off or make it a NaN.
        float m_Farthest;
    } cases[] = {
        {F::RGBA8, 64, 32, vTexture::kIdentitySwizzle, vFilter::Linear, vFilter::Linear, vFilter::Linear, 1},
        {F::RGB8, 37, 50, vTexture::kRedBlueSwizzle, vFilter::Linear, vFilter::Nearest, vFilter::Nearest, 1},
        {F::BGR8, 1, 3, vTexture::kIdentitySwizzle, vFilter::Nearest, vFilter::Linear, vFilter::Linear, 1},
        {F::BGRA8, 16, 16, vTexture::kIdentitySwizzle, vFilter::Linear, vFilter::Linear, vFilter::None, 1},
        {F::RG8, 30, 20, vTexture::kIdentitySwizzle, vFilter::Linear, vFilter::Linear, vFilter::Linear, 1},
        {F::R8, 100, 100, vTexture::kRedOnlySwizzle, vFilter::Linear, vFilter::Linear, vFilter::Linear, 1e9f},
        {F::R8, 5, 5, vTexture::kIdentitySwizzle, vFilter::Nearest, vFilter::Nearest, vFilter::Nearest, NAN},
        {F::R16, 64, 64, vTexture::kIdentitySwizzle, vFilter::Linear, vFilter::Linear, vFilter::Linear, 1},
    };
    for (const auto& c : cases) {
        vTexture::ResourceDesc desc(vTexture::Type2D, c.m_Format, 71, c.m_Width, c.m_Height, 1, 0, true);
        desc.m_Swizzle = c.m_Swizzle;
        const vTexturePart texture = MakeTexture(desc, bytes);
        // This changes the shared places for good: a factor of 1 keeps what the cases before left,
        // so the NaN is still there in the R16 case.
        places[0][5] *= c.m_Farthest;
        for (uint32_t wrap = vWrapMode::Repeat; wrap <= vWrapMode::MirrorOnce; ++wrap) {
            vSampler::Desc description = Describe(c.m_Min, static_cast<vWrapMode::Type>(wrap));
            // Only u goes through the wrap modes. With ClampToBorder or MirrorOnce there,
            // vByteSampler::Create declines, so byte formats are compared with and without it.
            description.WrapV = vWrapMode::Repeat;
            description.MagFilter = c.m_Mag;
            description.MipFilter = c.m_Mip;
            const vTextureSampler sampler(texture, description);
            // Groups of 1, 2, 3 and so on, one behind the other: place 0, places 1 and 2, then 3
            // to 5. Sizes that are no multiple of four test the incomplete last lanes, and the far
            // place 5 affects only the third group.
            for (uint32_t first = 0, count = 1; first < vTextureSampler::kGroup; first += count++) {
                count = std::min(count, vTextureSampler::kGroup - first);
                vTextureSampler::Colors colors;
                const auto getPlaces = [&](bool hasNeighbours) {
                    const auto& p = places;
                    return hasNeighbours ? vTextureSampler::Places{&p[0][first], &p[1][first], &p[2][first],
                                                                   &p[3][first], &p[4][first], &p[5][first]}
                                         : vTextureSampler::Places{&p[0][first], &p[1][first]};
                };
                for (const bool hasNeighbours : {false, true}) {
                    sampler.SampleGroup(getPlaces(hasNeighbours), 0, count, colors);
                    for (uint32_t i = 0; i < count; ++i) {
                        // Pairs a u with the v stored behind it: 0 is the place itself, 2 the
                        // right neighbour, 4 the next one.
                        const auto get = [&](size_t value) {
                            return vTextureSampler::Place{places[value][first + i],
                                                          places[value + 1][first + i]};
                        };
                        const Float4 expected =
                            hasNeighbours ? sampler.Sample(get(0), get(2), get(4)) : sampler.Sample(get(0));
                        for (size_t channel = 0; channel < 4; ++channel) {
                            // The level in a group comes from an approximate logarithm, so the
                            // results needn't agree to the last bit. A NaN fails here, so even the
                            // NaN place must give a real color.
                            ASSERT_NEAR(colors[channel][i], expected[channel], 1e-4f)
                                << F::GetInfo(c.m_Format).m_Name << ' ' << wrap << ' ' << first + i << ' '
                                << channel;
                        }
                    }
                }
            }
        }
    }
}

TEST(vTextureSampler, TakesTheLevelThatFitsTheTexels) {
    // Three levels of 4, 2 and 1 texels, each filled with its own number, so the color is the
    // level.
    const vTexturePart texture =
        MakeTexture<float>({vTexture::Type2D, F::R32F, 71, 4, 1, 1, 3, false}, {0, 0, 0, 0, 1, 1, 2});
    const vTextureSampler sampler(texture, Describe(vFilter::Linear, vWrapMode::Repeat));
    // The longer of the two steps decides; 0.01 of a height of 1 is too short to matter. A step of
    // 0.5 is 2 texels, so level 1, and sqrt(0.5) is 2.83 texels, so level 1.5. A step of 0.1 stays
    // below one texel at level 0, and 100 stops at the last level.
    const auto sample = [&](float step) { return sampler.Sample({}, {.m_U = step}, {.m_V = 0.01f})[0]; };
    EXPECT_FLOAT_EQ(sample(0.1f), 0);
    EXPECT_FLOAT_EQ(sample(0.5f), 1);
    EXPECT_FLOAT_EQ(sample(std::sqrt(0.5f)), 1.5f);
    EXPECT_FLOAT_EQ(sample(100.0f), 2);
}

TEST(vTextureSampler, FindsFacesSlicesAndLayers) {
    const vSampler::Desc linear = Describe(vFilter::Linear, vWrapMode::ClampToEdge);
    const vTextureSampler cube(
        MakeTexture<uint8_t>({vTexture::TypeCube, F::R8UI, 71, 1, 1, 1, 1, false}, {0, 1, 2, 3, 4, 5}),
        linear);
    // The axis with the largest size picks the face, in the order +X, -X, +Y, -Y, +Z, -Z. The
    // other two axes are 1, so they must not win.
    const float directions[6][3] = {{2, 1, 1}, {-2, 1, 1}, {1, 2, 1}, {1, -2, 1}, {1, 1, 2}, {1, 1, -2}};
    for (uint32_t face = 0; face < 6; ++face) {
        const auto& d = directions[face];
        EXPECT_EQ(cube.Sample({d[0], d[1], d[2]})[0], float(face));
    }
    const vTextureSampler volume(
        MakeTexture<float>({vTexture::Type3D, F::R32F, 71, 1, 1, 2, 1, false}, {2, 4}), linear);
    // Slices are mixed like texels: 0.5 lies midway between the centers of the two, so 2 and 4
    // give 3. The layers of the array below aren't mixed.
    EXPECT_FLOAT_EQ(volume.Sample({0, 0, 0.5f})[0], 3);
    const vTextureSampler array(
        MakeTexture<float>({vTexture::Type2D, F::R32F, 71, 1, 1, 2, 1, false}, {2, 4}), linear);
    EXPECT_FLOAT_EQ(array.Sample({.m_Layer = 1})[0], 4);
    EXPECT_FLOAT_EQ(array.Load(0, 0, 1)[0], 4);
    // Column 1 lies outside a width of 1, and Load gives 0 there instead of the edge texel.
    EXPECT_FLOAT_EQ(array.Load(1, 0, 1)[0], 0);

    // Without a texture, sampling still gives a color, opaque black.
    const vTextureSampler missing({}, linear);
    EXPECT_FALSE(missing.HasTexture());
    EXPECT_EQ(missing.Sample({0.5f, 0.5f}), (Float4{0, 0, 0, 1}));
}

TEST(vTextureSampler, ReadsCompressedBlocks) {
    // Of each texel of the first row another step: the ends, and what lies between them.
    const std::vector<uint8_t> color = {0xE0, 0x07, 0, 0, 0xE4, 0, 0, 0};   // green to black
    // The same ends in reverse order: in BC1 this order turns the last step into a transparent
    // one.
    const std::vector<uint8_t> hole = {0, 0, 0xE0, 0x07, 0xE4, 0, 0, 0};    // the last texel is empty
    const std::vector<uint8_t> channel = {255, 0, 0x88, 0x0E, 0, 0, 0, 0};  // steps 0, 1, 2, 7
    // Takes the first block by value, so the named blocks stay as they are for later cases.
    const auto append = [](std::vector<uint8_t> first, const std::vector<uint8_t>& second) {
        first.insert(first.end(), second.begin(), second.end());
        return first;
    };
    // BC2 has four-bit alpha, so 0.8 is 12 / 15 and 0.2 is 3 / 15, and the order of its color ends
    // makes no hole. In the sRGB case the mix comes first and the conversion to linear after it:
    // 2/3 becomes 0.402. BC4S has its ends in rising order, which leaves four steps between them,
    // so the third texel is -1 + 2 / 5 = -0.6 and the fourth is the fixed 1.
    const struct {
        F::Type m_Format;
        std::vector<uint8_t> m_Block;
        size_t m_Channel;
        std::array<float, 4> m_Row;
    } cases[] = {
        {F::BC1, color, 1, {1, 0, 2 / 3.0f, 1 / 3.0f}},
        {F::BC1_SRGB, color, 1, {1, 0, 0.40198f, 0.09084f}},
        {F::BC1, hole, 3, {1, 1, 1, 0}},
        {F::BC2, append({0xF0, 0x3C, 0, 0, 0, 0, 0, 0}, hole), 3, {0, 1, 0.8f, 0.2f}},
        {F::BC3, append(channel, color), 3, {1, 0, 6 / 7.0f, 1 / 7.0f}},
        {F::BC4, channel, 0, {1, 0, 6 / 7.0f, 1 / 7.0f}},
        {F::BC4S, {0x81, 0x7F, 0x88, 0x0E, 0, 0, 0, 0}, 0, {-1, 1, -0.6f, 1}},
        {F::BC5, append(color, channel), 1, {1, 0, 6 / 7.0f, 1 / 7.0f}},
    };
    for (const auto& c : cases) {
        const vTextureSampler sampler(
            MakeTexture({vTexture::Type2D, c.m_Format, 71, 4, 4, 1, 1, false}, c.m_Block), {});
        for (uint32_t x = 0; x < 4; ++x) {
            // The tolerance is just above half a step of eight bits, 1 / 510, so a decoder may
            // round to bytes.
            EXPECT_NEAR(sampler.Load(x, 0)[c.m_Channel], c.m_Row[x], 2e-3f)
                << F::GetInfo(c.m_Format).m_Name << x;
        }
    }
}
