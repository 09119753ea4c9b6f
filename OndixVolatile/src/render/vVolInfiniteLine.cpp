/*
 * Cuts a line by the six planes of a camera's culling frustum and gives the strip that stands for
 * it on screen. LineClip first finds the planes where the line enters and leaves, and turns it
 * round if needed so that its first end belongs to the plane of lower index. Then it adds the
 * points of the first end and those of the second. That order is required, since both later steps
 * use the places and planes stored by the search. An end beyond near or far can be moved along its
 * view ray onto that plane, which may give the strip a bend.
 */
#include "render/vVolInfiniteLine.h"

#include <Kiln/vCamera.h>
#include <OndixMath/vTConstants.h>

#include <algorithm>
#include <cmath>
#include <optional>
#include <utility>

#include "vNEMath.h"

namespace {

using Point = ONK::vTVec3<double>;
using Plane = ONK::vTVec4<double>;

constexpr double kEpsilon = ONK::vTConstants<double>::kEpsilon;

// The sides lie between near and far, so that the order of planes is also that in which an end is cut.
enum PlaneIndex : int { eNear = 0, eFirstSide = 1, eLastSide = 4, eFar = 5, ePlaneCount = 6 };

Point GetNormal(const Plane& plane) {
    return {plane.x, plane.y, plane.z};
}

// Positive inside.
double GetDistance(const Plane& plane, const Point& point) {
    return GetNormal(plane).Dot(point) + plane.w;
}

Plane Normalize(const Plane& plane) {
    double values[] = {plane.x, plane.y, plane.z, plane.w};
    NormalizePlane(values);
    return {values[0], values[1], values[2], values[3]};
}

// Near and far come a little closer to each other: what lies exactly on them might be cut off by the GPU.
std::array<Plane, ePlaneCount> GetClippingPlanes(const vCamera& camera) {
    constexpr double kShift = 1.0 / 65536;
    const ONK::vTFrustum<double>& frustum = camera.GetFrustumForCulling();
    const Plane nearPlane = Normalize(frustum[0]);
    const Plane farPlane = Normalize(frustum[1]);
    // Gives the plane's nearest point to the origin, mirrored through the origin; moveTo leaves
    // out the minus too, so the signs cancel. This needs unit normals. For a near plane with
    // normal (0, 0, -1) and w -1, and a far one with (0, 0, 1) and w 101, both move inwards by 100
    // / 65536.
    const auto getPoint = [](const Plane& plane) {
        return Point(ONK::vTVec3<float>(GetNormal(plane) * plane.w));
    };
    const Point onNear = getPoint(nearPlane);
    const Point onFar = getPoint(farPlane);
    const Point shift = (onFar - onNear) * kShift;
    const auto moveTo = [](const Plane& plane, const Point& point) {
        return Plane(plane.x, plane.y, plane.z, GetNormal(plane).Dot(point));
    };
    return {moveTo(nearPlane, onNear + shift), frustum[2], frustum[3], frustum[4], frustum[5],
            moveTo(farPlane, onFar - shift)};
}

class LineClip {
public:
    LineClip(const vCamera& camera, const Point& first, const Point& second)
        : m_Camera(camera),
          m_Planes(GetClippingPlanes(camera)),
          m_Ends{End{first, _IsInside(first)}, End{second, _IsInside(second)}} {}

    std::vector<Point> GetVisiblePart() {
        std::vector<Point> points;
        if (!_FindCrossings()) {
            return points;
        }
        const bool isOnFar = _AddFirstEnd(points);
        if (!_AddSecondEnd(points, isOnFar)) {
            points.clear();
        }
        return points;
    }

private:
    struct End {
        Point m_Point;
        bool m_IsInside;
    };

    // A point exactly on a plane counts as outside.
    bool _IsInside(const Point& point) const {
        return std::ranges::all_of(m_Planes,
                                   [&](const Plane& plane) { return GetDistance(plane, point) > 0; });
    }
    // Holds only after _FindCrossings, and only for planes it didn't skip as parallel.
    Point _GetCrossing(int plane) const {
        return m_Ends[0].m_Point + (m_Ends[1].m_Point - m_Ends[0].m_Point) * m_Places[plane];
    }
    // Depth is measured from the eye, so a point between the eye and the near plane still counts
    // as in front.
    bool _IsInFront(const Point& point) const {
        return (point -
                Point(m_Camera.GetPosition()[0], m_Camera.GetPosition()[1], m_Camera.GetPosition()[2]))
                   .Dot(GetNormal(m_Planes[eNear])) >= kEpsilon;
    }

    // The place on the plane that shows where the point shows. None when the ray doesn't meet the plane.
    std::optional<Point> _ProjectAlongViewRay(int plane, const Point& point) const {
        const double* const position = m_Camera.GetPosition();
        const double* const view = m_Camera.GetDirection();
        const bool isOrthographic = m_Camera.m_ProjectionMode == 1;
        const Point direction = isOrthographic ? Point(-view[0], -view[1], -view[2])
                                               : point - Point(position[0], position[1], position[2]);
        // The direction's length and sign cancel out in the quotient below. In perspective, with
        // near at depth 1, a point at depth 5 and 10 to the side gives 4 / 5 and lands at depth 1,
        // 2 to the side.
        const double slope = GetNormal(m_Planes[plane]).Dot(direction);
        if (!(std::abs(slope) >= kEpsilon)) {
            return std::nullopt;
        }
        return point - direction * (GetDistance(m_Planes[plane], point) / slope);
    }

