#pragma once
#include <array>

class vCamera;

// Constant buffer of the passes that draw both eyes at once: seven matrices, zero until the first update.
struct vSinglePassStereoCB {
    using Matrix = std::array<double, 16>;

    void Update(const vCamera& main, const vCamera& left, const vCamera& right);

    Matrix m_LeftView{};
    Matrix m_LeftProjection{};
    Matrix m_LeftViewProjection{};
    Matrix m_RightView{};
    Matrix m_RightProjection{};
    Matrix m_RightViewProjection{};
    Matrix m_MainView{};
};

static_assert(sizeof(vSinglePassStereoCB) == 896);
