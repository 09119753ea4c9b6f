#include "Kiln/vNodeBase.h"

#include <algorithm>
#include <functional>

uint32_t vNodeIds::Take() {
    const std::lock_guard lock(m_Mutex);
    if (m_Free.empty()) {
        return m_Next++;
    }
    std::ranges::pop_heap(m_Free, std::greater());
    const uint32_t id = m_Free.back();
    m_Free.pop_back();
    return id;
}

void vNodeIds::GiveBack(uint32_t id) {
    const std::lock_guard lock(m_Mutex);
    m_Free.push_back(id);
    std::ranges::push_heap(m_Free, std::greater());
}

// Here, so that the host's nodes and the library's share them. Never destroyed: nodes may end during exit.
template <class T>
vNodeIds& vNodeBaseTpl<T>::_GetIds() {
    static vNodeIds& s_Ids = *new vNodeIds;
    return s_Ids;
}
template vNodeIds& vNodeBaseTpl<vGeometry>::_GetIds();
template vNodeIds& vNodeBaseTpl<vRenderable>::_GetIds();
