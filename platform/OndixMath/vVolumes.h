#pragma once
#include <OndixMath/vTVec.h>

namespace ONK {

// Axis-aligned box given by its centre and half its size.
class vBoxVolume {
public:
    constexpr vBoxVolume() = default;
    constexpr vBoxVolume(const vTVec3<float>& center, const vTVec3<float>& halfSize)
        : m_Center(center), m_HalfSize(halfSize) {}

    constexpr const vTVec3<float>& GetCenter() const { return m_Center; }
    constexpr const vTVec3<float>& GetHalfSize() const { return m_HalfSize; }
    constexpr bool operator==(const vBoxVolume&) const = default;

private:
    vTVec3<float> m_Center;
    vTVec3<float> m_HalfSize;
};

// Six planes {nx, ny, nz, d} in the order near, far, left, right, bottom, top. A point P is inside when
// n.P + d >= 0 for all of them. The near plane's normal is the viewing axis.
template <typename T>
struct vTFrustum {
    vTVec4<T> m_Planes[6];

    constexpr vTVec4<T>& operator[](int i) { return m_Planes[i]; }
    constexpr const vTVec4<T>& operator[](int i) const { return m_Planes[i]; }
    constexpr bool operator==(const vTFrustum&) const = default;
};

}  // namespace ONK
