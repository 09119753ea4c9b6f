#include "text/vVolTextureFontManager.h"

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
    return *this;
}

vVolTextureFontManager::~vVolTextureFontManager() {
    DestroyFonts();
    DestroyMaterials();
}

vVolTextureFontManager::Resource vVolTextureFontManager::GetRenderingResource(const KelFreeTypeTextFormat*) {
    return {};
}

void vVolTextureFontManager::DestroyFonts() {}
void vVolTextureFontManager::CreateMaterials() {}
void vVolTextureFontManager::DestroyMaterials() {}
