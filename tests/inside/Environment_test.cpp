/*
 * Draws small scenes of squares and labels with an environment attached, and compares single
 * pixels or whole pictures with colours worked out by hand or with each other. A test fills the
 * root with parts, places the eye, sets effects, ground or backgrounds in the environment, and
 * puts what belongs to the support itself into a function that Draw calls. Draw makes a new
 * support for each picture, so a support's settings don't carry over, while environment, parts,
 * eye and that function stay until the test changes them. Get then reads the last picture.
 */
#include <Arbor/Kel2DViewpoint.h>
#include <Arbor/Kel3DViewpoint.h>
#include <Arbor/KelDrawRender.h>
#include <Arbor/KelPooledDisplayList.h>
#include <Arbor/KelReps.h>
#include <Arbor/KelRurInfiniteEnvironment.h>
#include <Arbor/KelSupport.h>
#include <Arbor/KelViewMode.h>
#include <Arbor/RurSGOccurrenceObserver.h>
#include <Arbor/l_KelSupport.h>
#include <Arbor/vDrawInformation.h>
#include <Easel/KelPixelImage.h>
#include <OndixBase/Driver.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <functional>
#include <ostream>
#include <vector>

#include "PictureFiles.h"

namespace {

using Color = std::array<int, 3>;

// What the environment does to a picture of 64 x 64 pixels: a pixel is a unit of the world.
class EnvironmentTest : public testing::Test {
protected:
    static constexpr int kSide = 64;
    using Effects = KelRurEffectsEnvExtendedData;

    EnvironmentTest() {
        setenv("KelInstallPath", ONDIX_SAMPLE_INSTALLATION, 1);
        Driver_InitializeRenderEngine();
        m_Viewpoint->SetMain3DViewpoint(1);
        m_Viewpoint->SetProjectionType(0);
        // With 45 degrees to either side of the line of sight, half of the picture spans 32 * tan
        // 45 = 32 units, as many as it has pixels. Changing the distance or the angle alone would
        // shift the places that the tests sample.
        m_Viewpoint->SetFocusDistance(kSide / 2.0f);
        m_Viewpoint->SetFieldAngle(45);
        m_Viewpoint->AddRootRep(m_Root.Get());
    }

    // An upright square that faces the eye.
    void AddSquare(float left, float bottom, float size, uint32_t color) {
        // The square lies in the plane y = 0. Its corners are 0 and 1 below, 2 and 3 above, left
        // before right.
        const auto part = KelReference<KelSurfacicRep>::Adopt(new KelSurfacicRep);
        part->m_Vertices.Set(
            KelVizVertexBuffer::ePositions,
            {left, 0, bottom, left + size, 0, bottom, left, 0, bottom + size, left + size, 0, bottom + size});
        // Both windings are listed, so the square has a face on either side and covers each place
        // twice. That counts for glass.
        part->m_Triangles = std::vector<uint16_t>{0, 1, 2, 2, 1, 3, 0, 2, 1, 2, 3, 1};
        part->m_Edges = std::vector<uint16_t>{0, 1, 1, 3, 3, 2, 2, 0};
        auto& look = RurSGOccurrenceHook::Of(*part).Edit<RurSGAttributesFeature>();
        look.m_AttributesA = vGfxAttrib::eSurface | vGfxAttrib::eOwnColor | vGfxAttrib::eAlphaCounts;
        // Red is in the highest byte and alpha in the lowest: 0x3366CCFF is (51, 102, 204),
        // opaque.
        look.m_AttributesB = color;
        m_Root->AddChild(part.Get());
    }

    // Renders into m_Image with a support that lives no longer than this call.
    void Draw(bool isRetained) {
        KelSupport model(kSide, kSide, nullptr);
        model.m_Settings.m_ViewMode = eKelViewShading | eKelViewMaterials;
        model.m_Settings.m_BackgroundColor = {240 / 255.0f, 240 / 255.0f, 240 / 255.0f, 1};
        model.m_Settings.m_GlobalAmbientLight = {1, 1, 1};
        model.m_Settings.m_DefaultMaterialProperties = {1, 0, 1};
        const auto support = KelReference<KelSupport>::Adopt(
            Driver_CreateSupport(&model, &m_Image, 0, isRetained ? Driver_RetainScene : 0));
        l_KelSupportSettings& settings = support->GetLetter()->m_Settings;
        // Only the address is handed over, so that m_Adjust can still change the environment for
        // this picture.
        settings.m_Environment = &m_Environment;
        settings.m_ViewerType = eKelViewerEnvironment;
        // The box ends at height 0 below, which is also where the mirror tests expect the ground,
        // even with parts that reach further down.
        settings.m_BoxMinimum = {-kSide, -kSide, 0};
        settings.m_BoxMaximum = {kSide, kSide, kSide};
        settings.m_StaticQuality.m_GroundReflectionLevel = 1;
        settings.m_GPUSectionProfile = 1;
        // Outlines of sections are pure red, which the tests look for or rule out.
        settings.m_GPUSectionProfileAttributes.m_Color = {1, 0, 0, 0};
        settings.m_GPUSectionProfileAttributes.m_ThicknessIndex = 4;
        // Comes after the defaults, so that a test can override them, and before the main
        // viewpoint is added, so that a sheet added by a test lies below the scene.
        m_Adjust(*support);
        support->AddViewpoint(m_Viewpoint.Get());
        support->Draw();
    }

