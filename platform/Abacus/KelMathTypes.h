/*
 * Supplies the arithmetic for the host's points, directions and vectors, once for three components
 * and once for two. A concrete type passes itself to its base as Self, so the operators of the
 * base return that concrete type and a sum of two points is again a point. A value crosses to
 * another type through the converting constructor, as when KelMathPlane turns a difference of
 * points into a direction before Dot.
 */
#pragma once
#include <cmath>

// What the host's points, directions and vectors have in common. Each of them is a type of its own, so that
// overloads can tell them apart; arithmetic stays within one type, changing it is explicit.
template <typename Self, typename T>
struct KelMathTuple3 {
    using Scalar = T;
    T x{}, y{}, z{};

    constexpr KelMathTuple3() = default;
    constexpr KelMathTuple3(T x_, T y_, T z_) : x(x_), y(y_), z(z_) {}
    // Accepts a tuple of another kind or scalar. From double to float this rounds, so a value sent
    // there and back may differ.
    template <typename Other, typename U>
    constexpr explicit KelMathTuple3(const KelMathTuple3<Other, U>& o)
        : x(static_cast<T>(o.x)), y(static_cast<T>(o.y)), z(static_cast<T>(o.z)) {}

    // The braces call the three-value constructor of Self, which is why a derived type has to
    // inherit the constructors.
    constexpr Self operator+(const Self& o) const { return {x + o.x, y + o.y, z + o.z}; }
    constexpr Self operator-(const Self& o) const { return {x - o.x, y - o.y, z - o.z}; }
    constexpr Self operator*(T factor) const { return {x * factor, y * factor, z * factor}; }
    // Compares without a tolerance; a tuple that holds a NaN is unequal even to itself.
    constexpr bool operator==(const KelMathTuple3&) const = default;

    constexpr T Dot(const Self& o) const { return x * o.x + y * o.y + z * o.z; }
    // Right-handed: (1, 0, 0) cross (0, 1, 0) gives (0, 0, 1). Swapping the operands flips the
    // sign.
    constexpr Self Cross(const Self& o) const {
        return {y * o.z - z * o.y, z * o.x - x * o.z, x * o.y - y * o.x};
    }
    // std::hypot avoids the overflow that squaring large components could cause.
    T Length() const { return std::hypot(x, y, z); }
    // A zero vector stays as it is.
    void Normalize() {
        // Taken before the first division, since x, y and z change one after the other. (0, 3, 4)
        // has length 5 and becomes (0, 0.6, 0.8).
        const T length = Length();
        if (length > 0) {
            x /= length;
            y /= length;
            z /= length;
        }
    }
};

// The same with two components.
template <typename Self, typename T>
struct KelMathTuple2 {
    using Scalar = T;
    T x{}, y{};

    constexpr KelMathTuple2() = default;
    constexpr KelMathTuple2(T x_, T y_) : x(x_), y(y_) {}
    template <typename Other, typename U>
    constexpr explicit KelMathTuple2(const KelMathTuple2<Other, U>& o)
        : x(static_cast<T>(o.x)), y(static_cast<T>(o.y)) {}

    constexpr Self operator+(const Self& o) const { return {x + o.x, y + o.y}; }
    constexpr Self operator-(const Self& o) const { return {x - o.x, y - o.y}; }
    constexpr Self operator*(T factor) const { return {x * factor, y * factor}; }
    constexpr bool operator==(const KelMathTuple2&) const = default;

    constexpr T Dot(const Self& o) const { return x * o.x + y * o.y; }
    T Length() const { return std::hypot(x, y); }
};

struct KelMathPoint : KelMathTuple3<KelMathPoint, double> {
    using KelMathTuple3::KelMathTuple3;
};
struct KelMathPointf : KelMathTuple3<KelMathPointf, float> {
    using KelMathTuple3::KelMathTuple3;
};

// Looks along z until told otherwise.
struct KelMathDirection : KelMathTuple3<KelMathDirection, double> {
    using KelMathTuple3::KelMathTuple3;
    // A sum of directions must start from an explicit {0, 0, 0}; a default one would add 1 to z.
    constexpr KelMathDirection() : KelMathTuple3(0, 0, 1) {}
};
struct KelMathDirectionf : KelMathTuple3<KelMathDirectionf, float> {
    using KelMathTuple3::KelMathTuple3;
    constexpr KelMathDirectionf() : KelMathTuple3(0, 0, 1) {}
};

struct KelMathVectorf : KelMathTuple3<KelMathVectorf, float> {
    using KelMathTuple3::KelMathTuple3;
};

struct KelMathPoint2D : KelMathTuple2<KelMathPoint2D, double> {
    using KelMathTuple2::KelMathTuple2;
};
struct KelMathPoint2Df : KelMathTuple2<KelMathPoint2Df, float> {
    using KelMathTuple2::KelMathTuple2;
};
struct KelMathVector2Df : KelMathTuple2<KelMathVector2Df, float> {
    using KelMathTuple2::KelMathTuple2;
};
