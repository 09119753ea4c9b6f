/*
 * Computes shadow cameras for directional, point and spot lights and checks which points of the
 * scene they see. A test sets up the fixture's light, main camera and parameters, calls Compute
 * and examines the camera it fills. The next Compute overwrites that camera, so results must be
 * read between calls.
 */
#include <Kiln/vCamera.h>
#include <Kiln/vLight.h>
#include <Kiln/vShadowCamera.h>
#include <gtest/gtest.h>

#include <cmath>
#include <cstdlib>

// The engine's record; shadow cameras only pass it on.
class vRenderingOptions {};

namespace {

using Vector = ONK::vTVec3<double>;

const float kWhite[3] = {1, 1, 1};

// Tests a point in clip space and against the culling planes and expects both to agree. Vectors
// are rows, so w comes from elements 3, 7, 11 and 15. Behind a perspective camera w is negative,
// and the point fails the limits.
bool Sees(const vCamera& camera, const Vector& point) {
    const vCamera::Matrix& m = camera.m_ViewProjection;
    const Vector clip = m.TransformPoint(point);
    const double w = point.x * m[3] + point.y * m[7] + point.z * m[11] + m[15];
    const double limit = w * (1 + 1e-9);
    const bool inClip = std::abs(clip.x) <= limit && std::abs(clip.y) <= limit && std::abs(clip.z) <= limit;
    bool inPlanes = true;
    for (const auto& plane : camera.GetFrustumForCulling().m_Planes) {
        inPlanes = inPlanes && plane.x * point.x + plane.y * point.y + plane.z * point.z + plane.w >= -1e-6;
    }
    EXPECT_EQ(inClip, inPlanes);
    return inClip;
}

class vShadowCameraTest : public testing::Test {
protected:
    vShadowCameraTest() {
        // From the origin along -z, a right angle wide, near 1, far 100
        const double nearPlane = 1, farPlane = 100;
        // Depth 1 gives z = 101/99 - 200/99 = -1 with w = 1, and depth 100 gives z = w = 100: the
        // two ends of clip space.
        m_Main->SetProjMatrix(vCamera::Matrix(1, 0, 0, 0, 0, 1, 0, 0, 0, 0,
                                              -(farPlane + nearPlane) / (farPlane - nearPlane), -1, 0, 0,
                                              -2 * farPlane * nearPlane / (farPlane - nearPlane), 0));
        m_Parameters.m_Center[2] = -50;
        m_Parameters.m_Radius = 60;
        m_Parameters.m_MapSize = 1024;
    }

    vShadowCamera::ShadowCameraInfo Compute() {
        vRenderingOptions options;
        return vShadowCamera::ComputeCamera(m_Light, *m_Main, options, m_Parameters, *m_Out);
    }

    vLight m_Light;
    ONK::vRefPtr<vCamera> m_Main = vCamera::CreateInstance();
    ONK::vRefPtr<vCamera> m_Out = vCamera::CreateInstance();
    vShadowCamera::ShadowParameters m_Parameters;
};

}  // namespace

TEST_F(vShadowCameraTest, DirectionalLightCoversTheScene) {
    const float direction[3] = {0, 3, 4};
    vLight::DirectionalLight(m_Light, direction, kWhite, 1, 1, 1, 0);
    const auto info = Compute();
    EXPECT_EQ(m_Out->m_ProjectionMode, 1);
    EXPECT_LT(info.m_Range[0], info.m_Range[1]);
    // The direction (0, 3, 4) has length 5 and the camera looks the opposite way, hence -3 / 5.
    EXPECT_NEAR(m_Out->GetDirection()[1], -0.6, 1e-6);
    for (const Vector& offset : {Vector(60, 0, 0), Vector(0, -60, 0), Vector(0, 0, 60), Vector(0, 36, 48)}) {
        EXPECT_TRUE(Sees(*m_Out, offset * 0.999 + Vector(0, 0, -50)));
    }
    EXPECT_FALSE(Sees(*m_Out, {70, 0, -50}));
}

