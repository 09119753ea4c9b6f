#pragma once

#include <cstddef>
#include <cstdint>
#include <cstdlib>
#include <limits>
#include <memory>
#include <new>
#include <vector>

namespace ONK {

// The kernel needs no allocator of its own: its objects stay usable before and after these two.
inline void InitAllocator() {}
inline void DestroyAllocator() {}

// Blocks of the process's heap: the host, the images and the graphics core take over each other's blocks and
// end them with free().
class DefaultAllocator {
public:
    // alignment: a power of two. Null when memory runs out.
    static void* Allocate(size_t size, size_t alignment);
    static void Free(void* address) { std::free(address); }
};

// The same heap with one alignment for all blocks.
class vMallocAllocator {
public:
    explicit vMallocAllocator(size_t alignment) : m_Alignment(alignment) {}

    void* Allocate(size_t size) const { return DefaultAllocator::Allocate(size, m_Alignment); }
    void Free(void* address) const { DefaultAllocator::Free(address); }

private:
    size_t m_Alignment;
};

namespace detail {

// Memory for what lives as long as one frame. A push context owns it and uses it from one thread; nothing is
// given back singly.
class vFrameAllocatorImpl {
public:
    vFrameAllocatorImpl() = default;
    vFrameAllocatorImpl(const vFrameAllocatorImpl&) = delete;
    vFrameAllocatorImpl& operator=(const vFrameAllocatorImpl&) = delete;

    // alignment: a power of two. Never null: throws std::bad_alloc.
    void* Alloc(size_t size, size_t alignment) {
        const uintptr_t start = (m_Cursor + alignment - 1) & ~static_cast<uintptr_t>(alignment - 1);
        if (start > m_End || size > m_End - start || m_Cursor == 0) {
            return _AllocInNextPage(size, alignment);
        }
        m_Cursor = start + size;
        return reinterpret_cast<void*>(start);
    }

    // Ends all blocks at once and keeps the pages for the next frame.
    void Reset();

private:
    struct FreePage {
        void operator()(void* memory) const { DefaultAllocator::Free(memory); }
    };
    struct Page {
        std::unique_ptr<void, FreePage> m_Memory;
        size_t m_Size;
    };

    void* _AllocInNextPage(size_t size, size_t alignment);

    uintptr_t m_Cursor = 0;
    uintptr_t m_End = 0;
    std::vector<Page> m_Pages;
    size_t m_UsedPages = 0;
};

}  // namespace detail

// Lets a standard container keep its storage in a frame allocator, which must outlive it.
template <class T, size_t alignment>
class vAlignedAllocatorWrapper {
public:
    using value_type = T;
    template <class U>
    struct rebind {
        using other = vAlignedAllocatorWrapper<U, alignment>;
    };

    vAlignedAllocatorWrapper(detail::vFrameAllocatorImpl& frame) : m_Frame(&frame) {}
    template <class U>
    vAlignedAllocatorWrapper(const vAlignedAllocatorWrapper<U, alignment>& other) : m_Frame(other.m_Frame) {}

    T* allocate(size_t count) {
        if (count > std::numeric_limits<size_t>::max() / sizeof(T)) {
            throw std::bad_array_new_length();
        }
        return static_cast<T*>(
            m_Frame->Alloc(count * sizeof(T), alignment > alignof(T) ? alignment : alignof(T)));
    }
    void deallocate(T*, size_t) {}

    template <class U>
    bool operator==(const vAlignedAllocatorWrapper<U, alignment>& other) const {
        return m_Frame == other.m_Frame;
    }

private:
    template <class, size_t>
    friend class vAlignedAllocatorWrapper;

    detail::vFrameAllocatorImpl* m_Frame;
};

}  // namespace ONK
