/*
 * Keeps one reference-counted world matrix record per key, so that nodes of the same place share
 * it. The count is that of the render matrix: Acquire adds to it, and Release ends the record when
 * the last reference goes. Records and matrices come from two block pools common to all scenes.
 */
#include "scene/vDirectWorldRecord.h"

#include <Kiln/vRenderMatrix.h>

#include <new>
#include <utility>

#include "scene/vDirectBlockPool.h"

namespace {

// Of all scenes. Never destroyed: scenes may end during exit.
vDirectBlockPool& GetMatrixPool() {
    static auto& s_Pool = *new vDirectBlockPool(16 * sizeof(double), 32, 64);
    return s_Pool;
}
vDirectBlockPool& GetRecordPool() {
    static auto& s_Pool = *new vDirectBlockPool(sizeof(vDirectWorldRecord), alignof(vDirectWorldRecord), 128);
    return s_Pool;
}

// The matrix goes first, since the record holds the only pointer to it.
void Destroy(vDirectWorldRecord* record) {
    record->ReleaseMatrix();
    GetRecordPool().Free(record);
}

}  // namespace

double* vDirectWorldRecords::AllocateMatrix() {
    return static_cast<double*>(GetMatrixPool().Allocate());
}

void vDirectWorldRecords::FreeMatrix(double* matrix) {
    GetMatrixPool().Free(matrix);
}

void vDirectWorldRecord::ReleaseMatrix() {
    double* const matrix = std::exchange(m_Matrix, nullptr);
    if ((m_Flags & eOwnsMatrix) != 0) {
        vDirectWorldRecords::FreeMatrix(matrix);
    }
}

// False has two meanings: the record existed already, or no memory was left and record is null.
// The caller must therefore test record as well.
bool vDirectWorldRecords::Acquire(uint64_t key, vDirectWorldRecord*& record) {
    if (const auto found = m_Map.find(key); found != m_Map.end()) {
        record = found->m_Value;
        vRenderMatrix::AddRef(record->m_RenderMatrix);
        return false;
    }
    void* const memory = GetRecordPool().Allocate();
    record = memory != nullptr ? new (memory) vDirectWorldRecord : nullptr;
    if (record == nullptr) {
        return false;
    }
    record->m_RenderMatrix = vRenderMatrix::Create();
    m_Map.Insert(key, record);
    return true;
}

// An unknown key is ignored.
void vDirectWorldRecords::Release(uint64_t key) {
    const auto found = m_Map.find(key);
    if (found != m_Map.end() && vRenderMatrix::Delete(found->m_Value->m_RenderMatrix)) {
        Destroy(found->m_Value);
        m_Map.Erase(found);
    }
}

// A key that was queued twice gives back two references.
void vDirectWorldRecords::ReleasePending() {
    for (const uint64_t key : std::exchange(m_Pending, {})) {
        Release(key);
    }
}

void vDirectWorldRecords::ResetStamps() {
    for (const auto& entry : m_Map) {
        entry.m_Value->m_Stamp = 0xFFFF;
    }
}

// Ends the records whatever references remain. The pending keys go first, or they could later
// release a new record of the same key.
void vDirectWorldRecords::Clear() {
    ReleasePending();
    for (const auto& entry : m_Map) {
        Destroy(entry.m_Value);
    }
    m_Map.Reset();
}
