// What is seen behind the scene: in both projections and both ways of drawing, whole and in tiles.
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

#include <cstdlib>
#include <functional>
#include <string>

#include "PictureFiles.h"
#include "PictureRows.h"

namespace {

using Background = KelRurBackgroundEnvExtendedData;

// Even, so that a tile is exactly half of it: 4 pixels a side, beginning at pixel 0 or 4 in each
// direction.
constexpr int kSide = 8;

// The host stands before a white square and looks along y; z points up.
class BackgroundsTest : public testing::Test {
protected:
    struct View {
        KelMathDirection m_Sight = {0, 1, 0};
        uint32_t m_Projection = eKelProjectionConic;
        uint32_t m_Mode = Driver_RetainScene;
        bool m_IsTiled = false;
    };

    BackgroundsTest() {
        setenv("KelInstallPath", ONDIX_SAMPLE_INSTALLATION, 1);
        Driver_InitializeRenderEngine();
        // The square spans -2 to 2 in x and z at y = 9, so seen from the origin it covers the
        // middle of the picture and leaves the corners to the background. _Draw checks both
        // places.
        m_Part->m_Vertices.Set(KelVizVertexBuffer::ePositions, {-2, 9, -2, 2, 9, -2, 2, 9, 2, -2, 9, 2});
        m_Part->m_Triangles = std::vector<uint16_t>{0, 1, 2, 0, 2, 3};
        auto& look = RurSGOccurrenceHook::Of(*m_Part).Edit<RurSGAttributesFeature>();
        look.m_AttributesA = vGfxAttrib::eSurface | vGfxAttrib::eOwnColor;
        look.m_AttributesB = 0xFFFFFFFF;
    }

    // The colours in the corners, the upper ones first. A tile is a quarter of the picture.
    std::string Look(const View& view) {
        std::string colors;
        // Upper left, upper right, lower left, lower right, as y = 1 is the upper half. Each
        // corner gets a support and a drawing of its own, even when the picture is whole.
        for (const auto& [x, y] : {std::pair(0, 1), {1, 1}, {0, 0}, {1, 0}}) {
            colors += _Draw(view, x, y, view.m_IsTiled ? kSide / 2 : kSide);
        }
        return colors;
    }

    // A later entry lies in front of the earlier ones. The cases fill the returned entry before
    // they add another, so no reference has to outlast a growth of the list.
    Background& Add(uint32_t type) {
        Background& background = m_Environment.m_Data->m_Backgrounds.emplace_back();
        background.m_Type = type;
        return background;
    }
    // Two pixels above two others.
    KelString WritePicture(const std::string& name, const PictureFiles::Bytes& pixels) const {
        // Takes 12 bytes, three for each pixel, the upper row first. The name must differ between
        // pictures that are in use together, as it becomes the file name.
        return m_Files.Write(name + ".tiff", PictureFiles::MakeTIFF(2, 2, pixels)).c_str();
    }

    // Runs on each new support after the fixed settings, so it can overwrite them. It stays set
    // from one case to the next, because clearing the backgrounds doesn't reset it.
    std::function<void(KelSupport&)> m_Adjust = [](KelSupport&) {};
    KelRurInfiniteEnvironment m_Environment;
    const PictureFiles m_Files;

private:
    // The corner (x, y) of the picture, of which only a part is drawn.
    char _Draw(const View& view, int x, int y, int size) {
        KelColorMap colors;
        KelSupport model(size, size, nullptr);
        model.m_Settings.m_ViewMode = eKelViewShading | eKelViewMaterials;
        model.m_Settings.m_ColorMap = &colors;
        model.m_Settings.m_GlobalAmbientLight = {1, 1, 1};
        // Black is none of the colours that the cases expect in a corner.
        model.m_Settings.m_BackgroundColor = {0, 0, 0, 1};
        model.m_Settings.m_DefaultMaterialProperties = {1, 0, 1};
        // The settings above go into the model first, since the support is made from it. Those
        // below are set on the support itself.
        const auto support =
            KelReference<KelSupport>::Adopt(Driver_CreateSupport(&model, nullptr, 0, view.m_Mode));
        l_KelSupportSettings& settings = support->GetLetter()->m_Settings;
        settings.m_Environment = &m_Environment;
        settings.m_ViewerType = eKelViewerEnvironment;
        settings.m_SubSupport = view.m_IsTiled;
        // How far the second tile is shifted: 8 - 4 = 4 for tiles, 0 for the whole picture. The
        // tile (1, 0) thus gets the rectangle {4, 0, 4, 4}, and the whole picture {0, 0, 8, 8} for
        // each corner.
        const int rest = kSide - size;
        settings.m_SubSupportRectangle = {static_cast<float>(x * rest), static_cast<float>(y * rest),
                                          static_cast<float>(size), static_cast<float>(size)};
        m_Adjust(*support);
        const auto viewpoint = KelReference<Kel3DViewpoint>::Adopt(new Kel3DViewpoint);
        viewpoint->SetMain3DViewpoint(1);
        viewpoint->SetProjectionType(view.m_Projection);
        viewpoint->SetFieldAngle(45);
        viewpoint->SetFocusDistance(9);
        // The viewport keeps the size of the whole picture for a tile too; only the rectangle
        // above tells which part is drawn.
        viewpoint->SetGLViewport(0, 0, kSide, kSide);
        // The upward direction must not be parallel to the sight. For the sight {0, 0, 1} it is
        // therefore y instead of z.
        viewpoint->Set({}, view.m_Sight,
                       view.m_Sight.z == 0 ? KelMathDirection(0, 0, 1) : KelMathDirection(0, 1, 0));
        viewpoint->AddRootRep(m_Part.Get());
        support->AddViewpoint(viewpoint.Get());
        support->Draw();
        const auto image = KelReference<KelPixelImage>::Adopt(support->CapturePixelImage(
            0, 0, static_cast<uint32_t>(size), static_cast<uint32_t>(size), nullptr, 0));
        // Takes a place in the whole picture and finds it in the part that was drawn. In the tile
        // (1, 1) the pixel (7, 7) becomes (3, 3), which is number 3 * 4 + 3 = 15.
        const auto getPixel = [&](int column, int row) {
            return image->GetPixels() +
                   ((row - y * rest) * size + column - x * rest) * static_cast<int>(image->GetPixelSize());
        };
        // With x or y added this gives 3 or 4, the pixels next to the centre, so each tile is
        // asked for one that it contains.
        constexpr int kMiddle = kSide / 2 - 1;
        // Only the sight along y has the square before it; to the right and upwards there is
        // nothing but background.
        if (view.m_Sight.y > 0) {
            EXPECT_EQ(GetColorLetter(getPixel(kMiddle + x, kMiddle + y)), 'W') << "the part lies before it";
        }
        const uint8_t* const corner = getPixel(x * (kSide - 1), y * (kSide - 1));
        EXPECT_EQ(corner[3], 0) << "the alpha where there is only a background";
        return GetColorLetter(corner);
    }

