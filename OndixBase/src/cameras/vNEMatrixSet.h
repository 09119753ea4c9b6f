#pragma once
#include <Kiln/vPassThroughContext.h>

#include "vNEMath.h"

// After the view or the projection of a pass-through view was written, these bring the matrices that follow
// from it up to date.

inline void UpdateInverseView(vPassThroughContext::MatrixSet& set) {
    using vMatrix = vPassThroughContext::MatrixSet::Matrix;
    InvertAffineMatrix4d(set.m_View.Data(), set.m_InverseView.Data());
    vMatrix::Transpose(set.m_TransposedInverseView, set.m_InverseView);
}

inline void UpdateInverseProjection(vPassThroughContext::MatrixSet& set) {
    using vMatrix = vPassThroughContext::MatrixSet::Matrix;
    vMatrix::Invert(set.m_InverseProjection, set.m_Projection);
    vMatrix::Transpose(set.m_TransposedInverseProjection, set.m_InverseProjection);
}
