#pragma once
#include <Kiln/vSemanticManager.h>

#include <cstdint>
#include <vector>

// Rewrites a constant buffer after the frame's culling, when later values are known. The renderer deletes
// what a factory gives it.
class vConstantBufferUpdater {
public:
    virtual ~vConstantBufferUpdater() = default;
    virtual void Update(void* buffer) = 0;
    virtual bool IsPassThrough() { return false; }
};

// Which semantics a constant buffer holds, and where.
struct vDynamicCBDesc {
    struct Entry {
        vSemanticManager::Callback m_Callback = nullptr;
        uint32_t m_Offset = 0;
    };

    std::vector<Entry> m_Entries[3];
    uint32_t m_Size = 0;  // bytes of the buffer, 0 when unknown
};
