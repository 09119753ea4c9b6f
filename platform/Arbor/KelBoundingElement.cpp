/*
 * Moves and merges bounding volumes. Merging with += first sorts out empty and unbounded operands
 * by their state, and only then calculates with centres, radii or limits. GetMoved scales a
 * sphere's radius by KelGetLargestStretch, so that the result still encloses everything under a
 * skewed matrix.
 */
#include <Arbor/KelBoundingElement.h>
#include <Arbor/KelProjection.h>

#include <algorithm>
#include <cmath>

// The root of the largest sum in a row of the matrix times its transpose: exact for axes at right angles.
double KelGetLargestStretch(const double* matrix) {
    // Only the first three values of the first three rows count; the rest of the matrix doesn't
    // lengthen directions. For the axes (1,0,0), (1,1,0) and (0,0,1) the sums are 2, 3 and 1,
    // which gives 1.73; the longest axis has just 1.41, too little for the true 1.62.
    const auto multiplyAxes = [matrix](int a, int b) {
        const double* const v = matrix + a * 4;
        const double* const w = matrix + b * 4;
        return std::abs(v[0] * w[0] + v[1] * w[1] + v[2] * w[2]);
    };
    const double xy = multiplyAxes(0, 1);
    const double xz = multiplyAxes(0, 2);
    const double yz = multiplyAxes(1, 2);
    return std::sqrt(
        std::max({multiplyAxes(0, 0) + xy + xz, multiplyAxes(1, 1) + xy + yz, multiplyAxes(2, 2) + xz + yz}));
}

Kel3DBoundingSphere Kel3DBoundingSphere::GetMoved(const Kel4x4Matrix& matrix) const {
    if (!IsFinite()) {
        return *this;
    }
    double values[16];
    matrix.GetMatrix(values);
    Kel3DBoundingSphere moved(KelProjection::Transform(matrix, m_Center),
                              static_cast<float>(m_Radius * KelGetLargestStretch(values)));
    // The constructor leaves this size at 0.
    moved.m_RadiusMM = m_RadiusMM;
    return moved;
}

Kel3DBoundingSphere& Kel3DBoundingSphere::operator+=(const Kel3DBoundingSphere& other) {
    if (other.IsEmpty()) {
        return *this;
    }
    // An empty sphere isn't finite either, so it takes over the other one here.
    if (!IsFinite() || !other.IsFinite()) {
        // The wider state wins: everything and infinity enclose what is finite.
        if (IsEmpty() || (other.m_State & kStateBits) > (m_State & kStateBits)) {
            *this = other;
        }
        return *this;
    }
    // Done before the tests below, so that a sphere that lies inside still passes on its size.
    const float radiusMM = m_RadiusMM = std::max(m_RadiusMM, other.m_RadiusMM);
    const KelMathPoint way = other.m_Center - m_Center;
    const double distance = way.Length();
    if (distance + other.m_Radius <= m_Radius) {
        return *this;
    }
    if (distance + m_Radius <= other.m_Radius) {
        *this = other;
        m_RadiusMM = radiusMM;
        return *this;
    }
    // Two spheres of radius 1 at distance 4 give radius 3, and the centre moves by 2. The distance
    // can't be 0 here: one of the tests above would have returned.
    const double radius = (distance + m_Radius + other.m_Radius) / 2;
    m_Center = m_Center + way * ((radius - m_Radius) / distance);
    m_Radius = static_cast<float>(radius);
    return *this;
}

Kel2DBoundingBox& Kel2DBoundingBox::operator+=(const Kel2DBoundingBox& other) {
    if (other.IsEmpty()) {
        return *this;
    }
    // The limits of an empty box are 0 and would pull the result to the origin.
    if (IsEmpty()) {
        return *this = other;
    }
    m_State = std::max(m_State & kStateBits, other.m_State & kStateBits);
    m_XMin = std::min(m_XMin, other.m_XMin);
    m_XMax = std::max(m_XMax, other.m_XMax);
    m_YMin = std::min(m_YMin, other.m_YMin);
    m_YMax = std::max(m_YMax, other.m_YMax);
    m_SizeMM = std::max(m_SizeMM, other.m_SizeMM);
    return *this;
}
