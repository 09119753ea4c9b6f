/*
 * Draws white parts into a small picture and judges smoothed edges and darkened corners from its
 * grey values. The fixture sets up a view from above in which pixels and units of the ground
 * coincide, so the tests can work out from the geometry alone what a pixel should show. A test
 * adds parts, calls Draw() with a function that adjusts the support's settings, and compares the
 * values that come back. Parts stay in the shared root until they are removed, so tests that draw
 * in a loop take each one out again.
 */
#include <Arbor/Kel3DViewpoint.h>
#include <Arbor/KelColorMap.h>
#include <Arbor/KelReps.h>
#include <Arbor/KelRurInfiniteEnvironment.h>
#include <Arbor/KelSupport.h>
#include <Arbor/KelViewMode.h>
#include <Arbor/RurSGFeatures.h>
#include <Arbor/RurSGOccurrenceObserver.h>
#include <Arbor/l_KelSupport.h>
#include <Easel/KelPixelImage.h>
#include <OndixBase/Driver.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdlib>
#include <functional>
#include <vector>

namespace {

// White parts on black, seen from above: a pixel shows one unit of z = 0.
class PictureEffectsTest : public testing::Test {
protected:
    static constexpr int kSide = 64;
    using Point = std::array<float, 3>;

    PictureEffectsTest() {
        setenv("KelInstallPath", ONDIX_SAMPLE_INSTALLATION, 1);
        Driver_InitializeRenderEngine();
        m_Viewpoint->SetMain3DViewpoint(1);
        m_Viewpoint->SetProjectionType(0);
        // Half the picture's height is the focus distance times the tangent of the field angle: 32
        // * tan(45°) = 32. The 64 units thus fall on 64 pixels.
        m_Viewpoint->SetFocusDistance(kSide / 2.0f);
        m_Viewpoint->SetFieldAngle(45);
        m_Viewpoint->Set({kSide / 2.0, kSide / 2.0, 100}, {0, 0, -1}, {0, 1, 0});
        m_Viewpoint->AddRootRep(m_Root.Get());
    }

    using Part = KelReference<KelSurfacicRep>;
    // The part comes back so that the caller can take it out of the root again; a caller that
    // wants it for the whole test can ignore it.
    Part AddPart(const std::vector<float>& corners, const std::vector<uint16_t>& triangles) {
        auto part = Part::Adopt(new KelSurfacicRep);
        part->m_Vertices.Set(KelVizVertexBuffer::ePositions, corners);
        part->m_Triangles = triangles;
        auto& look = RurSGOccurrenceHook::Of(*part).Edit<RurSGAttributesFeature>();
        look.m_AttributesA = vGfxAttrib::eSurface | vGfxAttrib::eOwnColor;
        look.m_AttributesB = 0xFFFFFFFF;
        m_Root->AddChild(part.Get());
        return part;
    }

    // Level, on a square around the middle
    Part AddPlate(float halfSide, float z) {
        // A half side of 8 gives a plate from 24 to 40 in both directions.
        const float low = kSide / 2.0f - halfSide;
        const float high = kSide / 2.0f + halfSide;
        return AddPart({low, low, z, high, low, z, high, high, z, low, high, z}, {0, 1, 2, 0, 2, 3});
    }

    // From 0 to 1, the lowest row first.
    std::vector<double> Draw(const std::function<void(KelSupport&)>& adjust, bool isRetained = true) {
        KelColorMap colors;
        KelSupport model(kSide, kSide, nullptr);
        model.m_Settings.m_ColorMap = &colors;
        model.m_Settings.m_ViewMode = eKelViewShading;
        model.m_Settings.m_GlobalAmbientLight = {1, 1, 1};
        model.m_Settings.m_DefaultMaterialProperties = {1, 0, 1};
        KelPixelImage image(kSide, kSide, RGB_8BIT);
        const auto support = KelReference<KelSupport>::Adopt(
            Driver_CreateSupport(&model, &image, 0, isRetained ? Driver_RetainScene : 0));
        // Called before the viewpoint is added and anything is drawn, so its settings hold for the
        // whole picture.
        adjust(*support);
        support->AddViewpoint(m_Viewpoint.Get());
        support->Draw();
        std::vector<double> greys;
        for (int i = 0; i < kSide * kSide; ++i) {
            // The first of the three channels is enough, because parts and backgrounds are without
            // colour here.
            greys.push_back(image.GetPixels()[3 * i] / 255.0);
        }
        return greys;
    }

