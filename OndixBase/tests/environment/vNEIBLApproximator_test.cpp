/*
 * Checks how an environment image is reduced to 16 directional lights that together cover the
 * sphere. Most tests fill an image with ones, because then the color of each light must equal its
 * solid angle, whatever the way the image is cut up. Others place one bright pixel to check the
 * directions, damage single values, or pass input without usable floats, for which all records
 * stay zero.
 */
#include <Arbor/KelRurAmbiance.h>
#include <Arbor/RurTextureFactory.h>
#include <Easel/KelPixelImage.h>
#include <OndixBase/vNEIBLApproximator.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <limits>
#include <numbers>

namespace {

using Lights = vNEIBLApproxDirLightsInfo;

// Sets every channel. The pixel size is in bytes, so a quarter of it is the number of floats: 64 x
// 32 pixels of 12 bytes give 6144 floats. The image must have a float format.
void Fill(KelPixelImage& image, float value) {
    int width = 0;
    int height = 0;
    image.GetSize(width, height);
    std::fill_n(image.GetFloatPixels(), width * height * image.GetPixelSize() / 4, value);
}

// Compares bytes with a default object, so a single light with a direction but no color would
// already count as not zero.
bool AreZero(const Lights& lights) {
    const Lights zero;
    return std::memcmp(&lights, &zero, sizeof(zero)) == 0;
}

// Every part of a white sphere gives as much light as it is large, and together they are the sphere.
void ExpectWhiteSphere(const Lights& lights, float tolerance) {
    float sphere = 0;
    for (const Lights::vLightRecord& light : lights.m_Lights) {
        sphere += light.m_SolidAngle;
        for (int i = 0; i < 3; ++i) {
            EXPECT_NEAR(light.m_Color[i], light.m_SolidAngle, tolerance);
        }
        EXPECT_EQ(light.m_Color[3], 0);
        EXPECT_NEAR(std::hypot(light.m_Direction[0], light.m_Direction[1], light.m_Direction[2]), 1, 1e-5);
    }
    // The solid angles must add up to the full sphere, so neither a gap nor an overlap between the
    // parts goes unnoticed.
    EXPECT_NEAR(sphere, 4 * std::numbers::pi, 1e-4);
}

TEST(vNEIBLApproximator, SharesOutAUniformSky) {
    for (const KelPixelImageFormat format : {RGB_FLOAT, RGBA_FLOAT, R_FLOAT}) {
        KelPixelImage image(64, 32, format);
        Fill(image, 1);
        ExpectWhiteSphere(vNEIBLApproximator::Approximate(&image), 2e-3f);
    }
}

TEST(vNEIBLApproximator, CutsALargeImageIntoEqualParts) {
    KelPixelImage image(4096, 2048, R_FLOAT);
    Fill(image, 1);
    const Lights lights = vNEIBLApproximator::Approximate(&image);
    ExpectWhiteSphere(lights, 1e-4f);
    for (const Lights::vLightRecord& light : lights.m_Lights) {
        // An equal share is 4 pi / 16, about 0.785. A small image has too few pixels to be cut
        // this evenly, hence the large one.
        EXPECT_NEAR(light.m_SolidAngle, std::numbers::pi / 4, 0.01);
    }
}

TEST(vNEIBLApproximator, PointsToTheSun) {
    const struct {
        int m_Column, m_Row;
        float m_Direction[3];
    } cases[] = {
        {32, 16, {0, 1, 0}}, {16, 16, {-1, 0, 0}}, {48, 16, {1, 0, 0}},
        {0, 16, {0, -1, 0}}, {5, 31, {0, 0, 1}},
    };
    for (const auto& c : cases) {
        KelPixelImage image(64, 32, RGB_FLOAT);
        // Three floats make a pixel; column 32 of row 16 starts at float (16 * 64 + 32) * 3 =
        // 3168. The cases show that the middle column looks along +Y and the last row along +Z.
        float* const sun = image.GetFloatPixels() + (c.m_Row * 64 + c.m_Column) * 3;
        sun[0] = 1000;
        const Lights lights = vNEIBLApproximator::Approximate(&image);
        // Only red was set, so the light with the most red is the one whose part contains the sun.
        const auto* const light = std::ranges::max_element(
            lights.m_Lights, {}, [](const Lights::vLightRecord& record) { return record.m_Color[0]; });
        EXPECT_GT(light->m_Color[0], 0);
        EXPECT_EQ(light->m_Color[1], 0);
        for (int i = 0; i < 3; ++i) {
            EXPECT_NEAR(light->m_Direction[i], c.m_Direction[i], 0.1) << c.m_Column << ' ' << c.m_Row;
        }
    }
}

TEST(vNEIBLApproximator, TakesImagesOfAnySize) {
    for (const auto& [width, height] : {std::pair(1, 1), {3, 2}, {20, 10}, {1, 40}}) {
        KelPixelImage image(width, height, RGB_FLOAT);
        Fill(image, 1);
        float sphere = 0;
        for (const Lights::vLightRecord& light : vNEIBLApproximator::Approximate(&image).m_Lights) {
            // A 1 x 1 image has fewer pixels than there are lights, so a light may be left with no
            // area; directions are not checked here for that reason.
            EXPECT_GE(light.m_SolidAngle, 0);
            sphere += light.m_SolidAngle;
        }
        EXPECT_NEAR(sphere, 4 * std::numbers::pi, 1e-4);
    }
}

TEST(vNEIBLApproximator, IgnoresDamagedPixels) {
    KelPixelImage image(64, 32, RGB_FLOAT);
    Fill(image, 1);
    // Float 100 is the green of pixel 33 and float 3000 the red of pixel 1000. If either got into
    // a sum, the color of that light would no longer be finite; leaving them out costs a little
    // accuracy, hence the wider tolerance.
    image.GetFloatPixels()[100] = std::numeric_limits<float>::quiet_NaN();
    image.GetFloatPixels()[3000] = std::numeric_limits<float>::infinity();
    ExpectWhiteSphere(vNEIBLApproximator::Approximate(&image), 2e-2f);
}

TEST(vNEIBLApproximator, ReadsTexturesAndAmbiances) {
    KelPixelImage image(64, 32, RGBA_FLOAT);
    Fill(image, 1);
    KelRurAmbiance ambiance;
    ambiance.m_EnvironmentLight.m_Texture = RurTextureFactoryImpl().CreateTexture(&image, false, true);
    ASSERT_TRUE(ambiance.m_EnvironmentLight.m_Texture);
    EXPECT_TRUE(AreZero(vNEIBLApproximator::Approximate(ambiance))) << "its light is no image";
    // The texture stays the same; only this type makes Approximate use it.
    ambiance.m_EnvironmentLightType = 2;
    ExpectWhiteSphere(vNEIBLApproximator::Approximate(ambiance), 2e-3f);
}

TEST(vNEIBLApproximator, GivesNoLightsWithoutFloats) {
    const KelPixelImage bytes(64, 32, RGB_8BIT);
    EXPECT_TRUE(AreZero(vNEIBLApproximator::Approximate(&bytes)));
    // The cast selects the overload for images; the next line goes through the one for textures.
    EXPECT_TRUE(AreZero(vNEIBLApproximator::Approximate(static_cast<const KelPixelImage*>(nullptr))));
    EXPECT_TRUE(AreZero(vNEIBLApproximator::Approximate(IRurTexturePtr())));
}

}  // namespace
