#include <Anvil/vMemoryBlock.h>
#include <sys/mman.h>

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

}  // namespace

vMemoryBlock AllocateUnset(uint64_t size) {
    return PreferHugePages(std::malloc(size > 0 ? size : 1), size);
}

vMemoryBlock AllocateZeroed(uint64_t size) {
    return PreferHugePages(std::calloc(size > 0 ? size : 1, 1), size);
}
