/*
 * Hands out ids for matrices kept in blocks that double in size and are allocated on first need.
 * Add and Remove share the free list under the mutex, while GetMatrix and Set look slots up
 * without it.
 */
#include <Arbor/RurMatrixPool.h>

#include <bit>

RurMatrixPool& RurMatrixPool::GetInstance() {
    // Never destroyed: reps may end during exit.
    static auto& s_Instance = *new RurMatrixPool;
    return s_Instance;
}

const Kel4x4Matrix& RurMatrixPool::GetMatrix(uint32_t id) const {
    const Slot* const slot = _Find(id);
    return slot != nullptr ? slot->m_Matrix : m_Identity;
}

uint32_t RurMatrixPool::Add(const Kel4x4Matrix& matrix) {
    const std::lock_guard lock(m_Mutex);
    uint32_t id = m_LastId + 1;
    if (!m_Free.empty()) {
        id = m_Free.back();
        m_Free.pop_back();
    } else {
        // Null only when id opens a block, as 4 does for 4 to 7. The release store pairs with the
        // acquire in _Find.
        if (_Find(id) == nullptr) {
            m_Blocks[std::bit_width(id)].store(new Slot[std::bit_floor(id)], std::memory_order_release);
        }
        m_LastId = id;
    }
    *_Find(id) = {matrix, true};
    return id;
}

void RurMatrixPool::Set(uint32_t id, const Kel4x4Matrix& matrix) {
    if (Slot* const slot = _Find(id); slot != nullptr && slot->m_IsUsed) {
        slot->m_Matrix = matrix;
    }
}

void RurMatrixPool::Remove(uint32_t id) {
    const std::lock_guard lock(m_Mutex);
    // The flag keeps an id that is removed twice from entering the free list twice.
    if (Slot* const slot = _Find(id); slot != nullptr && slot->m_IsUsed) {
        *slot = {};
        m_Free.push_back(id);
    }
}

RurMatrixPool::Slot* RurMatrixPool::_Find(uint32_t id) const {
    Slot* const block = m_Blocks[std::bit_width(id)].load(std::memory_order_acquire);
    // Id 5 has 3 bits, so it is slot 5 - 4 = 1 of block 3.
    return block != nullptr ? block + (id - std::bit_floor(id)) : nullptr;
}
