#include "text/vVolCharacterFont.h"

const KelMetaClass* vVolCharacterFont::MetaObject() {
    static const KelMetaClass meta("vVolCharacterFont", KelCharacterFont::MetaObject());
    return &meta;
}

vVolCharacterFont::vVolCharacterFont() = default;

vVolCharacterFont::vVolCharacterFont(const vVolCharacterFont& other)
    : vICharacterFont(other),
      m_LastCharacters(other.m_LastCharacters),
      m_GeneratedCharacters(other.m_GeneratedCharacters) {}

vVolCharacterFont& vVolCharacterFont::operator=(const vVolCharacterFont& other) {
    if (this != &other) {
        DestroyTextureFonts();
        vICharacterFont::operator=(other);
        m_LastCharacters = other.m_LastCharacters;
        m_GeneratedCharacters = other.m_GeneratedCharacters;
    }
    return *this;
}

vVolCharacterFont::~vVolCharacterFont() = default;

int vVolCharacterFont::CreateFontIndex(float) {
    return -1;
}

void vVolCharacterFont::GenerateChar(const KelUnicodeString&) {}

int vVolCharacterFont::GetFontHeightFast(const KelUnicodeString& text, int index) const {
    return KelCharacterFont::GetFontHeightFast(text, index);
}

vVolTextureFont* vVolCharacterFont::TextureFont(uint32_t) {
    return nullptr;
}

vVolTextureFontManager* vVolCharacterFont::GetTextureFontManager() {
    if (!m_TextureFontManager) {
        m_TextureFontManager = KelReference<vVolTextureFontManager>::Adopt(new vVolTextureFontManager);
    }
    return m_TextureFontManager.Get();
}

void vVolCharacterFont::CreateTextureFonts() {}

void vVolCharacterFont::DestroyTextureFonts() {
    m_TextureFonts.clear();
}
