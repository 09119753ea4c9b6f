#pragma once
#include <cstdint>
#include <vector>

#include "vNEIndexMap.h"

// The world matrix that all nodes of one place share. vDirectWorldRecords owns it as long as somebody holds a
// reference on its render matrix.
struct vDirectWorldRecord {
    enum EFlag : uint16_t { eChanged = 1, eOwnsMatrix = 2 };

    // Gives the matrix back to the pool if the record owns it.
    void ReleaseMatrix();

    double* m_Matrix = nullptr;   // 16 values; null when the nodes need no matrix
    uint32_t m_RenderMatrix = 0;  // vRenderMatrix; 0 and 0xFFFFFFFF are none
    uint16_t m_Flags = eChanged | eOwnsMatrix;
    uint16_t m_Stamp = 0xFFFF;  // of the refresh that computed the matrix last
};
static_assert(sizeof(vDirectWorldRecord) == 16);

// The records of one scene by world-matrix key. Main thread.
class vDirectWorldRecords {
public:
    vDirectWorldRecords() = default;
    ~vDirectWorldRecords() { Clear(); }
    vDirectWorldRecords(const vDirectWorldRecords&) = delete;
    vDirectWorldRecords& operator=(const vDirectWorldRecords&) = delete;

    // Names a place: two matrices of the host's pool, 0 for none. A node with an instance matrix has a place
    // of its own and is named by its id.
    static uint64_t MakeKey(uint32_t firstMatrixId, uint32_t secondMatrixId) {
        return uint64_t{secondMatrixId} << 32 | firstMatrixId;
    }
    static uint64_t MakeInstanceKey(uint32_t nodeId) { return uint64_t{0xFFFFFFFF} << 32 | nodeId; }

    // The record of the key with a reference for the caller. A new record has its render matrix already.
    // True when it is new.
    bool Acquire(uint64_t key, vDirectWorldRecord*& record);
    // Gives back one reference; the last one ends the record.
    void Release(uint64_t key);
    // The same once the draws have taken over the node's new matrix: at the next ReleasePending.
    void ReleaseLater(uint64_t key) { m_Pending.push_back(key); }
    void ReleasePending();
    // Makes every matrix count as not computed, because the stamps start again.
    void ResetStamps();
    void Clear();

    uint32_t GetCount() const { return static_cast<uint32_t>(m_Map.size()); }

    // Blocks of 16 doubles, for records and for the nodes' own instance matrices.
    static double* AllocateMatrix();
    static void FreeMatrix(double* matrix);

private:
    vNEIndexMap<vDirectWorldRecord*> m_Map;
    std::vector<uint64_t> m_Pending;
};
