/*
 * Builds projection and look-at matrices for a camera that looks along negative z, with depths
 * from -1 at the near plane to 1 at the far plane. Each function first sets its result to zero and
 * fills it in once the input has proved usable. Degenerate input therefore shows as an all-zero
 * matrix, as no error is returned.
 */
#include <cmath>

#include "cameras/vNECameraSet.h"

namespace {

constexpr double s_Tolerance = ONK::vTConstants<double>::kZeroTolerance;

// Signs don't matter, so swapped sides pass; a range too thin to divide by fails.
bool HasExtent(double width, double height, double depth) {
    return std::abs(width) > s_Tolerance && std::abs(height) > s_Tolerance && std::abs(depth) > s_Tolerance;
}

bool Normalize(vNECameraSet::vVector& vector) {
    // The tolerance applies to the squared length. On failure the vector stays unchanged.
    if (vector.SquaredLength() <= s_Tolerance) {
        return false;
    }
    vector = vector * (1 / vector.Length());
    return true;
}

constexpr vNECameraSet::vMatrix s_Zero(0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0);

}  // namespace

void vNECameraSet::ComputeOrthographicProjection(vMatrix& out, double left, double right, double bottom,
                                                 double top, double nearPlane, double farPlane) {
    const double width = right - left;
    const double height = top - bottom;
    const double depth = farPlane - nearPlane;
    out = s_Zero;
    if (HasExtent(width, height, depth)) {
        out[0] = 2 / width;
        out[5] = 2 / height;
        out[10] = -2 / depth;
        out[12] = -(right + left) / width;
        out[13] = -(top + bottom) / height;
        out[14] = -(farPlane + nearPlane) / depth;
        out[15] = 1;
    }
}

void vNECameraSet::ComputePerspectiveProjection(vMatrix& out, double left, double right, double bottom,
                                                double top, double nearPlane, double farPlane) {
    const double width = right - left;
    const double height = top - bottom;
    const double depth = farPlane - nearPlane;
    out = s_Zero;
    if (HasExtent(width, height, depth)) {
        out[0] = 2 * nearPlane / width;
        out[5] = 2 * nearPlane / height;
        out[8] = (right + left) / width;
        out[9] = (top + bottom) / height;
        // With planes at 1 and 3 this is -2 and out[14] is -3: z = -1 gives (2 - 3) / 1 = -1, z =
        // -3 gives (6 - 3) / 3 = 1.
        out[10] = -(farPlane + nearPlane) / depth;
        out[11] = -1;
        out[14] = -2 * farPlane * nearPlane / depth;
    }
}

void vNECameraSet::ComputeLookAtMatrix(vMatrix& out, const vVector& eye, const vVector& target,
                                       const vVector& up) {
    out = s_Zero;
    vVector forward = target - eye;
    vVector upwards = up;
    if (!Normalize(forward) || !Normalize(upwards)) {
        return;
    }
    vVector side = forward.Cross(upwards);
    // Fails when up is parallel to the view direction, as their cross product vanishes.
    if (!Normalize(side)) {
        return;
    }
    // Already of unit length, since side and forward are perpendicular unit vectors.
    const vVector top = side.Cross(forward);
    out = {side.x,         top.x,         -forward.x,       0,  //
           side.y,         top.y,         -forward.y,       0,  //
           side.z,         top.z,         -forward.z,       0,  //
           -side.Dot(eye), -top.Dot(eye), forward.Dot(eye), 1};
}
