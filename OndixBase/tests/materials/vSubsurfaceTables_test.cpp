/*
 * Checks the subsurface lookup tables against sums worked out independently in double precision.
 * The first part feeds the generator absorption, scattering and refraction directly and integrates
 * its profile over rings, slabs and incoming directions. The second part starts from a scene
 * material, lets vSubsurfaceTables derive those inputs and create textures, and reads the texels
 * back from the GPU. Extreme materials must still give finite texels.
 */
#include "materials/vSubsurfaceTables.h"

#include <Anvil/vGraphicsCore.h>
#include <Arbor/RurMaterialStrings.h>
#include <Arbor/RurTextureFactory.h>
#include <OndixBase/vNETextureManager.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <numbers>

#include "MaterialFixture.h"
#include "materials/vMaterialSubsurfaceGenerator.h"

namespace {

using Generator = vMaterialSubsurfaceGenerator;
using Texel = Generator::Texel;
// The literals 127, 128 and 64 in the tests below assume a size of 128 and have to change along
// with it.
constexpr uint32_t kSize = Generator::kSize;

// The rings' formula, sample by sample.
double GetRingScatter(const Generator& generator, uint32_t channel, double radius, double angle) {
    // 95 intervals give 96 samples from -pi to pi. The ends count once and the inner samples
    // twice, as in the trapezoid rule; the step width cancels out in the final division.
    constexpr int kLast = 95;
    double received = 0;
    double total = 0;
    for (int k = 0; k <= kLast; ++k) {
        const double x = std::numbers::pi * (2.0 * k / kLast - 1);
        const double weight = k == 0 || k == kLast ? 1 : 2;
        // Two points on a circle that are x apart in angle lie 2 * r * |sin(x / 2)| apart in a
        // straight line, and that chord is the distance the profile takes.
        const double light =
            weight * generator.Profile(channel, static_cast<float>(std::abs(2 * radius * std::sin(x / 2))));
        // Points turned away from the light have a negative cosine and receive nothing, but their
        // weight still counts in the total.
        received += light * std::max(0.0, std::cos(x + angle));
        total += light;
    }
    return received / total;
}

TEST(SubsurfaceGenerator, IntegratesTheProfile) {
    // The inputs are absorption, scattering and refraction. Channel 0 has an extinction of 0.1 +
    // 0.4 = 0.5, which puts the real source at 1 / 0.5 = 2.
    const Generator generator({{0.1f, 0.2f, 0.05f}, {0.4f, 1.3f, 0.9f}, 1.4f});

    // Extinction 0.5, so that the real source lies 2 deep; both terms by hand.
    const double reflectance = 0.71 / 1.4 - 1.44 / 1.96 + 0.668 + 0.0636 * 1.4;
    // The root of 3 * absorption * extinction: 3 * 0.1 * 0.5 = 0.15.
    const double transport = std::sqrt(0.15);
    const auto getTerm = [&](double depth) {
        // The straight distance from a source at this depth to a surface point 3 away, the radius
        // given to Profile below.
        const double toSource = std::hypot(depth, 3.0);
        return std::exp(-transport * toSource) * (transport * toSource + 1) /
               (toSource * toSource * toSource * 0.5);
    };
    // The mirrored source. The reflectance is about 0.529, so 1.529 / 0.471 is about 3.25, and 2 +
    // 4 * 3.25 * 0.667 gives a depth of about 10.67.
    const double virtualDepth = 2 + 4 * (1 + reflectance) / (1 - reflectance) * 0.333333 / 0.5;
    EXPECT_NEAR(generator.Profile(0, 3),
                (getTerm(virtualDepth) * virtualDepth + getTerm(2)) / (4 * std::numbers::pi), 1e-7);

    const Generator::Tables tables = generator.GenerateTables();
    for (const uint32_t column : {0u, 50u, 127u}) {
        // Columns are even steps in curvature, not in radius: column 0 has 1 / 0.5 = 2 and column
        // 127 has 1 / 0.0625 = 16.
        const double radius = 1 / (0.5 - 0.4375 * column / 127);
        double imageBased = 0;
        for (uint32_t row = 0; row < kSize; ++row) {
            // Rows are even steps in the cosine: row 0 is -1, facing away, and row 127 is 1,
            // facing the light.
            const double angle = std::acos(2.0 * row / 127 - 1);
            const double expected = GetRingScatter(generator, 1, radius, angle);
            EXPECT_NEAR(tables.m_Rings[row * kSize + column][1], expected, 1e-5) << column << ", " << row;
            // Row 64 is the first with a positive cosine, 128 / 127 - 1, so the image based sum
            // covers the lit half, weighted by the sine of the angle.
            imageBased += row < 64 ? 0 : std::sin(angle) * expected;
        }
        const double scale = std::pow(std::numbers::pi, 1.5) / 128;
        EXPECT_NEAR(tables.m_ImageBased[column][1], scale * imageBased, 1e-4);
        // The image based table has two equal rows.
        EXPECT_EQ(tables.m_ImageBased[column], tables.m_ImageBased[kSize + column]);
    }

    double slab = 0;
    // The sum starts at 1 because the ring of radius 0 has no circumference and adds nothing. The
    // last slab column stands for a thickness of 16, which together with x gives the distance
    // through the slab.
    for (int k = 1; k <= 95; ++k) {
        const double x = 64.0 * k / 95;
        slab += (k == 95 ? 1 : 2) * 2 * std::numbers::pi * x *
                generator.Profile(2, static_cast<float>(std::hypot(16, x)));
    }
    EXPECT_NEAR(tables.m_Slabs[127][2], slab * 64 / 192, 1e-5);
}

class SubsurfaceTables : public testing::Test {
protected:
    SubsurfaceTables() {
        vNETextureManager::CreateInstance();
        RurTextureFactory::SetImplementation(&m_Factory);
    }
    // The factory is a member, so it has to be unregistered here, before it is destroyed.
    ~SubsurfaceTables() override {
        RurTextureFactory::SetImplementation(nullptr);
        vNETextureManager::DestroyInstance();
    }