    // Leaves what lies to the right.
    static void Cut(KelSupport& support, float x) {
        auto& planes = support.m_Settings.m_ClippingPlanes;
        // A single plane counts; its normal points to the side that is kept.
        planes.m_Count = 1;
        planes.m_Points[0] = {x, 0, 0};
        planes.m_Normals[0] = {1, 0, 0};
    }

    // From the middle of the picture, to the right and up.
    Color Get(int x, int y) const {
        // Three bytes a pixel and rows without gaps, the lowest first: Get(0, 0) reads from byte 3
        // * (32 * 64 + 32) = 6240. Both coordinates must lie in -32 to 31, as nothing checks them.
        const uint8_t* const pixel = m_Image.GetPixels() + 3 * ((y + kSide / 2) * kSide + x + kSide / 2);
        return {pixel[0], pixel[1], pixel[2]};
    }

    // A grey one, below the parts.
    KelRurPlaneEnvExtendedData& ShowMirror() {
        KelRurPlaneEnvExtendedData& ground = m_Environment.m_Data->m_Planes[0];
        ground.m_Active = ground.m_Material = ground.m_Reflection = 1;
        ground.m_PlacementMode = 5;
        ground.m_PlaneNormal = {0, 0, 1};
        ground.m_ExtentFactor = 4;
        ground.m_Color = {100, 100, 100, 255};
        // Half of the ground's own grey and half of what it mirrors: red becomes ((100 + 255) / 2,
        // 100 / 2, 100 / 2), thus about (177, 50, 50).
        ground.m_MirrorCoefficient = 0.5f;
        return ground;
    }

    // Red from there on to the right.
    static KelReference<Kel2DViewpoint> MakeSheet(float left) {
        struct Sheet : Kel2DRep {
            explicit Sheet(float left) : m_Left(left) {}
            void FillDisplayList(KelPooledDisplayList& displayList) const override {
                // The function takes a copy of m_Left, so it doesn't need the rep when it runs.
                displayList.m_Entries[eDL2DFirst].push_back(
                    {0, nullptr, [left = m_Left](KelDrawRender& render) {
                         const float square[] = {left, -kSide, kSide, -kSide, kSide, kSide, left, kSide};
                         render.SetColor(1, 0, 0, 1);
                         render.ImmediateDraw2DPolygon(square, 4, 1, 0, nullptr, nullptr, nullptr, eTessNone);
                     }});
            }
            float m_Left;
        };
        const auto sheet = KelReference<Kel2DViewpoint>::Adopt(new Kel2DViewpoint);
        sheet->AddRep(KelReference<Sheet>::Adopt(new Sheet(left)).Get());
        return sheet;
    }

    // Called once by each Draw. Tests often capture locals by reference, so it has to be set anew
    // before another Draw once those are gone.
    std::function<void(KelSupport&)> m_Adjust = [](KelSupport&) {};  // further settings
    KelRurInfiniteEnvironment m_Environment;
    KelPixelImage m_Image{kSide, kSide, RGB_8BIT};
    const KelReference<Kel3DBagRep> m_Root = KelReference<Kel3DBagRep>::Adopt(new Kel3DBagRep);
    const KelReference<Kel3DViewpoint> m_Viewpoint = KelReference<Kel3DViewpoint>::Adopt(new Kel3DViewpoint);
};

// A white box with a letter above the middle, and a marker to the right of it.
struct Label : KelRep {
    Label() { SetBoundingSphere({{0, 0, 20}, 10}); }

