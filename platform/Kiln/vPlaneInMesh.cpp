/*
 * Carries a plane into the space of a mesh and tells how points, triangles and the mesh's box lie
 * to it. The constructor computes normal, distance, range over the box and tolerance once; the
 * other methods only read them. Distances within the tolerance count as zero, so rounding does not
 * push points of the plane to one side.
 */
#include "Kiln/vPlaneInMesh.h"

#include <algorithm>
#include <cmath>

vPlaneInMesh::vPlaneInMesh(const vProgramMath::Float4& plane, const vCamera::Matrix& worldView,
                           const vGraphicsMesh::Box& box)
    : m_Distance(plane[3]) {
    constexpr double kRounding = 1.0 / (1 << 20);  // as a part of the numbers
    double size = std::abs(plane[3]);
    for (int row = 0; row < 3; ++row) {
        m_Distance += plane[row] * worldView[12 + row];
        size += std::abs(plane[row] * worldView[12 + row]);
    }
    double center = m_Distance;
    double half = 0;
    for (int axis = 0; axis < 3; ++axis) {
        const double least = box.m_Least[axis];
        const double greatest = box.m_Greatest[axis];
        m_Farthest[axis] = std::max(std::abs(least), std::abs(greatest));
        for (int row = 0; row < 3; ++row) {
            m_Normal[axis] += plane[row] * worldView[4 * axis + row];
            size += std::abs(plane[row] * worldView[4 * axis + row]) * m_Farthest[axis];
        }
        // With normal (1, 0, 0), distance 2 and a box from x -1 to 3, the centre is 3 and the half
        // 2, so distances run from 1 to 5.
        center += m_Normal[axis] * (least + greatest) / 2;
        half += std::abs(m_Normal[axis]) * (greatest - least) / 2;
    }
    m_Least = center - half;
    m_Greatest = center + half;
    // Summed magnitudes do not cancel as the terms themselves may, so the tolerance follows the
    // size of the numbers: 1024 gives about 0.001.
    m_Tolerance = kRounding * size;
}

vPlaneInMesh::Side vPlaneInMesh::GetSide(const Point& point) const {
    const double distance = GetDistance({point[0], point[1], point[2]});
    return distance > 0 ? Side::Before : distance < 0 ? Side::Behind : Side::In;
}

double vPlaneInMesh::GetDistance(const std::array<double, 3>& place) const {
    const double distance =
        m_Distance + m_Normal[0] * place[0] + m_Normal[1] * place[1] + m_Normal[2] * place[2];
    return std::abs(distance) > m_Tolerance ? distance : 0;
}

bool vPlaneInMesh::IsSeenFromBehind(const vGraphicsMesh::Corners& triangle) const {
    const auto& [a, b, c] = triangle;
    double cosine = 0;
    for (size_t i = 0; i < 3; ++i) {
        const size_t j = (i + 1) % 3;
        const size_t k = (i + 2) % 3;
        // The normal times the cross product of two edges. Only the sign counts, so no length is
        // needed; an edge-on triangle gives 0 and is not behind.
        cosine += m_Normal[i] * ((double{b[j]} - a[j]) * (double{c[k]} - a[k]) -
                                 (double{b[k]} - a[k]) * (double{c[j]} - a[j]));
    }
    return cosine < 0;
}

bool vPlaneInMesh::IsSame(const vPlaneInMesh& other) const {
    double difference = std::abs(m_Distance - other.m_Distance);
    for (size_t i = 0; i < m_Normal.size(); ++i) {
        // Weighted by the box's farthest coordinate, the sum bounds how far both distances can
        // differ inside it.
        difference += std::abs(m_Normal[i] - other.m_Normal[i]) * m_Farthest[i];
    }
    // Seen from another distance, more or less lies in the plane.
    return difference <= m_Tolerance && m_Tolerance < 2 * other.m_Tolerance &&
           other.m_Tolerance < 2 * m_Tolerance;
}

std::array<double, 4> vPlaneInMesh::GetPlaceInBox() const {
    const double length = _GetLength();
    return {m_Normal[0] / length, m_Normal[1] / length, m_Normal[2] / length,
            (m_Greatest + m_Least) / (m_Greatest - m_Least)};
}
