/*
 * Measures a mesh rep and sums up its state: box and sphere of the positions, distance from the
 * eye, a version number, and the index parts of a primitive kind. Box and sphere are kept in
 * mutable members under the version of the vertices, so a query measures anew only after these
 * have changed. The sphere is built around the middle of the box, so the box has to come first.
 * The distance rests on the box and falls back to 0 where the box can't stand for what is drawn.
 */
#include <Arbor/KelMeshRep.h>

#include <algorithm>
#include <cmath>
#include <limits>

namespace {

// Missing data has no place: NaN, infinity, or a fill value such as 1e20, whose square is infinite.
template <class Function>
void ForEachPlace(const float* positions, uint32_t count, const Function& function) {
    for (const float* p = positions; p != positions + size_t{count} * 3; p += 3) {
        // The sum has to stay in float: 1e20 squared is 1e40, beyond the largest float of about
        // 3.4e38. In double it would be finite and the fill value would stretch the box.
        if (std::isfinite(p[0] * p[0] + p[1] * p[1] + p[2] * p[2])) {
            function(p);
        }
    }
}

KelAABox MakeBox(const float* positions, uint32_t count) {
    constexpr float kFar = std::numeric_limits<float>::max();
    float low[] = {kFar, kFar, kFar};
    float high[] = {-kFar, -kFar, -kFar};
    ForEachPlace(positions, count, [&](const float* position) {
        for (uint32_t axis = 0; axis < 3; ++axis) {
            low[axis] = std::min(low[axis], position[axis]);
            high[axis] = std::max(high[axis], position[axis]);
        }
    });
    // Still crossed, so no place was found. One axis is enough to test, since each place sets all
    // three.
    if (low[0] > high[0]) {
        return {};
    }
    const KelMathPoint first(low[0], low[1], low[2]);
    const KelMathPoint last(high[0], high[1], high[2]);
    return {(first + last) * 0.5, (last - first) * 0.5};
}

Kel3DBoundingSphere MakeSphere(const KelMathPoint& middle, const float* positions, uint32_t count) {
    const double center[] = {middle.x, middle.y, middle.z};
    double farthest = -1;
    ForEachPlace(positions, count, [&](const float* position) {
        double square = 0;
        for (uint32_t axis = 0; axis < 3; ++axis) {
            const double way = position[axis] - center[axis];
            square += way * way;
        }
        farthest = std::max(farthest, square);
    });
    // The start value of -1 tells "no place" from a single vertex, whose distance to the middle is
    // 0.
    if (farthest < 0) {
        return {};
    }
    // Rounded up, so that no vertex is left out.
    const float radius =
        std::nextafter(static_cast<float>(std::sqrt(farthest)), std::numeric_limits<float>::max());
    return {middle, radius};
}

}  // namespace

void KelMeshRep::_MeasurePositions() const {
    // The engine may have freed them since.
    const uint32_t count = m_Vertices.GetCount(KelVizVertexBuffer::ePositions);
    // With no positions left the last box and sphere stay as they are, so the bounds outlive the
    // freed data.
    if (count != 0 && m_BoundsVersion != m_Vertices.GetVersion()) {
        m_BoundsVersion = m_Vertices.GetVersion();
        const float* const positions = m_Vertices.Get(KelVizVertexBuffer::ePositions);
        m_PositionBox = MakeBox(positions, count);
        m_PositionSphere = MakeSphere(m_PositionBox.GetCenter(), positions, count);
    }
}

const Kel3DBoundingSphere& KelMeshRep::GetOwnBoundingSphere() const {
    if (!m_BoundingSphere.IsEmpty()) {
        return m_BoundingSphere;
    }
    _MeasurePositions();
    return m_PositionSphere;
}

double KelMeshRep::GetOwnDistance(const Kel4x4Matrix& toView) const {
    // Needed although GetOwnBoundingSphere measures too: that one returns early when the host has
    // set a sphere, and the box would be out of date.
    _MeasurePositions();
    // A host whose sphere reaches farther draws more than the vertices, or elsewhere.
    constexpr double kSameSize = 1.1;
    const KelMathPoint& half = m_PositionBox.GetHalfSize();
    const Kel3DBoundingSphere& sphere = GetOwnBoundingSphere();
    const double reach = (sphere.GetCenter() - m_PositionBox.GetCenter()).Length() + sphere.GetRadius();
    constexpr double kFlat = 1e-30;  // has no inverse
    // For a half size of (1, 1, 1) the length is 1.73, so a reach above 1.91 answers 0. The
    // negated comparison also catches a determinant that is NaN.
    if (reach > half.Length() * kSameSize || !(std::abs(toView.GetDeterminant()) > kFlat)) {
        return 0;
    }
    double m[16];
    toView.GetInverse().GetMatrix(m);
    // The translation of the inverse is the origin of the view, the eye, in the rep's own space.
    const KelMathPoint way = KelMathPoint(m[12], m[13], m[14]) - m_PositionBox.GetCenter();
    // Turns a distance along an axis of the rep into view units. When toView scales by 2, the
    // inverse holds 0.5, and 3 units beyond the box become 3 / 0.5 = 6.
    const auto getDistance = [&m](int axis, double beyond) {
        return beyond / std::hypot(m[axis], m[4 + axis], m[8 + axis]);
    };
    // Beyond a face the value is positive, between two opposite faces negative; the 0 holds inside
    // the box. Off an edge or a corner the largest of the three is less than the true distance, so
    // the result doesn't overestimate it.
    return std::max({getDistance(0, std::abs(way.x) - half.x), getDistance(1, std::abs(way.y) - half.y),
                     getDistance(2, std::abs(way.z) - half.z), 0.0});
}

uint64_t KelMeshRep::GetVersion() const {
    constexpr uint64_t kFactor = 0x9E3779B97F4A7C15;  // spreads the numbers, so that sums differ
    uint64_t version = m_Vertices.GetVersion();
    // Multiplying before adding makes the order count, so swapping two parts changes the result.
    // Overflow just wraps, as the type is unsigned.
    const auto add = [&](uint64_t number) { version = version * kFactor + number; };
    const auto addAll = [&](const auto& parts) {
        add(parts.size());  // a strip may become a fan
        for (const auto& part : parts) {
            add(part.GetVersion());
        }
    };
    for (const KelMeshIndices* const indices : {&m_Triangles, &m_Edges, &m_Lines, &m_Markers}) {
        add(indices->GetVersion());
    }
    addAll(m_Strips);
    addAll(m_Fans);
    addAll(m_Vertices.m_CoordinateSets);
    return version;
}

// The pointers lead into the rep's own members, so they hold only until the rep ends or its strips
// or fans are changed. Empty parts are included; the triangles come first even without any.
std::vector<const KelMeshIndices*> KelMeshRep::GetIndices(vIDrawInfoStream::PrimitiveKind kind) const {
    switch (kind) {
        case vIDrawInfoStream::eFaces: {
            std::vector<const KelMeshIndices*> parts{&m_Triangles};
            for (const KelMeshIndices& strip : m_Strips) {
                parts.push_back(&strip);
            }
            for (const KelMeshIndices& fan : m_Fans) {
                parts.push_back(&fan);
            }
            return parts;
        }
        case vIDrawInfoStream::eLines:
            return {&m_Lines};
        case vIDrawInfoStream::eEdges:
            return {&m_Edges};
        case vIDrawInfoStream::eMarkers:
            return {&m_Markers};
        case vIDrawInfoStream::eNoPrimitive:
            break;
    }
    return {};
}
