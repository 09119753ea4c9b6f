/*
 * Computes the matrices that lead from a base camera to its latest state, and keeps one semantic
 * context per camera for the frame being drawn. _SetFrame replaces the frame's data under the
 * mutex, and GetSemanticContext makes the cameras' contexts from it when they are asked for.
 */
#include "Kiln/vPassThroughContext.h"

#include "Kiln/vPassThroughFactory.h"

void vPassThroughContext::BaseToLatest::UpdateTransition() {
    using Matrix = MatrixSet::Matrix;
    MatrixSet& t = m_Transition;
    // Back from the base's eye to the world, then into the latest eye. If the views shift by -5
    // and -7 along one axis, this shifts by -2.
    Matrix::MultiplyAB(t.m_View, m_Latest.m_View, m_Base.m_InverseView);
    // The inverse of a product is the product of the inverses in reverse order, so no matrix is
    // inverted here; the inverses in both sets must be up to date.
    Matrix::MultiplyAB(t.m_InverseView, m_Base.m_View, m_Latest.m_InverseView);
    Matrix::Transpose(t.m_TransposedInverseView, t.m_InverseView);
    Matrix::MultiplyAB(t.m_Projection, m_Latest.m_Projection, m_Base.m_InverseProjection);
    Matrix::MultiplyAB(t.m_InverseProjection, m_Base.m_Projection, m_Latest.m_InverseProjection);
    Matrix::Transpose(t.m_TransposedInverseProjection, t.m_InverseProjection);
}

vPassThroughContext::vPassThroughContext(uint32_t rootViews, uint32_t viewsPerPass)
    : m_RootViews(rootViews), m_ViewsPerPass(viewsPerPass) {}

vPassThroughContext::~vPassThroughContext() = default;

void vPassThroughContext::SetPreviousMatricesObject(vPassThroughPrevMatrices* matrices) {
    m_PreviousMatrices = ONK::vRefPtr<vPassThroughPrevMatrices>(matrices);
}

const vSemanticContext& vPassThroughUnsafeContext::GetSemanticContext(uint32_t view, uint8_t, int32_t) {
    static const vSemanticContext& s_Empty = *new vSemanticContext;
    const std::lock_guard lock(m_Mutex);
    if (view >= m_Views.size()) {
        return s_Empty;
    }
    ONK::vRefPtr<vSemanticContext>& context = m_Views[view];
    if (!context) {
        context = new vSemanticContext(*m_Semantics);
        context->m_Camera = m_Semantics->m_MainCameras[view];
    }
    return *context;
}

void vPassThroughUnsafeContext::_SetFrame(std::shared_ptr<void> pushContext,
                                          ONK::vRefPtr<vSemanticContext> semantics) {
    // The former contexts end before the push context that they point into.
    std::shared_ptr<void> former;
    // Declared after the former push context, so the lock is released first and that context ends
    // outside it.
    const std::lock_guard lock(m_Mutex);
    former = std::exchange(m_PushContext, std::move(pushContext));
    m_Views.clear();
    m_Semantics = std::move(semantics);
    m_Views.resize(m_Semantics ? m_Semantics->m_MainCameras.size() : 0);
}