    // The settings get the address of the caller's environment, which therefore has to live until
    // Draw() has returned.
    static void ShowEnvironment(KelRurInfiniteEnvironment& environment, KelSupport& support) {
        l_KelSupportSettings& settings = support.GetLetter()->m_Settings;
        settings.m_Environment = &environment;
        settings.m_ViewerType = eKelViewerEnvironment;
    }

    const KelReference<Kel3DBagRep> m_Root = KelReference<Kel3DBagRep>::Adopt(new Kel3DBagRep);
    const KelReference<Kel3DViewpoint> m_Viewpoint = KelReference<Kel3DViewpoint>::Adopt(new Kel3DViewpoint);
};

}  // namespace

// Compares each pixel with the part of it that lies on the white side of a line.
TEST_F(PictureEffectsTest, SlantingEdgesAreSmoothAndOthersSharp) {
    // Off the pixels' centres and borders, so that even level and upright lines cover pixels in
    // part.
    constexpr std::array<double, 2> kOnLine = {31.3, 32.6};
    for (const auto& [x, y] : std::vector<std::array<double, 2>>{
             {1, 0}, {0, 1}, {1, 0.05}, {1, -0.3}, {1, 0.8}, {0.45, 1}, {-0.15, 1}}) {
        // Positive on the white side, to the left of the direction (x, y). Only the sign counts,
        // so the direction needn't have unit length.
        const auto getHeight = [&](double column, double row) {
            return (row - kOnLine[1]) * x - (column - kOnLine[0]) * y;
        };
        // The factor of 200 places the triangle's other edges far outside the 64 pixels: only the
        // tested line crosses the picture.
        const auto getCorner = [&](double along, double up) {
            return std::array{static_cast<float>(kOnLine[0] + 200 * (along * x - up * y)),
                              static_cast<float>(kOnLine[1] + 200 * (along * y + up * x))};
        };
        const auto [left, leftY] = getCorner(-1, 0);
        const auto [right, rightY] = getCorner(1, 0);
        const auto [top, topY] = getCorner(0, 1);
        const Part part = AddPart({left, leftY, 0, right, rightY, 0, top, topY, 0}, {0, 1, 2});
        const auto getError = [&](bool isSmooth) {
            const std::vector<double> greys = Draw([&](KelSupport& support) {
                RurQualityData& quality = support.GetLetter()->m_Settings.m_StaticQuality;
                quality.m_PostAntiAliasingMode = isSmooth;
                quality.m_FXAAQuality = 1;
            });
            double error = 0;
            for (int i = 0; i < kSide * kSide; ++i) {
                // Takes 8 by 8 samples in each pixel. For the level line at 32.6, three of the
                // eight sample rows in pixel row 32 lie above it, so the ideal grey is 24 / 64 =
                // 0.375.
                constexpr int kParts = 8;
                int count = 0;
                for (int k = 0; k < kParts * kParts; ++k) {
                    count += getHeight(i % kSide + (k % kParts + 0.5) / kParts,
                                       i / kSide + (k / kParts + 0.5) / kParts) > 0;
                }
                error += std::fabs(greys[i] - double{1} * count / (kParts * kParts));
            }
            return error;
        };
        const double jagged = getError(false);
        // Lines along the rows or columns have no steps to smooth. The picture must stay as it
        // was, so the two sums are exactly equal.
        if (x * y == 0) {
            EXPECT_EQ(getError(true), jagged) << x << ", " << y;
        } else {
            EXPECT_LT(getError(true), 0.6 * jagged) << x << ", " << y;
        }
        // Otherwise the next line's triangle would be drawn together with this one.
        m_Root->RemoveChild(part.Get());
    }
}

