/*
 * Keeps one set of identifiers per context and merges it into the caller's set on request; the
 * rectangle plays no part, so the whole set is given.
 */
#include "Anvil/vGPUIDManager.h"

#include <utility>

#include "Anvil/vSingletonDefinition.h"

template class vSingleton<vGPUIDManager>;

bool vGPUIDManager::GetReadbackOutput(const void* context, std::unordered_set<uint32_t>& ids, int32_t,
                                      int32_t, int32_t, int32_t) const {
    const auto found = m_Ids.find(context);
    if (found == m_Ids.end()) {
        return false;
    }
    ids.insert(found->second.begin(), found->second.end());
    return true;
}

void vGPUIDManager::SetReadbackOutput(const void* context, std::unordered_set<uint32_t> ids) {
    // Takes the place of the context's earlier set.
    m_Ids[context] = std::move(ids);
}