    const KelReference<KelSurfacicRep> m_Part = KelReference<KelSurfacicRep>::Adopt(new KelSurfacicRep);
};

TEST_F(BackgroundsTest, AreSeenBehindTheSceneInEachView) {
    constexpr KelMathDirection kAhead = {0, 1, 0};
    constexpr KelMathDirection kRight = {1, 0, 0};
    constexpr KelMathDirection kUp = {0, 0, 1};
    // In the order of m_Faces, with the direction as the file name. Looking along y must show the
    // fifth, yellow, and looking along x the first, red.
    const std::vector<std::pair<const char*, KelRurColor>> sides = {
        {"x", {255, 0, 0, 255}},    {"-x", {0, 255, 255, 255}}, {"up", {0, 0, 255, 255}},
        {"down", {0, 255, 0, 255}}, {"y", {255, 255, 0, 255}},  {"-y", {255, 0, 255, 255}}};
    // The order matters: a case whose name doesn't begin with "a " is drawn with the backgrounds
    // of the one before it.
    const struct {
        const char* m_Name;
        std::function<void()> m_Add;
        KelMathDirection m_Sight;
        const char* m_Corners;
    } cases[] = {
        {"a colour",
         [&] {
             Add(Background::eUniform).m_Color = {255, 0, 0, 255};
         },
         kAhead, "RRRR"},
        {"a sky",
         [&] {
             KelRurSkyEnvData& sky = Add(Background::eSky).m_Sky;
             sky = {.m_SkyRatio = 10, .m_TopColor = {0, 0, 255, 255}, .m_BottomColor = {0, 255, 0, 255}};
         },
         kAhead, "BBGG"},
        {"the same from below", [] {}, kUp, "BBBB"},
        {"a cube, whose lower pixels are red",
         [&] {
             auto& faces = Add(Background::eCubeMap).m_Textured.m_Faces;
             for (size_t i = 0; i < faces.size(); ++i) {
                 const auto& [name, color] = sides[i];
                 // The upper two pixels have the colour of the side and the lower two are red,
                 // which shows whether a face stands upright: "YYRR" ahead. The right side is red
                 // itself, hence "RRRR".
                 faces[i] = WritePicture(name, {color.m_Red, color.m_Green, color.m_Blue, color.m_Red,
                                                color.m_Green, color.m_Blue, 255, 0, 0, 255, 0, 0});
             }
         },
         kAhead, "YYRR"},
        {"its right side", [] {}, kRight, "RRRR"},
        {"a picture",
         [&] {
             Add(Background::eTextured2D).m_Textured2D.m_File =
                 WritePicture("picture", {255, 0, 0, 0, 255, 0, 0, 0, 255, 255, 255, 0});
         },
         kAhead, "RGBY"},
        {"a colour behind a cube that is missing",
         [&] {
             // The faces name no file that was written, so the colour added first must still be
             // seen through the cube.
             Add(Background::eUniform).m_Color = {255, 0, 0, 255};
             Add(Background::eCubeMap).m_Textured.m_Faces.fill("missing");
         },
         kAhead, "RRRR"},
        {"a graduated one, paler below",
         [&] {
             // Must stay in the last case, or those after it would be graduated too. The
             // backgrounds are empty here, so the colour comes from the settings: 0.4 red,
             // expected dark above and brighter below.
             m_Adjust = [](KelSupport& support) {
                 support.m_Settings.m_BackgroundColor = {0.4f, 0, 0, 1};
                 support.GetLetter()->m_Settings.m_GraduatedBackground = true;
             };
         },
         kAhead, "rrRR"},
    };
    for (const auto& [name, add, sight, corners] : cases) {
        if (std::string(name).starts_with("a ")) {
            m_Environment.m_Data->m_Backgrounds.clear();
        }
        add();
        // Each case is looked at in eight ways, two projections by two modes by two tilings, and
        // all must give the same letters.
        for (const uint32_t projection : {0u, uint32_t{eKelProjectionConic}}) {
            for (const uint32_t mode : {0u, Driver_RetainScene}) {
                for (const bool isTiled : {false, true}) {
                    EXPECT_EQ(Look({sight, projection, mode, isTiled}), corners)
                        << name << ", projection " << projection << ", mode " << mode << ", tiled "
                        << isTiled;
                }
            }
        }
    }
}

}  // namespace
