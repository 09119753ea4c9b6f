/*
 * Computes a ground plane from the bounds of a scene and checks that it lies under the box and
 * reaches around it, or that the sphere steps in for an empty box.
 */
#include <Arbor/KelRurPlaneEnvData.h>
#include <gtest/gtest.h>

#include <cmath>

TEST(KelRurPlaneEnvData, TheGroundLiesBelowTheSceneAndCoversIt) {
    // One normal isn't of unit length and one is zero, yet a unit normal must come out for both.
    const KelMathDirectionf normals[] = {{0, 0, 1}, {1, 0, 0}, {0, -2, 1}, {0, 0, 0}};
    for (const KelMathDirectionf& planeNormal : normals) {
        KelRurPlaneEnvExtendedData plane;
        plane.m_PlaneNormal = planeNormal;
        double box[6];
        plane.ComputeBoundingBox({-1, -2, -3}, {5, 2, 3}, {}, box);
        KelMathPoint origin;
        KelMathDirection n, u, v;
        float radius;
        plane.ComputePosition(box, origin, n, u, v, radius);
        EXPECT_NEAR(n.Length(), 1, 1e-12);
        EXPECT_NEAR((u.Cross(v) - n).Length(), 0, 1e-12);
        for (int corner = 0; corner < 8; ++corner) {
            // The bits of corner choose between minimum and maximum: 5 takes the maximum of x, the
            // minimum of y and the maximum of z, that is box[3], box[1] and box[5].
            const KelMathDirection offset(box[corner & 1 ? 3 : 0] - origin.x,
                                          box[corner & 2 ? 4 : 1] - origin.y,
                                          box[corner & 4 ? 5 : 2] - origin.z);
            EXPECT_GE(offset.Dot(n), -1e-9);
            EXPECT_LE(std::hypot(offset.Dot(u), offset.Dot(v)), radius + 1e-5);
        }
    }
}

TEST(KelRurPlaneEnvData, AnEmptySceneBoxGivesWayToTheSphere) {
    double box[6];
    KelRurPlaneEnvExtendedData().ComputeBoundingBox({}, {}, {{1, 2, 3}, 2}, box);
    const double expected[] = {-1, 0, 1, 3, 4, 5};
    EXPECT_TRUE(std::equal(box, box + 6, expected));
}