TEST_F(vShadowCameraTest, CascadesCoverTheViewAndItsCasters) {
    const float up[3] = {0, 1, 0};
    vLight::DirectionalLight(m_Light, up, kWhite, 1, 3, 1, 0);
    m_Parameters.m_CascadeCount = 3;
    bool seen[100] = {};
    double formerWidth = 0;
    for (uint32_t cascade = 0; cascade < 3; ++cascade) {
        m_Parameters.m_CascadeIndex = cascade;
        Compute();
        for (int depth = 1; depth < 100; ++depth) {
            // A depth may be seen by any of the cascades, so a gap between two of them shows up in
            // the last loop.
            seen[depth] = seen[depth] || Sees(*m_Out, {0, 0, -double(depth)});
        }
        const double width = 1 / m_Out->m_Projection[0];
        EXPECT_GE(width, formerWidth);
        formerWidth = width;
        if (cascade == 0) {
            // At depth 10 the view reaches 10 up, so this point is outside it, but on the way to
            // the light overhead.
            EXPECT_TRUE(Sees(*m_Out, {0, 30, -10}));  // may cast a shadow into this part
            EXPECT_FALSE(Sees(*m_Out, {0, 0, -90}));
        }
    }
    for (int depth = 1; depth < 100; ++depth) {
        EXPECT_TRUE(seen[depth]) << depth;
    }
}

TEST_F(vShadowCameraTest, CascadesStayForAWhileAndMoveByWholeTexels) {
    const float up[3] = {0.2f, 1, 0.3f};
    vLight::DirectionalLight(m_Light, up, kWhite, 1, 3, 1, 0);
    m_Parameters.m_CascadeCount = 3;
    Vector former;
    int moves = 0;
    for (int i = 0; i < 100; ++i) {
        vCamera::Matrix view;
        view[12] = 0.2 * i;
        m_Main->SetViewMatrix(view);
        Compute();
        // Clip space is 2 wide, so half the map size, 512, turns its coordinates into texels. A
        // fixed point must then shift by whole texels, or shadow edges would shimmer.
        const Vector texel =
            m_Out->m_ViewProjection.TransformPoint({1, 2, -9}) * (m_Parameters.m_MapSize / 2.0);
        const Vector way = i != 0 ? texel - former : Vector();
        EXPECT_NEAR(way.x, std::round(way.x), 1e-6);
        EXPECT_NEAR(way.y, std::round(way.y), 1e-6);
        // The comparison is exact: a cascade that stays has to give the point the same coordinates
        // to the last bit.
        moves += way.Length() != 0;
        former = texel;
    }
    EXPECT_GT(moves, 0);
    EXPECT_LT(moves, 10);
}

TEST_F(vShadowCameraTest, CubeFacesShareOutAllDirections) {
    const double position[3] = {1, 2, -50};
    vLight::PointLight(m_Light, position, kWhite, 1, false, 1, 1);
    const Vector axes[6] = {{1, 0, 0}, {-1, 0, 0}, {0, 1, 0}, {0, -1, 0}, {0, 0, 1}, {0, 0, -1}};
    for (uint32_t face = 0; face < 6; ++face) {
        m_Parameters.m_FaceIndex = face;
        Compute();
        EXPECT_EQ(m_Out->m_ProjectionMode, 0);
        for (int axis = 0; axis < 6; ++axis) {
            // (2, 3, 4) takes the point off the axis but not out of its face: for -x the offset
            // from the light is (-18, 3, 4), still largest in x.
            const Vector point = Vector(1, 2, -50) + axes[axis] * 20 + Vector(2, 3, 4);
            EXPECT_EQ(Sees(*m_Out, point), axis == static_cast<int>(face)) << face << ' ' << axis;
        }
    }
}

TEST_F(vShadowCameraTest, SpotLightLooksAwayFromItsDirection) {
    const double position[3] = {0, 100, -50};
    const float direction[3] = {0, 1, 0};
    vLight::SpotLight(m_Light, position, direction, kWhite, 1, 0.5f, 1.0f, false, 1, 1);
    const auto info = Compute();
    // The light is 100 from the center of a sphere of radius 60, so the range has to cover 100 -
    // 60 = 40 to 160.
    EXPECT_LE(info.m_Range[0], 40);
    EXPECT_GE(info.m_Range[1], 160);
    // The cone opens 1 radian to each side. At distance 100 its edge is about 156 from the axis,
    // between the two points at 152 and 159.
    EXPECT_TRUE(Sees(*m_Out, {100 * std::tan(0.99), 0, -50}));
    EXPECT_FALSE(Sees(*m_Out, {100 * std::tan(1.01), 0, -50}));
}

TEST_F(vShadowCameraTest, DegenerateInputStaysFinite) {
    m_Parameters.m_Radius = 0;
    m_Parameters.m_CascadeCount = 4;
    // A matrix of zeros has no inverse and a sphere of radius 0 no size, so neither can be divided
    // by.
    m_Main->SetProjMatrix(vCamera::Matrix(0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0));
    for (const uint32_t kind : {0u, 1u, 2u}) {
        m_Light.m_Kind = kind;
        Compute();
        for (int i = 0; i < 16; ++i) {
            EXPECT_TRUE(std::isfinite(m_Out->m_ViewProjection[i]));
        }
    }
}
