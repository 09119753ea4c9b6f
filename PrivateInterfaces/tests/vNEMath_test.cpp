/*
 * Tests the matrix and plane helpers against results worked out by hand. Matrices are 16 numbers
 * with the translation in elements 12 to 14, and the inputs are mostly chosen so that results are
 * exact and can be compared without a tolerance. The degenerate cases pin down what callers get: a
 * return value of 0 with infinities, or an unchanged vector.
 */
#include "vNEMath.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <limits>

namespace {

TEST(vNEMath, InvertsAPlacement) {
    // x -> 2y, y -> -4x, z -> 8z, then moved by (10, 20, 40); powers of two keep the result exact.
    const double placement[16] = {0, 2, 0, 0, -4, 0, 0, 0, 0, 0, 8, 0, 10, 20, 40, 1};
    // The last row is the translation sent through the inverse and negated: -(10 * (0, -0.25, 0) +
    // 20 * (0.5, 0, 0) + 40 * (0, 0, 0.125)) = (-10, 2.5, -5).
    const double expected[16] = {0, -0.25, 0, 0, 0.5, 0, 0, 0, 0, 0, 0.125, 0, -10, 2.5, -5, 1};
    double inverse[16];
    EXPECT_EQ(InvertAffineMatrix4d(placement, inverse), 1);
    EXPECT_TRUE(std::ranges::equal(inverse, expected));

    // Input and output may be the same array.
    float inPlace[16];
    std::ranges::copy(placement, inPlace);
    EXPECT_EQ(InvertAffineMatrix4f(inPlace, inPlace), 1);
    EXPECT_TRUE(std::ranges::equal(inPlace, expected));
}

TEST(vNEMath, InvertsAShear) {
    // Determinant 1, every cofactor different.
    const double shear[16] = {1, 2, 3, 0, 0, 1, 4, 0, 5, 6, 0, 0, 0, 0, 0, 1};
    // With determinant 1 the inverse is the cofactors themselves, so a mixed-up index shows as a
    // wrong number. The first one is 1 * 0 - 6 * 4 = -24.
    const double expected[16] = {-24, 18, 5, 0, 20, -15, -4, 0, -5, 4, 1, 0, 0, 0, 0, 1};
    double inverse[16];
    EXPECT_EQ(InvertAffineMatrix4d(shear, inverse), 1);
    EXPECT_TRUE(std::ranges::equal(inverse, expected));
}

TEST(vNEMath, ASingularMatrixGivesInfinityEverywhere) {
    // The third row is the sum of the first two, so the determinant is 0.
    const float flat[16] = {1, 0, 0, 0, 0, 1, 0, 0, 1, 1, 0, 0, 5, 6, 7, 1};
    float inverse[16];
    EXPECT_EQ(InvertAffineMatrix4f(flat, inverse), 0);
    EXPECT_EQ(std::ranges::count(inverse, std::numeric_limits<float>::infinity()), 16);
}

TEST(vNEMath, TheIdentityIsTheClipCube) {
    const double identity[16] = {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1};
    // A point is inside where ax + by + cz + d >= 0. The first plane, z + 1 >= 0, is the side z =
    // -1; the depth pair comes first, then x, then y.
    const double expected[6][4] = {{0, 0, 1, 1},  {0, 0, -1, 1}, {1, 0, 0, 1},
                                   {-1, 0, 0, 1}, {0, 1, 0, 1},  {0, -1, 0, 1}};
    double planes[6][4];
    ExtractFrustumPlanes(planes, identity);
    for (int i = 0; i < 6; ++i)
        EXPECT_TRUE(std::ranges::equal(planes[i], expected[i])) << i;
}

TEST(vNEMath, PlanesOfAMovedAndScaledVolume) {
    // Maps x in [2, 6], y in [-1, 1] and z in [-9, -1] to the cube, nearest first.
    const double projection[16] = {0.5, 0, 0, 0, 0, 1, 0, 0, 0, 0, -0.25, 0, -2, 0, -1.25, 1};
    // For the first plane, depth maps to -0.25z - 1.25; adding 1 gives -0.25z - 0.25, and dividing
    // by 0.25 gives -z - 1, which is 0 at z = -1.
    const double expected[6][4] = {{0, 0, -1, -1}, {0, 0, 1, 9}, {1, 0, 0, -2},
                                   {-1, 0, 0, 6},  {0, 1, 0, 1}, {0, -1, 0, 1}};
    double planes[6][4];
    ExtractFrustumPlanes(planes, projection);
    for (int i = 0; i < 6; ++i)
        EXPECT_TRUE(std::ranges::equal(planes[i], expected[i])) << i;
}

TEST(vNEMath, NormalisingLeavesZeroAlone) {
    float vector[3] = {0, 3, 4};
    NormalizeVector3f(vector);
    EXPECT_EQ(vector[1], 0.6f);
    EXPECT_EQ(vector[2], 0.8f);
    // Too short to give a direction, so it stays as it is instead of being blown up to length 1.
    float tiny[3] = {1e-11f, 0, 0};
    NormalizeVector3f(tiny);
    EXPECT_EQ(tiny[0], 1e-11f);
    // The distance of 5 doesn't count towards the length: without a normal the plane is left
    // alone.
    double plane[4] = {0, 0, 0, 5};
    NormalizePlane(plane);
    EXPECT_EQ(plane[3], 5);
}

}  // namespace
