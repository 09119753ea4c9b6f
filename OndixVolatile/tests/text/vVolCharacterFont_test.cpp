/*
 * Tests a font object that keeps the same sizes for each style, grows on request and gives out
 * texture fonts whose glyphs lie in an atlas. Font indices run through the sizes of one style
 * before the next, so adding a size moves the indices behind it. The later tests check that the
 * controller owns such a font, and that the manager picks an atlas by format and face, reuses its
 * fonts and refuses to destroy one that is still referenced.
 */
#include "text/vVolCharacterFont.h"

#include <Arbor/KelFreeTypeFace.h>
#include <Arbor/KelFreeTypeTextGP.h>
#include <Arbor/KelSupport.h>
#include <Bedrock/KelFatalError.h>
#include <OndixBase/vVolController.h>
#include <gtest/gtest.h>

#include <cmath>
#include <string>

namespace {

KelReference<vVolCharacterFont> MakeFont(std::vector<int> heights) {
    // The sizes come from a static list, which must be set before the font is constructed.
    KelCharacterFont::s_InitialHeights = std::move(heights);
    return KelReference<vVolCharacterFont>::Adopt(new vVolCharacterFont);
}

TEST(vVolCharacterFont, SharesSizesThatAreNearEnough) {
    const auto font = MakeFont({12});
    // 13.5 is 1.5 above 12 and shares it, as 21.9 shares 20, but 14.5 is 2.5 above 12 and gets a
    // size of its own, kept as 14. A request for 3 adds nothing and gets the smallest.
    EXPECT_EQ(font->CreateFontIndex(3), 0);
    EXPECT_EQ(font->CreateFontIndex(13.5f), 0);
    EXPECT_EQ(font->CreateFontIndex(20), 1);
    EXPECT_EQ(font->CreateFontIndex(14.5f), 1) << "between the two";
    // The size added in between took index 1 and moved 20 to 2, so an index from before a growth
    // may now mean another size.
    EXPECT_EQ(font->CreateFontIndex(21.9f), 2);
    ASSERT_EQ(font->GetSizeCount(), 3);
    for (int style = 0; style < KelCharacterFont::kStyleCount; ++style) {
        EXPECT_EQ(font->GetFontHeight(3 * style), 12);
        EXPECT_EQ(font->GetFontHeight(3 * style + 1), 14);
        EXPECT_EQ(font->GetFontHeight(3 * style + 2), 20);
    }
}

TEST(vVolCharacterFont, KeepsItsSizesWhenItCantGrow) {
    const auto font = MakeFont({12});
    // None of these fits an int height, and converting them would be undefined, so they must be
    // turned away first.
    for (const float height : {NAN, INFINITY, 1e30f}) {
        EXPECT_EQ(font->CreateFontIndex(height), -1);
    }
    // This setting outlives the test's font, so it is turned back on below. A failed growth must
    // leave the sizes as they were.
    SetSystemMetricsAvailable(false);
    EXPECT_EQ(font->CreateFontIndex(40), -1);
    EXPECT_EQ(font->GetSizeCount(), 1);
    SetSystemMetricsAvailable(true);
    EXPECT_EQ(font->CreateFontIndex(40), 1);
}

TEST(vVolCharacterFont, TextureFontsFollowTheGrid) {
    const auto font = MakeFont({12, 20});
    // Two sizes in five styles give indices 0 to 9, so 10 is the first one outside.
    ASSERT_NE(font->TextureFont(9), nullptr);
    EXPECT_EQ(font->GetTextureFont(10), nullptr);
    EXPECT_EQ(font->TextureFont(0)->GetAtlas(), font->TextureFont(9)->GetAtlas());
    font->GenerateChar("Text");
    // 16 goes between 12 and 20. There are now 15 fonts, up to index 14, and index 1, which stood
    // for 20, must have a face of size 16.
    ASSERT_EQ(font->CreateFontIndex(16), 1);
    ASSERT_NE(font->TextureFont(14), nullptr);
    KelFreeType::GlobalMetrics metrics;
    ASSERT_EQ(font->TextureFont(1)->GetFace()->GetGlobalMetrics(metrics), S_OK);
    EXPECT_EQ(metrics.m_Size, 16);

    const auto copy = KelReference<vVolCharacterFont>::Adopt(new vVolCharacterFont(*font));
    EXPECT_NE(copy->TextureFont(1), font->TextureFont(1));
    EXPECT_NE(copy->GetTextureFontManager(), font->GetTextureFontManager());
}

TEST(vVolCharacterFont, LettersLieApartInTheAtlas) {
    const auto font = MakeFont({12});
    vVolTextureFont& letters = *font->TextureFont(0);
    ASSERT_EQ(letters.CacheString("HI"), S_OK);
    const vTextureFont::Image left = *letters.FindImage('H');
    // Elements 0 and 2 are the left and right edges, and strictly greater asks for a gap between
    // the glyphs.
    EXPECT_GT(letters.FindImage('I')->m_UV[0], left.m_UV[2]);
}

TEST(vVolCharacterFont, BelongsToTheController) {
    vVolController::CreateInstance();
    KelCharacterFont* const font = vVolController::GetInstance()->GetCharacterFont();
    ASSERT_TRUE(font && font->IsAKindOf("vVolCharacterFont"));
    EXPECT_EQ(vVolController::GetInstance()->GetCharacterFont(), font);
    // This is a second, plain pointer to the controller's font. It must be cleared along with the
    // controller, or it would dangle.
    KelSupport::_kelfont = font;
    vVolController::DestroyInstance();
    EXPECT_EQ(KelSupport::_kelfont, nullptr);
}

TEST(vVolTextureFontManager, ChoosesTheAtlasByTheFormat) {
    using Manager = vVolTextureFontManager;
    // A hint of 1 or 2 decides alone, whatever the render mode. With hint 0 the mode decides: 2
    // gives gamma, 32 subpixel, and 0 or 512 the default.
    constexpr struct {
        uint32_t hint, renderMode, kind;
    } kCases[] = {
        {0, 0, Manager::eDefault}, {0, 2, Manager::eGamma},    {0, 32, Manager::eSubpixel},
        {1, 2, Manager::eColor},   {2, 32, Manager::eOutline}, {0, 512, Manager::eDefault},
        {1, 0, Manager::eColor},   {2, 0, Manager::eOutline},
    };
    Manager manager;
    EXPECT_EQ(manager.GetRenderingResource(nullptr).m_Font, nullptr);
    for (const auto& c : kCases) {
        KelFreeTypeFace face("DejaVu Sans", 400, 0, c.renderMode, 20);
        KelFreeTypeTextFormat format;
        format.m_FormatHint = c.hint;
        format.SetFace(&face);
        const auto resource = manager.GetRenderingResource(&format);
        EXPECT_EQ(resource.m_Kind, c.kind) << c.hint << ' ' << c.renderMode;
        ASSERT_NE(resource.m_Font, nullptr);
        EXPECT_EQ(resource.m_Font->GetAtlas(), resource.m_Atlas);

        // The same font again, with the face that is there now.
        KelFreeTypeFace second("DejaVu Sans", 400, 0, c.renderMode, 20);
        // The second face has the same arguments but is another object, so the cached font can't
        // be looked up by the face's address.
        format.SetFace(&second);
        EXPECT_EQ(manager.GetRenderingResource(&format).m_Font, resource.m_Font);
        EXPECT_EQ(resource.m_Font->GetFace(), &second);
    }
}

TEST(vVolTextureFontManager, StopsWhenAFontIsStillHeld) {
    KelSetFatalErrorHandler([](const char* text) { throw std::string(text); });
    KelFreeTypeFace face("DejaVu Sans", 400, 0, 2, 20);
    KelFreeTypeTextFormat format;
    format.SetFace(&face);
    vVolTextureFontManager manager;
    // Declared after the manager, so it is released first when the test ends.
    const KelReference<vVolTextureFont> held(manager.GetRenderingResource(&format).m_Font);
    try {
        manager.DestroyFonts();
        FAIL();
    } catch (const std::string& text) {
        EXPECT_EQ(text, "AssertionFailed:ref == 0");
    }
}

}  // namespace
