/*
 * Checks two containers that number clipping shapes and matrices. An index of 0 leaves the number
 * to the container, any other index is the place that the caller wants; the two differ in which
 * value stays when a place is given twice.
 */
#include "environment/vNEClipShapeTable.h"

#include <gtest/gtest.h>

TEST(vNEClipShapeTable, SharesUnnamedShapesAndPlacesNamedOnes) {
    vNEClipShapeTable table;
    // The last value rounds to exactly 4 as a float, so the third plane equals the first and
    // shares its number.
    const float planes[][4] = {{1, 2, 3, 4}, {5, 6, 7, 8}, {1, 2, 3, 4.0000001f}};
    EXPECT_EQ(table.FindOrAddPlane(0, planes[0]), 0u);
    EXPECT_EQ(table.FindOrAddPlane(0, planes[1]), 1u);
    EXPECT_EQ(table.FindOrAddPlane(0, planes[2]), 0u);
    EXPECT_EQ(table.GetPlane(1).w, 8);

    // A named place takes the latest plane: the second call overwrites the first, so w goes from 8
    // to 4. Places that were never filled read as (1, 0, 0, 0).
    table.FindOrAddPlane(0x10002, planes[1]);
    table.FindOrAddPlane(0x10002, planes[0]);
    EXPECT_EQ(table.GetPlane(0x10002).w, 4);
    EXPECT_EQ(table.GetPlane(0x10000), vNEClipShapeTable::vShape(1, 0, 0, 0));
    EXPECT_EQ(table.GetPlane(0x20000), vNEClipShapeTable::vShape(1, 0, 0, 0));

    const double center[3] = {1, 2, 3};
    EXPECT_EQ(table.FindOrAddSphere(0, center, 4), 0u);
    // As a double this radius differs from 4, so the sphere gets its own number.
    EXPECT_EQ(table.FindOrAddSphere(0, center, 4.0000001), 1u);
    EXPECT_EQ(table.GetSphere(5), vNEClipShapeTable::vShape());
}

TEST(vNEClipMatrixSet, NumbersAfterTheRequestedIndices) {
    vNEClipMatrixSet set;
    vNEClipMatrixSet::vMatrix matrix;
    EXPECT_EQ(set.Add(matrix), 1u);
    // Equal matrices aren't shared here; each call without an index gets a new number.
    EXPECT_EQ(set.Add(matrix), 2u);
    matrix[12] = 5;
    EXPECT_EQ(set.Add(matrix, 7), 7u);
    EXPECT_EQ(set.Add(matrix), 9u);
    EXPECT_EQ(set.Add(vNEClipMatrixSet::vMatrix(), 7), 7u);
    EXPECT_EQ(set.Get(7)[12], 5);  // the first one stays
    EXPECT_EQ(set.Get(8)[12], 0);
    set.Clear();
    EXPECT_EQ(set.Add(matrix), 1u);
}
