#include "Kiln/vPassThroughContext.h"

#include "Kiln/vPassThroughFactory.h"

void vPassThroughContext::BaseToLatest::UpdateTransition() {
    using Matrix = MatrixSet::Matrix;
    MatrixSet& t = m_Transition;
    Matrix::MultiplyAB(t.m_View, m_Latest.m_View, m_Base.m_InverseView);
    Matrix::MultiplyAB(t.m_InverseView, m_Base.m_View, m_Latest.m_InverseView);
    Matrix::Transpose(t.m_TransposedInverseView, t.m_InverseView);
    Matrix::MultiplyAB(t.m_Projection, m_Latest.m_Projection, m_Base.m_InverseProjection);
    Matrix::MultiplyAB(t.m_InverseProjection, m_Base.m_Projection, m_Latest.m_InverseProjection);
    Matrix::Transpose(t.m_TransposedInverseProjection, t.m_InverseProjection);
}

vPassThroughContext::vPassThroughContext(std::uint32_t rootViews, std::uint32_t viewsPerPass)
    : m_RootViews(rootViews), m_ViewsPerPass(viewsPerPass) {}

vPassThroughContext::~vPassThroughContext() = default;

void vPassThroughContext::SetPreviousMatricesObject(vPassThroughPrevMatrices* matrices) {
    m_PreviousMatrices = ONK::vRefPtr<vPassThroughPrevMatrices>(matrices);
}
