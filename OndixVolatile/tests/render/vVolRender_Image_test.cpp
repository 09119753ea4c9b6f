/*
 * Pictures are drawn as four vertices that all lie at the anchor, with size and offset passed as
 * material parameters, and the tests read both back from the pushed draws. Drawing by a 2D
 * viewpoint is the exception: there the offset goes into the positions and the parameter is zero.
 * The host's picture must never change, so its format is checked after the draws. The alpha limit
 * of mode 6 is decided once and then kept, which is why the tests on it depend on the process they
 * run in.
 */
#include <Arbor/Kel2DViewpoint.h>
#include <Easel/KelPixelImage.h>
#include <Satchel/KelRecord.h>

#include "VolatileFixture.h"

namespace {

class vVolRenderImageTest : public VolatileFixture {
protected:
    static std::array<float, 2> GetFloat2(const PushedDraw& draw, const char* name) {
        // NaN equals nothing, not even itself, so a parameter that the material lacks fails every
        // comparison.
        std::array<float, 2> value = {NAN, NAN};
        draw.m_Packet.m_Material->GetParameterFloat2(name, value.data());
        return value;
    }
    float GetTestLimit(int alphaMode) {
        const auto draws = Draw([&](OpenVolRender& render) {
            render.ImmediateDraw2DImagePixel(m_Anchor, m_Image.Get(), alphaMode, 0, 0);
        });
        // No limit is negative, so -1 shows that the picture did not give exactly one draw.
        return draws.size() == 1 ? draws[0].GetFloat("Image_AlphaLimit") : -1;
    }