    // What the shader reads.
    static std::vector<Texel> GetTexels(const vMaterial& material, const char* name) {
        vTextureResource* texture = nullptr;
        material.GetParameterTexture(name, texture);
        // A missing texture gives an empty list, which the size checks of the callers turn into a
        // failure.
        if (!texture) {
            return {};
        }
        const vTexture::ResourceDesc& desc = texture->GetDesc();
        // The width is widened first, so that the product isn't computed in 32 bits.
        std::vector<Texel> texels(size_t{desc.m_Width} * desc.m_Height);
        const uint64_t size = texels.size() * sizeof(Texel);
        // The blob wraps the vector's own memory, so the readback lands directly in the texels
        // that are returned. This needs a texture format whose texel is as large as Texel.
        vDataBlob blob = vDataBlob::Wrap(texels.data(), size);
        EXPECT_TRUE(vGraphicsCore::SyncedReadback(texture->GetHandle(), 0, desc.m_Format, size, blob));
        return texels;
    }

    vNETextureFactory m_Factory;
};

TEST_F(SubsurfaceTables, FollowTheMaterial) {
    const HostMaterial material(
        {4, 4240}, {HostParameter::Floats(g_ior, {1.4f}), HostParameter::Floats(g_attenuationDistance, {2}),
                    HostParameter::Floats(g_attenuationColor, {0.5f, 0.25f, 0.75f}),
                    HostParameter::Floats(g_subsurfaceColor, {0.5f, 0.5f, 0.5f})});
    const auto target = MakeOpenMaterial();
    vSubsurfaceTables::_SetupSubsurface(&material, target.Get());

    // About 0.2971. Its square, 0.0883, is the share of the extinction that is absorbed, and the
    // remaining 0.9117 is scattered. The subsurface colour is grey, so one value serves the three
    // channels.
    const double root = 4.09712 + 2.104315 - std::sqrt(9.59217 + 20.8404 + 4.42815);
    Generator::Input input{.m_Ior = 1.4f};
    const double attenuation[] = {0.5, 0.25, 0.75};
    for (int c = 0; c < 3; ++c) {
        // After the attenuation distance of 2 the attenuation colour is what remains of the light:
        // for 0.5 the extinction is 0.693 / 2 = 0.3466, split into 0.0306 absorbed and 0.3160
        // scattered.
        const double extinction = -std::log(attenuation[c]) / 2;
        input.m_Absorption[c] = static_cast<float>(root * root * extinction);
        input.m_Scattering[c] = static_cast<float>((1 - root * root) * extinction);
    }
    const Generator::Tables expected = Generator(input).GenerateTables();
    const std::vector<Texel> slabs = GetTexels(*target, "translucency_sss_map");
    // An assertion, because the loop below indexes the texels and must not run on a shorter list.
    ASSERT_EQ(slabs.size(), 2 * kSize);
    for (uint32_t i = 0; i < 2 * kSize; ++i) {
        for (int c = 0; c < 4; ++c) {
            EXPECT_NEAR(slabs[i][c], expected.m_Slabs[i][c], 1e-5);
        }
    }
    EXPECT_EQ(GetTexels(*target, "sss_map").size(), kSize * kSize);
    EXPECT_EQ(GetTexels(*target, "sssIBL_map").size(), 2 * kSize);
}

TEST_F(SubsurfaceTables, StayFiniteForEveryMaterial) {
    struct Case {
        float m_Ior, m_Distance, m_Attenuation, m_Subsurface;
    };
    // The cases visit the ends of the formulas: a tiny distance, a division by a distance of 0,
    // the logarithm of 0, an attenuation of 1 that leaves no extinction, a refraction of 0 and a
    // full subsurface colour.
    const Case cases[] = {{1.4f, 0.001f, 0.5f, 0.5f}, {1.4f, 0, 0.5f, 0.5f}, {1.4f, 1, 0, 0.5f},
                          {1.4f, 1, 1, 0.5f},         {0, 1, 0.5f, 0.5f},    {1.4f, 1, 0.5f, 1}};
    for (const Case& c : cases) {
        const HostMaterial material(
            {4, 4240},
            {HostParameter::Floats(g_ior, {c.m_Ior}),
             HostParameter::Floats(g_attenuationDistance, {c.m_Distance}),
             HostParameter::Floats(g_attenuationColor, {c.m_Attenuation, c.m_Attenuation, c.m_Attenuation}),
             HostParameter::Floats(g_subsurfaceColor, {c.m_Subsurface, c.m_Subsurface, c.m_Subsurface})});
        const auto target = MakeOpenMaterial();
        vSubsurfaceTables::_SetupSubsurface(&material, target.Get());
        for (const char* name : {"translucency_sss_map", "sss_map", "sssIBL_map"}) {
            const std::vector<Texel> texels = GetTexels(*target, name);
            // Needed beside the check below, since all_of is true for an empty list.
            EXPECT_FALSE(texels.empty());
            EXPECT_TRUE(std::ranges::all_of(texels,
                                            [](const Texel& texel) {
                                                return std::ranges::all_of(
                                                    texel, [](float value) { return std::isfinite(value); });
                                            }))
                << name << " for distance " << c.m_Distance << ", attenuation " << c.m_Attenuation << ", ior "
                << c.m_Ior;
        }
    }
}

}  // namespace
