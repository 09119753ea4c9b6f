/*
 * Replays display lists through KelDrawRender and checks which calls arrive and what state
 * remains, then measures what TesselationOpt fills. Entries are kept by element type, and DrawDLL
 * runs those of one type, list after list. An entry is a draw or a change of state, which matters
 * once SkipDraw is on. One test takes the longer way, in which a culling render first fills the
 * display lists from the reps of a viewpoint.
 */
#include <Arbor/Kel3DViewpoint.h>
#include <Arbor/KelCulledPlace.h>
#include <Arbor/KelCullingRender.h>
#include <Arbor/KelDrawRender.h>
#include <Arbor/KelPooledDisplayList.h>
#include <Arbor/KelSupport.h>
#include <Arbor/KelViewMode.h>
#include <Arbor/TesselationOpt.h>
#include <gtest/gtest.h>

#include <cmath>
#include <memory>
#include <string>

namespace {

TEST(KelDrawRender, ReplaysOneElementTypeAndSkipsOnlyDraws) {
    struct Render : KelDrawRender {
        using KelDrawRender::KelDrawRender;
        // Writes each call down as a letter, so the string shows which entries ran and in what
        // order.
        void SetForeground(uint8_t value) override { m_Calls += static_cast<char>(value); }
        std::string m_Calls;
    } render(nullptr);

    const auto call = [](char name, bool isDraw) {
        return KelPooledDisplayList::Entry{
            0, nullptr, [=](KelDrawRender& r) { r.SetForeground(static_cast<uint8_t>(name)); }, isDraw};
    };
    KelPooledDisplayList first, second;
    first.m_Entries[eDLSkin] = {call('a', true), call('b', false)};
    first.m_Entries[eDLEdge] = {call('x', true)};
    second.m_Entries[eDLSkin] = {call('c', true)};
    list<KelPooledDisplayList> lists;
    lists.Append(&first);
    lists.Append(&second);

    render.DrawDLL(lists, eDLSkin);
    EXPECT_EQ(render.m_Calls, "abc");
    // From here draws are left out, but 'b', which is no draw, still runs: later entries may rely
    // on the state it sets.
    render.SkipDraw(KelDrawRender::eSkipLighting, true);
    render.DrawDLL(lists, eDLSkin);
    EXPECT_EQ(render.m_Calls, "abcb");
}

TEST(KelDrawRender, ARepThatCastsNothingLeavesOutNoOther) {
    struct Rep : KelRep {
        explicit Rep(bool castsNothing) : m_CastsNothing(castsNothing) {}
        void FillDisplayList(KelPooledDisplayList& displayList) const override {
            auto& entries = displayList.m_Entries[eDLSkin];
            if (m_CastsNothing) {
                entries.push_back(
                    {.m_Call = [](KelDrawRender& r) { r.SkipDraw(KelDrawRender::eSkipLighting, true); },
                     .m_IsDraw = false});
            }
            entries.push_back({.m_Call = [this](KelDrawRender&) { ++m_DrawCount; }});
        }
        const bool m_CastsNothing;
        mutable int m_DrawCount = 0;
    };
    const auto none = KelReference<Rep>::Adopt(new Rep(true));
    const auto other = KelReference<Rep>::Adopt(new Rep(false));
    Kel3DViewpoint viewpoint;
    // First in the viewpoint, so a skip that outlived its rep would leave out the other one, too.
    viewpoint.AddRep(none.Get());
    viewpoint.AddRep(other.Get());
    list<KelViewpoint> viewpoints;
    viewpoints.Append(&viewpoint);
    KelSupport support(4, 4, nullptr);
    const std::unique_ptr<KelRender> culling(support.CreateCullingRender());
    support.DrawWithRender(KelSysDynamicCast<KelCullingRender>(culling.get()), viewpoints);

    KelDrawRender(&support).DrawDLL(viewpoint.GetFilledDisplayList(), eDLSkin);
    EXPECT_EQ(none->m_DrawCount, 0);
    EXPECT_EQ(other->m_DrawCount, 1);
    support.ResetDL(viewpoints);
}

TEST(KelDrawRender, LeavesThePlaceOfARepWhoseDrawingThrows) {
    struct Render : KelDrawRender {
        using KelDrawRender::KelDrawRender;
        int PushMatrix(const Kel4x4Matrix&) override { return ++m_Depth; }
        int PopMatrix(KelRender*) override { return --m_Depth; }
        int m_Depth = 0;
    } render(nullptr);

    const auto rep = KelReference<KelRep>::Adopt(new KelRep);
    KelPooledDisplayList displayList;
    displayList.m_Entries[eDLEdge].push_back(
        {.m_Call =
             [&render](KelDrawRender&) {
                 // Depth 1 shows that the place is entered before the call; 0 afterwards shows
                 // that it is left although the exception goes on to the caller.
                 EXPECT_EQ(render.m_Depth, 1);
                 throw 0;
             },
         .m_Place = std::make_shared<KelCulledPlace>(*rep, nullptr, false)});
    list<KelPooledDisplayList> lists;
    lists.Append(&displayList);
    EXPECT_ANY_THROW(render.DrawDLL(lists, eDLEdge));
    EXPECT_EQ(render.m_Depth, 0);
}

TEST(KelDrawRender, ForgetsViewModesWithTheViewpoint) {
    KelSupport support(4, 4, nullptr);
    support.m_Settings.m_ViewMode = eKelViewHiddenLines;
    KelDrawRender render(&support);
    Kel3DViewpoint viewpoint;
    // Set before BeginDraw, so EndDraw must keep it; the change made between the two must go.
    render.SetViewMode(eKelViewMaterials);
    render.BeginDraw(&viewpoint);
    render.SetViewMode(eKelViewHiddenLines, 0);
    EXPECT_FALSE(render.ViewMode(eKelViewHiddenLines));
    render.EndDraw(&viewpoint);
    EXPECT_TRUE(render.ViewMode(eKelViewHiddenLines));
    EXPECT_TRUE(render.ViewMode(eKelViewMaterials));
}

TEST(TesselationOpt, FillsAPolygonButForItsHole) {
    // Pairs of x and y: a square of side 4, then a hole of side 2 that runs the other way round.
    // The area left is 16 - 4 = 12.
    const float vertices[] = {0, 0, 4, 0, 4, 4, 0, 4, 1, 1, 1, 3, 3, 3, 3, 1};
    const int sizes[] = {4, 4};
    KelTesselation result;
    ASSERT_TRUE(TesselationOpt(2, sizes, vertices, result));
    float area = 0;
    const auto add = [&](uint32_t a, uint32_t b, uint32_t c) {
        const auto &p = result.m_Vertices[a], &q = result.m_Vertices[b], &r = result.m_Vertices[c];
        // Half the cross product of two edges, without its sign, so the winding doesn't matter,
        // and triangles that overlap or cover the hole make the sum too large.
        area += std::abs((q[0] - p[0]) * (r[1] - p[1]) - (r[0] - p[0]) * (q[1] - p[1])) / 2;
    };
    for (size_t i = 0; i + 2 < result.m_Triangles.size(); i += 3) {
        add(result.m_Triangles[i], result.m_Triangles[i + 1], result.m_Triangles[i + 2]);
    }
    const uint32_t* next = result.m_Strips.data();
    // The strips lie one after another in one array, and their lengths tell where each ends. From
    // the third on, an index makes a triangle with the two before it; in a fan, with the first and
    // the one before.
    for (const uint32_t length : result.m_StripLengths) {
        for (uint32_t i = 2; i < length; ++i) {
            add(next[i - 2], next[i - 1], next[i]);
        }
        next += length;
    }
    next = result.m_Fans.data();
    for (const uint32_t length : result.m_FanLengths) {
        for (uint32_t i = 2; i < length; ++i) {
            add(next[0], next[i - 1], next[i]);
        }
        next += length;
    }
    EXPECT_FLOAT_EQ(area, 12);
    // Four times the same point encloses nothing, which counts as failure.
    EXPECT_FALSE(TesselationOpt(1, sizes, std::vector<float>(8, 1.0f).data(), result));
}

}  // namespace
