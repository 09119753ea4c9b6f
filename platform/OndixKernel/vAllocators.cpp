/*
 * Supplies aligned heap blocks and the slow path of the frame allocator. Alloc serves requests
 * from the current page and comes here when that page is full; Reset makes all pages available
 * again without freeing them.
 */
#include <OndixKernel/vAllocators.h>

#include <algorithm>

namespace ONK {

void* DefaultAllocator::Allocate(size_t size, size_t alignment) {
    if (alignment <= alignof(std::max_align_t)) {
        return std::malloc(size);
    }
    // Larger powers of two are multiples of the pointer size, as posix_memalign demands, and
    // free() takes its blocks too.
    void* address = nullptr;
    return posix_memalign(&address, alignment, size) == 0 ? address : nullptr;
}

namespace detail {

namespace {

constexpr size_t kPageSize = 256 * 1024;

}  // namespace

void vFrameAllocatorImpl::Reset() {
    // A zero cursor sends the next Alloc to _AllocInNextPage.
    m_Cursor = m_End = 0;
    m_UsedPages = 0;
}

void* vFrameAllocatorImpl::_AllocInNextPage(size_t size, size_t alignment) {
    if (size > std::numeric_limits<size_t>::max() - alignment) {
        throw std::bad_alloc();
    }
    // Aligning skips at most alignment - 1 bytes, so the Alloc below always fits: 100 bytes
    // aligned to 64 ask for 164.
    const size_t needed = size + alignment;

    // A page that is too small now stays behind the used ones and serves a later request.
    const auto next = m_Pages.begin() + static_cast<ptrdiff_t>(m_UsedPages);
    auto page = std::find_if(next, m_Pages.end(), [&](const Page& p) { return p.m_Size >= needed; });
    if (page != m_Pages.end()) {
        std::iter_swap(next, page);
    } else {
        const size_t pageSize = std::max(needed, kPageSize);
        std::unique_ptr<void, FreePage> memory(DefaultAllocator::Allocate(pageSize, 64));
        if (!memory) {
            throw std::bad_alloc();
        }
        m_Pages.insert(next, {std::move(memory), pageSize});
    }

    const Page& current = m_Pages[m_UsedPages++];
    m_Cursor = reinterpret_cast<uintptr_t>(current.m_Memory.get());
    m_End = m_Cursor + current.m_Size;
    return Alloc(size, alignment);
}

}  // namespace detail

}  // namespace ONK
