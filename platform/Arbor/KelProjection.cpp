/*
 * Builds projection matrices and carries points through them, to pixels and back. Points are row
 * vectors: the translation stands in elements 12 to 14, and elements 3, 7, 11 and 15 give w. The
 * eye looks along negative z, and what lies between the planes ends up from -1 to 1 on each axis.
 * ToPixels and FromPixels undo each other when given the same matrix and viewport.
 */
#include <Arbor/KelProjection.h>
#include <Arbor/KelViewpoint.h>

namespace KelProjection {

Kel4x4Matrix MakeOrthographic(double left, double right, double bottom, double top, double nearPlane,
                              double farPlane) {
    const double width = right - left;
    const double height = top - bottom;
    const double depth = farPlane - nearPlane;
    // A box without extent would divide by zero; the caller gets a default matrix instead.
    if (width == 0 || height == 0 || depth == 0) {
        return {};
    }
    // With left 0 and right 200, x = 50 becomes 50 * 2 / 200 - 1 = -0.5. With the planes at 1 and
    // 3, z = -1 becomes -1 and z = -3 becomes 1.
    const double values[16] = {2 / width,
                               0,
                               0,
                               0,
                               0,
                               2 / height,
                               0,
                               0,
                               0,
                               0,
                               -2 / depth,
                               0,
                               -(right + left) / width,
                               -(top + bottom) / height,
                               -(farPlane + nearPlane) / depth,
                               1};
    return Kel4x4Matrix(values);
}

Kel4x4Matrix MakePerspective(double left, double right, double bottom, double top, double nearPlane,
                             double farPlane) {
    const double width = right - left;
    const double height = top - bottom;
    const double depth = farPlane - nearPlane;
    if (width == 0 || height == 0 || depth == 0) {
        return {};
    }
    // The -1 in element 11 makes w the distance in front of the eye, by which Transform divides.
    // Depth is therefore not linear: with the planes at 1 and 3, z = -2 gives (4 - 3) / 2 = 0.5,
    // not 0.
    const double values[16] = {2 * nearPlane / width,
                               0,
                               0,
                               0,
                               0,
                               2 * nearPlane / height,
                               0,
                               0,
                               (right + left) / width,
                               (top + bottom) / height,
                               -(farPlane + nearPlane) / depth,
                               -1,
                               0,
                               0,
                               -2 * farPlane * nearPlane / depth,
                               0};
    return Kel4x4Matrix(values);
}

KelMathPoint Transform(const Kel4x4Matrix& matrix, const KelMathPoint& point) {
    double m[16];
    matrix.GetMatrix(m);
    const double w = point.x * m[3] + point.y * m[7] + point.z * m[11] + m[15];
    // A w of 0 has no finite point; the coordinates are then left undivided. Matrices without
    // perspective give 1.
    const double scale = w != 0 ? 1 / w : 1;
    return {(point.x * m[0] + point.y * m[4] + point.z * m[8] + m[12]) * scale,
            (point.x * m[1] + point.y * m[5] + point.z * m[9] + m[13]) * scale,
            (point.x * m[2] + point.y * m[6] + point.z * m[10] + m[14]) * scale};
}

KelMathPoint ToPixels(const Kel4x4Matrix& toClip, const KelMathPoint& point,
                      const KelViewportRectangle& viewport) {
    // With m_X = 100 and m_Width = 800, a clip x of 0.5 lands at 100 + 0.75 * 800 = 700. The third
    // value is the depth, 0 at the near plane and 1 at the far one.
    const KelMathPoint clip = Transform(toClip, point);
    return {viewport.m_X + (clip.x + 1) / 2 * viewport.m_Width,
            viewport.m_Y + (clip.y + 1) / 2 * viewport.m_Height, (clip.z + 1) / 2};
}

KelMathPoint FromPixels(const Kel4x4Matrix& toClip, const KelMathPoint& pixels,
                        const KelViewportRectangle& viewport) {
    // An empty viewport can't be divided by, so the result is a default point.
    if (viewport.m_Width == 0 || viewport.m_Height == 0) {
        return {};
    }
    // The z of the pixels must be a depth as ToPixels gives it, since it decides where along the
    // line of sight the point lies.
    const KelMathPoint clip((pixels.x - viewport.m_X) / viewport.m_Width * 2 - 1,
                            (pixels.y - viewport.m_Y) / viewport.m_Height * 2 - 1, pixels.z * 2 - 1);
    return Transform(toClip.GetInverse(), clip);
}

}  // namespace KelProjection
