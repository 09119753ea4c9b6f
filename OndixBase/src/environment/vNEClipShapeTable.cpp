/*
 * Keeps planes and spheres in one vector per set and reads them back by id. Both kinds go through
 * the same two helpers and differ only in the map, the precision of comparison and the filler. The
 * references that the getters return point into those vectors, so a later add to the same set can
 * invalidate them.
 */
#include "environment/vNEClipShapeTable.h"

#include <OndixMath/vTConstants.h>

#include <algorithm>
#include <cmath>

namespace {

using vShape = vNEClipShapeTable::vShape;

const vShape s_DefaultPlane(ONK::vTVec4<float>::kAxis0);
constexpr vShape s_DefaultSphere;

// T is the precision in which the shapes are given, and so compared.
template <typename T>
bool AreEqual(const vShape& a, const vShape& b) {
    for (int i = 0; i < 4; ++i) {
        // The negated comparison makes a NaN component count as different.
        if (!(std::abs(static_cast<T>(a[i]) - static_cast<T>(b[i])) <= ONK::vTConstants<T>::kEpsilon)) {
            return false;
        }
    }
    return true;
}

template <typename T>
uint32_t FindOrAdd(vNEClipShapeTable::vShapeSets& sets, uint32_t id, const vShape& shape,
                   const vShape& filler) {
    const uint32_t set = id >> 16;
    std::vector<vShape>& shapes = sets[set];
    if (set == 0) {
        const auto found = std::find_if(shapes.begin(), shapes.end(),
                                        [&](const vShape& known) { return AreEqual<T>(known, shape); });
        // Taken before push_back, which may invalidate the iterator. When nothing was found, this
        // is the old size, and so the index of the shape appended next.
        const auto position = static_cast<uint32_t>(found - shapes.begin());
        if (found == shapes.end()) {
            shapes.push_back(shape);
        }
        return position;
    }
    const uint32_t entry = id & 0xFFFF;
    if (entry >= shapes.size()) {
        // The id 0x00020003 means entry 3 of set 2: an empty set grows to four shapes, of which 0
        // to 2 hold the filler until their own ids arrive.
        shapes.resize(entry + 1, filler);
    }
    shapes[entry] = shape;
    return id;
}

const vShape& Get(const vNEClipShapeTable::vShapeSets& sets, uint32_t id, const vShape& missing) {
    const auto set = sets.find(id >> 16);
    const uint32_t entry = id & 0xFFFF;
    return set != sets.end() && entry < set->second.size() ? set->second[entry] : missing;
}

}  // namespace

uint32_t vNEClipShapeTable::FindOrAddPlane(uint32_t id, const float plane[4]) {
    return FindOrAdd<float>(m_ClipPlaneSets, id, {plane[0], plane[1], plane[2], plane[3]}, s_DefaultPlane);
}

uint32_t vNEClipShapeTable::FindOrAddSphere(uint32_t id, const double center[3], double radius) {
    return FindOrAdd<double>(m_ClipSphereSets, id, {center[0], center[1], center[2], radius},
                             s_DefaultSphere);
}

const vShape& vNEClipShapeTable::GetPlane(uint32_t id) const {
    return Get(m_ClipPlaneSets, id, s_DefaultPlane);
}

const vShape& vNEClipShapeTable::GetSphere(uint32_t id) const {
    return Get(m_ClipSphereSets, id, s_DefaultSphere);
}
