#include "vid/vVidTextureCache.h"

#include <algorithm>

namespace {
vVidTextureCache* s_Instance = nullptr;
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
