/*
 * Follows text from characters to drawable quads: a face renders glyphs, a font packs them into an
 * atlas and keeps an image record for each, and tessellation turns a string into positions,
 * texture coordinates and indices, or into a triangle strip in a renderer's buffer. Records hold
 * only for the atlas generation they were packed in, so a text must be cached again once the atlas
 * has grown or started anew. Several tests compare the atlas's texels with what the face renders
 * directly. Fonts take raw pointers to their faces, which are therefore declared first and
 * destroyed last.
 */
#include <Arbor/l_KelVisuVIDBuffer.h>
#include <Arbor/l_KelVisuVIDDirectRenderer.h>
#include <OndixBase/vTextureFont.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdlib>
#include <numeric>

#include "Reports.h"
#include "textures/vNETextureFactory.h"

namespace {

// Splits a pixel into three along both axes, so positions are a third of the sizes in texels.
constexpr uint32_t kAllSubpixels =
    KelFreeTypeFace::eHorizontalSubpixels | KelFreeTypeFace::eVerticalSubpixels;

std::unique_ptr<KelFreeTypeFace> MakeFace(uint32_t pixelSize = 20, uint32_t renderMode = 0) {
    return std::make_unique<KelFreeTypeFace>("DejaVu Sans", 400, KelFreeTypeFace::eRegular, renderMode,
                                             pixelSize);
}

// Both ends are included. The last character must lie below the greatest char, or c wraps round
// and the loop doesn't end; '~' is 126.
std::string MakeAlphabet(char first, char last) {
    std::string text;
    for (char c = first; c <= last; ++c) {
        text += c;
    }
    return text;
}

// A part of the atlas, bottom row first.
std::vector<uint8_t> ReadAtlas(const vTextureAtlas& atlas, const vTextureFont::Image& image) {
    // The fraction times the side can come out just below the whole number, so it is rounded; a
    // plain cast would then read one column too far left.
    const auto x = static_cast<size_t>(std::lround(image.m_UV[0] * atlas.Width()));
    const auto y = static_cast<size_t>(std::lround(image.m_UV[1] * atlas.Height()));
    const uint8_t* const pixels = atlas.Texture()->GetPixels();
    std::vector<uint8_t> result;
    for (size_t row = y; row < y + image.m_Height; ++row) {
        // Rows follow each other without gaps, one byte a texel.
        const uint8_t* const begin = pixels + row * static_cast<size_t>(atlas.Width()) + x;
        result.insert(result.end(), begin, begin + image.m_Width);
    }
    return result;
}

// The text must be cached in the current atlas generation, as the result of FindImage is
// dereferenced unchecked. The comparison is byte for byte, so a glyph shifted by one texel fails
// too.
void ExpectTheFacesGlyphs(vTextureFont& font, const KelUnicodeString& text) {
    for (int i = 0; i < text.GetLengthInChar(); ++i) {
        const vTextureFont::Image image = *font.FindImage(text[i].ConvertToUC2Bytes());
        std::vector<uint8_t> glyph(size_t{image.m_Width} * image.m_Height);
        font.GetFace()->GetBitmap(image.m_Code, glyph.data(), glyph.size());
        EXPECT_EQ(ReadAtlas(*font.GetAtlas(), image), glyph) << image.m_Code;
    }
}

TEST(vTextureFont, PacksEachGlyphOnce) {
    const auto face = MakeFace();
    vTextureFont font(nullptr, face.get());
    // An empty text has no glyph that could be missing.
    EXPECT_TRUE(font.Cached(""));
    EXPECT_FALSE(font.Cached("AB"));
    // Glyphs that aren't cached add nothing to the height; asking for it doesn't cache them.
    EXPECT_EQ(font.GetStringHeight("AB"), 0u);
    ASSERT_EQ(font.CacheString("AB"), S_OK);
    // Kept to show that the next call, which names A again, doesn't pack it a second time.
    const float left = font.FindImage('A')->m_UV[0];
    ASSERT_EQ(font.CacheString("BAB"), S_OK);
    EXPECT_TRUE(font.Cached("BA"));
    EXPECT_EQ(font.FindImage('A')->m_UV[0], left);
    EXPECT_EQ(font.GetStringHeight("AB"), font.FindImage('A')->m_Height);
    ExpectTheFacesGlyphs(font, "AB");

    ASSERT_EQ(font.GetAtlas()->Grow(), S_OK);
    // Growing discards the packed texels, so the font has to see its records as outdated and not
    // return old coordinates.
    EXPECT_FALSE(font.Cached("AB"));
    ASSERT_EQ(font.CacheString("AB"), S_OK);
    ExpectTheFacesGlyphs(font, "AB");
}

TEST(vTextureFont, ATextSurvivesThatTheAtlasStartsAnew) {
    const auto face = MakeFace(60);
    vTextureFont font(nullptr, face.get());
    ASSERT_EQ(font.CacheString(MakeAlphabet('a', 'z')), S_OK);
    const uint32_t generation = font.GetAtlas()->TextureID();

    // Fits only without the text before.
    const std::string second = MakeAlphabet('A', 'R');
    ASSERT_EQ(font.CacheString(second), S_OK);
    // One generation further at the same width: the lower-case letters were given up to make room.
    // Letters of the second text placed before the restart have to be packed again, which the
    // comparison below verifies.
    EXPECT_EQ(font.GetAtlas()->TextureID(), generation + 1);
    EXPECT_EQ(font.GetAtlas()->Width(), 256);
    EXPECT_TRUE(font.Cached(second));
    ExpectTheFacesGlyphs(font, second);

    // Fits only into a larger atlas.
    const std::string all = MakeAlphabet('!', '~');
    ASSERT_EQ(font.CacheString(all), S_OK);
    // These are 94 characters, '!' (33) to '~' (126), too many for 256 * 256 at this size even in
    // an empty atlas.
    EXPECT_EQ(font.GetAtlas()->Width(), 512);
    ExpectTheFacesGlyphs(font, all);
}

TEST(vTextureFont, SurvivesHostileTexts) {
    const auto face = MakeFace(8);
    vTextureFont font(nullptr, face.get());
    std::vector<float> positions;
    std::vector<float> uvs;
    std::vector<uint32_t> indices;
    // More characters than most fonts have.
    std::string everything;
    // Encodes each code point as UTF-8 in one, two or three bytes. 0x20AC for example gives 0xE0 |
    // 2, 0x80 | 2 and 0x80 | 0x2C, that is E2 82 AC. Shifts bind tighter than the bitwise or, so
    // no more brackets are needed. Code 0 becomes a real zero byte inside the string.
    for (int c = 0; c < 0x3000; ++c) {
        const std::string utf8 = c < 0x80    ? std::string{char(c)}
                                 : c < 0x800 ? std::string{char(0xC0 | c >> 6), char(0x80 | (c & 63))}
                                             : std::string{char(0xE0 | c >> 12), char(0x80 | (c >> 6 & 63)),
                                                           char(0x80 | (c & 63))};
        everything += utf8;
    }
    EXPECT_EQ(font.CacheString(everything), S_OK);
    EXPECT_TRUE(font.Cached(everything));

    // Places beyond what the fixed point of the pen holds.
    for (const float place : {1e30f, -1e30f, NAN, INFINITY}) {
        // The pen counts in 64ths of a pixel as an integer. Converting NaN or a value out of range
        // to an integer is undefined in C++, so such places have to be caught before the
        // conversion.
        font.TesselateStringWithStripsInBuffer("A", place, place, {}, false, positions, uvs, indices);
    }
    // Holds too if a call added no vertices at all; what matters is that no infinite or NaN
    // position gets out.
    EXPECT_TRUE(std::all_of(positions.begin(), positions.end(), [](float x) { return std::isfinite(x); }));
    EXPECT_EQ(font.GetOutlineFont(NAN), nullptr);
}

TEST(vTextureFont, LargeGlyphsNeedRoom) {
    // Wider, in subpixels, than an atlas may get: refused, and the others stay.
    const auto small = MakeFace(20);
    const auto huge = MakeFace(6000, KelFreeTypeFace::eHorizontalSubpixels);
    vTextureFont font(nullptr, small.get());
    ASSERT_EQ(font.CacheString("A"), S_OK);
    // Shares the small font's atlas, so a glyph that can't be packed could cost the small font its
    // own glyphs.
    vTextureFont hugeFont(font.GetAtlas(), huge.get());
    // With three subpixels to a pixel, a W of 5462 pixels already needs 16386 texels, more than
    // the 16384 an atlas may have.
    EXPECT_TRUE(FAILED(hugeFont.CacheString("W")));
    EXPECT_TRUE(font.Cached("A"));

    for (const uint32_t size : {400, 1600}) {
        const auto large = MakeFace(size);
        vTextureFont largeFont(nullptr, large.get());
        EXPECT_EQ(largeFont.CacheString("W"), S_OK);
        // The side doubles from 256 until the glyph fits: once for 400, three times for 1600.
        EXPECT_EQ(largeFont.GetAtlas()->Width(), size == 400 ? 512 : 2048);
    }
}

TEST(vTextureFont, WorksWithoutAFace) {
    vTextureFont font(nullptr, nullptr);
    // Outputs start at 1 so that the zeros below prove they are reset on failure too.
    int width = 1;
    int height = 1;
    EXPECT_EQ(font.GetStringSize("A", width, height), E_FAIL);
    EXPECT_EQ(width, 0);
    vITextureFont::Metrics metrics{1, 1};
    EXPECT_EQ(font.GetFontMetrics(metrics), E_FAIL);
    EXPECT_EQ(metrics.m_Height, 0);
    EXPECT_EQ(font.CacheString("A"), E_FAIL);
    EXPECT_EQ(font.GetOutlineFont(1), nullptr);
    EXPECT_FALSE(font.GetBitmap(""));
}

TEST(vTextureFont, DistanceFieldsHaveABorderAlsoWhenPackedAgain) {
    const auto face = MakeFace();
    KelFreeTypeTextFormat format;
    format.SetFace(face.get());
    format.m_FormatHint = KelFreeTypeTextFormat::eDistanceField2;
    vTextureFont font(nullptr, format);
    KelFreeType::ImageMetrics metrics;
    ASSERT_EQ(face->GetGlyphMetrics('l', metrics), S_OK);
    // The second pass runs after Grow at the loop's end has discarded the glyph, so the border
    // must also be added when a known glyph is packed again.
    for (int pass = 0; pass < 2; ++pass) {
        ASSERT_EQ(font.CacheString("l"), S_OK);
        const vTextureFont::Image image = *font.FindImage('l');
        // The border is 6 texels on each side: 12 more in width and height, the top bearing 6
        // higher and the left bearing 6 further left.
        EXPECT_EQ(image.m_Width, metrics.m_Width + 12);
        EXPECT_EQ(image.m_Height, metrics.m_Height + 12);
        EXPECT_EQ(image.m_TopBearing, metrics.m_TopBearing + 6);
        EXPECT_EQ(image.m_LeftBearing, metrics.m_LeftBearing - 6);
        // The field falls from the stem to the border.
        const std::vector<uint8_t> field = ReadAtlas(*font.GetAtlas(), image);
        // The middle row crosses the stem of the l. Columns 0 to 5 are border and column 7 is
        // inside, so the values rise from left to right and pass the middle, between 127 and 128,
        // near column 6.
        const uint8_t* const row = &field[image.m_Height / 2 * image.m_Width];
        EXPECT_TRUE(std::is_sorted(row, row + 8));
        EXPECT_GT(row[7], 127);
        EXPECT_LT(row[5], 128);
        EXPECT_LT(row[0], 50);
        font.GetAtlas()->Grow();
    }

    EXPECT_TRUE(font.IsFormatCompatible(&format));
    EXPECT_FALSE(font.IsFormatCompatible(nullptr));
    format.m_FormatHint = KelFreeTypeTextFormat::eScreenText;
    // The font compares with the hint it was made with, so changing the caller's format afterwards
    // makes the two differ.
    EXPECT_FALSE(font.IsFormatCompatible(&format));
}

TEST(vTextureFont, OutlineFontsShareTheAtlas) {
    const auto face = MakeFace();
    vTextureFont font(nullptr, face.get());
    vTextureFont* const outline = font.GetOutlineFont(2);
    ASSERT_NE(outline, nullptr);
    // One outline font is kept for each width and handed out again. The first font owns them, so
    // the pointers aren't deleted here.
    EXPECT_EQ(font.GetOutlineFont(2), outline);
    EXPECT_NE(font.GetOutlineFont(3), outline);
    EXPECT_EQ(outline->GetAtlas(), font.GetAtlas());
    ASSERT_EQ(font.CacheString("A"), S_OK);
    ASSERT_EQ(outline->CacheString("A"), S_OK);
    // An outline of 2 adds 2 pixels left and 2 right; rounding may shift the sum by one.
    EXPECT_NEAR(outline->FindImage('A')->m_Width, font.FindImage('A')->m_Width + 4, 1);
    ExpectTheFacesGlyphs(*outline, "A");
}

TEST(vTextureFont, SnapsSubpixelsToPixels) {
    // In these cases at least two subpixels are added on both sides, then the range is widened to
    // whole pixels of three. For start 7 and length 5, 7 - 2 = 5 goes down to 3, which is pixel 1,
    // and 12 + 2 = 14 goes up to 15, which is pixel 5. That makes 4 pixels, with 4 subpixels
    // before (given as -4) and 3 after.
    const struct {
        int n, start, length;
        int newStart, newLength;
        float before, after;
    } cases[] = {{3, 7, 5, 1, 4, -4, 3}, {3, 8, 2, 2, 2, -2, 2}, {3, -7, 6, -3, 4, -2, 4}};
    for (const auto& c : cases) {
        int start = c.start;
        int length = c.length;
        float before = 0;
        float after = 0;
        vTextureFont::SnapSubpixelQuadToPixels(c.n, start, length, 1, before, after);
        EXPECT_EQ(start, c.newStart);
        EXPECT_EQ(length, c.newLength);
        EXPECT_EQ(before, c.before);
        EXPECT_EQ(after, c.after);
        // The whole pixels hold exactly the subpixels and their margins.
        EXPECT_EQ(start * c.n, c.start + before);
        // The margin before is negative, so it is subtracted: 5 + 4 + 3 = 12 subpixels are 4
        // pixels.
        EXPECT_EQ(length * c.n, c.length - before + after);
    }
}

TEST(vTextureFont, MakesQuadsOfATriangleStripsCorners) {
    const auto face = MakeFace();
    vTextureFont font(nullptr, face.get());
    // The old elements must be gone afterwards, or the counts and indices below would be off.
    std::vector<float> positions = {1};
    std::vector<float> uvs = {1};
    std::vector<uint32_t> indices = {1};
    font.ComputeVertexAttributes("Ag ", positions, uvs, indices);
    // Three characters with four corners of three floats each; the blank gets a quad as well.
    ASSERT_EQ(positions.size(), 36u);
    ASSERT_EQ(uvs.size(), 36u);
    // Each quad has its corners in strip order: upper left, lower left, upper right, lower right.
    // The second triangle runs 3, 2, 1 so that both turn the same way.
    EXPECT_EQ(indices, (std::vector<uint32_t>{0, 1, 2, 3, 2, 1, 4, 5, 6, 7, 6, 5, 8, 9, 10, 11, 10, 9}));

    const vTextureFont::Image g = *font.FindImage('g');
    // Advances are in 64ths of a pixel, hence the shift by 6. The g starts where the A's advance
    // ends, moved by its own bearing.
    const float x = static_cast<float>((face->GetAdvance('A') >> 6) + g.m_LeftBearing);
    const float top = static_cast<float>(g.m_TopBearing);
    const float right = x + static_cast<float>(g.m_Width);
    const float bottom = top - static_cast<float>(g.m_Height);
    EXPECT_LT(bottom, 0);
    // The atlas keeps the bottom row first, so the upper corners take the larger v1.
    const auto& [u0, v0, u1, v1] = g.m_UV;
    EXPECT_EQ(std::vector<float>(positions.begin() + 12, positions.begin() + 24),
              (std::vector<float>{x, top, 0, x, bottom, 0, right, top, 0, right, bottom, 0}));
    EXPECT_EQ(std::vector<float>(uvs.begin() + 12, uvs.begin() + 24),
              (std::vector<float>{u0, v1, 0, u0, v0, 0, u1, v1, 0, u1, v0, 0}));

    // Flipped, at given points.
    const vTextureFont::PenPoint points[] = {{5 * 64, 2 * 64}};
    positions.clear();
    // The point is added to the place given: 10 + 5 = 15 across and 20 + 2 = 22 along y. Flipping
    // then subtracts the heights above the baseline from 22.
    font.TesselateStringWithStripsInBuffer("g", 10, 20, points, true, positions, uvs, indices);
    const float left = 15.0f + static_cast<float>(g.m_LeftBearing);
    EXPECT_EQ(positions[0], left);
    EXPECT_EQ(positions[1], 22 - top);
    EXPECT_EQ(positions[4], 22 - bottom);

    // Too few points.
    positions.clear();
    // Two characters but one point: the whole text is dropped, not just the character without a
    // point.
    font.TesselateStringWithStripsInBuffer("gg", 0, 0, points, false, positions, uvs, indices);
    EXPECT_TRUE(positions.empty());
}

TEST(vTextureFont, SubpixelQuadsCoverWholePixels) {
    const auto face = MakeFace(20, kAllSubpixels);
    const KelReference<vTextureAtlas> atlas = KelReference<vTextureAtlas>::Adopt(new vTextureAtlas);
    // Widening to whole pixels can take in up to 4 subpixels beside a glyph, as in the snapping
    // cases above. With less padding a quad could show parts of its neighbour.
    atlas->SetPaddingX(4);
    atlas->SetPaddingY(4);
    vTextureFont font(atlas.Get(), face.get());
    std::vector<float> positions;
    std::vector<float> uvs;
    std::vector<uint32_t> indices;
    font.ComputeVertexAttributes("ab", positions, uvs, indices);
    ASSERT_EQ(positions.size(), 24u);
    for (const size_t quad : {0, 12}) {
        // Offset 6 is the upper right corner's x and offset 4 the lower left corner's y. A quad
        // must span three texels for each pixel in both directions, or the subpixels would be
        // filtered wrongly.
        EXPECT_FLOAT_EQ((uvs[quad + 6] - uvs[quad]) * 256, (positions[quad + 6] - positions[quad]) * 3);
        EXPECT_FLOAT_EQ((uvs[quad + 1] - uvs[quad + 4]) * 256,
                        (positions[quad + 1] - positions[quad + 4]) * 3);
    }
    // The advance is divided by 3 for subpixels and by 64 for the fixed point. Each quad is
    // widened by itself, so the distance may be off by up to 1.5 pixels.
    EXPECT_NEAR(positions[12] - positions[0], static_cast<float>(face->GetAdvance('a')) / 3 / 64, 1.5);

    const vTextureFont::Image a = *font.FindImage('a');
    for (const bool flip : {false, true}) {
        positions.clear();
        uvs.clear();
        font.TesselateStringWithStripsInBuffer("a", 0, 0, {}, flip, positions, uvs, indices);
        // Pixels for each unit of v. The quad is larger than the glyph, so the glyph's real upper
        // edge is found by going from the quad's edge along this slope to the glyph's own v.
        // Flipping changes the slope's sign.
        const float slope = (positions[1] - positions[4]) / (uvs[1] - uvs[4]);
        EXPECT_NEAR(positions[1] + (a.m_UV[3] - uvs[1]) * slope,
                    static_cast<float>(flip ? -a.m_TopBearing : a.m_TopBearing) / 3, 1e-3)
            << "the glyph's upper edge";
    }
}

class vTextureFontVIDTest : public testing::Test {
protected:
    // Adds to the same buffer at each call and may take entries out of m_States, so successive
    // calls depend on each other.
    void Draw(const KelUnicodeString& text, float x = 0, float y = 0) {
        m_Font.TesselateStringWithStripsInBuffer(text, x, y, {}, false, m_States, m_Buffer, m_Transformation,
                                                 m_Matrices);
    }
    // The test frees the states that are still in the list at its end.
    static KelVIDDrawState* MakeState(uint32_t kind, float red, uint8_t value) {
        return new KelVIDDrawState{kind, {red, 0, 0, 1}, value};
    }

