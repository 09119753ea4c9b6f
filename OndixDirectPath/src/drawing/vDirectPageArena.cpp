#include "drawing/vDirectPageArena.h"

#include <iterator>

void* vDirectPageArena::Allocate(size_t size) {
    size = (size + 15) & ~size_t{15};
    if (m_Current->size() + size > m_PageCapacity && !m_Current->empty()) {
        if (std::next(m_Current) == m_Pages.end()) {
            AddPage();
        } else {
            ++m_Current;
        }
    }
    // Within its capacity a page never moves. A larger one is empty, so that nothing points into it yet.
    const size_t used = m_Current->size();
    m_Current->resize(used + size);
    return m_Current->data() + used;
}

void vDirectPageArena::AddPage() {
    m_Current = m_Pages.emplace(m_Pages.end());
    m_Current->reserve(m_PageCapacity);
}

void vDirectPageArena::Reset() {
    for (auto& page : m_Pages) {
        page.clear();
    }
    m_Current = m_Pages.begin();
}
