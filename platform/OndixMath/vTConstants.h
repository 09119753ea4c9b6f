#pragma once
#include <limits>

namespace ONK {

// Numbers that the engine's mathematics share, per precision. Every one is constant-initialised, so
// load-time objects may use them.
template <typename T>
struct vTConstants {
    static constexpr T kPI = static_cast<T>(3.14159265358979323846264338327950288L);
    static constexpr T k2PI = static_cast<T>(6.28318530717958647692528676655900577L);
    static constexpr T k4PI = static_cast<T>(12.56637061435917295385057353311801154L);
    static constexpr T kDegToRad = static_cast<T>(0.01745329251994329576923690768488613L);

    // Largest difference of two values that count as equal.
    static constexpr T kEpsilon = static_cast<T>(sizeof(T) == sizeof(float) ? 1e-6L : 1e-12L);
    // Squared lengths, determinants and extents up to this count as 0. So small because the determinants of
    // large orthographic projections must stay invertible.
    static constexpr T kZeroTolerance = static_cast<T>(sizeof(T) == sizeof(float) ? 1e-20L : 1e-30L);

    static constexpr T kMax = std::numeric_limits<T>::max();
    static constexpr T kMin = std::numeric_limits<T>::min();

    // Half the width of a full-frame sensor, in millimetres: focal length = this / tan(half the angle of
    // view).
    static constexpr T kAngleToFullFrameFocalLength = static_cast<T>(18);
};

}  // namespace ONK
