/*
 * Keeps used and free runs of slots in maps sorted by first slot. Alloc searches the free runs
 * before it grows the end, and Free joins a run with its neighbours or lowers the end.
 */
#include <Kiln/vCoalescentAllocator.h>

#include <algorithm>
#include <iterator>

namespace AllocInjection {

uint32_t vCoalescentAllocator::Alloc(uint32_t size) {
    // An empty allocation still takes a slot; otherwise the next one would get the same number.
    size = std::max(size, 1u);
    const auto run =
        std::find_if(m_Free.begin(), m_Free.end(), [size](const auto& free) { return free.second >= size; });
    uint32_t slot = m_End;
    if (run != m_Free.end()) {
        slot = run->first;
        const uint32_t rest = run->second - size;
        m_Free.erase(run);
        if (rest > 0) {
            m_Free.emplace(slot + size, rest);
        }
    } else {
        m_End += size;
    }
    m_Used.emplace(slot, size);
    return slot;
}

void vCoalescentAllocator::Free(uint32_t slot) {
    const auto used = m_Used.find(slot);
    if (used == m_Used.end()) {
        return;
    }
    uint32_t first = slot;
    uint32_t size = used->second;
    m_Used.erase(used);

    auto next = m_Free.lower_bound(first);
    if (next != m_Free.begin()) {
        const auto previous = std::prev(next);
        if (previous->first + previous->second == first) {
            first = previous->first;
            size += previous->second;
            // Erasing from a map leaves other iterators valid, so next can still be used.
            m_Free.erase(previous);
        }
    }
    if (next != m_Free.end() && first + size == next->first) {
        size += next->second;
        m_Free.erase(next);
    }
    // With 0 to 3 free and m_End at 6, freeing 4 and 5 joins both runs and sets m_End to 0.
    if (first + size == m_End) {
        m_End = first;
    } else {
        m_Free.emplace(first, size);
    }
}

}  // namespace AllocInjection
