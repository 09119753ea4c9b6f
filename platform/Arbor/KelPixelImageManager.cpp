/*
 * Keeps images under names in two separate places: a registry of texture images behind static
 * methods, and the manager with its maps of pixel images and of ready textures. Lookups answer
 * null for an unknown name, but they differ in ownership: GetImage lends its pointer, while
 * GetImageFromList and GetRurImage add a reference that the caller must release.
 */
#include <Arbor/KelPixelImageManager.h>
#include <Arbor/KelTexturePixelImage.h>

namespace {

// Both registries are never destroyed: their images may be textures of an engine that has ended by then.
std::map<std::string, KelReference<KelTexturePixelImage>>& GetTextureImages() {
    static auto* const images = new std::map<std::string, KelReference<KelTexturePixelImage>>;
    return *images;
}

}  // namespace

const KelMetaClass* KelTexturePixelImage::MetaObject() {
    static const KelMetaClass meta("KelTexturePixelImage", KelPixelImage::MetaObject());
    return &meta;
}

KelTexturePixelImage* KelTexturePixelImage::GetImageFromList(const char* name) {
    // A null name is looked up as the empty one, since a std::string can't be made from null.
    const auto found = GetTextureImages().find(name ? name : "");
    if (found == GetTextureImages().end()) {
        return nullptr;
    }
    found->second->AddRef();
    return found->second.Get();
}

void KelTexturePixelImage::RegisterImage(const char* name, KelTexturePixelImage* image) {
    // A null image removes the entry; any other replaces what the name had.
    if (image) {
        GetTextureImages()[name] = KelReference<KelTexturePixelImage>(image);
    } else {
        GetTextureImages().erase(name);
    }
}

KelPixelImageManager* KelPixelImageManager::GetInstance() {
    static KelPixelImageManager* const manager = new KelPixelImageManager;
    return manager;
}

KelPixelImage* KelPixelImageManager::GetImage(const char* name) const {
    const auto found = m_Images.find(name ? name : "");
    return found == m_Images.end() ? nullptr : found->second.Get();
}

KelRurImage* KelPixelImageManager::GetRurImage(const char* name) const {
    const auto found = m_RurImages.find(name ? name : "");
    // An entry may itself hold null, and AddRef must not be called through it.
    if (found == m_RurImages.end() || !found->second) {
        return nullptr;
    }
    found->second->AddRef();
    return found->second.Get();
}

// Leaves the registry of texture images alone.
void KelPixelImageManager::Clear() {
    m_Images.clear();
    m_RurImages.clear();
}
