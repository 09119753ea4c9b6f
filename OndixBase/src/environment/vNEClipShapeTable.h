#pragma once
#include <OndixMath/vTVec.h>

#include <cstdint>
#include <map>
#include <vector>

#include "environment/vNEClipMatrixSet.h"

// The clipping shapes that a frame's materials refer to. Planes and spheres have 32-bit ids: the high half
// names a set, the low half the entry in it. Set 0 holds unnamed shapes, shared by equal values; the others
// are collections of the host. Part of a viewpoint's render data.
class vNEClipShapeTable {
public:
    using vShape = ONK::vTVec4<double>;  // plane (a, b, c, d), or centre and radius of a sphere
    using vShapeSets = std::map<uint32_t, std::vector<vShape>>;

    // Gives the shape's id. In set 0 an equal shape is looked up first; in other sets the shape takes the
    // place that the id names.
    uint32_t FindOrAddPlane(uint32_t id, const float plane[4]);
    uint32_t FindOrAddSphere(uint32_t id, const double center[3], double radius);
    void ClearPlanes() { m_ClipPlaneSets.clear(); }
    void ClearSpheres() { m_ClipSphereSets.clear(); }

    // (1, 0, 0, 0) for an unknown id.
    const vShape& GetPlane(uint32_t id) const;
    // Zeros for an unknown id.
    const vShape& GetSphere(uint32_t id) const;

    vNEClipMatrixSet m_ClipVolumeMatrices;
    vShapeSets m_ClipPlaneSets;
    vShapeSets m_ClipSphereSets;
};
