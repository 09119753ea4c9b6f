/*
 * Copies the view, projection and combined matrices of the left and right cameras, but of the main
 * camera just the view matrix, number by number in the order in which the cameras store them.
 */
#include "Kiln/vSinglePassStereoCB.h"

#include <algorithm>

#include "Kiln/vCamera.h"

void vSinglePassStereoCB::Update(const vCamera& main, const vCamera& left, const vCamera& right) {
    const auto write = [](Matrix& out, const vCamera::Matrix& matrix) {
        std::copy_n(matrix.Data(), out.size(), out.begin());
    };
    write(m_LeftView, left.m_View);
    write(m_LeftProjection, left.m_Projection);
    write(m_LeftViewProjection, left.m_ViewProjection);
    write(m_RightView, right.m_View);
    write(m_RightProjection, right.m_Projection);
    write(m_RightViewProjection, right.m_ViewProjection);
    write(m_MainView, main.m_View);
}
