/*
 * Measures glyphs, text and a distance transform with real fonts, so DejaVu Sans and DejaVu Sans
 * Mono must be installed. Many expected values are relations between two measurements, such as
 * twice the height or three times the width, with a few pixels of tolerance for rounding. The
 * character font tests choose size, style and rasterizer through static members, which outlive the
 * test that sets them.
 */
#include <Arbor/KelCharacterFont.h>
#include <Arbor/KelFreeTypeFace.h>
#include <Bedrock/KelReports.h>
#include <gtest/gtest.h>
#include <sys/resource.h>

#include <algorithm>
#include <fstream>
#include <memory>
#include <string>
#include <vector>

namespace {

std::unique_ptr<KelFreeTypeFace> MakeFace(uint32_t renderMode = 0, const char* family = "DejaVu Sans",
                                          uint32_t pixelSize = 24) {
    return std::make_unique<KelFreeTypeFace>(family, 400, KelFreeTypeFace::eRegular, renderMode, pixelSize);
}

}  // namespace

TEST(KelFreeTypeFace, GivesBitmapsOfTheSizeItTells) {
    const auto face = MakeFace();
    KelFreeType::ImageMetrics metrics;
    ASSERT_EQ(face->GetGlyphMetrics('L', metrics), S_OK);
    EXPECT_EQ(metrics.m_TopBearing, static_cast<int32_t>(metrics.m_Height));  // stands on the line
    // One byte more than the bitmap needs, filled with 77. The first call tells a size one byte
    // too small and must fail before it writes; the second leaves the spare last byte as it was.
    std::vector<uint8_t> bitmap(metrics.m_Width * metrics.m_Height + 1, 77);
    EXPECT_LT(face->GetBitmap('L', bitmap.data(), bitmap.size() - 2), 0);
    EXPECT_EQ(bitmap[0], 77);
    ASSERT_EQ(face->GetBitmap('L', bitmap.data(), bitmap.size()), S_OK);
    EXPECT_EQ(bitmap.back(), 77);
    // The foot of the letter comes first.
    const size_t middle = metrics.m_Width / 2 + 1;
    // Second row from the foot, right of the stem: the bar of the L is there, while the same
    // column in the top row is empty.
    EXPECT_GT(bitmap[metrics.m_Width + middle], 200);
    EXPECT_EQ(bitmap[(metrics.m_Height - 1) * metrics.m_Width + middle], 0);
}

TEST(KelFreeTypeFace, HasAGlyphForEveryCharacter) {
    const auto face = MakeFace();
    for (const uint16_t code : {0xE123, 0xFFFF, 0x09, 0x0A, 0x00, 0x85}) {
        KelFreeType::ImageMetrics metrics;
        EXPECT_EQ(face->GetGlyphMetrics(code, metrics), S_OK) << code;
        // The codes up to 0xFF here draw nothing but still move the pen; 0xE123 and 0xFFFF have a
        // visible sign.
        EXPECT_EQ(metrics.m_Width > 0, code > 0xFF) << code;
        EXPECT_GT(face->GetAdvance(code), 0) << code;
    }
}

TEST(KelFreeTypeFace, OtherFontsStandIn) {
    const auto sans = MakeFace(), mono = MakeFace(0, "DejaVu Sans Mono"), missing = MakeFace(0, "Missing");
    // The advance of the box that a missing character gets; in a font of one width, 'i' has the
    // same.
    const int32_t box = mono->GetAdvance(0xFFFF);
    EXPECT_EQ(mono->GetAdvance('i'), box);
    EXPECT_EQ(mono->GetAdvance(0x2101), sans->GetAdvance(0x2101)) << "only DejaVu Sans has it";
    EXPECT_NE(mono->GetAdvance(0x2101), box);
    EXPECT_EQ(mono->GetAdvance(0xF400), box) << "means another sign in each font";
    EXPECT_EQ(missing->GetAdvance('i'), sans->GetAdvance('i'));
    const auto reports = KelReports::GetAll();
    EXPECT_EQ(std::count_if(reports.begin(), reports.end(),
                            [](const KelReport& report) {
                                return report.text.find("named Missing") != std::string::npos;
                            }),
              1);
}

TEST(KelFreeTypeFace, IsThereAsSoonAsItsFileCanBeOpened) {
    rlimit limit;
    ASSERT_EQ(getrlimit(RLIMIT_NOFILE, &limit), 0);
    // Only the soft limit drops to 0, so the process may raise it again. EXPECT below, not ASSERT,
    // lets the test reach the line that does.
    const rlimit none = {0, limit.rlim_max};
    setrlimit(RLIMIT_NOFILE, &none);
    const auto face = MakeFace();
    KelFreeType::GlobalMetrics metrics;
    EXPECT_LT(face->GetGlobalMetrics(metrics), 0);
    setrlimit(RLIMIT_NOFILE, &limit);
    EXPECT_EQ(face->GetGlobalMetrics(metrics), S_OK);
}

