/*
 * Pins down the conventions that users of the matrices and vectors rely on: memory layout, order
 * of factors, results written over an input, and the tolerances for singular and near-identity
 * matrices. The layout is checked at compile time, the rest at run time. Inputs are mostly small
 * whole numbers, so exact comparison works; a tolerance appears where the general inverse rounds.
 */
#include <OndixMath/vTMatrix44.h>
#include <OndixMath/vVolumes.h>
#include <gtest/gtest.h>

#include <limits>
#include <type_traits>

namespace {

using Matrix = ONK::vTMatrix44<double>;
using Matrixf = ONK::vTMatrix44<float>;
using Vec3 = ONK::vTVec3<double>;

// Callers compare and copy the bytes of these.
template <typename T, size_t Size>
constexpr bool kIsBytes = std::is_trivially_copyable_v<T> && sizeof(T) == Size;
// Sixteen doubles make 128 bytes and sixteen floats 64; padding or an extra member would break the
// build.
static_assert(kIsBytes<Matrix, 128> && kIsBytes<Matrixf, 64> && kIsBytes<Vec3, 24>);
static_assert(kIsBytes<ONK::vTVec4<unsigned>, 16> && kIsBytes<ONK::vBoxVolume, 24>);
static_assert(kIsBytes<ONK::vTFrustum<double>, 192>);

constexpr Matrix kScale(2, 0, 0, 0, 0, 3, 0, 0, 0, 0, 4, 0, 0, 0, 0, 1);
constexpr Matrix kMove(1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 10, 20, 30, 1);

TEST(vTMatrix44, TheSecondFactorActsFirst) {
    Matrix product;
    Matrix::MultiplyAB(product, kMove, kScale);
    // The point is scaled to (2, 3, 4), then moved to (12, 23, 34); the direction skips the move.
    EXPECT_EQ(product.TransformPoint({1, 1, 1}), Vec3(12, 23, 34));
    EXPECT_EQ(product.TransformDirection({1, 1, 1}), Vec3(2, 3, 4));

    product = kMove;
    // `product` is factor and result at once. The point now moves to (11, 21, 31) before it is
    // scaled.
    Matrix::MultiplyAB(product, kScale, product);
    EXPECT_EQ(product.TransformPoint({1, 1, 1}), Vec3(22, 63, 124));
}

TEST(vTMatrix44, InvertsAnyRegularMatrix) {
    // The fourth row matters: affine shortcuts fail here.
    const Matrix projective(2, 1, 0, 0.5, -1, 3, 1, 0, 0, 2, 4, -1, 5, 6, 7, 2);
    Matrix inverse;
    ASSERT_TRUE(Matrix::Invert(inverse, projective));
    Matrix product;
    Matrix::MultiplyAB(product, projective, inverse);
    for (int i = 0; i < 16; ++i)
        EXPECT_NEAR(product[i], Matrix::kIdentity[i], 1e-14) << i;
    EXPECT_NEAR(projective.Determinant() * inverse.Determinant(), 1.0, 1e-14);
    EXPECT_EQ(kScale.Determinant(), 24.0);

    Matrix inPlace = kMove;
    ASSERT_TRUE(Matrix::Invert(inPlace, inPlace));
    EXPECT_EQ(inPlace.TransformPoint({10, 20, 30}), Vec3());
}

TEST(vTMatrix44, ASingularMatrixLeavesTheResultAlone) {
    const Matrix flat(1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 0, 0, 0, 0, 0, 1);
    // Starting from something other than the identity reveals a write to the result.
    Matrix out = kMove;
    EXPECT_FALSE(Matrix::Invert(out, flat));
    EXPECT_EQ(out, kMove);
}

TEST(vTMatrix44, ALargeOrthographicProjectionIsInvertible) {
    // A scene of a kilometre in millimetres: determinant -8e-18.
    const Matrixf projection(2e-6f, 0, 0, 0, 0, 2e-6f, 0, 0, 0, 0, -2e-6f, 0, 0, 0, 0, 1);
    Matrixf inverse;
    // 8e-18 lies above the float tolerance of 1e-20, so the inverse exists; its element 0 is 1 /
    // 2e-6 = 5e5.
    ASSERT_TRUE(Matrixf::Invert(inverse, projection));
    EXPECT_FLOAT_EQ(inverse[0], 5e5f);
}

TEST(vTMatrix44, NearTheIdentityIsWhatCountsAsEqualToIt) {
    const auto isNear = [](float difference) {
        Matrixf matrix;
        // The identity has 0 here, so the value is itself the difference held against 1e-6.
        matrix[7] = difference;
        return matrix.IsNearIdentity();
    };
    EXPECT_TRUE(isNear(9e-7f) && isNear(-9e-7f));
    EXPECT_FALSE(isNear(2e-6f) || isNear(-2e-6f) || isNear(std::numeric_limits<float>::quiet_NaN()));
}

TEST(vTMatrix44, TransposesInPlace) {
    Matrix matrix = kMove;
    Matrix::Transpose(matrix, matrix);
    EXPECT_EQ(matrix, Matrix(1, 0, 0, 10, 0, 1, 0, 20, 0, 0, 1, 30, 0, 0, 0, 1));
}

TEST(vTVec, ProductsAndPrecisions) {
    EXPECT_EQ(Vec3(1, 2, 3).Cross({4, 5, 6}), Vec3(-3, 6, -3));
    EXPECT_EQ(Vec3(2, 3, 6).Length(), 7.0);
    EXPECT_EQ(ONK::vTVec4<unsigned>(ONK::vTVec4<double>(1.9, 2, 3, 4)), ONK::vTVec4<unsigned>(1, 2, 3, 4));
    // 1e-300 squared underflows to 0, so comparing by squared distance would miss this.
    EXPECT_FALSE(Vec3(1, 0, 0).IsEqualStrictly(Vec3(1, 0, 1e-300)));
}

}  // namespace