    void FillDisplayList(KelPooledDisplayList& displayList) const override {
        const auto draw = [](KelDrawRender& render) {
            constexpr float place[] = {0, 0, 20};
            constexpr int kBoxed = 8;
            render.SetColor(1, 1, 1, 1);
            render.ImmediateDraw3DAnnotationText(place, KelUnicodeString("I"), eKelAnchorCenter, 0, kBoxed);
            constexpr float markedPlace[] = {20, 0, 20};
            render.ImmediateDraw3DMarker(markedPlace, 1, KelSymbolType(12));
        };
        displayList.m_Entries[eDLEdge].push_back({0, nullptr, draw});
    }
};

// The largest distance in a single channel, not a sum: (177, 50, 50) and (178, 48, 50) differ by
// 2.
int GetGreatestDifference(const Color& a, const Color& b) {
    int most = 0;
    for (size_t i = 0; i < a.size(); ++i) {
        most = std::max(most, std::abs(a[i] - b[i]));
    }
    return most;
}

}  // namespace

TEST_F(EnvironmentTest, MapsTheColoursOfPartsButNotOfLinesLabelsAndTheBackground) {
    // The light of a channel is the square of its share of 255. An exposure of 1 doubles it: 0.08
    // comes back as 255 * sqrt(0.08) = 72, and 1.28 in blue is cut off at 255. The Reinhard
    // numbers follow x / (1 + x): 0.16 / 1.16 = 0.138, and 255 * sqrt(0.138) = 95.
    static constexpr struct {
        const char* m_Name;
        void (*m_SwitchOn)(Effects&);
        Color m_Expected;  // of (51, 102, 204): the light is 0.04, 0.16 and 0.64
    } kCases[] = {
        {"none", [](Effects&) {}, {51, 102, 204}},
        {"exposure", [](Effects& e) { e.m_Exposure = KelRurExposureFixData{1}; }, {72, 144, 255}},
        {"Reinhard", [](Effects& e) { e.m_ToneMapping = KelRurToneMappingReinhardData(); }, {50, 95, 159}},
        {"film", [](Effects& e) { e.m_ToneMapping = KelRurToneMappingFilmicALUData(); }, {34, 76, 148}},
        {"photographic",
         [](Effects& e) {
             // Without saturation the channels become one: 0.2126 * 0.04 + 0.7152 * 0.16 + 0.0722
             // * 0.64 = 0.169, whose root times 255 is 105.
             e.m_ToneMapping = KelRurToneMappingPhotographicData{.m_BurnHighlights = 1, .m_Saturation = 0};
         },
         {105, 105, 105}},
        {"grading",
         [](Effects& e) {
             // Red has its first two values raised and goes from 51 to 92, blue has its last one
             // halved and goes from 204 to 128. Green has 0, 0.5 and 1, which leave it at 102.
             e.m_ColorGrading =
                 KelRurColorGradingSMHData{{0.2f, 0, 0, 1}, {0.6f, 0.5f, 0.5f, 1}, {1, 1, 0.5f, 1}};
         },
         {92, 102, 128}},
    };
    AddSquare(-20, -20, 20, 0x3366CCFF);
    m_Root->AddChild(KelReference<Label>::Adopt(new Label).Get());
    // The eye looks along y with z up, so x and z of the world are x and y of the picture.
    m_Viewpoint->Set({0, -100, 0}, {0, 1, 0}, {0, 0, 1});
    // The square begins at -20, so the cut goes through it and its outline runs at x = -16, where
    // the last check reads.
    m_Adjust = [](KelSupport& support) { Cut(support, -16); };
    for (const bool isRetained : {true, false}) {
        for (const uint32_t hdrMode : {0, 2}) {
            for (const auto& test : kCases) {
                m_Environment.m_Data->m_HDRMode = hdrMode;
                // Clears what the case before has switched on, since a case sets only its own
                // member.
                m_Environment.m_Data->m_Effects = {};
                test.m_SwitchOn(m_Environment.m_Data->m_Effects);
                Draw(isRetained);
                EXPECT_LE(GetGreatestDifference(Get(-10, -10), test.m_Expected), 2)
                    << test.m_Name << testing::PrintToString(Get(-10, -10));
                // Compared exactly from here on, as these colours aren't to be mapped at all. The
                // label is read 4 pixels left of its letter, on the white box.
                EXPECT_EQ(Get(10, 10), (Color{240, 240, 240})) << test.m_Name << ": background";
                EXPECT_EQ(Get(-4, 20), (Color{255, 255, 255})) << test.m_Name << ": label";
                EXPECT_EQ(Get(-16, -10), (Color{255, 0, 0})) << test.m_Name << ": outline of the section";
            }
        }
    }
}

