#pragma once
#include <Arbor/KelBoundingElement.h>
#include <OndixMath/vTConstants.h>

#include <algorithm>

// Matrices here are 16 values in the element order of ONK::vTMatrix44.

// Whether the placement turns left hands into right ones.
inline bool IsMirrored(const double* m) {
    return m[0] * (m[5] * m[10] - m[6] * m[9]) - m[1] * (m[4] * m[10] - m[6] * m[8]) +
               m[2] * (m[4] * m[9] - m[5] * m[8]) <
           0;
}

// Moves a sphere (centre and radius). isFixedSize: the radius is a size on the screen, which no matrix
// scales.
inline void TransformSphere(double sphere[4], const double* m, bool isFixedSize) {
    const double x = sphere[0];
    const double y = sphere[1];
    const double z = sphere[2];
    for (int i = 0; i < 3; ++i) {
        sphere[i] = x * m[i] + y * m[4 + i] + z * m[8 + i] + m[12 + i];
    }
    if (!isFixedSize) {
        // An unlimited sphere must stay a finite number.
        sphere[3] = std::min(sphere[3] * KelGetLargestStretch(m), double{ONK::vTConstants<float>::kMax});
    }
}

// The radius that counts. isFixedSize: it is a size on the screen, in millimetres.
inline float GetSphereRadius(const Kel3DBoundingSphere& sphere, bool& isFixedSize) {
    // Of a single point, for example. The culling takes 0 for nothing at all.
    constexpr float kTiny = 1e-20f;
    isFixedSize = !(sphere.GetRadius() > 0) && sphere.GetRadiusMM() > 0;
    const float radius = isFixedSize ? sphere.GetRadiusMM() : sphere.GetRadius();
    return radius == 0 && sphere.IsFinite() ? kTiny : radius;
}

inline Kel3DBoundingSphere GetSphereAround(const KelAABox& box) {
    return {box.GetCenter(), static_cast<float>(box.GetHalfSize().Length())};
}
