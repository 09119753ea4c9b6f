#pragma once
#include <Abacus/KelMatrices.h>

#include <array>

// The host's matrices in the form that renderer materials take: four rows of four values.
namespace vMaterialMatrix {

using Values = std::array<float, 16>;
using Row = std::array<float, 4>;

// The third row holds the origin. Effects differ in the fourth one that they expect.
inline Values FromUvTransform(const Kel3x3Matrix& matrix, const Row& lastRow = {0, 0, 0, 1}) {
    const float* const m = matrix.GetMatrix();
    return {m[0],  m[1],  m[2], 0, m[4],       m[5],       m[6],       0,
            m[12], m[13], 1,    0, lastRow[0], lastRow[1], lastRow[2], lastRow[3]};
}

inline Kel3x3Matrix ToUvTransform(const Values& values) {
    Kel3x3Matrix matrix;
    matrix.SetComponents({values[0], values[1]}, {values[4], values[5]}, {values[8], values[9]});
    return matrix;
}

inline Values FromObjectTransform(const Kel4x4Matrix& matrix) {
    Values values;
    matrix.GetMatrixInFloat(values.data());
    return values;
}

}  // namespace vMaterialMatrix
