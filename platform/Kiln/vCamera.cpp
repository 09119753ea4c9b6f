/*
 * Keeps what is derived from a camera's matrices in step with them. A new view gives the inverse
 * view and the direction, a new projection gives the projection mode, and both rebuild the
 * view-projection.
 */
#include "Kiln/vCamera.h"

void vCamera::SetViewMatrix(const double* view) {
    m_View = Matrix(view);
    _UpdateView();
}

void vCamera::SetProjMatrix(const double* projection) {
    m_Projection = Matrix(projection);
    _UpdateProjection();
}

void vCamera::SetViewAndProjMatrix(const double* view, const double* projection) {
    m_View = Matrix(view);
    m_Projection = Matrix(projection);
    _UpdateView();
    _UpdateProjection();
}

void vCamera::SetFrustumForCulling(const double planes[6][4]) {
    for (int i = 0; i < 6; ++i) {
        m_Frustum[i] = {planes[i][0], planes[i][1], planes[i][2], planes[i][3]};
    }
}

void vCamera::_UpdateView() {
    // A view that can't be inverted is no view: position and direction stay at the last good one.
    Matrix::Invert(m_InverseView, m_View);
    const Matrix& inverse = m_InverseView;
    // The third axis of the inverse view points backwards in world space, so its negative is where
    // the camera looks.
    ONK::vTVec3<double> direction(-inverse[8], -inverse[9], -inverse[10]);
    if (const double length = direction.Length(); length > 0) {
        direction = direction * (1 / length);
    }
    m_Direction[0] = direction.x;
    m_Direction[1] = direction.y;
    m_Direction[2] = direction.z;
    Matrix::MultiplyAB(m_ViewProjection, m_Projection, m_View);
}

void vCamera::_UpdateProjection() {
    // Element 11 carries depth into w. When it is 0, there is no perspective division by distance.
    m_ProjectionMode = m_Projection[11] == 0 ? 1 : 0;
    Matrix::MultiplyAB(m_ViewProjection, m_Projection, m_View);
}