// A plate just above the ground darkens it around itself; one far before it doesn't, nor does anything else.
TEST_F(PictureEffectsTest, OnlyWhatLiesInACornerIsDarker) {
    AddPlate(28, 0);
    const auto draw = [&](bool hasOcclusion, int way) {
        KelRurInfiniteEnvironment environment;
        KelRurSSAOData& occlusion = environment.m_Data->m_GlobalLighting.m_SSAO.emplace();
        occlusion.m_Radius = 12;
        // The three bits of way choose smoothing, the kind of projection and the retained scene.
        // Way 5, for example, is smoothed and retained, with projection type 0.
        occlusion.m_Smoothing = (way & 1) != 0;  // goes through maps
        occlusion.m_SmoothingSampleCount = 4;
        m_Viewpoint->SetProjectionType(way / 2 % 2);
        m_Viewpoint->SetFocusDistance((way & 2) != 0 ? 100 : kSide / 2.0f);
        // For projection type 1, 100 * tan(17.744672°) = 32 at the ground, which is 100 below the
        // eye. A pixel still shows one unit there.
        m_Viewpoint->SetFieldAngle((way & 2) != 0 ? 17.744672f : 45);
        const auto adjust = [&](KelSupport& support) {
            // On black, a wrongly darkened background wouldn't be noticed.
            support.m_Settings.m_BackgroundColor = {0.5f, 0.5f, 0.5f, 1};
            ShowEnvironment(environment, support);
            support.GetLetter()->m_Settings.m_StaticQuality.m_AOAllowed = hasOcclusion;
        };
        return Draw(adjust, (way & 4) != 0);
    };
    // Measured against the radius of 12, a plate at 40 is out of reach of the ground and one at 4
    // is within it.
    for (const float height : {40.0f, 4.0f}) {
        const Part plate = AddPlate(8, height);
        for (int way = 0; way < 8; ++way) {
            const std::vector<double> before = draw(false, way);
            const std::vector<double> after = draw(true, way);
            for (int i = 0; i < kSide * kSide; ++i) {
                // How far the pixel's centre lies outside the plate's edge, negative above the
                // plate. Column 41 in the middle row gives 41.5 - 32 - 8 = 1.5.
                const double distance = std::max(std::abs(i % kSide + 0.5 - kSide / 2.0),
                                                 std::abs(i / kSide + 0.5 - kSide / 2.0)) -
                                        8;
                // Starts beyond 1 because projection type 1 enlarges the raised plate to 8 * 100 /
                // 96 = 8.33. The pixels between this ring and the limits below may change or not,
                // so they aren't checked.
                if (height == 4 && distance > 1 && distance < 2) {
                    EXPECT_LT(after[i], before[i] - 0.07) << way << ", " << i;
                } else if (height == 40 || distance < -2 || distance > 12) {
                    EXPECT_EQ(after[i], before[i]) << way << ", " << i;
                }
            }
        }
        m_Root->RemoveChild(plate.Get());
    }
}

// A steep floor and a flatter wall meet in a line that slants across the rows of pixels.
TEST_F(PictureEffectsTest, InnerCornerIsEquallyDarkAllAlong) {
    constexpr float kLeft = 30;  // the line's height at both sides of the picture
    constexpr float kRight = 35;
    constexpr float kSteepness = 2.5f;
    // The floor falls by 2.5 per unit towards the line at z = 0. Its highest corner, 2.5 * 35 =
    // 87.5, must stay below the eye at 100.
    AddPart({0, 0, kSteepness * kLeft, kSide, 0, kSteepness * kRight, kSide, kRight, 0, 0, kLeft, 0},
            {0, 1, 2, 0, 2, 3});
    // Shares the line's two end points with the floor, so there is no gap, and rises by only 10 up
    // to the picture's edge.
    AddPart({0, kLeft, 0, kSide, kRight, 0, kSide, kSide, 10, 0, kSide, 10}, {0, 1, 2, 0, 2, 3});
    KelRurInfiniteEnvironment environment;
    environment.m_Data->m_GlobalLighting.m_SSAO.emplace().m_Radius = 20;
    const std::vector<double> greys = Draw([&](KelSupport& support) {
        ShowEnvironment(environment, support);
        support.GetLetter()->m_Settings.m_StaticQuality.m_AOAllowed = 1;
    });
    // The outer columns are left out, as part of their surroundings lies outside the picture.
    for (int x = 8; x < kSide - 8; ++x) {
        double darkest = 1;
        for (int y = 0; y < kSide; ++y) {
            // The line climbs 5 rows over the width, so the darkest pixel is searched for in each
            // column instead of in a fixed row. Steps between rows would show as columns outside
            // 0.66 to 0.74.
            darkest = std::min(darkest, greys[y * kSide + x]);
        }
        EXPECT_NEAR(darkest, 0.7, 0.04) << x;
    }
}
