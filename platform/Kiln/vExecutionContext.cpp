/*
 * Keeps the handles of prepared materials, one record for each material, and passes dispatches on
 * to the push context's batch. A caller gets a record from Add, fills it, and later reads it
 * through Find.
 */
#include "Kiln/vExecutionContext.h"

#include "Kiln/vMaterial.h"
#include "Kiln/vPushContext.h"

#include <Anvil/vCmdGroupManager.h>
#include <Anvil/vGraphicsCore.h>

void vRuntimeMaterial::Release() {
    vGraphicsCore::DeleteDescriptorSet(m_DescriptorSet);
    vGraphicsCore::DeleteSamplerSet(m_SamplerSet);
    vCmdGroupManager::Delete(m_CommandGroup);
    *this = {};
}

const vRuntimeMaterial& vRuntimeMaterialCache::Find(const vMaterial* material) const {
    static const vRuntimeMaterial s_Empty;
    const auto found = m_Entries.find(material);
    return found != m_Entries.end() ? found->second.m_Runtime : s_Empty;
}

vRuntimeMaterial* vRuntimeMaterialCache::Add(vMaterial* material) {
    if (material == nullptr) {
        return nullptr;
    }
    const auto [entry, isNew] = m_Entries.try_emplace(material);
    if (!isNew) {
        return nullptr;
    }
    entry->second.m_Material = material;
    // Stays valid while other materials are added, as the map's elements don't move when it grows;
    // Clear ends it.
    return &entry->second.m_Runtime;
}

void vRuntimeMaterialCache::Clear() {
    for (auto& [material, entry] : m_Entries) {
        // Erasing an entry wouldn't free its handles, because the record has no destructor that
        // does.
        entry.m_Runtime.Release();
    }
    m_Entries.clear();
}

void vStateContext::Dispatch(int32_t x, int32_t y, int32_t z) {
    m_Context.m_RenderBatch.Append({++m_Context.m_CommandNumber, vDispatchCommand{{x, y, z}}});
}
