/*
 * Stores the matrices under small integer indices, either chosen by the caller or counted up here,
 * until Clear empties the set.
 */
#include "environment/vNEClipMatrixSet.h"

#include <Abacus/KelMatrices.h>

#include <algorithm>

uint32_t vNEClipMatrixSet::Add(const vMatrix& matrix, int32_t requested) {
    uint32_t index;
    if (requested < 0) {
        // Incremented before use, so the first automatic index is 1; 0 is taken only by request.
        index = ++m_Counter;
    } else {
        index = static_cast<uint32_t>(requested);
        // A request for 5 moves the counter to 6, and the next automatic index is 7.
        m_Counter = std::max(m_Counter, index + 1);
    }
    m_Matrices.try_emplace(index, matrix);
    return index;
}

void vNEClipMatrixSet::AddKelMatrix(uint32_t index, const Kel4x4Matrix& matrix) {
    vMatrix values;
    matrix.GetMatrix(values.Data());
    Add(values, static_cast<int32_t>(index));
}

void vNEClipMatrixSet::Clear() {
    m_Counter = 0;
    m_Matrices.clear();
}

const vNEClipMatrixSet::vMatrix& vNEClipMatrixSet::Get(uint32_t index) const {
    const auto found = m_Matrices.find(index);
    return found != m_Matrices.end() ? found->second : vMatrix::kIdentity;
}
