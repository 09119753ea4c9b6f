/*
 * Checks that curves become one row of transformed points and that a table of slots keeps each
 * slot's points when another changes.
 */
#include <Kiln/vFilterService.h>
#include <gtest/gtest.h>

TEST(vFilterService, KeepsThePointsOfEachSlot) {
    const double matrix[16] = {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 10, 0, 0, 1};
    vFilterService::Points points;
    vFilterService::ComputeCurvesForCurveClipping({{{1, 2, 3}, {4, 5, 6}}, {{7, 8, 9}}}, matrix, points);
    ASSERT_EQ(points.size(), 3u);
    EXPECT_EQ(points[2], (std::array<float, 4>{17, 8, 9, 1}));

    vFilterService::Points table;
    // A slot's entry holds the index of its first point in the same table, then the count.
    const auto get = [&table](uint32_t slot, size_t point) {
        return table.at(static_cast<size_t>(table.at(slot)[0]) + point)[0];
    };
    vFilterService::UpdateCurveClippingBuffer(table, 2, points);
    vFilterService::UpdateCurveClippingBuffer(table, 0, {{1}, {2}});
    // Slot 2 grows from three points to four.
    vFilterService::UpdateCurveClippingBuffer(table, 2, {{5}, {6}, {7}, {8}});
    vFilterService::UpdateCurveClippingBuffer(table, vFilterService::kSlotCount, points);
    EXPECT_EQ(get(0, 1), 2);
    EXPECT_EQ(get(2, 3), 8);
    EXPECT_EQ(table[2][1], 4);
}
