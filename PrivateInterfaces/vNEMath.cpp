/*
 * Inverts affine matrices, normalises vectors and planes, and cuts the six planes of a view volume
 * out of a projection matrix. The functions work on bare arrays whose size the caller must
 * guarantee: 16 numbers for a matrix, 4 for a plane. Points are row vectors, so a matrix holds its
 * translation in elements 12 to 14. Lengths and determinants within the zero tolerance are treated
 * as zero before anything is divided by them.
 */
#include "vNEMath.h"

#include <OndixMath/vTConstants.h>

#include <algorithm>
#include <cmath>
#include <limits>

namespace {

// Divides the cofactors by the determinant. Elements 3, 7, 11 and 15 are not read but taken to be
// 0, 0, 0, 1, so a projection matrix can't be inverted here.
template <typename T>
int InvertAffine(const T* m, T* output) {
    // These three serve twice: they expand the determinant along elements 0, 4 and 8, and they are
    // the first row of the inverse before division.
    const T c0 = m[5] * m[10] - m[9] * m[6];
    const T c1 = m[9] * m[2] - m[1] * m[10];
    const T c2 = m[1] * m[6] - m[5] * m[2];
    const T determinant = m[0] * c0 + m[4] * c1 + m[8] * c2;
    // The tolerance is absolute, while the determinant grows with the cube of the scale: a uniform
    // scale of 0.01 gives 0.000001.
    if (std::abs(determinant) <= ONK::vTConstants<T>::kZeroTolerance) {
        std::fill_n(output, 16, std::numeric_limits<T>::infinity());
        return 0;
    }
    // Built in a local array because output may be input, whose translation is still read below.
    T inverse[16] = {c0 / determinant,
                     c1 / determinant,
                     c2 / determinant,
                     0,
                     (m[8] * m[6] - m[4] * m[10]) / determinant,
                     (m[0] * m[10] - m[8] * m[2]) / determinant,
                     (m[4] * m[2] - m[0] * m[6]) / determinant,
                     0,
                     (m[4] * m[9] - m[8] * m[5]) / determinant,
                     (m[8] * m[1] - m[0] * m[9]) / determinant,
                     (m[0] * m[5] - m[4] * m[1]) / determinant,
                     0,
                     0,
                     0,
                     0,
                     1};
    // Needs the finished 3 x 3 part. A scale of 2 followed by a move of 6 along x gives 0.5 and
    // -(0.5 * 6) = -3.
    for (int row = 0; row < 3; ++row)
        inverse[12 + row] = -(inverse[row] * m[12] + inverse[4 + row] * m[13] + inverse[8 + row] * m[14]);
    std::copy_n(inverse, 16, output);
    return 1;
}

}  // namespace

int InvertAffineMatrix4f(const float* input, float* output) {
    return InvertAffine(input, output);
}

int InvertAffineMatrix4d(const double* input, double* output) {
    return InvertAffine(input, output);
}

void NormalizeVector3f(float* v) {
    const float squaredLength = v[0] * v[0] + v[1] * v[1] + v[2] * v[2];
    // Compares the square, so the shortest length that is still normalised is the root of the
    // tolerance.
    if (squaredLength <= ONK::vTConstants<float>::kZeroTolerance)
        return;
    const float length = std::sqrt(squaredLength);
    for (int i = 0; i < 3; ++i)
        v[i] /= length;
}

void CopyMatrix4d(const double* input, double* output) {
    std::copy_n(input, 16, output);
}

// Compares four numbers, not a whole matrix. A difference equal to the tolerance still passes; a
// NaN on either side doesn't.
bool EqualWithin4d(const double* a, const double* b, double tolerance) {
    return std::equal(a, a + 4, b, [=](double x, double y) { return std::abs(x - y) <= tolerance; });
}

// A point is inside where -w <= v <= w for each clip coordinate v, which gives two planes: w + v
// >= 0 and w - v >= 0. Their coefficients are sums and differences of matrix elements. Normals
// point inwards.
void ExtractFrustumPlanes(double planes[6][4], const double* matrix) {
    // The matrix's rows lie across its columns: row 2 bounds the depth, row 0 the width, row 1 the height.
    constexpr int kRows[3] = {2, 0, 1};
    for (int pair = 0; pair < 3; ++pair) {
        for (int column = 0; column < 4; ++column) {
            // The coefficient of w; for an affine matrix it is 0 except in the last column, where
            // it is 1.
            const double bound = matrix[column * 4 + 3];
            const double value = matrix[column * 4 + kRows[pair]];
            planes[pair * 2][column] = bound + value;
            planes[pair * 2 + 1][column] = bound - value;
        }
        NormalizePlane(planes[pair * 2]);
        NormalizePlane(planes[pair * 2 + 1]);
    }
}

// Divides the distance too, by the length of the normal alone, so the plane stays where it is: (0,
// 0, 0.25, 2.25) becomes (0, 0, 1, 9). Afterwards the plane equation gives true distances.
void NormalizePlane(double* plane) {
    const double squaredLength = plane[0] * plane[0] + plane[1] * plane[1] + plane[2] * plane[2];
    if (squaredLength <= ONK::vTConstants<double>::kZeroTolerance)
        return;
    const double length = std::sqrt(squaredLength);
    for (int i = 0; i < 4; ++i)
        plane[i] /= length;
}
