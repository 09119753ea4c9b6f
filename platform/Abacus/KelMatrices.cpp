/*
 * Converts placements between named axes with an origin and the flat array that stores them, and
 * derives scales, inverses and products from that array. Axis i starts at element 4 * i and the
 * origin at 12; the fourth element of a group is 0 for an axis and 1 for the origin. The matrix of
 * the plane uses the same layout, so it can be handed on as 16 values.
 */
#include <Abacus/KelMatrices.h>

#include <algorithm>
#include <cmath>

Kel4x4Matrix::Kel4x4Matrix(const KelMathDirection& first, const KelMathDirection& second,
                           const KelMathDirection& third, const KelMathPoint& origin)
    : m_Matrix(first.x, first.y, first.z, 0, second.x, second.y, second.z, 0, third.x, third.y, third.z, 0,
               origin.x, origin.y, origin.z, 1) {}

void Kel4x4Matrix::GetMatrix(double out[16]) const {
    std::copy_n(m_Matrix.Data(), 16, out);
}

void Kel4x4Matrix::GetMatrixInFloat(float out[16]) const {
    for (int i = 0; i < 16; ++i)
        out[i] = static_cast<float>(m_Matrix[i]);
}

void Kel4x4Matrix::GetComponents(KelMathDirection& first, KelMathDirection& second, KelMathDirection& third,
                                 KelMathPoint& origin) const {
    const double* m = m_Matrix.Data();
    first = {m[0], m[1], m[2]};
    second = {m[4], m[5], m[6]};
    third = {m[8], m[9], m[10]};
    origin = {m[12], m[13], m[14]};
}

// The axis isn't checked; 3 would measure the origin. A length has no sign, so (-3, 0, 0) gives 3
// and mirroring shows only in the determinant.
double Kel4x4Matrix::GetScaleAlongAxis(int axis) const {
    const double* a = m_Matrix.Data() + 4 * axis;
    return std::hypot(a[0], a[1], a[2]);
}

Kel4x4Matrix Kel4x4Matrix::GetInverse() const {
    Kel4x4Matrix inverse;
    // The caller gets no sign of failure; where it matters, look at GetDeterminant first.
    ONK::vTMatrix44<double>::Invert(inverse.m_Matrix, m_Matrix);
    return inverse;
}

Kel4x4Matrix Kel4x4Matrix::operator*(const Kel4x4Matrix& other) const {
    Kel4x4Matrix product;
    ONK::vTMatrix44<double>::MultiplyAB(product.m_Matrix, m_Matrix, other.m_Matrix);
    return product;
}

void Kel3x3Matrix::SetComponents(const KelMathVector2Df& first, const KelMathVector2Df& second,
                                 const KelMathPoint2Df& origin) {
    // The other ten elements keep their identity values, on which IsIdentity and the comparison
    // rely.
    m_Matrix[0] = first.x;
    m_Matrix[1] = first.y;
    m_Matrix[4] = second.x;
    m_Matrix[5] = second.y;
    m_Matrix[12] = origin.x;
    m_Matrix[13] = origin.y;
}

void Kel3x3Matrix::GetComponents(KelMathVector2Df& first, KelMathVector2Df& second,
                                 KelMathPoint2Df& origin) const {
    first = {m_Matrix[0], m_Matrix[1]};
    second = {m_Matrix[4], m_Matrix[5]};
    origin = {m_Matrix[12], m_Matrix[13]};
}

double Kel3x3Matrix::GetDeterminant() const {
    // Widened before multiplying, so that both products are exact. Negative when the axes mirror.
    return double(m_Matrix[0]) * m_Matrix[5] - double(m_Matrix[1]) * m_Matrix[4];
}

double Kel3x3Matrix::GetScaling() const {
    // Mirroring would make the root invalid without abs. Axes (0.1, 2) and (-8, 0) have
    // determinant 16, hence scaling 4.
    return std::sqrt(std::abs(GetDeterminant()));
}

void KelMathTransformation::GetCoefficients(double out[12]) const {
    double matrix[16];
    m_Matrix.GetMatrix(matrix);
    // Drops the fourth element of each group, so the origin moves from 12 to 14 down to 9 to 11.
    for (int column = 0; column < 4; ++column)
        std::copy_n(matrix + 4 * column, 3, out + 3 * column);
}
