#include <Arbor/RurMatrixPool.h>

RurMatrixPool& RurMatrixPool::GetInstance() {
    static RurMatrixPool s_Instance;
    return s_Instance;
}

const Kel4x4Matrix& RurMatrixPool::GetMatrix(uint32_t id) const {
    return m_Matrices[id < m_Matrices.size() ? id : 0];
}

uint32_t RurMatrixPool::Add(const Kel4x4Matrix& matrix) {
    m_Matrices.push_back(matrix);
    return static_cast<uint32_t>(m_Matrices.size() - 1);
}

void RurMatrixPool::Set(uint32_t id, const Kel4x4Matrix& matrix) {
    if (id != 0 && id < m_Matrices.size()) {
        m_Matrices[id] = matrix;
    }
}
