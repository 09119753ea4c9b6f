#include <Arbor/KelMeshRep.h>

#include <algorithm>
#include <cmath>
#include <limits>

namespace {

KelAABox MakeBox(const float* positions, uint32_t count) {
    float low[3], high[3];
    std::copy_n(positions, 3, low);
    std::copy_n(positions, 3, high);
    for (uint32_t i = 3; i < count * 3; ++i) {
        low[i % 3] = std::min(low[i % 3], positions[i]);
        high[i % 3] = std::max(high[i % 3], positions[i]);
    }
    const KelMathPoint first(low[0], low[1], low[2]);
    const KelMathPoint last(high[0], high[1], high[2]);
    return {(first + last) * 0.5, (last - first) * 0.5};
}

Kel3DBoundingSphere MakeSphere(const KelMathPoint& middle, const float* positions, uint32_t count) {
    const double center[] = {middle.x, middle.y, middle.z};
    double farthest = 0;
    for (uint32_t i = 0; i < count; ++i) {
        double square = 0;
        for (uint32_t axis = 0; axis < 3; ++axis) {
            const double way = positions[i * 3 + axis] - center[axis];
            square += way * way;
        }
        farthest = std::max(farthest, square);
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
    _MeasurePositions();
    // A host whose sphere reaches farther draws more than the vertices, or elsewhere.
    constexpr double kSameSize = 1.1;
    const KelMathPoint& half = m_PositionBox.GetHalfSize();
    const Kel3DBoundingSphere& sphere = GetOwnBoundingSphere();
    const double reach = (sphere.GetCenter() - m_PositionBox.GetCenter()).Length() + sphere.GetRadius();
    constexpr double kFlat = 1e-30;  // has no inverse
    if (reach > half.Length() * kSameSize || !(std::abs(toView.GetDeterminant()) > kFlat)) {
        return 0;
    }
    double m[16];
    toView.GetInverse().GetMatrix(m);
    const KelMathPoint way = KelMathPoint(m[12], m[13], m[14]) - m_PositionBox.GetCenter();
    const auto getDistance = [&m](int axis, double beyond) {
        return beyond / std::hypot(m[axis], m[4 + axis], m[8 + axis]);
    };
    return std::max({getDistance(0, std::abs(way.x) - half.x), getDistance(1, std::abs(way.y) - half.y),
                     getDistance(2, std::abs(way.z) - half.z), 0.0});
}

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
