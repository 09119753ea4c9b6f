/*
 * Checks how the matrices of two camera states are combined into a transition, and what a
 * pass-through context offers before it has a frame. One camera serves for both states: it is
 * given new matrices between the two calls that fill the base and the latest set. The transition
 * is then derived from these sets and checked by multiplying it back.
 */
#include <Kiln/vCamera.h>
#include <Kiln/vPassThroughFactory.h>
#include <gtest/gtest.h>

TEST(vPassThroughContext, TransitionLeadsFromBaseToLatest) {
    using Matrix = vCamera::Matrix;
    const ONK::vRefPtr<vCamera> camera = vCamera::CreateInstance();
    vPassThroughContext::BaseToLatest view;
    // The two view rotations turn about different axes and do not commute, so a transition
    // multiplied in the wrong order fails.
    camera->SetViewAndProjMatrix(Matrix(0, 1, 0, 0, -1, 0, 0, 0, 0, 0, 1, 0, 1, 2, 3, 1),
                                 Matrix(2, 0, 0, 0, 0, 2, 0, 0, 0, 0, -3, -1, 0, 0, -4, 0));
    vPassThroughFactory::ConfigureMatrixSet(view.m_Base, *camera);
    camera->SetViewAndProjMatrix(Matrix(1, 0, 0, 0, 0, 0, 1, 0, 0, -1, 0, 0, 7, 8, 9, 1),
                                 Matrix(1, 0, 0, 0, 0, 1, 0, 0, 0, 0, -3, -1, 0, 0, -4, 0));
    vPassThroughFactory::ConfigureMatrixSet(view.m_Latest, *camera);
    // Needs both sets filled. The projection's x scale goes from 2 to 1, so the transition scales
    // it by 0.5.
    view.UpdateTransition();

    const auto expectProduct = [](const Matrix& a, const Matrix& b, const Matrix& expected) {
        Matrix product;
        Matrix::MultiplyAB(product, a, b);
        for (int i = 0; i < 16; ++i) {
            EXPECT_NEAR(product[i], expected[i], 1e-12) << i;
        }
    };
    expectProduct(view.m_Transition.m_View, view.m_Base.m_View, view.m_Latest.m_View);
    expectProduct(view.m_Transition.m_Projection, view.m_Base.m_Projection, view.m_Latest.m_Projection);
    expectProduct(view.m_Transition.m_View, view.m_Transition.m_InverseView, Matrix());
    expectProduct(view.m_Transition.m_Projection, view.m_Transition.m_InverseProjection, Matrix());
}

TEST(vPassThroughUnsafeContext, HasAnEmptySemanticContextWithoutFrame) {
    struct Context : vPassThroughUnsafeContext {
        using vPassThroughUnsafeContext::vPassThroughUnsafeContext;
        uint8_t Update() override { return 0; }
        uint32_t GetStereoLayout() override { return 0; }
    };
    Context context(2, 1);
    EXPECT_EQ(context.GetUnsafe(), &context);
    EXPECT_EQ(context.GetSemanticContext(0, 0, 0).m_Camera, nullptr);
}