TEST(KelFreeTypeFace, AllSizesShareTheOpenFont) {
    const auto countMaps = [] {
        std::ifstream maps("/proc/self/maps");
        int count = 0;
        for (std::string line; std::getline(maps, line);) {
            count += line.ends_with("/DejaVuSans.ttf") ? 1 : 0;
        }
        return count;
    };
    {
        const auto small = MakeFace(), large = MakeFace(0, "DejaVu Sans", 48);
        // The second round asks the small face after the large one, so a size left behind in the
        // shared font would show.
        for (int i = 0; i < 2; ++i) {
            KelFreeType::ImageMetrics smallMetrics, largeMetrics;
            ASSERT_EQ(small->GetGlyphMetrics('H', smallMetrics), S_OK);
            ASSERT_EQ(large->GetGlyphMetrics('H', largeMetrics), S_OK);
            EXPECT_NEAR(largeMetrics.m_Height, smallMetrics.m_Height * 2, 1);
        }
        EXPECT_EQ(countMaps(), 1);
    }
    EXPECT_EQ(countMaps(), 0);
}

TEST(KelFreeTypeFace, SubpixelsAndStrokesWidenGlyphs) {
    KelFreeType::ImageMetrics plain, subpixel, stroked;
    const auto face = MakeFace(), fine = MakeFace(32);
    face->GetGlyphMetrics('O', plain);
    fine->GetGlyphMetrics('O', subpixel);
    // Three subpixels a pixel across, none down. Below, a stroke of radius 2 adds 2 pixels on
    // either side, so 4.
    EXPECT_NEAR(subpixel.m_Width, plain.m_Width * 3, 3);
    EXPECT_EQ(subpixel.m_Height, plain.m_Height);
    const std::unique_ptr<KelFreeTypeFace> outline(face->Clone());
    outline->SetStrokeRadius(2);
    outline->GetGlyphMetrics('O', stroked);
    EXPECT_NEAR(stroked.m_Width, plain.m_Width + 4, 1);
}

TEST(KelFreeTypePen, StandsWhereEachCharacterBegins) {
    const auto face = MakeFace();
    const KelUnicodeString text("ab");
    KelFreeTypePen pen(face.get(), text);
    pen.Next(0);
    EXPECT_EQ(pen.X(), 0);
    // The first Next stops at the first character; the second moves on by the advance of 'a'.
    pen.Next(0);
    EXPECT_EQ(pen.X(), face->GetAdvance('a'));
    EXPECT_GT(pen.X(), 0);
}

TEST(KelFreeTypeDistanceTransform, CrossesTheMiddleAtTheOutline) {
    // A half plane, transformed in place.
    std::vector<uint8_t> image;
    for (int i = 0; i < 8 * 4; ++i) {
        image.push_back(i % 8 >= 4 ? 255 : 0);
    }
    KelFreeTypeDistanceTransform transform;
    transform.SetScale(16.0);
    transform.Apply(image.data(), 8, 4, image.data());
    // The outline lies between columns 3 and 4, half a pixel from either centre: 128 - 0.5 * 16 =
    // 120 and 128 + 8 = 136. Column 0 is 3.5 pixels away: 128 - 56 = 72.
    EXPECT_EQ((std::vector<uint8_t>(image.begin() + 8, image.begin() + 16)),
              (std::vector<uint8_t>{72, 88, 104, 120, 136, 152, 168, 184}));
}

TEST(KelCharacterFont, ChoosesTheLargestFontThatFits) {
    KelCharacterFont::s_InitialHeights = {8, 12, 20};
    const KelCharacterFont font;
    // The index is style * 3 heights + the place of the largest height that fits, so 12 in style 2
    // gives 2 * 3 + 1 = 7. 11.9999 counts as 12, and size 0 gives index 1. A size below the
    // smallest height gives 0, in style 2 too.
    const struct {
        float size;
        int style;
        int index;
    } cases[] = {{5, 0, 0},   {8, 0, 0}, {12, 0, 1}, {11.9999f, 0, 1}, {19.9f, 0, 1},
                 {500, 0, 2}, {0, 0, 1}, {12, 2, 7}, {5, 2, 0}};
    for (const auto& c : cases) {
        KelCharacterFont::_currentFont = c.style;
        EXPECT_EQ(font.GetFontIndex(c.size), c.index) << c.size << " in style " << c.style;
    }
}

TEST(KelCharacterFont, MeasuresText) {
    const KelCharacterFont font;
    for (const bool freeType : {true, false}) {
        KelCharacterFont::_sUseFreeType = freeType;
        const int small = font.GetFontIndex(12), large = font.GetFontIndex(48);
        int width, height, descent, largeWidth, largeHeight, largeDescent;
        font.GetStringSize("Motor", width, height, descent, small);
        font.GetStringSize("Motor", largeWidth, largeHeight, largeDescent, large);
        EXPECT_GT(descent, 0);
        EXPECT_GE(height, 12);
        EXPECT_NEAR(largeWidth, width * 4, 6);
        EXPECT_NEAR(largeHeight, height * 4, 6);
        font.GetStringSize("Motor", width, height, descent, 5000);
        EXPECT_EQ(width, 0);
    }
    // As large in print as on a screen
    for (float size = 12; size <= 1500; ++size) {
        // The heights may not lie too far apart: for a size of 100 the chosen font must be higher
        // than 85.
        EXPECT_GT(static_cast<float>(font.GetFontHeight(font.GetFontIndex(size))), 0.85f * size) << size;
    }
}