    const std::unique_ptr<KelFreeTypeFace> m_Face = MakeFace();
    // Declared after the face it points to, as members are constructed in this order and destroyed
    // in reverse.
    vTextureFont m_Font{nullptr, m_Face.get()};
    std::vector<KelVIDDrawState*> m_States;
    l_KelVisuVIDBuffer m_Buffer;
    KelVIDTransformation m_Transformation;
    KelVIDRendererMatrices m_Matrices;
};

TEST_F(vTextureFontVIDTest, JoinsQuadsToOneStrip) {
    Draw("Ab");
    Draw("c");
    ASSERT_EQ(m_Buffer.m_Primitives.size(), 1u);
    // The first glyph takes 4 vertices and each further one 6, two of them for the joint: 4 + 6 +
    // 6 = 16. The second call continues the strip of the first.
    EXPECT_EQ(m_Buffer.m_Primitives[0].m_Count, 16u);
    EXPECT_EQ(m_Buffer._nbVertices, 16u);
    // The joints repeat the corners on both sides.
    EXPECT_EQ(m_Buffer.m_Positions[4], m_Buffer.m_Positions[3]);
    // Vertices 4 and 5 copy the end of one quad and the start of the next, so the triangles
    // between them have no area and draw nothing.
    EXPECT_EQ(m_Buffer.m_Positions[5], m_Buffer.m_Positions[6]);

    // A closed strip can't be continued, so the next text begins a new one at vertex 16, without a
    // joint.
    m_Buffer.m_Primitives.back().m_CanGoOn = false;
    Draw("d");
    ASSERT_EQ(m_Buffer.m_Primitives.size(), 2u);
    EXPECT_EQ(m_Buffer.m_Primitives[1].m_First, 16u);
    EXPECT_EQ(m_Buffer.m_Primitives[1].m_Count, 4u);
}

TEST_F(vTextureFontVIDTest, TakesTheStatesOfText) {
    KelVIDDrawState* const other = MakeState(3, 0, 0);
    // Kind 4 carries the colour and kind 7 the third texture coordinate. Of two states of a kind
    // the later one wins, so red ends at 0.5. Entries of another kind and null entries stay, in
    // their order.
    m_States = {MakeState(4, 0.25f, 0), other, MakeState(7, 0, 9), nullptr, MakeState(4, 0.5f, 0)};
    Draw("A");
    EXPECT_EQ(m_States, (std::vector<KelVIDDrawState*>{other, nullptr}));
    EXPECT_EQ(m_Buffer.m_Colors[3], (std::array<float, 4>{0.5f, 0, 0, 1}));
    EXPECT_EQ(m_Buffer.m_TexCoords[3][2], 9);
    EXPECT_EQ(m_Buffer.m_TexCoords[0][0], m_Font.FindImage('A')->m_UV[0]);

    // An older renderer has no use for the third coordinate.
    l_KelVisuVIDDirectRenderer::s_Version = 1;
    m_States.push_back(MakeState(7, 0, 20));
    Draw("A");
    // The new state stays in the list unused, so the coordinate remains 9. The colour also remains
    // from the first call, since no new one was given.
    EXPECT_EQ(m_States.size(), 3u);
    EXPECT_EQ(m_Buffer.m_TexCoords.back()[2], 9);
    EXPECT_EQ(m_Buffer.m_Colors.back()[0], 0.5f);
    // Deleting the null entry is harmless in C++.
    for (const KelVIDDrawState* state : m_States) {
        delete state;
    }
}

TEST_F(vTextureFontVIDTest, PlacesTheCorners) {
    Draw("A");
    // The place without any transformation, from which the expected values below are worked out.
    const float x = m_Buffer.m_Positions[0][0];
    const float y = -m_Buffer.m_Positions[0][1];  // the renderer's axis points down
    const double moved[16] = {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 100, 300, 7, 1};
    m_Matrices.m_Matrix.SetMatrix(moved);
    m_Transformation.m_X = 5;
    m_Transformation.m_Y = 6;
    // Without a fresh buffer, index 0 would still be the vertex of the earlier call.
    m_Buffer = {};
    Draw("A");
    // Both translations add up: 5 + 100 = 105 across, and 300 - 6 = 294 along the renderer's
    // downward axis. The matrix's 7 in depth isn't applied in this case.
    EXPECT_EQ(m_Buffer.m_Positions[0], (std::array<float, 3>{x + 105, 294 - y, 0}));

    // Stored by columns: x becomes 10 - 2y and y becomes 20 + 2x. The other matrix then adds 100,
    // 300 and 7. The translation of 5 and 6 is still set but no longer counts.
    const double turned[16] = {0, 2, 0, 0, -2, 0, 0, 0, 0, 0, 1, 0, 10, 20, 30, 1};
    m_Transformation.m_IsTranslation = false;
    m_Transformation.m_Matrix.SetMatrix(turned);
    m_Buffer = {};
    Draw("A");
    EXPECT_EQ(m_Buffer.m_Positions[0], (std::array<float, 3>{110 - 2 * y, 320 + 2 * x, 37}));
}

TEST_F(vTextureFontVIDTest, StopsWhereTheBufferIsFull) {
    // 4 vertices, then 6 a character.
    Draw(std::string(20000, 'A'));
    // 4 + 6 * 16666 = 100000, so 16667 characters fit exactly and the other 3333 are dropped with
    // a single report.
    EXPECT_EQ(m_Buffer._nbVertices, 100000u);
    EXPECT_EQ(CountReports("TestOptimizedDimension(i_data._nbVertices)"), 1);
}

TEST(vTextureFont, GivesAPictureOfCachedText) {
    vNETextureFactory factory;
    // The factory is a local object, so the static pointer to it has to be cleared before the test
    // returns.
    RurTextureFactory::SetImplementation(&factory);
    const auto face = MakeFace();
    // Sides that make texture coordinates inexact.
    const auto atlas = KelReference<vTextureAtlas>::Adopt(new vTextureAtlas(301, 299, 4));
    vTextureFont font(atlas.Get(), face.get());
    // Asking for a picture doesn't cache the text; that has to happen first.
    EXPECT_FALSE(font.GetBitmap("Hg"));
    // x and y are packed first, so H and g lie away from the origin, where inexact coordinates
    // could cost them a row or column.
    ASSERT_EQ(font.CacheString("xyHg"), S_OK);
    const IRurTexturePtr picture = font.GetBitmap("Hg");
    ASSERT_TRUE(picture);

    int width = 0;
    int height = 0;
    KelFreeType::GlobalMetrics metrics;
    face->GetStringSize("Hg", width, height);
    face->GetGlobalMetrics(metrics);
    uint32_t size[3];
    picture->GetSize(size);
    EXPECT_EQ(size[0], static_cast<uint32_t>(width + metrics.m_Descent));
    EXPECT_EQ(size[1], static_cast<uint32_t>(height));
    // All that was drawn of the letters is there.
    const std::unique_ptr<uint8_t, decltype(&std::free)> texels(
        static_cast<uint8_t*>(picture->GetData(0, false)), &std::free);
    ASSERT_TRUE(texels);
    // Equal sums mean that no texel was cut off at an edge or added from a neighbour in the atlas.
    // The picture's memory goes back through std::free.
    uint64_t drawn = 0;
    for (const char c : {'H', 'g'}) {
        const std::vector<uint8_t> glyph = ReadAtlas(*atlas, *font.FindImage(c));
        drawn += std::accumulate(glyph.begin(), glyph.end(), uint64_t{0});
    }
    EXPECT_EQ(std::accumulate(texels.get(), texels.get() + size_t{size[0]} * size[1], uint64_t{0}), drawn);
    RurTextureFactory::SetImplementation(nullptr);
}

}  // namespace
