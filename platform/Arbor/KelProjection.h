#pragma once
#include <Abacus/KelMatrices.h>

struct KelViewportRectangle;

// Projections that the host's viewpoints share: matrices and the way from the model to pixels and back.
namespace KelProjection {

Kel4x4Matrix MakeOrthographic(double left, double right, double bottom, double top, double nearPlane,
                              double farPlane);
Kel4x4Matrix MakePerspective(double left, double right, double bottom, double top, double nearPlane,
                             double farPlane);

// `toClip` takes model points to clip space. Pixels are y up, the depth in z runs from 0 to 1.
KelMathPoint ToPixels(const Kel4x4Matrix& toClip, const KelMathPoint& point,
                      const KelViewportRectangle& viewport);
KelMathPoint FromPixels(const Kel4x4Matrix& toClip, const KelMathPoint& pixels,
                        const KelViewportRectangle& viewport);

// With the division by w.
KelMathPoint Transform(const Kel4x4Matrix& matrix, const KelMathPoint& point);

}  // namespace KelProjection
