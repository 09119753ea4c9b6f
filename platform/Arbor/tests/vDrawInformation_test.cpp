#include <Arbor/KelViewMode.h>
#include <Arbor/vDrawInformation.h>
#include <gtest/gtest.h>

namespace {

TEST(vDrawInformation, KeepsTheDrawsOfEachLevel) {
    vDrawInformation info;
    vDrawDescription draw;
    draw.m_Count = 7;
    const vDrawInformation::Level levels[] = {{0.5f, {draw, draw}}, {2.0f, {}}, {4.0f, {draw}}};
    info.AddLODs(levels);
    info.AddLODs({});
    info.AddLODs(levels, true);

    uint32_t cursor = 0;
    const auto* const lods = vDrawInformation::DrawDesc::NextDraw(info.GetDrawDescPool(), cursor, 0);
    ASSERT_TRUE(lods);
    ASSERT_EQ(lods->GetLODCount(), 3u);
    const size_t sizes[] = {2, 0, 1, 0};
    for (uint32_t i = 0; i < std::size(sizes); ++i) {
        EXPECT_EQ(lods->GetDraws(i).size(), sizes[i]) << i;
        EXPECT_EQ(lods->GetLODValue(i), i < 3 ? levels[i].m_Value : 0.0f) << i;
    }
    EXPECT_EQ(lods->GetDraws(2)[0].m_Count, 7u);

    const auto* const empty = vDrawInformation::DrawDesc::NextDraw(info.GetDrawDescPool(), cursor, 0);
    ASSERT_TRUE(empty);
    EXPECT_TRUE(empty->GetDraws(0).empty());
    EXPECT_EQ(vDrawInformation::DrawDesc::NextDraw(info.GetDrawDescPool(), cursor, eKelViewShading), nullptr)
        << "edges";
}

}  // namespace