    const float m_Anchor[3] = {10, 20, 30};
    KelReference<KelPixelImage> m_Image =
        KelReference<KelPixelImage>::Adopt(new KelPixelImage(4, 2, RGB_8BIT));
};

TEST_F(vVolRenderImageTest, PlacesPicturesByTheViewpoint) {
    const auto draw = [&](OpenVolRender& render) {
        render.ImmediateDraw2DImagePixel(m_Anchor, m_Image.Get(), 0, 3, -5);
    };
    auto draws = Draw(draw);
    ASSERT_EQ(draws.size(), 1u);
    // The z of the anchor, 30, is dropped in 2D.
    EXPECT_EQ(draws[0].GetFloats(), (std::vector<float>{10, 20, 0, 10, 20, 0, 10, 20, 0, 10, 20, 0}));
    EXPECT_EQ(GetFloat2(draws[0], "Image_Offset"), (std::array<float, 2>{3, -5}));
    EXPECT_EQ(GetFloat2(draws[0], "Image_Size"), (std::array<float, 2>{4, 2}));
    EXPECT_EQ(draws[0].GetInt("Image_AlphaFunc"), 7);

    EXPECT_EQ(m_Image->GetFormat(), RGB_8BIT);  // the host goes on writing to it

    // In 2D the anchor itself moves, by pixels also where a matrix holds, which may be a flat one.
    const auto viewpoint = KelReference<Kel2DViewpoint>::Adopt(new Kel2DViewpoint);
    KelViewportRectangle viewport;
    for (const float scale : {1.0f, 2.0f}) {
        // Pixels of a picture in tiles are smaller.
        m_Support.m_Settings.m_Draw.m_TiledMode = scale > 1;
        m_Support.m_Settings.m_Draw.m_TileScale = scale;
        ResetRender();
        draws = Draw(
            [&](OpenVolRender& render) {
                // The viewport in force during the draw, kept because the projections below need
                // the same one.
                viewport = render.m_State.m_Viewport;
                // Takes the anchor (10, 20) to (41, 80). With z flattened to zero the matrix has
                // no inverse, yet the offset still has to be brought back into its space.
                render.PushMatrix(Kel4x4Matrix({4, 0, 0}, {0, 4, 0}, {0, 0, 0}, {1, 0, 0}));
                draw(render);
                render.PopMatrix(nullptr);
            },
            eDL2DFirst, viewpoint.Get());
        ASSERT_EQ(draws.size(), 1u);
        EXPECT_EQ(GetFloat2(draws[0], "Image_Offset"), (std::array<float, 2>{0, 0}));
        const auto positions = draws[0].GetFloats();
        const KelMathPoint2D anchor = viewpoint->ProjectToPixels({41, 80}, viewport);
        const KelMathPoint2D moved =
            viewpoint->ProjectToPixels({4 * positions[0] + 1, 4 * positions[1]}, viewport);
        // The offset of 3 and -5 counts in pixels of the picture, which are half as large at scale
        // 2: the anchor moves by 1.5 and 2.5. The y turns its sign because the two count in
        // opposite directions.
        EXPECT_NEAR(moved.x - anchor.x, 3 / scale, 1e-2);
        EXPECT_NEAR(moved.y - anchor.y, 5 / scale, 1e-2);
    }
}

// Modes 1 and 4 only test, 2 and 5 only blend, and 6 does both with a lower limit.
TEST_F(vVolRenderImageTest, TestsAndBlendsByMode) {
    for (const auto& [mode, function, limit, isBlended] :
         std::initializer_list<std::tuple<int, int, float, bool>>{{0, 7, 1.0f, false},
                                                                  {1, 6, 0.5f, false},
                                                                  {2, 7, 1.0f, true},
                                                                  {4, 6, 0.5f, false},
                                                                  {5, 7, 1.0f, true},
                                                                  {6, 4, 0.1f, true}}) {
        SCOPED_TRACE(mode);
        const auto draws = Draw([&](OpenVolRender& render) {
            const auto blend = vVolStateTracker::GetInstance()->GetBlendDesc();
            render.ImmediateDraw2DImagePixel(m_Anchor, m_Image.Get(), mode, 0, 0);
            // Blending is set for the picture alone and put back before the call returns. The
            // pushed draw keeps its own state, which the last check reads.
            EXPECT_TRUE(vVolStateTracker::GetInstance()->GetBlendDesc() == blend);
        });
        ASSERT_EQ(draws.size(), 1u);
        EXPECT_EQ(draws[0].GetInt("Image_AlphaFunc"), function);
        EXPECT_EQ(draws[0].GetFloat("Image_AlphaLimit"), limit);
        EXPECT_EQ(draws[0].m_States.m_Blend->GetDesc().m_Targets[0].m_Blend != 0, isBlended);
    }
}

// The limit is decided once a process: each of these two needs one of its own, as ctest gives it.
TEST_F(vVolRenderImageTest, TakesTheAlphaLimitOfTheRecord) {
    KelRecord record(KelRecord::Mode::Replay);
    KelRecord::SetMain(&record);
    // While a record is replayed, mode 6 takes 0.4 instead of its usual 0.1.
    EXPECT_EQ(GetTestLimit(6), 0.4f);
    // The record ends with this scope, so the pointer to it must be gone before.
    KelRecord::SetMain(nullptr);
}

TEST_F(vVolRenderImageTest, TakesTheAlphaLimitOfTheSettingFirst) {
    // Has to come before the first draw, which decides the limit for good. It wins over the 0.4 of
    // the replay below.
    setenv("KEL_DRAW_PIXELIMAGE_ALPHA", "0.25", 1);
    KelRecord record(KelRecord::Mode::Replay);
    KelRecord::SetMain(&record);
    EXPECT_EQ(GetTestLimit(6), 0.25f);
    KelRecord::SetMain(nullptr);
}

TEST_F(vVolRenderImageTest, Draws3DPicturesFromACopy) {
    m_Support.SetPointToPixelScale(2);
    const auto draws = Draw([&](OpenVolRender& render) {
        render.ImmediateDraw3DImagePixel(m_Anchor, m_Image.Get(), 1, 2, 3);
        // An empty picture gives no draw in 3D or 2D, so only the first of the three calls counts.
        const KelPixelImage empty;
        render.ImmediateDraw3DImagePixel(m_Anchor, &empty, 1, 2, 3);
        render.ImmediateDraw2DImagePixel(m_Anchor, &empty, 0, 0, 0);
    });
    ASSERT_EQ(draws.size(), 1u);
    // In 3D the anchor keeps its z.
    EXPECT_EQ(draws[0].GetFloats(), (std::vector<float>{10, 20, 30, 10, 20, 30, 10, 20, 30, 10, 20, 30}));
    // A picture of 4 by 2 at 2 pixels to the point.
    EXPECT_EQ(GetFloat2(draws[0], "u_ImageSize"), (std::array<float, 2>{8, 4}));
    EXPECT_EQ(GetFloat2(draws[0], "u_ImageOffset"), (std::array<float, 2>{2 - 4.5f, 4 - 2.5f}));
    EXPECT_EQ(draws[0].GetInt("u_ImageAlpha"), 3);
    EXPECT_EQ(m_Image->GetFormat(), RGB_8BIT);
}

}  // namespace
