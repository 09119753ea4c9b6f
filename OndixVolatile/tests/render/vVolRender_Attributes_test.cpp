/*
 * Sets attributes on a render as the host does and reads the outcome from the global state tracker
 * or the render's own members. The fixture opens a draw and a display list first, and each test
 * then runs its calls in sequence, since locks, nested requests and saved values make a result
 * depend on the calls before it.
 */
#include <Arbor/Kel2DViewpoint.h>
#include <Arbor/KelViewMode.h>
#include <Arbor/KelVisuSettings.h>

#include "VolatileFixture.h"

namespace {

class vVolRenderAttributesTest : public VolatileFixture {
protected:
    vVolRenderAttributesTest() {
        GetRender().BeginDraw(m_Viewpoint.Get());
        GetRender().BeginDrawDL(eDLVolume);
    }
    OpenVolRender& m_Render = GetRender();
    vVolStateTracker& m_Tracker = *vVolStateTracker::GetInstance();
};

TEST_F(vVolRenderAttributesTest, OffsetsCanBeLocked) {
    const auto getBias = [&](int mode) {
        m_Render.SetPolygonOffset(mode);
        return m_Tracker.GetRasterizerDesc().m_DepthBias;
    };
    const float off = getBias(0);
    const float second = getBias(2);
    const float first = getBias(1);
    ASSERT_NE(first, off);
    // Bit 29 locks the mode that comes with it, and bit 28 unlocks. Bit 30 along with the unlock
    // brings back mode 1; without it the low bits count, here 0.
    EXPECT_EQ(getBias(1 << 29 | 2), second) << "locks with a mode";
    EXPECT_EQ(getBias(1), second) << "while it is locked";
    EXPECT_EQ(getBias(1 << 28 | 1 << 30), first) << "the mode before the lock";
    EXPECT_EQ(getBias(1 << 28), off) << "an unlock too many";
    EXPECT_EQ(getBias(2), second) << "and no lock is left";
}

TEST_F(vVolRenderAttributesTest, WireframeEndsWithItsLastRequest) {
    m_Render.SetPolygonMode(0);
    // Wireframe has two sources, the host's polygon mode and the representation's view mode.
    // Filling turns solid only when both have ended, and a surplus end must not use up the other's
    // request.
    m_Render.SetPolygonMode(1);
    m_Render.SetRepViewMode(eDLVolume, eKelViewWireframe);
    EXPECT_FALSE(m_Tracker.IsSolidFill());
    m_Render.SetRepViewMode(eDLVolume, -1);
    m_Render.SetRepViewMode(eDLVolume, -1);  // never begun
    EXPECT_FALSE(m_Tracker.IsSolidFill()) << "the host's own request goes on";
    m_Render.SetPolygonMode(0);
    EXPECT_TRUE(m_Tracker.IsSolidFill());
}

TEST_F(vVolRenderAttributesTest, ARepresentationMayBeHiddenOnItsOwn) {
    const auto getWriteMask = [&] { return m_Tracker.GetBlendDesc().m_Targets[0].m_WriteMask; };
    m_Render.SetRepViewMode(eDLVolume, eKelViewHiddenLines);
    EXPECT_EQ(getWriteMask(), 0);
    m_Render.SetAlphaTransparency(1);
    EXPECT_EQ(getWriteMask(), 0) << "whatever its colour";
    m_Render.SetRepViewMode(eDLVolume, -1);
    EXPECT_EQ(getWriteMask(), 15);
}

TEST_F(vVolRenderAttributesTest, LinesFollowTheSupport) {
    m_Support.SetPointToPixelScale(2);
    // The width is the thickness, at least 1, times the scale of 2, plus the offset of 0.5 with
    // anti-aliasing: 3 gives 6 or 6.5, and 0 gives 2 or 2.5.
    const struct {
        int m_Thickness, m_AntiAliasing;
        float m_Width;
    } cases[] = {{3, 0, 6}, {0, 0, 2}, {3, 1, 6.5f}, {0, 1, 2.5f}};
    g_KelVisuSettings.m_AntiAliasingOffset = 0.5f;
    for (const auto& test : cases) {
        m_Support.m_Settings.m_AntiAliasingMode = test.m_AntiAliasing;
        m_Render.SetLineAttributes(test.m_Thickness, 1);
        EXPECT_EQ(m_Tracker.GetLineWidth(), test.m_Width) << test.m_Thickness;
    }
    m_Render.m_State.m_LineWidthLocked = 1;
    m_Render.SetLineAttributes(9, 1);
    EXPECT_EQ(m_Tracker.GetLineWidth(), 2.5f);
}

TEST_F(vVolRenderAttributesTest, LayersOfADrawingHaveDepthsOfTheirOwn) {
    Kel2DViewpoint drawing;
    drawing.SetDepth(1);
    m_Render.BeginDraw(&drawing);
    m_Render.BeginDrawDL(50);
    // The depth is a tenth of the distance from layer 4. Keys alternate around that layer: those
    // below get odd keys, 2 * (4 - 0) - 1 = 7, those above even ones, 2 * (15 - 4) = 22. The key
    // has to stay within m_LayerDrawCounts.
    const struct {
        uint32_t m_Layer, m_Key;
        float m_Depth;
    } cases[] = {{4, 0, 0}, {3, 1, -0.1f}, {5, 2, 0.1f}, {0, 7, -0.4f}, {15, 22, 1.1f}};
    for (const auto& test : cases) {
        m_Render.SetCurrentAttribute({.m_Layer = test.m_Layer});
        EXPECT_EQ(m_Render.m_LayerKey, test.m_Key);
        EXPECT_LT(m_Render.m_LayerKey, m_Render.m_LayerDrawCounts.size());
        EXPECT_FLOAT_EQ(m_Render.m_2DDepth, test.m_Depth);
    }
}

TEST_F(vVolRenderAttributesTest, ColorsComeBackAsTheyWere) {
    m_Render.SetAlphaFilterValue(0.5f);
    m_Render.m_Color = {1, 0.5f, 0.25f, 0.8f};
    const vVolColor color = m_Render.m_Color;
    m_Render.PushColor();
    m_Render.SetColor(0, 0, 0, 1);
    m_Render.PopColor();
    // The stack is empty by now, and the colour must stay.
    m_Render.PopColor();
    EXPECT_EQ(m_Render.m_Color, color);
}

TEST_F(vVolRenderAttributesTest, ScratchMemoryGrows) {
    EXPECT_EQ(m_Render.GetScratchIndices(4)[3], 3u);
    EXPECT_EQ(m_Render.GetScratchIndices(8)[7], 7u);
    // A smaller request keeps the larger block, so index 7 is still readable.
    EXPECT_EQ(m_Render.GetScratchIndices(4)[7], 7u);
    m_Render.GetScratch8(2)[1] = 9;
    // Growing yields zeroed memory: the 9 is lost, so nothing may be kept in scratch memory across
    // requests.
    EXPECT_EQ(m_Render.GetScratch8(3)[1], 0);
}

}  // namespace
