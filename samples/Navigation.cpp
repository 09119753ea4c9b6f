/*
 * Turns movements of the mouse into a new position, sight and up direction of the camera. m_Held,
 * a point of the scene, ties the calls together: Grasp and ShowAll set it, Turn goes around it,
 * and Pan and Zoom use its depth to make points of pixels. SetSize has to come first, as the
 * angle, the way from pixels to points and the speed of turning depend on the window's size.
 */
#include "Navigation.h"

#include <Arbor/KelRep.h>

#include <algorithm>
#include <cmath>
#include <numbers>

#include "Faces.h"

namespace {

// Half of what the shorter side of the window shows.
constexpr double kFieldAngle = 15 * std::numbers::pi / 180;

// Rodrigues' formula, for an axis of length 1. A quarter turn around (0, 0, 1) takes (1, 0, 0) to
// (0, 1, 0).
KelMathPoint Rotate(const KelMathPoint& point, const KelMathPoint& axis, double angle) {
    return point * std::cos(angle) + axis.Cross(point) * std::sin(angle) +
           axis * (axis.Dot(point) * (1 - std::cos(angle)));
}

}  // namespace

void Navigation::SetSize(int width, int height) {
    m_Width = static_cast<float>(width);
    m_Height = static_cast<float>(height);
    // The camera's angle is that of the width.
    const double side = std::tan(kFieldAngle) * std::max(1.0f, m_Width / m_Height);
    // For 1600 by 800 pixels side is 0.268 * 2 = 0.536, which gives 28.2 degrees. A window that is
    // higher than wide gets 15.
    m_View.SetFieldAngle(static_cast<float>(std::atan(side) * 180 / std::numbers::pi));
}

void Navigation::ShowAll() {
    KelRep& scene = *m_View.GetRootRep();
    const Kel3DBoundingSphere others = m_View.GetBoundingSphere();  // of the reps beside the scene
    const KelMathPoint right(m_View.GetRight());
    const KelMathPoint up(m_View.GetUp());
    const KelMathPoint toViewer(m_View.GetNormal());
    const bool isParallel = m_View.GetProjectionType() != eKelProjectionConic;
    // The four planes that bound the view, with some room, touch what there is.
    const double width = 0.9 * std::tan(m_View.GetFieldAngle() * std::numbers::pi / 180);
    const double height = width * m_Height / m_Width;
    const auto measure = [&](const KelMathPoint& side, double opening) {
        const KelMathPoint outwards = isParallel ? side : side + toViewer * opening;
        const double reach = MeasureReach(scene, outwards);
        return others.IsEmpty() ? reach
                                : std::max(reach, outwards.Dot(others.GetCenter()) +
                                                      others.GetRadius() * outwards.Length());
    };
    const double toRight = measure(right, width);
    const double toLeft = measure(right * -1, width);
    const double toTop = measure(up, height);
    const double toBottom = measure(up * -1, height);
    // The camera goes back until the larger extent fills its opening. In a parallel view, reaches
    // of 6 and 2 with a width of 0.2 need (6 + 2) / 0.4 = 20, and (6 - 2) / 2 = 2 is the middle to
    // aim at.
    const double distance = std::max((toRight + toLeft) / (2 * width), (toTop + toBottom) / (2 * height));
    if (!std::isfinite(distance)) {
        return;  // all is hidden
    }
    if (isParallel) {
        m_View.SetFocusDistance(static_cast<float>(distance));  // how much is seen follows from it
    }
    m_View.Set(right * ((toRight - toLeft) / 2) + up * ((toTop - toBottom) / 2) + toViewer * distance,
               KelMathDirection(toViewer * -1), m_View.GetUp());
    m_Held = scene.GetPlacedBoundingSphere().GetCenter();
}

void Navigation::Grasp(const KelMathPoint* point) {
    const KelMathPoint middle = m_View.GetRootRep()->GetPlacedBoundingSphere().GetCenter();
    const double depth = m_View.ProjectToPixels(middle, _GetArea()).z;
    // When neither branch applies, the former point stays held.
    if (point != nullptr) {
        m_Held = *point;
    } else if (depth > 0 && depth < 1) {  // not behind the camera
        m_Held = middle;
    }
}

void Navigation::Turn(double x, double y) {
    const double angle = std::numbers::pi / m_Height;  // of a pixel
    const KelMathPoint right(m_View.GetRight());
    // Not beyond the view from straight above or below.
    const double height = std::asin(std::clamp(m_View.GetNormal().z, -1.0, 1.0));
    // From 80 degrees above the horizon, a drag down by a sixth of the window's height asks for 30
    // more and gets 10.
    const double lift = std::clamp(height - y * angle, -std::numbers::pi / 2, std::numbers::pi / 2) - height;
    const auto turn = [&](const KelMathPoint& point) {
        // The tilt comes first, while right is still the camera's own axis; the turn around the
        // vertical then keeps it level.
        return Rotate(Rotate(point, right, -lift), {0, 0, 1}, -x * angle);
    };
    m_View.Set(m_Held + turn(m_View.GetOrigin() - m_Held),
               KelMathDirection(turn(KelMathPoint(m_View.GetSightDirection()))),
               KelMathDirection(turn(KelMathPoint(m_View.GetUp()))));
}

void Navigation::Pan(const KelMathPoint2D& from, const KelMathPoint2D& to) {
    // The camera goes against the drag, by the way between the two pixels at the held depth.
    m_View.Set(m_View.GetOrigin() + _GetPoint(from) - _GetPoint(to), m_View.GetSightDirection(),
               m_View.GetUp());
}

void Navigation::Zoom(const KelMathPoint2D& pixel, double factor) {
    // Taken before the focus distance changes, as that sets the scale of a parallel view. A factor
    // of 2 halves the way from the camera to this point.
    const KelMathPoint point = _GetPoint(pixel);
    m_View.SetFocusDistance(static_cast<float>(m_View.GetFocusDistance() / factor));
    m_View.Set(point + (m_View.GetOrigin() - point) * (1 / factor), m_View.GetSightDirection(),
               m_View.GetUp());
}

KelViewportRectangle Navigation::_GetArea() const {
    return {0, 0, m_Width, m_Height};
}

KelMathPoint Navigation::_GetPoint(const KelMathPoint2D& pixel) const {
    // Asked anew each time, since it changes with the camera.
    const double depth = m_View.ProjectToPixels(m_Held, _GetArea()).z;
    return m_View.UnprojectFromPixels({pixel.x, pixel.y, depth}, _GetArea());
}
