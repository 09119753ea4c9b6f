#include "vid/vVidTextureCache.h"

#include <algorithm>

namespace {
vVidTextureCache* s_Instance = nullptr;
}

void vVidTextureCache::Create() {
    if (!s_Instance) {
        s_Instance = new vVidTextureCache;
    }
}

void vVidTextureCache::Destroy() {
    delete s_Instance;
    s_Instance = nullptr;
}

vVidTextureCache* vVidTextureCache::GetInstance() {
    return s_Instance;
}

bool vVidTextureCache::Remove(const void* key) {
    const auto found = std::find_if(m_Textures.begin(), m_Textures.end(),
                                    [&](const auto& entry) { return entry.first == key; });
    if (found == m_Textures.end()) {
        return false;
    }
    *found = {};
    return true;
}

vTextureResource* vVidTextureCache::Get(uint32_t) {
    return nullptr;
}

bool vVidTextureCache::AddImage(KelTexturePixelImage*, bool, uint32_t& id) {
    id = 0;
    return false;
}

bool vVidTextureCache::AddVisuTexture(KelVisuTexture*, uint32_t& id) {
    id = 0;
    return false;
}

void vVidTextureCache::Flush() {}
