/*
 * Serves the texture fonts of the volatile texts. The constructors make one atlas for each row of
 * a fixed table. A request then picks the atlas by the format's hint and render mode, looks for a
 * compatible font in that atlas and makes one only when there is none, so fonts add up until
 * DestroyFonts or the destructor. Teardown insists that the manager holds the last reference to
 * each font and atlas.
 */
#include "text/vVolTextureFontManager.h"

#include <Arbor/KelFreeTypeTextGP.h>
#include <Bedrock/KelFatalError.h>

#include <algorithm>
#include <utility>

namespace {

constexpr uint32_t kAtlasSize = 2048;
constexpr int kChannels = 4;
constexpr uint32_t kAnyMode = 0xFFFFFFFF;

struct AtlasDesc {
    uint32_t m_FormatHint;
    uint32_t m_RenderModes;
    uint32_t m_Kind;
    uint32_t m_PaddingX;
    uint32_t m_PaddingY;
};
using Manager = vVolTextureFontManager;
// The order counts: the first match wins, and row 0 also takes formats that match nothing. Its
// mask of 0 fits no render mode, so it is reached only that way. With eScreenText, mode 32 fails
// 31 (31 & 32 is 0) but fits 480, which gives row 3.
constexpr AtlasDesc s_Atlases[] = {
    {KelFreeTypeTextFormat::eScreenText, 0, Manager::eDefault, 4, 4},
    {KelFreeTypeTextFormat::eScreenText, 31, Manager::eGamma, 1, 1},
    {KelFreeTypeTextFormat::eDistanceField1, kAnyMode, Manager::eColor, 4, 4},
    {KelFreeTypeTextFormat::eScreenText, 480, Manager::eSubpixel, 3, 0},
    {KelFreeTypeTextFormat::eDistanceField2, kAnyMode, Manager::eOutline, 1, 1},
};

// Somebody who still held the object would draw with what is gone.
template <class T>
void ReleaseLast(KelReference<T> reference) {
    T* const object = reference.Get();
    // Keeps the object alive while the reference goes, so that Release can report the count: 1,
    // then 2, 1 and at last 0 when nobody else holds it.
    object->AddRef();
    reference = {};
    const int ref = object->Release();
    if (ref != 0) {
        KelFatalError("AssertionFailed:ref == 0");
    }
}

}  // namespace

const KelMetaClass* vVolTextureFontManager::MetaObject() {
    static const KelMetaClass meta("vVolTextureFontManager", KelBaseUnknown::MetaObject());
    return &meta;
}

vVolTextureFontManager::vVolTextureFontManager() {
    CreateMaterials();
}

vVolTextureFontManager::vVolTextureFontManager(const vVolTextureFontManager& other) : KelBaseUnknown(other) {
    CreateMaterials();
}

vVolTextureFontManager& vVolTextureFontManager::operator=(const vVolTextureFontManager&) {
    // Takes nothing over, so what this manager has handed out stays valid.
    return *this;
}

vVolTextureFontManager::~vVolTextureFontManager() {
    // Fonts first: they were built on the atlases, whose own check allows no other holder.
    DestroyFonts();
    DestroyMaterials();
}

uint32_t vVolTextureFontManager::_ChooseAtlas(const KelFreeTypeTextFormat& format) const {
    const auto atlas = std::find_if(m_Atlases.begin(), m_Atlases.end(), [&format](const AtlasEntry& entry) {
        return entry.m_FormatHint == format.GetFormatHint() &&
               (entry.m_RenderModes == kAnyMode || (entry.m_RenderModes & format.GetRenderMode()) != 0);
    });
    return atlas != m_Atlases.end() ? static_cast<uint32_t>(atlas - m_Atlases.begin()) : 0;
}

vVolTextureFontManager::Resource vVolTextureFontManager::GetRenderingResource(
    const KelFreeTypeTextFormat* format) {
    if (!format || !format->GetFace()) {
        return {};
    }
    const uint32_t index = _ChooseAtlas(*format);
    const AtlasEntry& atlas = m_Atlases[index];
    const auto known = std::find_if(m_Fonts.begin(), m_Fonts.end(), [&](const FontEntry& font) {
        return font.m_Atlas == index && font.m_Font->IsFormatCompatible(format);
    });
    if (known != m_Fonts.end()) {
        // The face of the format before may be gone.
        known->m_Font->SetFace(format->GetFace());
        return {known->m_Font.Get(), atlas.m_Atlas.Get(), atlas.m_Kind};
    }
    // The entry keeps an index and callers get pointers to the objects themselves, so both survive
    // when a list grows.
    m_Fonts.push_back(
        {KelReference<vVolTextureFont>::Adopt(new vVolTextureFont(atlas.m_Atlas.Get(), *format)), index});
    return {m_Fonts.back().m_Font.Get(), atlas.m_Atlas.Get(), atlas.m_Kind};
}

void vVolTextureFontManager::CreateMaterials() {
    for (const AtlasDesc& desc : s_Atlases) {
        auto atlas = KelReference<vTextureAtlas>::Adopt(new vTextureAtlas(kAtlasSize, kAtlasSize, kChannels));
        atlas->SetPaddingX(desc.m_PaddingX);
        atlas->SetPaddingY(desc.m_PaddingY);
        m_Atlases.push_back({std::move(atlas), desc.m_FormatHint, desc.m_RenderModes, desc.m_Kind});
    }
}

void vVolTextureFontManager::DestroyFonts() {
    for (FontEntry& font : std::exchange(m_Fonts, {})) {
        ReleaseLast(std::move(font.m_Font));
    }
}

void vVolTextureFontManager::DestroyMaterials() {
    for (AtlasEntry& atlas : std::exchange(m_Atlases, {})) {
        ReleaseLast(std::move(atlas.m_Atlas));
    }
}
