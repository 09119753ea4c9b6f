/*
 * Cuts chunks into equal blocks. Allocate prefers the block freed last, then the next unused one
 * of the last chunk, and only then gets a new chunk. Free blocks are linked through their own
 * memory.
 */
#include "scene/vDirectBlockPool.h"

#include <algorithm>
#include <new>

// A block must have room for the link: size 4 with alignment 8 becomes 8 where pointers take 8
// bytes. Starting with a full count makes the first Allocate get a chunk.
vDirectBlockPool::vDirectBlockPool(size_t blockSize, size_t alignment, uint32_t blocksPerChunk)
    : m_BlockSize((std::max(blockSize, sizeof(FreeBlock)) + alignment - 1) & ~(alignment - 1)),
      m_Alignment(alignment),
      m_BlocksPerChunk(blocksPerChunk),
      m_UsedInChunk(blocksPerChunk) {}

void* vDirectBlockPool::Allocate() {
    if (FreeBlock* const block = m_Free) {
        m_Free = block->m_Next;
        return block;
    }
    if (m_UsedInChunk == m_BlocksPerChunk) {
        void* const chunk = ONK::DefaultAllocator::Allocate(m_BlockSize * m_BlocksPerChunk, m_Alignment);
        if (chunk == nullptr) {
            return nullptr;
        }
        m_Chunks.emplace_back(static_cast<std::byte*>(chunk));
        m_UsedInChunk = 0;
    }
    return m_Chunks.back().get() + m_BlockSize * m_UsedInChunk++;
}

void vDirectBlockPool::Free(void* block) {
    if (block != nullptr) {
        m_Free = new (block) FreeBlock{m_Free};
    }
}
