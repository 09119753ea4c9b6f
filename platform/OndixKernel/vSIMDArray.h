#pragma once

#include <oneapi/tbb/cache_aligned_allocator.h>

#include <algorithm>
#include <cstdint>
#include <type_traits>
#include <vector>

namespace ONK {

// A column of the culling system. The vector kernels work on groups of four elements, so the storage is
// aligned to at least 32 bytes and always reaches to the next multiple of 4: the elements between Size and
// PaddedSize may be read and written, but don't keep their values when the array grows into them.
template <class T>
class vSIMDArray {
    static_assert(std::is_trivially_copyable_v<T>);

public:
    uint32_t Size() const { return m_Size; }
    uint32_t PaddedSize() const { return _Pad(m_Size); }

    T* Data() { return m_Elements.data(); }
    const T* Data() const { return m_Elements.data(); }
    T& operator[](uint32_t i) { return m_Elements[i]; }
    const T& operator[](uint32_t i) const { return m_Elements[i]; }

    void PushBack(T value) {
        if (m_Size == m_Elements.size()) {
            m_Elements.resize(m_Elements.size() + 4);
        }
        m_Elements[m_Size++] = value;
    }
    void PopBack() { --m_Size; }
    void Resize(uint32_t size, T value = T()) {
        if (size > m_Elements.size()) {
            m_Elements.resize(_Pad(size));
        }
        if (size > m_Size) {
            std::fill(m_Elements.begin() + m_Size, m_Elements.begin() + size, value);
        }
        m_Size = size;
    }
    void Reserve(uint32_t capacity) { m_Elements.reserve(_Pad(capacity)); }
    // Keeps the storage.
    void Clear() { m_Size = 0; }

private:
    static uint32_t _Pad(uint32_t size) { return (size + 3) & ~3u; }

    uint32_t m_Size = 0;
    std::vector<T, tbb::cache_aligned_allocator<T>> m_Elements;  // its size is a multiple of 4
};

}  // namespace ONK
