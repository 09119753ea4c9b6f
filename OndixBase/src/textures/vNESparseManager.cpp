/*
 * Puts the host's sparse texture questions into the rasterizer's terms and forwards them. Each
 * method looks up the singleton it needs and has a plain result ready for when there is none, such
 * as false, zero or an empty pair.
 */
#include "textures/vNESparseManager.h"

#include <Anvil/vCapabilitiesManager.h>
#include <Anvil/vSparseTextureManager.h>
#include <Arbor/RurTextureFactory.h>
#include <Trowel/KelChecks.h>

bool vNESparseManager::GetCommonSparseTextureInfo(const IRurSparseQuery& query,
                                                  std::vector<ONK::vTVec3<uint32_t>>& sizes) {
    const auto* textures = vSparseTextureManager::GetInstance();
    const vTextureFormat::Type format = IRurTextureUtils::ConvertFormatTo_vTexture(query.m_Format);
    // These cases return before sizes is touched, so the caller's vector keeps what it held.
    if (textures == nullptr || query.m_Depth == 0 || format == 0) {
        return false;
    }
    vTexture::ResourceDesc desc;
    desc.m_Depth = query.m_Depth;
    desc.m_Usage = 0;
    desc.m_Format = format;
    textures->GetCommonSparseTextureInfo(desc, sizes);
    return true;
}

uint32_t vNESparseManager::GetSparseCapability() {
    // This is the answer as it stands when there is no capabilities manager, a case that the check
    // below also reports.
    uint32_t capability = 2048;
    if (const auto* capsManager = vCapabilitiesManager::GetInstance()) {
        capsManager->GetCapability(0, vCapabilitiesManager::eSparse, capability);
    } else {
        Check_Pointer_Failed__("capsManager");
    }
    return capability;
}

uint32_t vNESparseManager::GetLastFeedbackElementCount(const uint32_t& identifier) {
    const auto* textures = vSparseTextureManager::GetInstance();
    return textures != nullptr ? textures->GetLastFeedbackElementCount(identifier) : 0;
}

std::pair<vFeedbackLayout*, uint64_t> vNESparseManager::GetLastFeedbackElements(const uint32_t& identifier) {
    auto* textures = vSparseTextureManager::GetInstance();
    return textures != nullptr ? textures->GetLastFeedbackElements(identifier)
                               : std::pair<vFeedbackLayout*, uint64_t>();
}

void vNESparseManager::GetLastFeedbackElements(const uint32_t& identifier, vFeedbackLayout* destination,
                                               uint32_t first, uint32_t capacity, uint32_t* count) {
    // Cleared before the lookup, so that a caller without a manager reads 0 and not an old count;
    // the destination then stays untouched.
    if (count != nullptr) {
        *count = 0;
    }
    if (const auto* textures = vSparseTextureManager::GetInstance()) {
        textures->GetLastFeedbackElements(identifier, destination, first, capacity, count);
    }
}
