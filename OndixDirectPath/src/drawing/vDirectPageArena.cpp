/*
 * Hands out memory by moving an offset through a list of pages. A full page is followed by the
 * next one kept from before a Reset, or by a new one.
 */
#include "drawing/vDirectPageArena.h"

#include <iterator>
#include <utility>

void* vDirectPageArena::Allocate(size_t size) {
    // Rounds up to a multiple of 16, which keeps the next offset aligned: 17 becomes 32.
    size = (size + 15) & ~size_t{15};
    if (m_Current->m_Used + size > m_PageCapacity && m_Current->m_Used != 0) {
        if (std::next(m_Current) == m_Pages.end()) {
            AddPage();
        } else {
            ++m_Current;
        }
    }
    if (size > m_Current->m_Capacity) {  // empty, so that nothing points into it yet
        *m_Current = Page(size);
    }
    return m_Current->m_Memory.get() + std::exchange(m_Current->m_Used, m_Current->m_Used + size);
}

void vDirectPageArena::AddPage() {
    m_Current = m_Pages.emplace(m_Pages.end(), m_PageCapacity);
}

void vDirectPageArena::Reset() {
    for (auto& page : m_Pages) {
        page.m_Used = 0;
    }
    m_Current = m_Pages.begin();
}
