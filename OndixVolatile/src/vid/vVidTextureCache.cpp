/*
 * Keeps engine textures under the address of the host object they were made from and hands out ids
 * for them. An id is a place in the vector plus 1, so places are reused but never moved; Flush
 * alone drops them all, after which old ids mean nothing. Get answers every id, falling back on a
 * white texture made at first need.
 */
#include "vid/vVidTextureCache.h"

#include <Arbor/KelTexturePixelImage.h>
#include <OndixBase/vNETextureManager.h>

#include <algorithm>
#include <array>

#include "textures/vNETextureIdWrapper.h"

namespace {

vVidTextureCache* s_Instance = nullptr;

// White, so that it changes no colour.
vTextureResource* MakeDefaultTexture() {
    constexpr uint32_t kSide = 4;
    std::array<uint8_t, size_t{4} * kSide * kSide> texels;
    texels.fill(0xFF);
    vTexture::TransferDesc transfer;
    transfer.m_Data = vDataBlob(texels.data(), texels.size());
    return vTextureResource::CreateInstance(
        {vTexture::Type2D, vTextureFormat::RGBA8, vTexture::UsageDefault, kSide, kSide, 1, 1, false},
        transfer);
}

}  // namespace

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

vTextureResource* vVidTextureCache::Get(uint32_t id) {
    // Id 3 is place 2. An id past the end or of a removed texture falls through to the default.
    if (id != 0 && id <= m_Textures.size() && m_Textures[id - 1].second) {
        return m_Textures[id - 1].second.Get();
    }
    if (!m_Default) {
        m_Default = MakeDefaultTexture();
    }
    return m_Default.Get();
}

uint32_t vVidTextureCache::_Add(const void* key, vTextureResource* texture) {
    if (!texture) {
        return 0;
    }
    size_t place = m_Textures.size();
    // A place with the same key wins, so an image keeps its id; otherwise the last empty place is
    // taken. With the keys A, none, B, none, adding B gives 3 and adding C gives 4.
    for (size_t i = 0; i < m_Textures.size(); ++i) {
        if (m_Textures[i].first == key) {
            place = i;
            break;
        }
        if (!m_Textures[i].first) {
            place = i;
        }
    }
    if (place == m_Textures.size()) {
        m_Textures.emplace_back();
    }
    m_Textures[place] = {key, ONK::vSmartPtr<vTextureResource>(texture)};
    return static_cast<uint32_t>(place + 1);
}

bool vVidTextureCache::AddImage(KelTexturePixelImage* image, bool mipmaps, uint32_t& id) {
    auto* const textures = vNETextureManager::GetInstance();
    id = _Add(image, textures ? textures->GetTexture(image, mipmaps, false, nullptr) : nullptr);
    return true;
}

bool vVidTextureCache::AddVisuTexture(KelVisuTexture* texture, uint32_t& id) {
    id = 0;
    auto* const engineTexture = dynamic_cast<vNETextureIdWrapper*>(texture);
    if (!engineTexture) {
        return false;
    }
    engineTexture->CreateGPUTexture(0);
    id = _Add(texture, engineTexture->GetResource().Get());
    // The entry is made either way; only a texture without an id of the host's own is to be bound.
    return texture->GetTextureID() == 0;
}

bool vVidTextureCache::Remove(const void* key) {
    const auto found = std::find_if(m_Textures.begin(), m_Textures.end(),
                                    [&](const auto& entry) { return entry.first == key; });
    // A null key would match a place that was emptied before.
    if (!key || found == m_Textures.end()) {
        return false;
    }
    *found = {};
    return true;
}

void vVidTextureCache::Flush() {
    m_Textures.clear();
    m_Default.Reset();
}