    // Going from the first end to the second, a negative slope means leaving a plane's inside and
    // a positive one entering it. The earliest exit and the latest entry are kept; on a tie the
    // plane of lower index stays.
    bool _FindCrossings() {
        const Point direction = m_Ends[1].m_Point - m_Ends[0].m_Point;
        int exit = -1;
        int entry = -1;
        for (int i = 0; i < ePlaneCount; ++i) {
            const double slope = GetNormal(m_Planes[i]).Dot(direction);
            // Nearly parallel planes would give huge or undefined places. The negated test also
            // skips NaN.
            if (!(std::abs(slope) > kEpsilon)) {
                continue;
            }
            m_Places[i] = -GetDistance(m_Planes[i], m_Ends[0].m_Point) / slope;
            if (slope < 0) {
                exit = exit < 0 || m_Places[i] < m_Places[exit] ? i : exit;
            } else {
                entry = entry < 0 || m_Places[i] > m_Places[entry] ? i : entry;
            }
        }
        if (exit < 0 || entry < 0) {
            return false;
        }
        // Near and far are left out here, because an end beyond them can still be projected onto
        // them.
        for (const int side : {exit, entry}) {
            if (side >= eFirstSide && side <= eLastSide && std::ranges::all_of(m_Ends, [&](const End& end) {
                    return GetDistance(m_Planes[side], end.m_Point) < 0;
                })) {
                return false;
            }
        }
        // Places must turn with the ends: distances of 30 and -90 give a place of 0.25, which is
        // 0.75 after the swap. The strip may therefore run from the caller's second point to the
        // first.
        if (exit < entry) {
            std::swap(m_Ends[0], m_Ends[1]);
            for (double& place : m_Places) {
                place = 1 - place;
            }
        }
        m_FirstPlane = std::min(exit, entry);
        m_LastPlane = std::max(exit, entry);
        return true;
    }

    // True when the line begins on the far plane.
    bool _AddFirstEnd(std::vector<Point>& points) const {
        const End& end = m_Ends[0];
        if (end.m_IsInside) {
            points.push_back(end.m_Point);
            return false;
        }
        if (GetDistance(m_Planes[eFar], end.m_Point) < 0) {
            if (const auto onFar = _ProjectAlongViewRay(eFar, end.m_Point)) {
                points.push_back(*onFar);
                return true;
            }
        }
        // Two points on the near plane: where the end shows, then where the line really passes
        // through. A line cut by a side gets only its crossing.
        if (m_FirstPlane == eNear) {
            if (const auto onNear = _ProjectAlongViewRay(eNear, _GetNearReference(end.m_Point))) {
                points.push_back(*onNear);
            }
        }
        points.push_back(_GetCrossing(m_FirstPlane));
        return false;
    }

    // A point outside of a perspective picture may lie behind the eye, where it would show on the wrong side.
    Point _GetNearReference(const Point& point) const {
        if (m_Camera.m_ProjectionMode == 1) {
            return point;
        }
        // Projecting a point at depth -5 and 10 to the side onto a near plane at depth 1 would
        // give -2, the opposite side. A crossing with a side plane that the point lies beyond, in
        // front of the eye and before the far plane, keeps the right side.
        for (int i = eFirstSide; i <= eLastSide; ++i) {
            const Point crossing = _GetCrossing(i);
            if (GetDistance(m_Planes[i], point) <= 0 && _IsInFront(crossing) &&
                GetDistance(m_Planes[eFar], crossing) > 0) {
                return crossing;
            }
        }
        return point;
    }

    bool _AddSecondEnd(std::vector<Point>& points, bool isFirstOnFar) const {
        const End& end = m_Ends[1];
        if (end.m_IsInside) {
            points.push_back(end.m_Point);
            return true;
        }
        // Otherwise the second end, the deeper of the two when near cuts the first, is itself
        // before the near plane, and so is the whole line.
        if (m_FirstPlane != eNear || GetDistance(m_Planes[eNear], end.m_Point) >= 0) {
            const auto onFar = m_LastPlane == eFar ? _ProjectAlongViewRay(eFar, end.m_Point) : std::nullopt;
            const bool staysOnFar = isFirstOnFar && GetDistance(m_Planes[eFar], end.m_Point) < 0;
            // When both ends were moved onto the far plane, the strip runs within it and the
            // crossing would only add a detour.
            if (!onFar || !staysOnFar) {
                points.push_back(_GetCrossing(m_LastPlane));
            }
            if (onFar) {
                points.push_back(*onFar);
            }
            return true;
        }
        // An end that isn't in front of the eye can't be projected without changing sides, so its
        // near crossing takes its place.
        const auto onNear =
            _ProjectAlongViewRay(eNear, _IsInFront(end.m_Point) ? end.m_Point : _GetCrossing(eNear));
        if (!onNear) {
            return false;
        }
        // Drops the near crossing added for the first end and keeps the point where that end
        // shows.
        if (points.size() > 1) {
            points.pop_back();  // both ends lie on the near plane
        }
        points.push_back(*onNear);
        return true;
    }

    const vCamera& m_Camera;
    // Must stay declared before m_Ends, whose initializers test the points against these planes.
    const std::array<Plane, ePlaneCount> m_Planes;
    std::array<End, 2> m_Ends;                   // the first one is cut by the first plane
    std::array<double, ePlaneCount> m_Places{};  // of the crossings: 0 at the first end, 1 at the second
    int m_FirstPlane = eNear;
    int m_LastPlane = eFar;
};

}  // namespace

// Clipping runs in double; only the finished points are narrowed to float.
std::vector<std::array<float, 3>> vVolClipInfiniteLine(const vCamera& camera, const Point& first,
                                                       const Point& second) {
    std::vector<std::array<float, 3>> points;
    for (const Point& point : LineClip(camera, first, second).GetVisiblePart()) {
        const ONK::vTVec3<float> converted(point);
        points.push_back({converted.x, converted.y, converted.z});
    }
    return points;
}