TEST_F(EnvironmentTest, BlackAndWhiteStaySoHoweverDarkOrBrightThePictureIs) {
    AddSquare(-20, -20, 40, 0xFFFFFFFF);
    m_Viewpoint->Set({0, -100, 0}, {0, 1, 0}, {0, 0, 1});
    m_Environment.m_Data->m_HDRMode = 2;
    m_Environment.m_Data->m_Effects.m_ToneMapping = KelRurToneMappingReinhardData();
    // In x / (1 + x) a light of -1 makes the divisor zero, and 1e6 comes within a millionth of 1.
    // The picture still has to be plain black and plain white.
    for (const auto& [light, expected] : {std::pair(-1.0f, 0), {1e6f, 255}}) {
        // Refers to the light of this pass, so it is set again in the next.
        m_Adjust = [&](KelSupport& support) {
            support.m_Settings.m_GlobalAmbientLight = {light, light, light};
        };
        Draw(true);
        EXPECT_EQ(Get(0, 0), (Color{expected, expected, expected})) << light;
    }
}

TEST_F(EnvironmentTest, WhatLiesBelowASupersampledSceneStaysSharp) {
    // Pixel 0 is the first red column, pixel -1 the last one of the background.
    const auto sheet = MakeSheet(0);
    // Gives the scene a part without touching the pixels that are read: it ends at -15.
    AddSquare(-20, -20, 5, 0x3366CCFF);
    m_Viewpoint->Set({0, -100, 0}, {0, 1, 0}, {0, 0, 1});
    for (const uint32_t supersampling : {0, 1, 2}) {
        for (const bool isGraduated : {false, true}) {
            m_Adjust = [&](KelSupport& support) {
                l_KelSupportSettings& settings = support.GetLetter()->m_Settings;
                settings.m_StaticQuality.m_SupersamplingMode = supersampling;
                settings.m_GraduatedBackground = isGraduated;
                support.AddViewpoint(sheet.Get());
            };
            Draw(true);
            // Both pixels lie in one row, so the check needs no fixed colour and suits a graduated
            // background too. If the sheet were smoothed along with the scene, red would leak into
            // pixel -1.
            EXPECT_LE(GetGreatestDifference(Get(-1, 0), Get(-9, 0)), 1) << supersampling << isGraduated;
            EXPECT_EQ(Get(0, 0), (Color{255, 0, 0})) << supersampling << isGraduated;
        }
    }
}

// The upper right quarter of it begins in the middle. Half of the light is 0.7 of a colour, and a quarter, at
// which labels can still be read, is half of it.
TEST_F(EnvironmentTest, TheLensDarkensTheCornersOfTheWholePicture) {
    // The square that is added later is 64 away from the eye, which is also the focus distance, so
    // that a unit stays a pixel in parallel and in conic sight.
    m_Viewpoint->Set({0, -kSide, 0}, {0, 1, 0}, {0, 0, 1});
    m_Viewpoint->SetFocusDistance(kSide);
    // The whole picture has 128 x 128 pixels, of which the support draws the quarter that starts
    // at (64, 64). The middle of the whole is therefore Get(-32, -32), where nothing is darkened,
    // and its corner is Get(31, 31).
    m_Viewpoint->SetGLViewport(0, 0, 2 * kSide, 2 * kSide);
    m_Adjust = [](KelSupport& support) {
        l_KelSupportSettings& settings = support.GetLetter()->m_Settings;
        settings.m_SubSupport = true;
        settings.m_SubSupportRectangle = {kSide, kSide, kSide, kSide};
    };
    const auto check = [&](int bright, const char* name) {
        for (const uint32_t projection : {0u, uint32_t{eKelProjectionConic}}) {
            m_Viewpoint->SetProjectionType(projection);
            // The shares are the roots of 0.5 and 0.25: a background of 240 becomes 170 with the
            // first power and 120 with the second.
            for (const auto& [power, share] : {std::pair(2.0f, 0.7071), {20.0f, 0.5}}) {
                m_Environment.m_Data->m_Effects.m_Vignetting = KelRurVignettingPhotographicData{power};
                Draw(true);
                EXPECT_NEAR(Get(-kSide / 2, -kSide / 2)[0], bright, 2) << name << projection << ' ' << power;
                EXPECT_NEAR(Get(kSide / 2 - 1, kSide / 2 - 1)[0], bright * share, 2)
                    << name << projection << ' ' << power;
            }
        }
    };
    // Has to come before the square, which covers the whole picture and would hide the background.
    check(240, "background");
    AddSquare(-2 * kSide, -2 * kSide, 4 * kSide, 0xFFFFFFFF);
    check(255, "part");
}

