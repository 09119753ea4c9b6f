#pragma once
#include <OndixMath/vTMatrix44.h>

#include <cstdint>
#include <vector>

// Finds the render matrix of a value. Values are compared byte for byte, so that none is rounded into
// another. Doesn't own the handles.
class vVolMatrixTable {
public:
    using vMatrix = ONK::vTMatrix44<double>;
    static constexpr uint32_t kNone = 0xFFFFFFFF;

    vVolMatrixTable() { Clear(); }

    // kNone when the value isn't there.
    uint32_t Find(const vMatrix& matrix) const;
    // The value must not be there yet.
    void Insert(const vMatrix& matrix, uint32_t handle);
    // Calls `visit` with each handle, then empties the table.
    template <class Visitor>
    void Drain(Visitor&& visit) {
        for (const Entry& entry : m_Entries) {
            visit(entry.m_Handle);
        }
        Clear();
    }
    void Clear();

private:
    struct Entry {
        vMatrix m_Matrix;
        uint32_t m_Handle;
        uint32_t m_Next;
    };

    uint32_t& _GetHead(const vMatrix& matrix);
    void _Link(uint32_t index);

    std::vector<Entry> m_Entries;
    std::vector<uint32_t> m_Buckets;  // first entry of each chain
};
