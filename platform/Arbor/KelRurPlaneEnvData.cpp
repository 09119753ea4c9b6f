/*
 * Places a ground plane relative to the scene. ComputeBoundingBox gives six numbers, minimum
 * before maximum, which ComputePosition expects in that order to derive the frame, the origin and
 * the radius.
 */
#include <Arbor/KelRurPlaneEnvData.h>

#include <algorithm>
#include <cmath>

void KelRurPlaneEnvExtendedData::ComputeBoundingBox(const KelMathPoint& sceneMinimum,
                                                    const KelMathPoint& sceneMaximum,
                                                    const Kel3DBoundingSphere& sceneSphere,
                                                    double box[6]) const {
    KelMathPoint minimum = sceneMinimum;
    KelMathPoint maximum = sceneMaximum;
    // A single point counts as empty, a flat box doesn't.
    const bool filled =
        minimum.x <= maximum.x && minimum.y <= maximum.y && minimum.z <= maximum.z && !(minimum == maximum);
    if (!filled) {
        const double radius = sceneSphere.GetRadius();
        minimum = sceneSphere.GetCenter() - KelMathPoint(radius, radius, radius);
        maximum = sceneSphere.GetCenter() + KelMathPoint(radius, radius, radius);
    }
    const double values[] = {minimum.x, minimum.y, minimum.z, maximum.x, maximum.y, maximum.z};
    std::copy(std::begin(values), std::end(values), box);
}

void KelRurPlaneEnvExtendedData::ComputePosition(const double box[6], KelMathPoint& origin,
                                                 KelMathDirection& normal, KelMathDirection& u,
                                                 KelMathDirection& v, float& radius) const {
    normal = KelMathDirection(m_PlaneNormal);
    normal.Normalize();
    if (normal.Length() == 0) {
        normal = {0, 0, 1};
    }
    u = {m_Orientation[0], m_Orientation[1], m_Orientation[2]};
    // Takes away the part along the normal, so that u lies in the plane.
    u = u - normal * u.Dot(normal);
    // Nothing is left when the orientation is zero or parallel to the normal. The substitute axis
    // must not be nearly parallel itself, hence the limit of 0.9: normal (0, 0, 1) gives u = (1,
    // 0, 0) and v = (0, 1, 0).
    if (u.Length() < 1e-6) {
        const KelMathDirection axis =
            std::abs(normal.x) < 0.9 ? KelMathDirection(1, 0, 0) : KelMathDirection(0, 1, 0);
        u = axis - normal * axis.Dot(normal);
    }
    u.Normalize();
    v = normal.Cross(u);

    const KelMathDirection center((box[0] + box[3]) / 2, (box[1] + box[4]) / 2, (box[2] + box[5]) / 2);
    const KelMathDirection half((box[3] - box[0]) / 2, (box[4] - box[1]) / 2, (box[5] - box[2]) / 2);
    if (m_PlacementMode < 4) {
        // Half the box's extent along the normal. With normal (0, 0, 1), center z 5 and half
        // height 1, the plane touches the box at z 4.
        const double depth =
            std::abs(normal.x) * half.x + std::abs(normal.y) * half.y + std::abs(normal.z) * half.z;
        origin = KelMathPoint(center - normal * depth);
    } else {
        origin = m_PlaneOrigin;
    }
    const KelMathDirection offset = center - KelMathDirection(origin);
    // In-plane distance to the center plus half the box's diagonal. Below the scene the distance
    // is 0, so half sizes 2, 3 and 6 give 7.
    radius = static_cast<float>(std::hypot(offset.Dot(u), offset.Dot(v)) + half.Length());
}
