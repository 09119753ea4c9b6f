/*
 * Points, lines, polygons and markers are passed as plain arrays, and the tests check the
 * topology, the vertices and the colors of the draws that come out. Point n has the x coordinate
 * n, so a list of x values shows how points were joined. Draws may be merged or sorted before they
 * are pushed, so their number and order need not be those of the calls. Many checks sit inside the
 * draw callback, because a call has to leave color, blending and options as it found them, and
 * that can be seen only there.
 */
#include <Arbor/Kel2DViewpoint.h>

#include "VolatileFixture.h"
#include "vNEMath.h"

namespace {

constexpr float s_Points[] = {0, 0, 0, 1, 0, 0, 2, 0, 0, 3, 0, 0, 4, 0, 0, 5, 0, 0, 6, 0, 0, 7, 0, 0};
constexpr float s_Points2D[] = {0, 0, 1, 0, 2, 0, 3, 0, 4, 0};

// Positions are always three floats, also for 2D input, so component 2 is the depth.
std::vector<float> GetComponent(const PushedDraw& draw, size_t component) {
    const std::vector<float> positions = draw.GetFloats();
    std::vector<float> values;
    for (size_t i = component; i < positions.size(); i += 3) {
        values.push_back(positions[i]);
    }
    return values;
}

using vVolRenderImmediateTest = VolatileFixture;

TEST_F(vVolRenderImmediateTest, JoinsThePointsOfLines) {
    struct Case {
        // Kind 0 means separate segments, 1 a strip and 2 a loop, which returns to its first
        // point. When splitting is allowed, short strips and loops become lists of segments, which
        // can share a draw with others.
        bool m_Is3D;
        bool m_MaySplit;
        int m_Kind;
        int m_Count;
        vGeometryTopology::Type m_Topology;
        std::vector<float> m_Expected;
    };
    using enum vGeometryTopology::Type;
    // Five points of kind 0 give two segments, and the odd last point is dropped. A single point
    // of kind 1 in 2D stays a strip as there is nothing to split, and a 3D loop of eight points is
    // too long for splitting.
    for (const Case& c : std::initializer_list<Case>{
             {false, true, 0, 5, LineList, {0, 1, 2, 3}},
             {false, false, 1, 3, LineStrip, {0, 1, 2}},
             {false, false, 2, 3, LineStrip, {0, 1, 2, 0}},
             {false, true, 1, 3, LineList, {0, 1, 1, 2}},
             {false, true, 2, 3, LineList, {0, 1, 1, 2, 2, 0}},
             {false, true, 1, 1, LineStrip, {0}},
             {true, false, 0, 3, LineList, {0, 1}},
             {true, false, 1, 3, LineStrip, {0, 1, 2}},
             {true, false, 2, 3, LineStrip, {0, 1, 2, 0}},
             {true, true, 1, 3, LineList, {0, 1, 1, 2}},
             {true, true, 2, 3, LineList, {0, 1, 1, 2, 2, 0}},
             {true, true, 2, 8, LineStrip, {0, 1, 2, 3, 4, 5, 6, 7, 0}},
         }) {
        SCOPED_TRACE(testing::Message() << "3D " << c.m_Is3D << ", kind " << c.m_Kind << ", count "
                                        << c.m_Count << ", split " << c.m_MaySplit);
        const auto draws = Draw([&](OpenVolRender& render) {
            render.m_IsNotAnQTS = c.m_MaySplit;
            render.SetColor(1, 0, 0, 1);
            if (c.m_Is3D) {
                render.ImmediateDraw3DLine(s_Points, c.m_Count, c.m_Kind, eTessNone);
            } else {
                render.ImmediateDraw2DLine(s_Points2D, c.m_Count, c.m_Kind, eTessNone);
            }
        });
        ASSERT_EQ(draws.size(), 1u);
        EXPECT_EQ(draws[0].m_Topology, c.m_Topology);
        EXPECT_EQ(GetComponent(draws[0], 0), c.m_Expected);
    }
    // Too few points for a segment, a negative count, and a single point in 3D, which draws
    // nothing although it does in 2D.
    EXPECT_TRUE(Draw([](OpenVolRender& render) {
                    render.ImmediateDraw2DLine(s_Points2D, 1, 0, eTessNone);
                    render.ImmediateDraw2DLine(s_Points2D, -4, 1, eTessNone);
                    render.ImmediateDraw3DLine(s_Points, 1, 1, eTessNone);
                }).empty());
}

TEST_F(vVolRenderImmediateTest, JoinsShort2DStripsOfOneLookInOneDraw) {
    using Call = std::function<void(OpenVolRender&)>;
    const auto countDraws = [&](const Call& before, const Call& between = {}, int count = 3) {
        // All points are zero, as only their count and the look of the strips matter here.
        const std::vector<float> points(2 * static_cast<size_t>(count));
        return Draw([&](OpenVolRender& render) {
                   render.m_IsNotAnQTS = true;
                   render.SetColor(1, 0, 0, 1);
                   before(render);
                   render.ImmediateDraw2DLine(points.data(), count, 1, eTessNone);
                   if (between) {
                       between(render);
                   }
                   render.ImmediateDraw2DLine(points.data(), count, 1, eTessNone);
               })
            .size();
    };
    const Call nothing = [](OpenVolRender&) {};
    EXPECT_EQ(countDraws(nothing), 1u);
    // Strips of this length are not split into segments, so they cannot be joined.
    EXPECT_EQ(countDraws(nothing, {}, 1000), 2u);
    // Each change of the look that follows, be it alpha, stipple or grouping, holds for both
    // strips, and still keeps them apart.
    EXPECT_EQ(countDraws([](OpenVolRender& render) { render.SetColor(1, 0, 0, 0.5f); }), 2u);
    EXPECT_EQ(
        countDraws([](OpenVolRender&) { vVolStateTracker::GetInstance()->SetLineStipple(true, 1, 15); }), 2u);
    EXPECT_EQ(countDraws([](OpenVolRender&) { vVolBatcher::GetInstance()->m_Sort.m_IsGrouping = true; }), 2u);
    // What was drawn since lies below.
    EXPECT_EQ(countDraws(nothing,
                         [](OpenVolRender& render) {
                             // A marker between two equal strips. If the second strip joined the
                             // first, it would end up below the marker. The color is set back
                             // afterwards, so that only the marker can be what separates them.
                             render.SetColor(0, 1, 0, 1);
                             render.ImmediateDraw2DMarker(s_Points2D, 1, KelSymbolType(2));
                             render.SetColor(1, 0, 0, 1);
                         }),
              3u);
}

TEST_F(vVolRenderImmediateTest, PutsLater2DDrawsInFrontWithinTheirLayer) {
    const auto drawLines = [&](int layerBase, uint32_t drawCount) {
        const auto draws = Draw([&](OpenVolRender& render) {
            render.m_ShaderFlags |= eVol2DDepth;
            render.m_State.m_LayerBase = layerBase;
            // Comes after the layer base is set and before the layer key is used to look up the
            // count of draws on the next line.
            render.SetCurrentAttribute({});
            render.m_LayerDrawCounts[render.m_LayerKey] = drawCount;
            for (int i = 0; i < 3; ++i) {
                render.ImmediateDraw2DLine(s_Points2D, 2, 0, eTessNone);
            }
        });
        std::vector<float> depths;
        for (const PushedDraw& draw : draws) {
            const std::vector<float> z = GetComponent(draw, 2);
            // Both ends of a line lie at one depth, so every second value is enough.
            for (size_t i = 0; i < z.size(); i += 2) {
                depths.push_back(z[i]);
            }
        }
        return depths;
    };
    constexpr int kMiddle = 4;
    // Each draw of a layer lies 4e-6 in front of the one before.
    EXPECT_EQ(drawLines(kMiddle, 0), (std::vector<float>{0, 4e-6f, 2 * 4e-6f}));
    // The next layer's depth ends this one's.
    EXPECT_EQ(drawLines(kMiddle, 1'000'000), (std::vector<float>{0.1f, 0.1f, 0.1f}));
    for (const int layer : {kMiddle - 1, kMiddle + 1}) {
        const std::vector<float> depths = drawLines(layer, 0);
        ASSERT_EQ(depths.size(), 3u);
        EXPECT_LT(depths[0], depths[1]);
        EXPECT_LT(depths[1], depths[2]);
        // Three draws stay close together, far from the 0.1 that separates this layer from the
        // next.
        EXPECT_LT(depths[2] - depths[0], 1e-4f);
    }
}

TEST_F(vVolRenderImmediateTest, MakesLinesOpaqueForTheirDrawOnly) {
    const auto draws = Draw([](OpenVolRender& render) {
        render.m_State.m_OpaqueLines = 1;
        render.m_State.m_MayGroupDraws = 1;
        render.m_IsNotAnQTS = true;
        render.SetColor(1, 0, 0, 0.5f);
        render.SetAlphaFilterValue(0.5f);
        for (int i = 0; i < 3; ++i) {
            render.ImmediateDraw3DLine(s_Points, 2, 0, eTessNone);
            // The line is drawn with an alpha of 1, but the caller's color has its 0.5 back after
            // each call.
            EXPECT_EQ(render.m_Color, (vVolColor{1, 0, 0, 0.5f}));
        }
        render.SetAlphaFilterValue(1);
        render.ImmediateDraw3DLine(s_Points, 2, 0, eTessNone);
        // Grouping may be turned on for such a line, but must not outlast it.
        EXPECT_FALSE(vVolBatcher::GetInstance()->m_Sort.m_IsGrouping);
    });
    // Needed because back() on an empty list is undefined.
    ASSERT_FALSE(draws.empty());
    EXPECT_EQ(draws.back().GetFloat4("u_DiffuseColor")[3], 1);
}

// The eye at the origin looks along -z, 90 degrees wide, from 1 to 100.
TEST_F(vVolRenderImmediateTest, ClipsEndlessLinesToTheView) {
    const double projection[16] = {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, -101.0 / 99, -1, 0, 0, -200.0 / 99, 0};
    // The camera keeps the planes for culling apart from its projection, so they are derived from
    // the same matrix and both are set.
    double planes[6][4];
    ExtractFrustumPlanes(planes, projection);
    m_Pass.m_Camera->SetProjMatrix(projection);
    m_Pass.m_Camera->SetFrustumForCulling(planes);
    const auto drawLine = [&](std::array<float, 6> ends) {
        const auto draws = Draw([&](OpenVolRender& render) {
            render.m_IsNotAnQTS = false;
            render.ImmediateDraw3DLine(ends.data(), 2, 0, eTessInfiniteLine);
        });
        if (!draws.empty()) {
            // The clipped ends are already final positions, so the draw must not apply another
            // matrix to them.
            EXPECT_EQ(draws[0].m_Packet.m_Matrix, 0u);
        }
        return draws.empty() ? std::vector<float>() : draws[0].GetFloats();
    };
    struct Case {
        std::array<float, 6> m_Ends;
        std::vector<float> m_Expected;
    };
    // At a depth of 5 the view reaches from x = -5 to 5, which is where the first line is cut. The
    // second runs the other way and gives the same points in the same order. A line without length
    // or with a NaN has no direction and is not drawn.
    for (const Case& c : std::initializer_list<Case>{
             {{-1000, 0, -5, 1000, 0, -5}, {-5, 0, -5, 5, 0, -5}},
             {{1000, 0, -5, -1000, 0, -5}, {-5, 0, -5, 5, 0, -5}},
             {{-1, 0, -5, 2, 0, -5}, {-1, 0, -5, 2, 0, -5}},  // what shows as a whole stays
             {{-10, 0, -5, -10, 0, -6}, {}},                  // both ends beyond one side
             {{1, 1, -5, 1, 1, -5}, {}},
             {{0, 0, -5, NAN, 0, -5}, {}},
         }) {
        SCOPED_TRACE(testing::Message() << c.m_Ends[0] << " " << c.m_Ends[2] << " to " << c.m_Ends[3]);
        const std::vector<float> points = drawLine(c.m_Ends);
        // ASSERT, as the loop below reads both lists by one index.
        ASSERT_EQ(points.size(), c.m_Expected.size());
        for (size_t i = 0; i < points.size(); ++i) {
            EXPECT_NEAR(points[i], c.m_Expected[i], 1e-3);
        }
    }
    // Through near and far plane: everything lies between them, and the line ends where its ends show.
    const std::vector<float> through = drawLine({0.1f, 0, -0.5f, 0.1f, 0, -1000});
    ASSERT_GE(through.size(), 6u);
    EXPECT_NEAR(through[0] / through[2], 0.1f / -0.5f, 1e-3);
    EXPECT_NEAR(through[through.size() - 3] / through.back(), 0.1f / -1000, 1e-3);
    for (size_t i = 2; i < through.size(); i += 3) {
        EXPECT_LT(through[i], -1);
        EXPECT_GT(through[i], -100);
    }
}

TEST_F(vVolRenderImmediateTest, TriangulatesPolygons) {
    const auto drawPolygon = [&](int count, int mode, std::vector<int> types = {},
                                 std::vector<int> lengths = {}, std::vector<int> indices = {}) {
        const auto draws = Draw([&](OpenVolRender& render) {
            render.SetColor(1, 0, 0, 1);
            render.SetAlphaFilterValue(0.5f);
            const auto blend = vVolStateTracker::GetInstance()->GetBlendDesc();
            render.ImmediateDraw2DPolygon(s_Points2D, count, mode, static_cast<int>(types.size()),
                                          types.data(), lengths.data(), indices.data(), eTessNone);
            // The filter of 0.5 makes the polygon blend. That and the changed color have to be
            // undone when the call returns, with nothing left on the stack of colors.
            EXPECT_TRUE(vVolStateTracker::GetInstance()->GetBlendDesc() == blend);
            EXPECT_EQ(render.m_Color, (vVolColor{1, 0, 0, 1}));
            EXPECT_TRUE(render.m_ColorStack.empty());
            render.SetAlphaFilterValue(1);
        });
        // Mode 0 draws an outline, which has no normals to check.
        if (mode != 0 && !draws.empty()) {
            EXPECT_EQ(draws[0].GetFloats("_SBNormal")[2], 1) << mode;
        }
        return draws.empty() ? std::vector<float>() : GetComponent(draws[0], 0);
    };
    const std::vector<float> fan = {0, 1, 2, 0, 2, 3};
    // These modes fill the polygon as a fan around its first point.
    for (const int mode : {1, 2, 5, 6, 7}) {
        EXPECT_EQ(drawPolygon(4, mode), fan) << mode;
    }
    // The outline is closed, so the last segment returns to point 0.
    EXPECT_EQ(drawPolygon(3, 0), (std::vector<float>{0, 1, 1, 2, 2, 0}));
    EXPECT_TRUE(drawPolygon(4, 3).empty());
    EXPECT_TRUE(drawPolygon(4, 4).empty());  // blanks nothing but dialogs of a 3D viewpoint
    // Two points enclose nothing.
    EXPECT_TRUE(drawPolygon(2, 1).empty());
    // Triangles, strip, fan; then what is incomplete, unknown or goes beyond the points.
    EXPECT_EQ(drawPolygon(5, 1, {4, 5, 6, 4, 4, 5, 1, 6, 4}, {3, 4, 4, 3, 4, 2, 2, -1, 3},
                          {1, 2, 3, 1, 2, 3, 4, 1, 2, 3, 4, 1, 2, 6, 3, 4, 5, 1, 1, 2, 1, 2, 5, 4, 3}),
              (std::vector<float>{0, 1, 2, 0, 1, 2, 1, 3, 2, 0, 1, 2, 0, 2, 3, 2, 3, 4, 4, 3, 2}));
}

TEST_F(vVolRenderImmediateTest, ColorsQuadStrips) {
    const float colors[] = {1, 0, 0, 0, 1, 0, 0, 0, 1, 1, 1, 0};
    const auto draws = Draw([&](OpenVolRender& render) {
        // Colors come as three floats a point, so the alpha is that of the current color.
        const vVolColor before = render.m_Color;
        render.ImmediateDraw2DQuadStrip(s_Points2D, 4, nullptr);
        EXPECT_EQ(render.m_Color, before);
        render.ImmediateDraw2DQuadStrip(s_Points2D, 4, colors);
        // The color of the last point remains the current one, as if each had been set in turn.
        EXPECT_EQ(render.m_Color, (vVolColor{1, 1, 0, before[3]}));
    });
    ASSERT_EQ(draws.size(), 2u);
    for (const PushedDraw& draw : draws) {
        EXPECT_EQ(draw.m_Topology, vGeometryTopology::TriangleStrip);
        EXPECT_EQ(GetComponent(draw, 0), (std::vector<float>{0, 1, 2, 3}));
    }
    // The two strips may come out in either order, so the colored one is found by its option.
    const PushedDraw& colored = draws[draws[0].GetOption(vShaderOptions::eVertexColors) == 1 ? 0 : 1];
    const PushedDraw& plain = &colored == &draws[0] ? draws[1] : draws[0];
    EXPECT_EQ(colored.GetOption(vShaderOptions::eVertexColors), 1);
    EXPECT_EQ(plain.GetOption(vShaderOptions::eVertexColors), -1);
    // One byte a channel with red in the lowest, so red is 0xFF0000FF and blue 0xFFFF0000.
    EXPECT_EQ(colored.GetValues<uint32_t>("_SBColor"),
              (std::vector<uint32_t>{0xFF0000FF, 0xFF00FF00, 0xFFFF0000, 0xFF00FFFF}));
}

TEST_F(vVolRenderImmediateTest, DrawsMarkersOfTwoColorsInTwoSteps) {
    const auto draws = Draw([](OpenVolRender& render) {
        render.SetColor(0, 0, 1, 1);
        // This symbol has two colors and therefore takes two draws over the same three points.
        render.ImmediateDraw2DMarker(s_Points2D, 3, KelSymbolType(33));
        EXPECT_EQ(render.m_Color, (vVolColor{0, 0, 1, 1}));
        // The point type of the symbol remains in the state, unlike the color.
        EXPECT_EQ(render.m_State.m_PointType, 18u);
        render.ImmediateDraw2DMarker(s_Points2D, -1, KelSymbolType(2));
    });
    ASSERT_EQ(draws.size(), 2u);
    for (const PushedDraw& draw : draws) {
        EXPECT_EQ(draw.m_Topology, vGeometryTopology::Points);
        EXPECT_EQ(GetComponent(draw, 0), (std::vector<float>{0, 1, 2}));
        EXPECT_EQ(draw.GetOption(vShaderOptions::eVertexFlag1), 1);
    }
    EXPECT_NE(draws[0].GetFloat4("u_DiffuseColor"), draws[1].GetFloat4("u_DiffuseColor"));
    // The flag that both draws carry must be gone from the shared options, or it would reach
    // whatever is drawn next.
    EXPECT_EQ(vVolMaterialPool::GetInstance()->m_Options.Get(), vShaderOptions::Options());
}

}  // namespace
