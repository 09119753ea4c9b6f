#pragma once
#include <Abacus/KelMathTypes.h>
#include <OndixMath/vTMatrix44.h>

// Placement in space, in the element order of ONK::vTMatrix44: elements 0 to 2, 4 to 6 and 8 to 10 are the
// axes, 12 to 14 the origin.
class Kel4x4Matrix {
public:
    // The identity.
    Kel4x4Matrix() = default;
    explicit Kel4x4Matrix(const double* values) : m_Matrix(values) {}
    explicit Kel4x4Matrix(const float* values) : m_Matrix(values) {}
    Kel4x4Matrix(const KelMathDirection& first, const KelMathDirection& second, const KelMathDirection& third,
                 const KelMathPoint& origin);

    void GetMatrix(double out[16]) const;
    void GetMatrixInFloat(float out[16]) const;
    void SetMatrix(const double* values) { *this = Kel4x4Matrix(values); }
    void SetMatrix(const float* values) { *this = Kel4x4Matrix(values); }
    void GetComponents(KelMathDirection& first, KelMathDirection& second, KelMathDirection& third,
                       KelMathPoint& origin) const;

    // Exact, without a tolerance.
    bool IsIdentity() const { return m_Matrix == ONK::vTMatrix44<double>::kIdentity; }
    // Length of the first axis: the scaling of a placement that scales all ways alike.
    double GetScaling() const { return GetScaleAlongAxis(0); }
    // Length of axis 0, 1 or 2.
    double GetScaleAlongAxis(int axis) const;
    double GetDeterminant() const { return m_Matrix.Determinant(); }
    // The identity when there is no inverse.
    Kel4x4Matrix GetInverse() const;

    // a * b applies b first.
    Kel4x4Matrix operator*(const Kel4x4Matrix& other) const;
    bool operator==(const Kel4x4Matrix&) const = default;

private:
    ONK::vTMatrix44<double> m_Matrix;
};

// Affine transformation of the plane: placement of a texture on a surface.
class Kel3x3Matrix {
public:
    // The identity.
    Kel3x3Matrix() = default;

    // 16 values as of a 4 x 4 matrix: the axes in elements 0, 1 and 4, 5, the origin in 12, 13.
    const float* GetMatrix() const { return m_Matrix.Data(); }
    void SetComponents(const KelMathVector2Df& first, const KelMathVector2Df& second,
                       const KelMathPoint2Df& origin);
    void GetComponents(KelMathVector2Df& first, KelMathVector2Df& second, KelMathPoint2Df& origin) const;

    bool IsIdentity() const { return m_Matrix == ONK::vTMatrix44<float>::kIdentity; }
    double GetDeterminant() const;
    // Side of the square that has the area of the transformed unit square.
    double GetScaling() const;
    bool operator==(const Kel3x3Matrix&) const = default;

private:
    ONK::vTMatrix44<float> m_Matrix;
};

// Affine transformation of space by its twelve coefficients.
class KelMathTransformation {
public:
    // The identity.
    KelMathTransformation() = default;
    explicit KelMathTransformation(const Kel4x4Matrix& matrix) : m_Matrix(matrix) {}

    // The three axes, then the origin.
    void GetCoefficients(double out[12]) const;

private:
    Kel4x4Matrix m_Matrix;
};
