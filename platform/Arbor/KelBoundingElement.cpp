#include <Arbor/KelBoundingElement.h>

#include <algorithm>

Kel3DBoundingSphere& Kel3DBoundingSphere::operator+=(const Kel3DBoundingSphere& other) {
    if (other.IsEmpty()) {
        return *this;
    }
    if (!IsFinite() || !other.IsFinite()) {
        // The wider state wins: everything and infinity enclose what is finite.
        if (IsEmpty() || (other.m_State & kStateBits) > (m_State & kStateBits)) {
            *this = other;
        }
        return *this;
    }
    const KelMathPoint way = other.m_Center - m_Center;
    const double distance = way.Length();
    if (distance + other.m_Radius <= m_Radius) {
        return *this;
    }
    if (distance + m_Radius <= other.m_Radius) {
        return *this = other;
    }
    const double radius = (distance + m_Radius + other.m_Radius) / 2;
    m_Center = m_Center + way * ((radius - m_Radius) / distance);
    m_Radius = static_cast<float>(radius);
    return *this;
}

Kel2DBoundingBox& Kel2DBoundingBox::operator+=(const Kel2DBoundingBox& other) {
    if (other.IsEmpty()) {
        return *this;
    }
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
