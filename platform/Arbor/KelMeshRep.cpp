#include <Arbor/KelMeshRep.h>

#include <algorithm>
#include <cmath>
#include <limits>

namespace {

Kel3DBoundingSphere MakeSphere(const float* positions, uint32_t count) {
    float low[3], high[3];
    std::copy_n(positions, 3, low);
    std::copy_n(positions, 3, high);
    for (uint32_t i = 3; i < count * 3; ++i) {
        low[i % 3] = std::min(low[i % 3], positions[i]);
        high[i % 3] = std::max(high[i % 3], positions[i]);
    }
    double center[3];
    std::transform(low, low + 3, high, center, [](double a, double b) { return (a + b) / 2; });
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
    return {{center[0], center[1], center[2]}, radius};
}

}  // namespace

const Kel3DBoundingSphere& KelMeshRep::GetOwnBoundingSphere() const {
    if (!m_BoundingSphere.IsEmpty()) {
        return m_BoundingSphere;
    }
    // The engine may have freed them since.
    const float* const positions = m_Vertices.Get(KelVizVertexBuffer::ePositions);
    const uint32_t count = m_Vertices.GetCount(KelVizVertexBuffer::ePositions);
    if (count != 0 && positions != m_SpherePositions) {
        m_SpherePositions = positions;
        m_PositionSphere = MakeSphere(positions, count);
    }
    return m_PositionSphere;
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
