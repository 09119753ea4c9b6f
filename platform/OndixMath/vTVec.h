/*
 * Provides small vectors whose operators work component by component and, apart from the lengths,
 * can run at compile time. Lengths build on the dot product of a vector with itself. Arithmetic
 * returns new values and leaves its operands alone; indexing gives write access to the components.
 * Conversion between component types has to be spelled out, because it can lose precision.
 */
#pragma once
#include <cmath>

namespace ONK {

// Three components: a point, direction, scale or colour. Plain value; callers compare and copy its bytes.
template <typename T>
struct vTVec3 {
    // The braces make a default vector all zeros.
    T x{}, y{}, z{};

    constexpr vTVec3() = default;
    constexpr vTVec3(T x_, T y_, T z_) : x(x_), y(y_), z(z_) {}
    template <typename U>
    constexpr explicit vTVec3(const vTVec3<U>& other)
        : x(static_cast<T>(other.x)), y(static_cast<T>(other.y)), z(static_cast<T>(other.z)) {}

    // There is no range check: an index other than 0 or 1, even a negative one, reaches z.
    constexpr T& operator[](int i) { return i == 0 ? x : i == 1 ? y : z; }
    constexpr const T& operator[](int i) const { return i == 0 ? x : i == 1 ? y : z; }

    constexpr vTVec3 operator+(const vTVec3& o) const { return {x + o.x, y + o.y, z + o.z}; }
    constexpr vTVec3 operator-(const vTVec3& o) const { return {x - o.x, y - o.y, z - o.z}; }
    constexpr vTVec3 operator*(T factor) const { return {x * factor, y * factor, z * factor}; }
    // Exact, without tolerance: 0.0 equals -0.0 although their bytes differ, and a vector holding
    // a NaN doesn't equal itself.
    constexpr bool operator==(const vTVec3&) const = default;
    constexpr bool IsEqualStrictly(const vTVec3& other) const { return *this == other; }

    constexpr T Dot(const vTVec3& o) const { return x * o.x + y * o.y + z * o.z; }
    // The order of the factors sets the sign: (1, 0, 0) x (0, 1, 0) gives (0, 0, 1), swapped it
    // gives (0, 0, -1).
    constexpr vTVec3 Cross(const vTVec3& o) const {
        return {y * o.z - z * o.y, z * o.x - x * o.z, x * o.y - y * o.x};
    }
    constexpr T SquaredLength() const { return Dot(*this); }
    // Not constexpr, since C++20 doesn't make std::sqrt so. With integer components the cast drops
    // the fraction: (1, 1, 0) gives 1.
    T Length() const { return static_cast<T>(std::sqrt(SquaredLength())); }

    // (1, 0, 0).
    static const vTVec3 kAxis0;
    // (1, 1, 1): as a scale, "not scaled".
    static const vTVec3 kAxis1;
};

// Defined after the class, because a constant of the class's own type needs the complete type.
template <typename T>
constexpr vTVec3<T> vTVec3<T>::kAxis0{T(1), T(0), T(0)};
template <typename T>
constexpr vTVec3<T> vTVec3<T>::kAxis1{T(1), T(1), T(1)};

// Four components: a plane {normal, d}, rectangle or colour. Plain value; callers compare and copy its
// bytes.
template <typename T, int Tag = 0>
struct vTVec4 {
    T x{}, y{}, z{}, w{};

    constexpr vTVec4() = default;
    constexpr vTVec4(T x_, T y_, T z_, T w_) : x(x_), y(y_), z(z_), w(w_) {}
    // Also the way from one Tag to another, as different tags make distinct types.
    template <typename U, int UTag>
    constexpr explicit vTVec4(const vTVec4<U, UTag>& other)
        : x(static_cast<T>(other.x)),
          y(static_cast<T>(other.y)),
          z(static_cast<T>(other.z)),
          w(static_cast<T>(other.w)) {}

    constexpr T& operator[](int i) { return i == 0 ? x : i == 1 ? y : i == 2 ? z : w; }
    constexpr const T& operator[](int i) const { return i == 0 ? x : i == 1 ? y : i == 2 ? z : w; }

    constexpr vTVec4 operator+(const vTVec4& o) const { return {x + o.x, y + o.y, z + o.z, w + o.w}; }
    constexpr vTVec4 operator-(const vTVec4& o) const { return {x - o.x, y - o.y, z - o.z, w - o.w}; }
    constexpr vTVec4 operator*(T factor) const { return {x * factor, y * factor, z * factor, w * factor}; }
    constexpr bool operator==(const vTVec4&) const = default;
    constexpr bool IsEqualStrictly(const vTVec4& other) const { return *this == other; }

    constexpr T Dot(const vTVec4& o) const { return x * o.x + y * o.y + z * o.z + w * o.w; }
    constexpr T SquaredLength() const { return Dot(*this); }
    T Length() const { return static_cast<T>(std::sqrt(SquaredLength())); }

    // (1, 0, 0, 0): the default clipping plane.
    static const vTVec4 kAxis0;
};

template <typename T, int Tag>
constexpr vTVec4<T, Tag> vTVec4<T, Tag>::kAxis0{T(1), T(0), T(0), T(0)};

}  // namespace ONK
