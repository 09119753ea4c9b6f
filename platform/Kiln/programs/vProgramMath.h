#pragma once
#include <OndixMath/vTMatrix44.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <limits>

// Vectors and matrices as the programs of the software device have them.
namespace vProgramMath {

using Float3 = std::array<float, 3>;
using Float4 = std::array<float, 4>;
using Float16 = std::array<float, 16>;
using Double16 = std::array<double, 16>;

inline Float16 ToFloats(const ONK::vTMatrix44<double>& matrix) {
    Float16 result;
    std::transform(matrix.Data(), matrix.Data() + result.size(), result.begin(),
                   [](double value) { return static_cast<float>(value); });
    return result;
}

inline Double16 ToDoubles(const ONK::vTMatrix44<double>& matrix) {
    Double16 result;
    std::copy_n(matrix.Data(), result.size(), result.begin());
    return result;
}

template <class Number, class Value = float>
std::array<Number, 4> Transform(const std::array<Number, 16>& m, const std::array<Value, 4>& v) {
    std::array<Number, 4> result;
    for (size_t row = 0; row < 4; ++row) {
        result[row] = m[row] * v[0] + m[4 + row] * v[1] + m[8 + row] * v[2] + m[12 + row] * v[3];
    }
    return result;
}

// How far the rounded coordinates of a vertex may have moved its depth, times the square of w. position:
// where the matrix puts it.
inline double GetRounding(const Double16& matrix, const Float4& vertex,
                          const std::array<double, 4>& position) {
    double sum = 0;
    for (size_t i = 0; i < 3; ++i) {
        sum += std::fabs((matrix[4 * i + 2] * position[3] - matrix[4 * i + 3] * position[2]) * vertex[i]);
    }
    return sum * std::numeric_limits<float>::epsilon() / 4;
}

inline float Dot(const Float3& a, const Float3& b) {
    return a[0] * b[0] + a[1] * b[1] + a[2] * b[2];
}
inline Float3 Scale(const Float3& v, float factor) {
    return {v[0] * factor, v[1] * factor, v[2] * factor};
}
inline Float3 Add(const Float3& a, const Float3& b) {
    return {a[0] + b[0], a[1] + b[1], a[2] + b[2]};
}
inline Float3 Subtract(const Float3& a, const Float3& b) {
    return {a[0] - b[0], a[1] - b[1], a[2] - b[2]};
}
inline Float3 Cross(const Float3& a, const Float3& b) {
    return {a[1] * b[2] - a[2] * b[1], a[2] * b[0] - a[0] * b[2], a[0] * b[1] - a[1] * b[0]};
}
// A vector without length stays as it is.
inline Float3 Normalize(const Float3& v) {
    const float length = std::sqrt(Dot(v, v));
    return length > 0 ? Scale(v, 1 / length) : v;
}

}  // namespace vProgramMath
