#include <Anvil/vMemoryBlock.h>
#include <Anvil/vParallel.h>
#include <sanitizer/asan_interface.h>
#include <sys/mman.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <deque>
#include <mutex>
#include <utility>

namespace {

// A large picture would wait longer for its memory, page by page, than for its drawing. Only huge pages that
// lie wholly in the block: its neighbours take no more memory for them.
vMemoryBlock PreferHugePages(void* block, uint64_t size) {
    constexpr uintptr_t kHugePage = 2 << 20;
    const auto address = reinterpret_cast<uintptr_t>(block);
    const uintptr_t first = (address + kHugePage - 1) / kHugePage * kHugePage;
    const uintptr_t end = (address + size) / kHugePage * kHugePage;
    if (block != nullptr && first < end) {
        madvise(reinterpret_cast<void*>(first), end - first, MADV_HUGEPAGE);
    }
    return vMemoryBlock(static_cast<uint8_t*>(block));
}

// Blocks of vPictureMemory that nobody uses. The address sanitizer sees who does.
class WaitingBlocks {
public:
    // Never destroyed: textures end during exit, too.
    static WaitingBlocks& Get() {
        static auto& s_Blocks = *new WaitingBlocks;
        return s_Blocks;
    }

    // Null when none of that size waits.
    vMemoryBlock Take(uint64_t size) {
        const std::lock_guard lock(m_Mutex);
        const auto found = std::ranges::find(m_Blocks, size, &Block::m_Size);
        if (found == m_Blocks.end()) {
            return nullptr;
        }
        vMemoryBlock bytes = std::move(found->m_Bytes);
        m_Blocks.erase(found);
        m_Size -= size;
        ASAN_UNPOISON_MEMORY_REGION(bytes.get(), size);
        return bytes;
    }

    void Clear() {
        const std::lock_guard lock(m_Mutex);
        m_Blocks.clear();
        m_Size = 0;
    }

    void Give(vMemoryBlock bytes, uint64_t size) {
        constexpr uint64_t kSmallest = 1 << 16;  // the heap keeps those below
        constexpr uint64_t kMost = 160 << 20;
        if (size < kSmallest || size > kMost) {
            return;
        }
        ASAN_POISON_MEMORY_REGION(bytes.get(), size);
        const std::lock_guard lock(m_Mutex);
        m_Blocks.push_back({size, std::move(bytes)});
        m_Size += size;
        // The oldest are of sizes that may never be needed again.
        while (m_Size > kMost) {
            m_Size -= m_Blocks.front().m_Size;
            m_Blocks.pop_front();
        }
    }

private:
    struct Block {
        uint64_t m_Size;
        vMemoryBlock m_Bytes;
    };

    // The heap keeps up to twice the size of the largest block below 32 MB that it saw freed. It no longer
    // sees these, and would give back what hosts copy pictures to.
    WaitingBlocks() { vMemory::AllocateUnset(31 << 20); }

    std::mutex m_Mutex;
    std::deque<Block> m_Blocks;
    uint64_t m_Size = 0;  // of all
};

}  // namespace

vMemoryBlock vMemory::AllocateUnset(uint64_t size) {
    return PreferHugePages(std::malloc(size > 0 ? size : 1), size);
}

vMemoryBlock vMemory::AllocateZeroed(uint64_t size) {
    return PreferHugePages(std::calloc(size > 0 ? size : 1, 1), size);
}

void vPictureMemoryDeleter::operator()(uint8_t* block) const {
    WaitingBlocks::Get().Give(vMemoryBlock(block), m_Size);
}

vPictureMemory AllocatePictureMemory(uint64_t size) {
    vMemoryBlock block = WaitingBlocks::Get().Take(size);
    if (block) {
        // One thread would have the others wait for it, in each frame.
        constexpr uint32_t kRow = 1 << 16;
        vParallel::RunRows(
            kRow, static_cast<uint32_t>((size - 1) / kRow + 1), [&](uint32_t first, uint32_t end) {
                const uint64_t start = uint64_t{first} * kRow;
                std::memset(block.get() + start, 0, std::min(uint64_t{end} * kRow, size) - start);
            });
        return {block.release(), {size}};
    }
    block = vMemory::AllocateZeroed(size);
    if (!block) {
        WaitingBlocks::Get().Clear();
        block = vMemory::AllocateZeroed(size);
    }
    return {block.release(), {size}};
}
