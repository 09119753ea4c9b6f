#include <Arbor/RurMatrixPool.h>

RurMatrixPool& RurMatrixPool::GetInstance() {
    // Never destroyed: reps may end during exit.
    static auto& s_Instance = *new RurMatrixPool;
    return s_Instance;
}

const Kel4x4Matrix& RurMatrixPool::GetMatrix(uint32_t id) const {
    return m_Matrices[id < m_Matrices.size() ? id : 0];
}

uint32_t RurMatrixPool::Add(const Kel4x4Matrix& matrix) {
    if (m_Free.empty()) {
        m_Matrices.push_back(matrix);
        m_IsUsed.push_back(true);
        return static_cast<uint32_t>(m_Matrices.size() - 1);
    }
    const uint32_t id = m_Free.back();
    m_Free.pop_back();
    m_Matrices[id] = matrix;
    m_IsUsed[id] = true;
    return id;
}

void RurMatrixPool::Set(uint32_t id, const Kel4x4Matrix& matrix) {
    if (id != 0 && id < m_Matrices.size() && m_IsUsed[id]) {
        m_Matrices[id] = matrix;
    }
}

void RurMatrixPool::Remove(uint32_t id) {
    if (id != 0 && id < m_Matrices.size() && m_IsUsed[id]) {
        m_Matrices[id] = {};
        m_IsUsed[id] = false;
        m_Free.push_back(id);
    }
}
