/*
 * A hash table from matrices to handles. Entries lie in one vector and are chained by index, so
 * the chains survive its growth; the hash picks the chain by masking, which needs a power of two
 * as bucket count.
 */
#include "vid/vVolMatrixTable.h"

#include <OndixKernel/vHash.h>

#include <cstring>

namespace {
constexpr size_t kFirstBucketCount = 4;
}

uint32_t& vVolMatrixTable::_GetHead(const vMatrix& matrix) {
    return m_Buckets[ONK::MurmurHash3_x86_32(&matrix, sizeof(matrix), 0) & (m_Buckets.size() - 1)];
}

uint32_t vVolMatrixTable::Find(const vMatrix& matrix) const {
    uint32_t i = const_cast<vVolMatrixTable*>(this)->_GetHead(matrix);
    while (i != kNone && std::memcmp(&m_Entries[i].m_Matrix, &matrix, sizeof(matrix)) != 0) {
        i = m_Entries[i].m_Next;
    }
    return i == kNone ? kNone : m_Entries[i].m_Handle;
}

void vVolMatrixTable::_Link(uint32_t index) {
    uint32_t& head = _GetHead(m_Entries[index].m_Matrix);
    m_Entries[index].m_Next = head;
    head = index;
}

void vVolMatrixTable::Insert(const vMatrix& matrix, uint32_t handle) {
    const auto index = static_cast<uint32_t>(m_Entries.size());
    m_Entries.push_back({matrix, handle, kNone});
    if (index == m_Buckets.size()) {
        // The mask changes with the size, so every entry is linked anew: the fifth one turns 4
        // buckets into 8.
        m_Buckets.assign(2 * m_Buckets.size(), kNone);
        for (uint32_t i = 0; i <= index; ++i) {
            _Link(i);
        }
    } else {
        _Link(index);
    }
}

void vVolMatrixTable::Clear() {
    m_Entries.clear();
    m_Buckets.assign(kFirstBucketCount, kNone);
}