// Edges, which keep their colours, and marks lie in maps of their own there.
TEST_F(EnvironmentTest, ColoursThatAreMappedToThemselvesStay) {
    const struct {
        const char* m_Name;
        std::function<void(KelSupport&)> m_Adjust;
    } cases[] = {
        {"in a mirror", [this](KelSupport&) { ShowMirror(); }},
        {"sections in a mirror, as lines",
         [this](KelSupport& support) {
             // Called from within Draw, because the test replaces the environment's data before
             // each picture and would undo an earlier call.
             ShowMirror();
             Cut(support, -10);
             support.m_Settings.m_ViewMode = eKelViewHiddenLines | eKelViewEdges;
         }},
        {"glass that is averaged", [](KelSupport& support) { support.m_Settings.m_TransparencyMode = 2; }},
        {"in a photograph",
         [](KelSupport& support) { support.GetLetter()->ActivateAlgo(KelRurAlgo::ePhotoComposition, 1); }},
        {"polite marks for both eyes",
         [](KelSupport& support) {
             support.m_Settings.m_StereoMode = 1;
             KelRurHighlightRenderingData& look = support.GetLetter()->m_Settings.m_HighlightRendering[0];
             look.m_PoliteOn = look.m_OutlineOn = 1;
             look.m_OutlineColor = {0, 0, 255, 255};
         }},
    };
    // An alpha of 128 makes the part glass, so that the picture also depends on what lies behind
    // it.
    AddSquare(-20, 2, 20, 0xFF000080);
    m_Viewpoint->Set({0, -100, 100}, {0, 1, -1}, {0, 1, 1});
    m_Viewpoint->GetHighlightRepList().Append(m_Root.Get());
    for (const auto& [name, adjust] : cases) {
        m_Adjust = [&](KelSupport& support) {
            // Added before the case's own function, which may replace the whole view mode, as the
            // one with hidden lines does.
            support.m_Settings.m_ViewMode |= eKelViewEdges;
            adjust(support);
        };
        std::array<std::vector<uint8_t>, 2> pictures;
        for (const bool isMapped : {false, true}) {
            // Starts from new data, so that neither the mirror of an earlier case nor the grading
            // of an earlier picture remains.
            m_Environment.m_Data.emplace();
            if (isMapped) {
                // With its default values the grading maps a colour to itself but is still
                // switched on, so the pair of pictures shows whether the mapping as such alters
                // anything.
                m_Environment.m_Data->m_Effects.m_ColorGrading = KelRurColorGradingSMHData();
            }
            Draw(true);
            pictures[isMapped].assign(m_Image.GetPixels(), m_Image.GetPixels() + 3 * kSide * kSide);
        }
        // All 3 * 64 * 64 = 12288 bytes have to agree, with no tolerance.
        EXPECT_EQ(pictures[0], pictures[1]) << name;
    }
    m_Viewpoint->GetHighlightRepList().Clear();
}

