/*
 * Checks matrices, directions and planes against values worked out by hand. The tests of the 4 x 4
 * matrix share one placement, and components are sent through arrays and back to show that reading
 * and writing agree on the element order.
 */
#include <Abacus/KelMathPlane.h>
#include <Abacus/KelMatrices.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <iterator>

namespace {

// A quarter turn about z with scales 2, 3 and 4. The unequal lengths and the swapped x and y
// reveal exchanged axes or a transposed matrix.
const Kel4x4Matrix kPlacement({0, 2, 0}, {-3, 0, 0}, {0, 0, 4}, {10, 20, 30});

TEST(Kel4x4Matrix, ComponentsAndElementsAgree) {
    const double expected[16] = {0, 2, 0, 0, -3, 0, 0, 0, 0, 0, 4, 0, 10, 20, 30, 1};
    double values[16];
    kPlacement.GetMatrix(values);
    EXPECT_TRUE(std::ranges::equal(values, expected));

    float floats[16];
    kPlacement.GetMatrixInFloat(floats);
    // Small whole numbers survive the way through float, so exact equality holds.
    EXPECT_EQ(Kel4x4Matrix(floats), kPlacement);

    KelMathDirection x, y, z;
    KelMathPoint origin;
    Kel4x4Matrix(values).GetComponents(x, y, z, origin);
    EXPECT_EQ(Kel4x4Matrix(x, y, z, origin), kPlacement);

    const double coefficients[12] = {0, 2, 0, -3, 0, 0, 0, 0, 4, 10, 20, 30};
    double read[12];
    KelMathTransformation(kPlacement).GetCoefficients(read);
    EXPECT_TRUE(std::ranges::equal(read, coefficients));
}

TEST(Kel4x4Matrix, ScalesProductsAndInverses) {
    EXPECT_EQ(kPlacement.GetScaling(), 2.0);
    EXPECT_EQ(kPlacement.GetScaleAlongAxis(1), 3.0);
    // 2 * 3 * 4; positive, since the placement turns without mirroring.
    EXPECT_EQ(kPlacement.GetDeterminant(), 24.0);

    const Kel4x4Matrix move({1, 0, 0}, {0, 1, 0}, {0, 0, 1}, {1, 0, 0});
    KelMathDirection x, y, z;
    KelMathPoint origin;
    (kPlacement * move).GetComponents(x, y, z, origin);
    // The move comes first: (1, 0, 0) becomes (0, 2, 0) along the first axis, then the origin (10,
    // 20, 30) is added. The opposite order would give (11, 20, 30).
    EXPECT_EQ(origin, KelMathPoint(10, 22, 30));
    EXPECT_TRUE((move.GetInverse() * move).IsIdentity());
    // A first axis of zero leaves nothing to invert.
    EXPECT_TRUE(Kel4x4Matrix({0, 0, 0}, {0, 1, 0}, {0, 0, 1}, {}).GetInverse().IsIdentity());
}

TEST(Kel3x3Matrix, GivesBackWhatWasSet) {
    Kel3x3Matrix matrix;
    EXPECT_TRUE(matrix.IsIdentity());
    matrix.SetComponents({0.1f, 2}, {-8, 0}, {5, 6});
    EXPECT_FALSE(matrix.IsIdentity());
    // 0.1f is inexact, but it is multiplied by 0 here: the determinant is 0.1 * 0 - 2 * -8 = 16,
    // and its root is exactly 4.
    EXPECT_EQ(matrix.GetScaling(), 4.0);

    const float expected[16] = {0.1f, 2, 0, 0, -8, 0, 0, 0, 0, 0, 1, 0, 5, 6, 0, 1};
    EXPECT_TRUE(std::equal(std::begin(expected), std::end(expected), matrix.GetMatrix()));
    KelMathVector2Df first, second;
    KelMathPoint2Df origin;
    matrix.GetComponents(first, second, origin);
    Kel3x3Matrix copy;
    copy.SetComponents(first, second, origin);
    EXPECT_EQ(copy, matrix);
}

TEST(KelMathTypes, DirectionsLookAlongZAndZeroStays) {
    EXPECT_EQ(KelMathDirection(), KelMathDirection(0, 0, 1));
    KelMathDirectionf direction(0, 3, 4);
    direction.Normalize();
    EXPECT_EQ(direction, KelMathDirectionf(0, 0.6f, 0.8f));
    direction = {0, 0, 0};
    direction.Normalize();
    EXPECT_EQ(direction, KelMathDirectionf(0, 0, 0));
}

TEST(KelMathPlane, SignedDistance) {
    // The edges (2, 0, 0) and (0, 2, 0) have the cross product (0, 0, 4), normalized to (0, 0, 1).
    // A point at z = 3 thus lies 2 below the plane at z = 5.
    const KelMathPlane plane({0, 0, 5}, {2, 0, 5}, {0, 2, 5});
    EXPECT_EQ(plane.GetNormal(), KelMathDirection(0, 0, 1));
    EXPECT_EQ(plane.Distance({9, 9, 3}), -2.0);
}

}  // namespace
