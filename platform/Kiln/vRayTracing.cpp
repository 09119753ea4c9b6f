/*
 * Keeps the materials of a ray-traced pass in push order, each one's slot being its index in the
 * list, and raises the version when another shader binding table is set.
 */
#include "Kiln/vRayTracing.h"

#include <algorithm>

bool vMaterialTable::SetSBT(vShaderBindingTable* table) {
    if (table == m_SBT) {
        return false;
    }
    m_SBT = table;
    ++m_Version;
    return true;
}

uint32_t vMaterialTable::PushMaterial(vPushContext&, vMaterial* material, const vRenderPassDesc&) {
    const auto found = std::find(m_Materials.begin(), m_Materials.end(), material);
    const auto slot = static_cast<uint32_t>(found - m_Materials.begin());
    if (found == m_Materials.end()) {
        m_Materials.push_back(material);
    }
    return slot;
}
