/*
 * The tests open a frame with BeginDraw, or one draw list within it with BeginDrawDL, and read
 * back what the render leaves in the state tracker, the batcher and its own members. The tracker
 * and the batcher are singletons and the settings are shared, so a value set in one step holds for
 * the next ones of the same test. Several tests rely on this and go through a sequence of modes
 * whose order matters.
 */
#include <Arbor/Kel2DViewpoint.h>
#include <Arbor/KelViewMode.h>
#include <Arbor/KelVisuSettings.h>
#include <Kiln/vRenderMatrix.h>

#include "VolatileFixture.h"

namespace {

using vVolRenderFrameTest = VolatileFixture;

const vVolStateTracker& GetTracker() {
    return *vVolStateTracker::GetInstance();
}

TEST_F(vVolRenderFrameTest, MirrorsTurnTheWinding) {
    // Mirror 1 and mirror 2 each turn the winding once, mirror 3 does both and so cancels out. A
    // negative scale along x turns it once more: mirror 1 with scale -1 is back at 1.
    const struct {
        int m_Mirror;
        double m_Scale;
        uint8_t m_Winding;
    } cases[] = {{0, 1, 1}, {1, 1, 0}, {2, 1, 0}, {3, 1, 1}, {0, -1, 0}, {1, -1, 1}};
    for (const auto& test : cases) {
        m_Support.m_Settings.m_Mirror = test.m_Mirror;
        Kel3DViewpoint viewpoint;
        viewpoint *= Kel4x4Matrix({test.m_Scale, 0, 0}, {0, 1, 0}, {0, 0, 1}, {});
        GetRender().BeginDraw(&viewpoint);
        EXPECT_EQ(GetTracker().GetWinding(), test.m_Winding) << test.m_Mirror << ", " << test.m_Scale;
        GetRender().EndDraw(&viewpoint);
    }
}

// Scissors are parts of the viewport, because its passes have different sizes.
TEST_F(vVolRenderFrameTest, AViewpointDrawsInItsOwnPixels) {
    // Takes a pixel of the support to clip space, where the drawn area runs from -1 to 1 on both
    // axes.
    const auto project = [&](double x, double y) {
        const ONK::vTMatrix44<double> matrix(vRenderMatrix::Get(GetRender()._GetViewportProjection()));
        const ONK::vTVec3<double> point = matrix.TransformPoint({x, y, 0});
        return std::pair(point.x, point.y);
    };
    Kel2DViewpoint viewpoint;
    viewpoint.UpdateMatrices(nullptr, 1, 1000, 800, 1);
    GetRender().BeginDraw(&viewpoint);
    EXPECT_EQ(project(1000, 800), std::pair(1.0, 1.0));
    EXPECT_EQ(GetTracker().GetScissor(), (std::array<float, 4>{0, 0, 1, 1}));
    GetRender().EndDraw(&viewpoint);
    // The scissor is on only between BeginDraw and EndDraw.
    EXPECT_FALSE(GetTracker().IsScissorEnabled());

    // A viewport of 200 by 50 pixels at (600, 100), counted from the bottom, so its corners are
    // (600, 100) and (800, 150).
    viewpoint.SetGLViewport(600, 100, 200, 50);
    GetRender().BeginDraw(&viewpoint);
    EXPECT_EQ(GetRender().m_State.m_ViewportWidth, 200);
    EXPECT_EQ(project(600, 100), std::pair(-1.0, -1.0));
    EXPECT_EQ(project(800, 150), std::pair(1.0, 1.0));
    EXPECT_EQ(GetTracker().GetScissor(), (std::array<float, 4>{0, 0, 1, 1}));
    // Here y counts from the top, where the viewport starts at 800 - 150 = 650. Thus x gives (650
    // - 600) / 200 = 0.25 to 0.75, and y gives (675 - 650) / 50 = 0.5 to 1.
    GetRender().SetScissor(650, 675, 100, 25);  // in pixels of the support
    EXPECT_EQ(GetTracker().GetScissor(), (std::array<float, 4>{0.25f, 0.5f, 0.75f, 1}));
    GetRender().EndDraw(&viewpoint);
    EXPECT_EQ(GetRender().m_State.m_ViewportWidth, 1000);

    OpenVolRender& render = GetRender();
    viewpoint.SetTiled(true);
    // At scale 2 the viewport covers 1200 to 1600 across and 1300 to 1400 down. Less the tile's
    // offset and divided by its size, this is 200 / 1000 = 0.2 to 0.6 and 500 / 800 = 0.625 to
    // 0.75.
    render.m_State.m_TiledMode = 1;
    render.m_State.m_TileScale = 2;
    render.m_State.m_TileXOffset = 1000;
    render.m_State.m_TileYOffset = 800;
    render.m_State.m_TileWidth = 1000;
    render.m_State.m_TileHeight = 800;
    render.BeginDraw(&viewpoint);
    EXPECT_EQ(GetTracker().GetScissor(), (std::array<float, 4>{0.2f, 0.625f, 0.6f, 0.75f}));
}

TEST_F(vVolRenderFrameTest, EveryElementTypeStartsFromTheSameStates) {
    g_KelVisuSettings.m_TwoSideLightingMode = 0;  // would last
    OpenVolRender& render = GetRender();
    render.BeginDraw(m_Viewpoint.Get());
    vVolSortState& sort = vVolBatcher::GetInstance()->m_Sort;
    sort.m_Mode = vVolSortState::eAsCalled;
    // Only the priority is read while the list is open, before it is overwritten with 5. The other
    // states are read after EndDrawDL, so they show what the list leaves behind.
    const auto begin = [&](uint32_t type) {
        render.BeginDrawDL(type);
        const uint16_t priority = sort.m_Priority;
        render.SetDrawPriority(5);
        render.EndDrawDL(type);
        return std::tuple(priority, GetTracker().GetBlendDesc().m_Targets[0],
                          GetTracker().GetDepthStencilDesc(), GetTracker().GetCullMode(),
                          GetTracker().GetWinding(), GetTracker().IsSolidFill(), render.m_ShaderFlags,
                          render.m_IsOverlay);
    };
    const auto opaque = begin(eDLVolume);
    for (uint32_t type = 0; type < eDLElementTypeCount; ++type) {
        begin(type);
        // A volume list after each type must look like the very first one. ASSERT stops at the
        // first type that leaks a state, as later ones would fail for the same reason.
        ASSERT_TRUE(begin(eDLVolume) == opaque) << "after type " << type;
    }
}

TEST_F(vVolRenderFrameTest, HostModesChangeTheStates) {
    OpenVolRender& render = GetRender();
    render.BeginDraw(m_Viewpoint.Get());
    render.SetViewMode(eKelViewHiddenLines);
    render.BeginDrawDL(eDLVolume);
    EXPECT_EQ(GetTracker().GetBlendDesc().m_Targets[0].m_WriteMask, 0);
    // The variant for highlights writes all four color channels again, although the view mode
    // still hides them.
    render.m_DrawListMask = eVolDrawHighlightVariant;
    render.BeginDrawDL(eDLVolume);
    EXPECT_EQ(GetTracker().GetBlendDesc().m_Targets[0].m_WriteMask, 15);

    render.SetPolygonMode(1);
    render.BeginDrawDL(eDLSkin);
    EXPECT_FALSE(GetTracker().IsSolidFill());
    render.EndDrawDL(eDLSkin);
    // The wireframe of the skin ends with its list, while the polygon mode stays set.
    EXPECT_TRUE(GetTracker().IsSolidFill());

    g_KelVisuSettings.m_BackFaceCullingMode = 2;
    render.BeginDrawDL(eDLVolume);
    EXPECT_EQ(GetTracker().GetCullMode(), 0u);
    render.BeginDrawDL(eDLAlphaTest);
    EXPECT_EQ(GetTracker().GetCullMode(), 2u);
    // The 3D viewpoint has to end before the drawing's begins.
    render.EndDraw(m_Viewpoint.Get());

    Kel2DViewpoint drawing;
    drawing.SetDepth(1);
    render.BeginDraw(&drawing);
    render.BeginDrawDL(50);
    EXPECT_TRUE(render.m_ShaderFlags & eVol2DDepth);
    EXPECT_TRUE(GetTracker().GetDepthStencilDesc().m_DepthWrite);
    EXPECT_TRUE(vVolBatcher::GetInstance()->m_Sort.m_IsGrouping);
}

}  // namespace
