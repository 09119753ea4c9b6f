/*
 * Sets view and projection matrices on a camera and checks what it derives from them.
 */
#include <Kiln/vCamera.h>
#include <gtest/gtest.h>

TEST(vCamera, KeepsDerivedMatricesInStep) {
    const ONK::vRefPtr<vCamera> camera = vCamera::CreateInstance();
    EXPECT_EQ(camera->m_ProjectionMode, 1);

    // Stands at (5, 6, 7) and looks along +x with z up.
    const vCamera::Matrix view(0, 0, -1, 0, -1, 0, 0, 0, 0, 1, 0, 0, 6, -7, 5, 1);
    // The -1 makes w = -z, a perspective, so the mode goes from 1 to 0.
    const vCamera::Matrix projection(1, 0, 0, 0, 0, 1, 0, 0, 0, 0, -3, -1, 0, 0, -4, 0);
    camera->SetViewMatrix(view);
    camera->SetProjMatrix(projection);
    EXPECT_DOUBLE_EQ(camera->GetPosition()[0], 5);
    EXPECT_DOUBLE_EQ(camera->GetPosition()[1], 6);
    EXPECT_DOUBLE_EQ(camera->GetPosition()[2], 7);
    EXPECT_DOUBLE_EQ(camera->GetDirection()[0], 1);
    EXPECT_EQ(camera->m_ProjectionMode, 0);
    vCamera::Matrix expected;
    vCamera::Matrix::MultiplyAB(expected, projection, view);
    EXPECT_EQ(camera->m_ViewProjection, expected);

    // A flat view has no inverse.
    double flat[16] = {};
    camera->SetViewMatrix(flat);
    // The position found from the last view with an inverse is kept.
    EXPECT_DOUBLE_EQ(camera->GetPosition()[0], 5);

    const ONK::vRefPtr<vCamera> copy = new vCamera(*camera);
    // The copy starts a count of its own, whatever the count of its source.
    EXPECT_EQ(copy->GetReferenceCount(), 1);
    EXPECT_EQ(copy->m_Projection, projection);
}
