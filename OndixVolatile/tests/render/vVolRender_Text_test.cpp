/*
 * Checks where and how annotation and FreeType texts are drawn: anchor, size, box, colour,
 * clipping, tiling and batching. A test sets up support, viewpoint or render, writes texts in the
 * callback given to `Draw`, and inspects the draws that result, mostly by the extent of their
 * vertices and by their indices, six for each glyph or box. The 2D sheet has 1000 x 800 pixels
 * with its origin at pixel (500, 400); 3D texts mostly stand at a depth of -1. Expected places are
 * worked out from the metrics of the font that the render uses as well.
 */
#include <Arbor/Kel2DViewpoint.h>
#include <Arbor/KelClippingFilters.h>
#include <Arbor/KelColorMap.h>
#include <OndixBase/vVolController.h>

#include <algorithm>

#include "VolatileFixture.h"
#include "text/vVolCharacterFont.h"

namespace {

using Effect = vNEDefaultResources::Effect;

// Smallest and largest x and y of positions.
struct Extent {
    explicit Extent(const PushedDraw& draw) {
        const std::vector<float> positions = draw.GetFloats();
        // A vertex has three floats, of which z is passed over. Without positions the bounds stay
        // infinite and inside out.
        for (size_t i = 0; i + 2 < positions.size(); i += 3) {
            m_Left = std::min(m_Left, positions[i]);
            m_Right = std::max(m_Right, positions[i]);
            m_Bottom = std::min(m_Bottom, positions[i + 1]);
            m_Top = std::max(m_Top, positions[i + 1]);
        }
    }
    float m_Left = INFINITY;
    float m_Right = -INFINITY;
    float m_Bottom = INFINITY;
    float m_Top = -INFINITY;
};

class vVolRenderTextTest : public VolatileFixture {
protected:
    static constexpr uint32_t k2DElements = 50;

    vVolRenderTextTest() {
        // The members below are initialised before this body runs, so font and viewpoint exist
        // already. The render has to write with the font that the tests measure with, or the
        // expected places would be off.
        KelSupport::_kelfont = m_Font;
        m_Support.m_Settings.m_ColorMap = &m_ColorMap;
        // One unit of the model is one pixel.
        m_Viewpoint2D->CreateViewport(1000, 800, 1, 1);
        m_Viewpoint2D->UpdateMatrices(nullptr, 1, 1000, 800, 1);
    }

    std::vector<PushedDraw> Draw2D(const char* text, KelAnchorPoint anchor, float size, int style) {
        return Draw(
            [&](auto& render) {
                const float xy[2] = {0, 0};
                render.ImmediateDraw2DAnnotationText(xy, text, anchor, size, style, nullptr, nullptr);
            },
            k2DElements, m_Viewpoint2D.Get());
    }
    // A size of 0 leaves the height to the point-to-pixel scale instead of the model.
    std::vector<PushedDraw> Draw3D(const KelUnicodeString& text, int style, float x = 0, float z = -1) {
        return Draw([&](auto& render) {
            const float xyz[3] = {x, 0, z};
            render.ImmediateDraw3DAnnotationText(xyz, text, eKelAnchorFirst, 0, style);
        });
    }
    static vEffect* GetEffect(const PushedDraw& draw) { return draw.m_Packet.m_Material->GetEffect(); }
    static vEffect* GetEffect(Effect effect) { return vNEDefaultResources::GetInstance()->GetEffect(effect); }