// The eye looks down at 45 degrees: a height of 14 is 10 pixels, up in the picture and down in the ground.
TEST_F(EnvironmentTest, AGroundMirrorsThePartsOnIt) {
    KelRurPlaneEnvExtendedData& ground = ShowMirror();
    AddSquare(-28, 0, 14, 0xFF0000FF);
    // Stands on the red one, so that the order turns around in the ground: red down to -10, then
    // blue down to -20.
    AddSquare(-28, 14, 14, 0x0000FFFF);
    AddSquare(10, -14, 14, 0x00FF00FF);  // below the ground
    AddSquare(-10, -2, 4, 0x00FF00FF);   // partly
    m_Root->AddChild(KelReference<Label>::Adopt(new Label).Get());
    const Color grey = {100, 100, 100};
    // The bits of i are three independent choices. For i = 6 the scene isn't retained, the filter
    // is on and the eye is at a height of 100.
    for (int i = 0; i < 8; ++i) {
        const bool isRetained = (i & 1) != 0;
        ground.m_FireflyFilter = i >> 1 & 1;
        const double height = (i & 4) != 0 ? 100 : -100;  // parallel sight doesn't begin at the eye
        // Both places lie on one line of sight: (0, -100, 100) plus 200 times (0, 1, -1) is (0,
        // 100, -100). Parallel sight has to give the same picture from either, even from below the
        // ground.
        m_Viewpoint->Set({0, -height, height}, {0, 1, -1}, {0, 1, 1});
        SCOPED_TRACE(i);
        Draw(isRetained);
        EXPECT_EQ(Get(-20, 5), (Color{255, 0, 0}));
        EXPECT_LE(GetGreatestDifference(Get(-20, -5), {177, 50, 50}), 2);
        EXPECT_LE(GetGreatestDifference(Get(-20, -15), {50, 50, 177}), 2);
        // The image of the green part under the ground would appear here if that part were
        // mirrored upward.
        EXPECT_LE(GetGreatestDifference(Get(17, 5), grey), 2) << "what lies below it";
        for (const int y : {-1, 0}) {
            // The green part has no red and its image has 50, while an outline would have 255.
            // More than the ground's 100 would thus be a line where the part is cut at height 0.
            EXPECT_LE(Get(-8, y)[0], grey[0]) << "no section ends at the ground";
        }
        EXPECT_EQ(Get(-4, 14), (Color{255, 255, 255})) << "the label";
        EXPECT_EQ(Get(20, 14), (Color{255, 255, 255})) << "the marker";
        // At a height of 20 the label and the marker are 14 pixels up, so their images would be 14
        // pixels down.
        for (const int x : {-4, 20}) {
            EXPECT_LE(GetGreatestDifference(Get(x, -14), grey), 2) << "neither has an image";
        }
    }
}

TEST_F(EnvironmentTest, AGroundMirrorsSectionsAndGlassInTheirColours) {
    KelRurPlaneEnvExtendedData& ground = ShowMirror();
    ground.m_MirrorCoefficient = 1;
    ground.m_TextureType = KelRurPlaneEnvExtendedData::eFacticeCatcher;
    ground.m_FacticeCatcherData.m_Mirror = 1;
    AddSquare(-28, 0, 28, 0x0000FFFF);
    AddSquare(2, 0, 14, 0xFF000080);
    m_Viewpoint->Set({0, -100, 100}, {0, 1, -1}, {0, 1, 1});
    // Leaves the blue square from -20 to 0 and doesn't touch the glass, which begins at 2.
    m_Adjust = [](KelSupport& support) { Cut(support, -20); };
    for (const bool isRetained : {true, false}) {
        Draw(isRetained);
        EXPECT_LE(GetGreatestDifference(Get(-10, -5), {0, 0, 255}), 2) << "the section";
        EXPECT_LE(GetGreatestDifference(Get(-20, -5), {255, 0, 0}), 2) << "its outline";
        // The two faces of the square each cover the background of 240 with 128 / 255: green is
        // 240 * 0.498 * 0.498 = 60, and red is 255 - 15 * 0.248 = 251.
        EXPECT_LE(GetGreatestDifference(Get(8, -5), {251, 60, 60}), 2) << "glass";
    }
}

TEST_F(EnvironmentTest, AGroundMirrorsTheSurroundingsButNotWhatStandsStillBehindTheScene) {
    // Covers the whole picture with red. If it were mirrored, the ground would be (177, 50, 50)
    // and not plain grey.
    const auto sheet = MakeSheet(-kSide);
    m_Adjust = [&](KelSupport& support) { support.AddViewpoint(sheet.Get()); };
    ShowMirror();
    // Has an alpha of 0, so the scene has a part but nothing of it is seen.
    AddSquare(0, 0, 1, 0);
    m_Viewpoint->Set({0, -100, 100}, {0, 1, -1}, {0, 1, 1});
    const PictureFiles files;
    KelRurBackgroundEnvExtendedData picture;
    picture.m_Type = KelRurBackgroundEnvExtendedData::eTextured2D;
    picture.m_Textured2D.m_File = files.Write("red.tiff", PictureFiles::MakeTIFF(1, 1, {255, 0, 0})).c_str();
    KelRurBackgroundEnvExtendedData green;
    green.m_Color.m_Green = 255;
    for (const bool isRetained : {true, false}) {
        // Takes away the backgrounds that the pass before has left.
        m_Environment.m_Data->m_Backgrounds = {};
        Draw(isRetained);
        EXPECT_LE(GetGreatestDifference(Get(10, -5), {100, 100, 100}), 2) << "the sheet";
        m_Environment.m_Data->m_Backgrounds = {green, picture};
        Draw(isRetained);
        EXPECT_LE(GetGreatestDifference(Get(10, -5), {50, 177, 50}), 2) << "the colour, not the picture";
    }
}
