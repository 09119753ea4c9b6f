#pragma once
#include <OndixMath/vTConstants.h>
#include <OndixMath/vTVec.h>

namespace ONK {

// Placement, view or projection: 16 values, element = column * 4 + row, applied to column vectors; elements
// 12 to 14 are the translation. Plain value; callers compare and copy its bytes.
template <typename T, int Tag = 0>
class vTMatrix44 {
public:
    // The identity.
    constexpr vTMatrix44() = default;
    // From 16 values in element order.
    template <typename U>
    constexpr explicit vTMatrix44(const U* values) {
        for (int i = 0; i < 16; ++i)
            m_Values[i] = static_cast<T>(values[i]);
    }
    template <typename U, int UTag>
    constexpr explicit vTMatrix44(const vTMatrix44<U, UTag>& other) : vTMatrix44(other.Data()) {}
    constexpr vTMatrix44(T m0, T m1, T m2, T m3, T m4, T m5, T m6, T m7, T m8, T m9, T m10, T m11, T m12,
                         T m13, T m14, T m15)
        : m_Values{m0, m1, m2, m3, m4, m5, m6, m7, m8, m9, m10, m11, m12, m13, m14, m15} {}

    constexpr T& operator[](int i) { return m_Values[i]; }
    constexpr const T& operator[](int i) const { return m_Values[i]; }
    constexpr T* Data() { return m_Values; }
    constexpr const T* Data() const { return m_Values; }
    constexpr bool operator==(const vTMatrix44&) const = default;

    // out = a x b: b acts first, a after it. `out` may be `a` or `b`.
    static constexpr void MultiplyAB(vTMatrix44& out, const vTMatrix44& a, const vTMatrix44& b) {
        vTMatrix44 product;
        for (int c = 0; c < 4; ++c)
            for (int r = 0; r < 4; ++r)
                product[c * 4 + r] = a[r] * b[c * 4] + a[4 + r] * b[c * 4 + 1] + a[8 + r] * b[c * 4 + 2] +
                                     a[12 + r] * b[c * 4 + 3];
        out = product;
    }

    constexpr T Determinant() const { return _GetMinors().Determinant(); }

    // General inverse. Returns false and leaves `out` alone when the determinant counts as 0. `out` may be
    // `in`.
    static constexpr bool Invert(vTMatrix44& out, const vTMatrix44& in) {
        const Minors n = in._GetMinors();
        const T determinant = n.Determinant();
        const T tolerance = vTConstants<T>::kZeroTolerance;
        // Written so that a NaN fails too.
        if (!(determinant > tolerance || determinant < -tolerance))
            return false;
        const vTMatrix44 m = in;
        const T* s = n.s;
        const T* c = n.c;
        const T adjugate[16] = {
            m[5] * c[5] - m[6] * c[4] + m[7] * c[3],     -m[1] * c[5] + m[2] * c[4] - m[3] * c[3],
            m[13] * s[5] - m[14] * s[4] + m[15] * s[3],  -m[9] * s[5] + m[10] * s[4] - m[11] * s[3],
            -m[4] * c[5] + m[6] * c[2] - m[7] * c[1],    m[0] * c[5] - m[2] * c[2] + m[3] * c[1],
            -m[12] * s[5] + m[14] * s[2] - m[15] * s[1], m[8] * s[5] - m[10] * s[2] + m[11] * s[1],
            m[4] * c[4] - m[5] * c[2] + m[7] * c[0],     -m[0] * c[4] + m[1] * c[2] - m[3] * c[0],
            m[12] * s[4] - m[13] * s[2] + m[15] * s[0],  -m[8] * s[4] + m[9] * s[2] - m[11] * s[0],
            -m[4] * c[3] + m[5] * c[1] - m[6] * c[0],    m[0] * c[3] - m[1] * c[1] + m[2] * c[0],
            -m[12] * s[3] + m[13] * s[1] - m[14] * s[0], m[8] * s[3] - m[9] * s[1] + m[10] * s[0]};
        for (int i = 0; i < 16; ++i)
            out[i] = adjugate[i] / determinant;
        return true;
    }

    // `out` may be `in`.
    static constexpr void Transpose(vTMatrix44& out, const vTMatrix44& in) {
        vTMatrix44 transposed;
        for (int c = 0; c < 4; ++c)
            for (int r = 0; r < 4; ++r)
                transposed[c * 4 + r] = in[r * 4 + c];
        out = transposed;
    }

    // Moved by the translation, without a perspective division.
    constexpr vTVec3<T> TransformPoint(const vTVec3<T>& p) const {
        return TransformDirection(p) + vTVec3<T>(m_Values[12], m_Values[13], m_Values[14]);
    }
    constexpr vTVec3<T> TransformDirection(const vTVec3<T>& d) const {
        const T* m = m_Values;
        return {d.x * m[0] + d.y * m[4] + d.z * m[8], d.x * m[1] + d.y * m[5] + d.z * m[9],
                d.x * m[2] + d.y * m[6] + d.z * m[10]};
    }

    // Whether all values count as equal to the identity's. A NaN doesn't.
    constexpr bool IsNearIdentity() const {
        constexpr T tolerance = vTConstants<T>::kEpsilon;
        for (int i = 0; i < 16; ++i) {
            const T difference = m_Values[i] - kIdentity[i];
            if (!(difference <= tolerance && difference >= -tolerance))
                return false;
        }
        return true;
    }
    constexpr vTMatrix44 WithoutTranslation() const {
        vTMatrix44 matrix = *this;
        matrix[12] = matrix[13] = matrix[14] = 0;
        return matrix;
    }

    static const vTMatrix44 kIdentity;

private:
    // The 2 x 2 minors of the first two columns (s) and of the last two (c).
    struct Minors {
        T s[6];
        T c[6];
        constexpr T Determinant() const {
            return s[0] * c[5] - s[1] * c[4] + s[2] * c[3] + s[3] * c[2] - s[4] * c[1] + s[5] * c[0];
        }
    };
    constexpr Minors _GetMinors() const {
        const T* m = m_Values;
        return {{m[0] * m[5] - m[4] * m[1], m[0] * m[6] - m[4] * m[2], m[0] * m[7] - m[4] * m[3],
                 m[1] * m[6] - m[5] * m[2], m[1] * m[7] - m[5] * m[3], m[2] * m[7] - m[6] * m[3]},
                {m[8] * m[13] - m[12] * m[9], m[8] * m[14] - m[12] * m[10], m[8] * m[15] - m[12] * m[11],
                 m[9] * m[14] - m[13] * m[10], m[9] * m[15] - m[13] * m[11], m[10] * m[15] - m[14] * m[11]}};
    }

    T m_Values[16] = {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1};
};

template <typename T, int Tag>
constexpr vTMatrix44<T, Tag> vTMatrix44<T, Tag>::kIdentity{};

}  // namespace ONK