    KelColorMap m_ColorMap;
    vVolCharacterFont* m_Font =
        static_cast<vVolCharacterFont*>(vVolController::GetInstance()->GetCharacterFont());
    KelReference<Kel2DViewpoint> m_Viewpoint2D = KelReference<Kel2DViewpoint>::Adopt(new Kel2DViewpoint);
};

TEST_F(vVolRenderTextTest, AnchorsPlaceTheTextByItsBox) {
    int width, height, descent;
    m_Font->GetStringSize("HH", width, height, descent, m_Font->GetFontIndex(0));
    const auto* const glyph =
        m_Font->TextureFont(static_cast<uint32_t>(m_Font->GetFontIndex(0)))->FindImage('H');
    for (int anchor = 0; anchor < 9; ++anchor) {
        // `anchor % 3` picks the column: the text starts at the anchor, is centred on it or ends
        // there. `anchor / 3` picks the row: shifted by the descent, baseline on the anchor, or
        // lowered. With a width of 19, anchor 4 gives dx = -10 and dy = 0.
        const double dx[] = {0, -(width * 0.5 + 0.5), -1.0 * width};
        const double dy[] = {1.0 * descent, 0, 1.0 * (descent - height)};
        const auto draws = Draw2D("HH", KelAnchorPoint(anchor), 0, 0);
        ASSERT_EQ(draws.size(), 1u);
        ASSERT_EQ(draws[0].m_Indices.size(), 12u);
        EXPECT_EQ(GetEffect(draws[0]), GetEffect(Effect::TextDefault));
        const Extent extent(draws[0]);
        // The pen is put on a whole pixel before the bearing is added: dx = -10 gives floor(500 -
        // 10 - 0.5) = 489. That is why an exact comparison works.
        EXPECT_EQ(extent.m_Left, std::floor(500 + dx[anchor % 3] - 0.5) + glyph->m_LeftBearing) << anchor;
        EXPECT_EQ(extent.m_Top, std::floor(400 + dy[anchor / 3] - 0.5) + glyph->m_TopBearing) << anchor;
    }
}

TEST_F(vVolRenderTextTest, TooSmallTextsBecomeBoxes) {
    // A size of 4.5 is still too small for letters, 5 is enough. One box stands for the whole
    // word, so there are 6 indices instead of 4 x 6 = 24, and the size of 0.5 shows that its sides
    // don't fall below one pixel.
    for (const auto& [size, width, height] : {std::array{4.5f, 4.0f, 3.0f}, {0.5f, 1.0f, 1.0f}}) {
        const auto draws = Draw2D("Text", KelAnchorPoint(3), size, 0);
        ASSERT_EQ(draws.size(), 1u);
        EXPECT_EQ(draws[0].m_Indices.size(), 6u);
        const Extent extent(draws[0]);
        EXPECT_NEAR(extent.m_Right - extent.m_Left, width, 1e-3);
        EXPECT_NEAR(extent.m_Top - extent.m_Bottom, height, 1e-3);
    }
    EXPECT_EQ(Draw2D("Text", KelAnchorPoint(3), 5, 0)[0].m_Indices.size(), 24u);
    // Neither an empty text nor an infinite size may leave anything behind, not even a box.
    EXPECT_TRUE(Draw2D("", KelAnchorPoint(3), 5, 0).empty());
    EXPECT_TRUE(Draw2D("Text", KelAnchorPoint(3), INFINITY, 0).empty());
}

TEST_F(vVolRenderTextTest, GrowsWithThePictureWithoutASize) {
    const auto smallest = static_cast<float>(m_Font->GetFontHeight(1));
    // Without a size the height is 12 times the scale: 12, 48, and 0.12 for the last, which is
    // raised to the smallest font.
    for (const auto& [scale, height] : {std::array{1.0f, 12.0f}, {4.0f, 48.0f}, {0.01f, smallest}}) {
        m_Support.SetPointToPixelScale(scale);
        const auto draws = Draw2D("H", KelAnchorPoint(3), 0, 0);
        ASSERT_EQ(draws.size(), 1u);
        const auto font = static_cast<uint32_t>(m_Font->GetFontIndex(height));
        const Extent extent(draws[0]);
        // The quad is as high as the glyph's image, so the image isn't stretched.
        EXPECT_EQ(extent.m_Top - extent.m_Bottom, m_Font->TextureFont(font)->FindImage('H')->m_Height)
            << scale;
    }
}

TEST_F(vVolRenderTextTest, FollowsTheModelMatrix) {
    // A size of 7 in pixels: without a third axis, as with one that isn't scaled
    for (const auto& [thirdAxis, pixelSize] : {std::array{2.0f, 14.0f}, {1.0f, 11.0f}, {0.0f, 11.0f}}) {
        const auto draws = Draw(
            [&](auto& render) {
                const double values[16] = {2, 0, 0, 0, 0, 2, 0, 0, 0, 0, thirdAxis, 0, 100, 50, 0, 1};
                render.PushMatrix(Kel4x4Matrix(values));
                const float xy[2] = {10, 0};
                render.ImmediateDraw2DAnnotationText(xy, "H", KelAnchorPoint(3), 7, 1, nullptr, nullptr);
                render.PopMatrix(nullptr);
            },
            k2DElements, m_Viewpoint2D.Get());
        ASSERT_EQ(draws.size(), 2u) << thirdAxis;
        // The box is in the model, the glyphs are in pixels.
        const Extent box(draws[0]);
        // The box starts half a unit left of the anchor at 10, not yet moved by the matrix.
        EXPECT_NEAR(box.m_Left, 10 - 0.5, 1e-3);
        // The matrix takes the anchor to 10 x 2 + 100 = 120, which is pixel 620 of the sheet, and
        // floor(620 - 0.5) is 619.
        EXPECT_EQ(std::floor(Extent(draws[1]).m_Left),
                  619 + m_Font->TextureFont(static_cast<uint32_t>(m_Font->GetFontIndex(pixelSize)))
                            ->FindImage('H')
                            ->m_LeftBearing);
    }
}

TEST_F(vVolRenderTextTest, A3DViewpointMakesThe2DTextThe3DOne) {
    // With z at 0 both calls mean the same anchor, so their vertices have to agree to the last
    // float.
    const float xyz[3] = {0.01f, 0.02f, 0};
    const auto flat = Draw([&](auto& render) {
        render.ImmediateDraw2DAnnotationText(xyz, "Text", eKelAnchorCenter, 0, 0, nullptr, nullptr);
    });
    const auto spatial = Draw(
        [&](auto& render) { render.ImmediateDraw3DAnnotationText(xyz, "Text", eKelAnchorCenter, 0, 0); });
    ASSERT_EQ(flat.size(), 1u);
    ASSERT_EQ(spatial.size(), 1u);
    EXPECT_EQ(flat[0].GetFloats(), spatial[0].GetFloats());
}

TEST_F(vVolRenderTextTest, LeavesTheRenderAsItWas) {
    KelGraphicAttributeSet light;
    light.m_RGB = {1, 2, 3};
    for (const bool is3D : {false, true}) {
        for (int style = 0; style <= 8; ++style) {
            Draw(
                [&](auto& render) {
                    // Colour and depth differ from those of `light`, so a value that isn't put
                    // back shows up in the checks.
                    KelGraphicAttributeSet attributes;
                    attributes.m_RGB = {255, 0, 0};
                    render.SetCurrentAttribute(attributes);
                    render.SetAlphaFilterValue(0.5f);
                    render.m_2DDepth = 0.1f;  // another layer than that of `light`
                    const auto color = render.m_Color;
                    const uint32_t flags = render.m_ShaderFlags;
                    const float position[3] = {0, 0, 0};
                    render.ImmediateDraw2DAnnotationText(position, "Text", eKelAnchorCenter, 0, style, &light,
                                                         &light);
                    // Checked within the callback, right after the text, so that nothing else can
                    // have put the fields back in the meantime.
                    EXPECT_EQ(render.m_Color, color) << style;
                    EXPECT_EQ(render.m_State.m_Attributes.m_RGB, attributes.m_RGB) << style;
                    EXPECT_EQ(render.m_ShaderFlags, flags) << style;
                    EXPECT_EQ(render.m_2DDepth, 0.1f) << style;
                    // An empty stack and no open group tell that whatever the call began, it also
                    // ended.
                    EXPECT_TRUE(render.m_ColorStack.empty()) << style;
                    EXPECT_FALSE(vVolBatcher::GetInstance()->m_Sort.m_IsGrouping);
                },
                is3D ? eDLVolume : k2DElements,
                is3D ? static_cast<KelViewpoint*>(m_Viewpoint.Get()) : m_Viewpoint2D.Get());
        }
    }
}

TEST_F(vVolRenderTextTest, LabelsStandOutFromTheirBox) {
    const auto draws = Draw3D("Label", 8);
    ASSERT_EQ(draws.size(), 2u);
    // One quad for the box comes first, so the five letters, 5 x 6 = 30 indices, lie over it.
    EXPECT_EQ(draws[0].m_Indices.size(), 6u);
    EXPECT_EQ(draws[1].m_Indices.size(), 30u);
    // Of whole pixels, as they are at the anchor
    constexpr float kPixel = 0.5359f / 1000;
    const Extent box(draws[0]);
    for (const float side : {box.m_Right - box.m_Left, box.m_Top - box.m_Bottom}) {
        // A side divided by the size of a pixel has to be nearly a whole number; the 0.02 is for
        // rounding.
        EXPECT_NEAR(side / kPixel, std::round(side / kPixel), 0.02f);
    }
    // An x of 10 is about 18660 pixels right of the centre, while the picture ends after 500.
    EXPECT_TRUE(Draw3D("Label", 0, 10).empty()) << "beside the picture";
    m_Viewpoint->SetProjectionType(1);
    // The text in front of the eye is drawn with this projection, too, so it is the depth alone
    // that hides the next one.
    EXPECT_EQ(Draw3D("Label", 0).size(), 1u);
    EXPECT_TRUE(Draw3D("Label", 0, 0, 1).empty()) << "behind the eye";
}

TEST_F(vVolRenderTextTest, LettersAreBlackOrWhiteByTheColorOfTheirBox) {
    const auto getLetterColor = [&](float box, int style, uint32_t type, KelViewpoint& viewpoint) {
        const auto boxed = Draw(
            [&](auto& render) {
                const float xy[2] = {0, 0};
                render.SetColor(box, box, 0, 1);
                render.ImmediateDraw2DAnnotationText(xy, "H", eKelAnchorCenter, 0, style, nullptr, nullptr);
            },
            type, &viewpoint);
        // The letters come after their box, so theirs is the last draw. Red alone is enough to
        // tell black from white.
        return boxed.back().GetFloat4("u_DiffuseColor")[0];
    };
    for (const float box : {0.0f, 0.4f, 1.0f}) {
        // The switch lies above 0.4: a box of (0.4, 0.4, 0) still gets white letters, one of (1,
        // 1, 0) black ones.
        const float letters = box < 0.5f ? 1 : 0;
        EXPECT_EQ(getLetterColor(box, 1, k2DElements, *m_Viewpoint2D), letters) << box;
        EXPECT_EQ(getLetterColor(box, 1, eDLVolume, *m_Viewpoint), letters) << box;
        EXPECT_EQ(getLetterColor(box, 8, eDLVolume, *m_Viewpoint), letters) << box;
    }
}

TEST_F(vVolRenderTextTest, ShareDrawsOnASheetWithDepthButLetOtherThingsBetweenThem) {
    m_Viewpoint2D->SetDepth(1);
    vVolBatcher::GetInstance()->m_Sort.m_Mode = vVolSortState::eAsCalled;
    const auto draws = Draw(
        [](auto& render) {
            const auto write = [&](float x, int style) {
                const float xy[2] = {x, 0};
                render.ImmediateDraw2DAnnotationText(xy, "H", eKelAnchorCenter, 0, style, nullptr, nullptr);
            };
            // Only blue alternates, so the first and third text share a colour, as do the second
            // and fourth. They stand 50 pixels apart without touching, so their boxes can be
            // gathered by colour. Both colours are light, which makes the four letters black and
            // lets them share one draw of 24 indices.
            for (int i = 0; i < 4; ++i) {
                render.SetColor(1, 1, static_cast<float>(i % 2), 1);
                write(50.0f * static_cast<float>(i), 1);
            }
            // This box can't join the earlier ones of its colour, or it would end up under the
            // letter it has to cover.
            write(150, 1);  // over the last one
            const float line[4] = {0, 0, 100, 0};
            render.ImmediateDraw2DLine(line, 2, 0, eTessNone);
            // The line was called before this letter, so the letter may not move ahead of it into
            // an earlier draw.
            write(0, 0);
        },
        eDL2DFirst, m_Viewpoint2D.Get());
    std::vector<size_t> sizes;
    std::ranges::transform(draws, std::back_inserter(sizes),
                           [](const PushedDraw& draw) { return draw.m_Indices.size(); });
    // The boxes of two colours, their letters, the fifth box and its letter, the line, the last letter
    EXPECT_EQ(sizes, (std::vector<size_t>{12, 12, 24, 6, 6, 2, 6}));
}

TEST_F(vVolRenderTextTest, GroupedLabelsCoverEarlierOnes) {
    vVolBatcher::GetInstance()->m_Sort.m_Mode = vVolSortState::eAsCalled;
    const auto draws = Draw([](auto& render) {
        render.m_State.m_MayGroupDraws = 1;
        render.m_IsNotAnQTS = true;
        // 0.1 is about 187 pixels from the first label and clear of it; 0.001 is not even two, so
        // the third label overlaps the first.
        for (const float x : {0.0f, 0.1f, 0.001f}) {
            const float xyz[3] = {x, 0, -1};
            render.ImmediateDraw3DAnnotationText(xyz, "HH", eKelAnchorFirst, 0, 1);
        }
    });
    std::vector<size_t> sizes;
    std::ranges::transform(draws, std::back_inserter(sizes),
                           [](const PushedDraw& draw) { return draw.m_Indices.size(); });
    // Two boxes and their letters, then the label over the first one
    EXPECT_EQ(sizes, (std::vector<size_t>{6, 6, 12, 12, 6, 12}));
}

TEST_F(vVolRenderTextTest, CentredTextsLieAroundTheirAnchor) {
    for (const uint32_t projection : {0u, 1u}) {
        m_Viewpoint->SetProjectionType(projection);
        // At twice the distance perspective texts are half as large.
        for (const float distance : {1.0f, 2.0f}) {
            // The size of a pixel in the model at the depth of the text. With projection 0 it is
            // the same at any depth; with 1 it grows with the distance, to about 0.00107 at 2.
            const float pixel = (projection ? distance : 1) * 0.5359f / 1000;
            // The first size leaves the height to the support, the second gives 20 pixels in units
            // of the model.
            for (const float size : {0.0f, 20 * pixel}) {
                const auto draws = Draw([&](auto& render) {
                    const float xyz[3] = {100 * pixel, 0, -distance};
                    render.ImmediateDraw3DAnnotationText(xyz, "HHHH", eKelAnchorCenter, size, 0);
                });
                ASSERT_EQ(draws.size(), 1u);
                const Extent extent(draws[0]);
                // The anchor is 100 pixels right of the centre, so the middle is 500 + 100 = 600.
                EXPECT_NEAR((extent.m_Left + extent.m_Right) / 2, 600, 2);
                // The anchor centres the text only from left to right. Its baseline lies on the
                // anchor, so the foot of the H is at 400, not its middle.
                EXPECT_NEAR(extent.m_Bottom, 400, 2);
            }
        }
    }
}

TEST_F(vVolRenderTextTest, OnlyLargeLettersInThePictureAreMade) {
    constexpr float kPixel = 0.5359f / 1000;
    const auto draw = [&](float x, int style) {
        return Draw([&](auto& render) {
            // `x` is the pixel, counted from the left edge of the picture, at which the text
            // starts.
            const float xyz[3] = {(x - 500) * kPixel, 0, -1};
            render.ImmediateDraw3DAnnotationText(xyz, "ABCDEFGH", eKelAnchorFirst, 400 * kPixel, style);
        });
    };
    vVolTextureFont& font = *m_Font->TextureFont(static_cast<uint32_t>(m_Font->GetFontIndex(400)));
    // 1100 is beyond the width of 1000. This has to come before the other text of the same size:
    // as the atlas has no texture yet, the 0 proves that no letter was made.
    EXPECT_TRUE(draw(1100, 8).empty());
    EXPECT_EQ(font.GetAtlas()->TextureID(), 0u) << "a label beside the picture";

    const auto draws = draw(-300, 0);
    ASSERT_EQ(draws.size(), 1u);
    // From -300 on, the A ends before the left edge and the H starts beyond the right one, so
    // neither image is made.
    EXPECT_TRUE(font.Cached("BCDE"));
    EXPECT_FALSE(font.Cached("A"));
    EXPECT_FALSE(font.Cached("H"));
    // The A that is left out still keeps its place: the B starts after its advance, which counts
    // 64ths of a pixel and is therefore divided by 64.
    EXPECT_NEAR(Extent(draws[0]).m_Left,
                -300 + font.GetFace()->GetAdvance('A') / 64 + font.FindImage('B')->m_LeftBearing, 1);
}

TEST_F(vVolRenderTextTest, LettersStayInTheirTextureWhenTheAtlasStartsAnew) {
    const auto draws = Draw([&](auto& render) {
        // At a size of 1 a letter is about 1000 / 0.5359 = 1866 pixels high, so a few of them fill
        // an atlas and make it start anew between the texts.
        for (const char* const letter : {"I", "H", "B", "E", "X"}) {
            const float xyz[3] = {0, 0, -1};
            render.ImmediateDraw3DAnnotationText(xyz, letter, eKelAnchorFirst, 1, 0);
        }
    });
    // With just one atlas the checks below would prove nothing about letters drawn before the
    // change.
    EXPECT_GT(draws.size(), 1u) << "all fit into one atlas";
    for (const PushedDraw& draw : draws) {
        vTextureResource* atlas = nullptr;
        draw.m_Packet.m_Material->GetParameterTexture("atlasTexture", atlas);
        ASSERT_NE(atlas, nullptr);
        const uint8_t* const texels = vGraphicsCore::GetTextureData(atlas->GetHandle(), 0, 0);
        // There are three floats per vertex and six vertices per quad, hence the steps of 18.
        // Offset 6 is the third vertex, opposite the first. Corners at 0.25 and 0.75 in an atlas
        // 1024 texels wide, for instance, lead to texel 512.
        const std::vector<float> uvs = draw.GetFloats("_SBTexCoord0");
        // These letters have ink in the middle, between the opposite corners of their quads.
        for (size_t quad = 0; quad + 18 <= uvs.size(); quad += 18) {
            const auto size = static_cast<float>(atlas->GetDesc().m_Width);
            const auto x = static_cast<size_t>((uvs[quad] + uvs[quad + 6]) / 2 * size);
            const auto y = static_cast<size_t>((uvs[quad + 1] + uvs[quad + 7]) / 2 * size);
            EXPECT_GT(texels[y * atlas->GetDesc().m_Width + x], 127) << quad;
        }
    }
}

// Four tiles of the support's size make a picture of 2000 x 1600 pixels.
TEST_F(vVolRenderTextTest, LiesInTheTileOfItsPlace) {
    KelDrawSettings& settings = m_Support.m_Settings.m_Draw;
    settings.m_TiledMode = 1;
    settings.m_TileScale = 2;
    settings.m_TileWidth = 1000;
    settings.m_TileHeight = 800;
    constexpr float kPixel = 0.5359f / 1000;
    constexpr float kFlat[] = {250, 200};
    constexpr float kSpatial[] = {250 * kPixel, 200 * kPixel, -1};
    int width, height, descent;
    m_Font->GetStringSize("HHHH", width, height, descent, m_Font->GetFontIndex(40));
    // Bit 0 of `i` picks 3D, bit 1 the right half, bit 2 the upper one and bit 3 the dimension
    // setting, so 16 rounds cover each combination.
    for (int i = 0; i < 16; ++i) {
        const bool is3D = i & 1;
        const bool isRight = i & 2;
        const bool isUpper = i & 4;
        settings.m_TileXOffset = isRight ? 1000 : 0;
        // Tiles are counted from the top, unlike the y of the texts, so the upper row has offset
        // 0.
        settings.m_TileYOffset = isUpper ? 0 : 800;
        settings.m_DimensionAsPixel = i / 8;  // is nothing to sizes in the model
        // The tile has changed, so the render is reset before it draws with the new settings.
        ResetRender();
        const auto draws = Draw(
            [&](auto& render) {
                if (is3D) {
                    render.ImmediateDraw3DAnnotationText(kSpatial, "HHHH", eKelAnchorCenter, 20 * kPixel, 0);
                } else {
                    render.ImmediateDraw2DAnnotationText(kFlat, "HHHH", eKelAnchorCenter, 20, 0, nullptr,
                                                         nullptr);
                }
            },
            is3D ? eDLVolume : k2DElements,
            is3D ? static_cast<KelViewpoint*>(m_Viewpoint.Get()) : m_Viewpoint2D.Get());
        // Unscaled, the anchor is at pixel (500 + 250, 400 + 200) = (750, 600), and twice as large
        // at (1500, 1200). Only the upper right tile holds that place, and within it the anchor is
        // at (1500 - 1000, 1200 - 800) = (500, 400).
        ASSERT_EQ(draws.size(), isRight && isUpper ? 1u : 0u) << i;
        if (!draws.empty()) {
            const Extent extent(draws[0]);
            EXPECT_NEAR((extent.m_Left + extent.m_Right) / 2, 500, 2) << i;
            EXPECT_NEAR(extent.m_Bottom, 400, 2) << i;
            // The size of 20 doubles with the picture, so the width is that of the font for 40
            // measured above.
            EXPECT_NEAR(extent.m_Right - extent.m_Left, width, 10) << "enlarged, too " << i;
        }
    }
}

TEST_F(vVolRenderTextTest, GoesByItsAnchorBetweenClipPlanes) {
    KelClippingPlaneBlock block;
    block.m_Count = 1;
    block.m_Normals[0] = {1, 0, 0};
    // The plane keeps what lies towards +x. At -0.01 it keeps the anchor at 0 and with it the
    // text. At 0.01 the anchor is cut off and the whole text goes, although its letters run on to
    // the right from there.
    for (const float limit : {-0.01f, 0.01f}) {
        block.m_Points[0] = {limit, 0, 0};
        block.m_Keys[0] = limit < 0 ? 1 : 2;
        const auto draws = Draw([&](auto& render) {
            render.DrawClippingPlanes(&block);
            const float xyz[3] = {0, 0, -1};
            render.ImmediateDraw3DAnnotationText(xyz, "Text", eKelAnchorFirst, 0, 0);
            // Clipping still has to be on after the text, for whatever is drawn before the planes
            // end.
            EXPECT_TRUE(render.m_ShaderFlags & eVolClipPlanes);
            render.EndDrawClippingPlanes(&block);
        });
        EXPECT_EQ(draws.size(), limit < 0 ? 1u : 0u);
    }
}

TEST_F(vVolRenderTextTest, AnchoredGlyphsCarryTheirAnchor) {
    const auto draws = Draw([&](auto& render) {
        render.SetZTestAnnotation(true);
        const float xyz[3] = {0.01f, 0.02f, -1};
        render.ImmediateDraw3DAnnotationText(xyz, "H", eKelAnchorFirst, 0, 0);
    });
    ASSERT_EQ(draws.size(), 1u);
    // Each of the six vertices repeats the anchor just as it was given, so the whole glyph can be
    // tested at one depth.
    EXPECT_EQ(draws[0].GetFloats("_SBAnchorPosition"),
              (std::vector<float>{0.01f, 0.02f, -1, 0.01f, 0.02f, -1, 0.01f, 0.02f, -1, 0.01f, 0.02f, -1,
                                  0.01f, 0.02f, -1, 0.01f, 0.02f, -1}));
}

TEST_F(vVolRenderTextTest, VeryLongTextsEndBehindTheModel) {
    // A wall at x = 0.1, where the text from 0 on would go through.
    auto& box = GetRender().m_State.m_Box;
    for (size_t i = 0; i < box.size(); ++i) {
        // The index of a corner is read as bits: 2 picks x, 1 picks y and 4 picks z.
        box[i] = {i & 2 ? 0.1f : -0.1f, i & 1 ? 0.1f : -0.1f, i & 4 ? 0.1f : -0.1f};
    }
    const auto count = [&](int length) {
        const auto draws = Draw3D(std::string(static_cast<size_t>(length), 'H'), 0);
        // Anything other than a single draw counts as 0 letters and so fails the checks.
        return draws.size() == 1 ? draws[0].m_Indices.size() / 6 : 0;
    };
    int width, height, descent;
    m_Font->GetStringSize(std::string(301, 'H'), width, height, descent, m_Font->GetFontIndex(0));
    // 300 letters are still drawn in full; one more brings the cut. Up to the wall there is room
    // for about 0.1 / (0.5359 / 1000) = 187 pixels. With letters 9 pixels wide, for example, that
    // is about 21 of them, and ten more go on behind it.
    EXPECT_EQ(count(300), 300u);
    EXPECT_NEAR(static_cast<double>(count(301)), 301 * 0.1 / (width * 0.5359 / 1000) + 10, 1);
}

TEST_F(vVolRenderTextTest, FreeTypeTextsHaveTheEffectOfTheirKind) {
    struct Case {
        uint32_t hint, renderMode;
        Effect effect;
    };
    // Render mode 2 comes with each of the three hints and has another effect each time, so the
    // mode alone doesn't decide.
    for (const Case& c :
         {Case{0, 0, Effect::TextDefault}, Case{0, 2, Effect::Text2D}, Case{0, 32, Effect::Text2DSubpixel},
          Case{1, 2, Effect::Text3D}, Case{2, 2, Effect::Text3DAntialiased}}) {
        KelFreeTypeFace face("DejaVu Sans", 400, 0, c.renderMode, 20);
        KelFreeTypeTextFormat format;
        format.m_FormatHint = c.hint;
        format.SetFace(&face);
        KelFreeTypeTextGP text;
        text.m_String = "HHH";
        text.m_TextFormat = &format;
        text.m_Position = {100, 50, 0};
        // Pen points are in 64ths, so 64 * 30 is a step of 30. The third H has no point, and its
        // vertices are expected to stay zero.
        text.m_BasePoints = {{0, 0}, {64 * 30, 0}};  // one too few
        text.m_Shadow = 1;
        // The green of 7 is out of range and has to reach the shader as 1.
        text.m_ShadowColor = KelRurColorf{0.25f, 7, 0, 1};
        text.m_ShadowOffset = {3, -2, 0};
        text.m_Outline = 1;
        text.m_OutlineRadius = 4;
        const auto draws = Draw([&](auto& render) { render.ImmediateDrawFreeTypeText(&text); }, k2DElements,
                                m_Viewpoint2D.Get());
        ASSERT_EQ(draws.size(), 2u) << c.hint << ' ' << c.renderMode;
        EXPECT_EQ(GetEffect(draws[1]), GetEffect(c.effect));
        // The shadow is drawn first, to lie under the glyphs. The name of its colour parameter
        // depends on the effect.
        EXPECT_EQ(draws[0].GetFloat4(c.effect == Effect::TextDefault ? "u_DiffuseColor" : "u_Color"),
                  (std::array<float, 4>{0.25f, 1, 0, 1}));
        const std::vector<float> shadow = draws[0].GetFloats();
        const std::vector<float> glyphs = draws[1].GetFloats();
        ASSERT_EQ(glyphs.size(), 3u * 6 * 3);
        EXPECT_EQ(shadow[0] - glyphs[0], 3);
        EXPECT_EQ(shadow[1] - glyphs[1], -2);
        // Pen points count subpixels where the face has them.
        EXPECT_EQ(glyphs[18] - glyphs[0], 30 / face.GetHorizontalSubpixels());
        EXPECT_TRUE(std::all_of(glyphs.begin() + 36, glyphs.end(), [](float value) { return value == 0; }));
        if (c.effect == Effect::Text3DAntialiased) {
            // The outline radius of 4 set above arrives as a threshold of 0.02 with this effect.
            EXPECT_FLOAT_EQ(draws[1].GetFloat("u_OutlineThreshold"), 0.02f);
        }
    }
}

}  // namespace
