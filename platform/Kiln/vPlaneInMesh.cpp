#include "Kiln/vPlaneInMesh.h"

#include <algorithm>
#include <cmath>

vPlaneInMesh::vPlaneInMesh(const vProgramMath::Float4& plane, const vCamera::Matrix& worldView)
    : m_Distance(plane[3]), m_DistanceSize(std::abs(plane[3])) {
    for (int row = 0; row < 3; ++row) {
        m_Distance += plane[row] * worldView[12 + row];
        m_DistanceSize += std::abs(plane[row] * worldView[12 + row]);
    }
    for (int axis = 0; axis < 3; ++axis) {
        for (int row = 0; row < 3; ++row) {
            m_Normal[axis] += plane[row] * worldView[4 * axis + row];
            m_NormalSize[axis] += std::abs(plane[row] * worldView[4 * axis + row]);
        }
    }
}

vPlaneInMesh::Reach vPlaneInMesh::GetReach(const vGraphicsMesh::Box& box) const {
    // What rounding may add up to, as a part of the numbers
    constexpr double kRounding = 1.0 / (1 << 20);
    double center = m_Distance;
    double half = 0;
    double size = m_DistanceSize;
    for (int axis = 0; axis < 3; ++axis) {
        center += m_Normal[axis] * (double{box.m_Least[axis]} + box.m_Greatest[axis]) / 2;
        half += std::abs(m_Normal[axis]) * (double{box.m_Greatest[axis]} - box.m_Least[axis]) / 2;
        size += m_NormalSize[axis] * std::max(std::abs(box.m_Least[axis]), std::abs(box.m_Greatest[axis]));
    }
    return {center - half, center + half, kRounding * size};
}

bool vPlaneInMesh::IsSame(const vPlaneInMesh& other, const vGraphicsMesh::Box& box, double tolerance) const {
    double difference = std::abs(m_Distance - other.m_Distance);
    for (size_t i = 0; i < m_Normal.size(); ++i) {
        difference += std::abs(m_Normal[i] - other.m_Normal[i]) *
                      std::max(std::abs(box.m_Least[i]), std::abs(box.m_Greatest[i]));
    }
    return difference <= tolerance;
}

bool vPlaneInMesh::IsSeenFromBehind(const std::array<Point, 3>& corners) const {
    const auto& [a, b, c] = corners;
    double cosine = 0;
    for (size_t i = 0; i < 3; ++i) {
        const size_t j = (i + 1) % 3;
        const size_t k = (i + 2) % 3;
        cosine += m_Normal[i] * ((double{b[j]} - a[j]) * (double{c[k]} - a[k]) -
                                 (double{b[k]} - a[k]) * (double{c[j]} - a[j]));
    }
    return cosine < 0;
}
