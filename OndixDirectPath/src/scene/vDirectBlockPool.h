#pragma once
#include <OndixKernel/vAllocators.h>

#include <cstddef>
#include <cstdint>
#include <memory>
#include <vector>

// Memory blocks of one size for the many small records of the retained scene. Blocks are given out again;
// their memory ends with the pool. Not locked.
class vDirectBlockPool {
public:
    // alignment: a power of two
    vDirectBlockPool(size_t blockSize, size_t alignment, uint32_t blocksPerChunk);
    vDirectBlockPool(const vDirectBlockPool&) = delete;
    vDirectBlockPool& operator=(const vDirectBlockPool&) = delete;

    // Null when memory runs out.
    void* Allocate();
    void Free(void* block);

private:
    struct FreeBlock {
        FreeBlock* m_Next;
    };
    struct FreeChunk {
        void operator()(void* memory) const { ONK::DefaultAllocator::Free(memory); }
    };

    const size_t m_BlockSize;
    const size_t m_Alignment;
    const uint32_t m_BlocksPerChunk;
    std::vector<std::unique_ptr<std::byte, FreeChunk>> m_Chunks;
    uint32_t m_UsedInChunk;  // of the last chunk
    FreeBlock* m_Free = nullptr;
};
