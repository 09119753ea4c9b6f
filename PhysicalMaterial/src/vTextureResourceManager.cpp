/*
 * Shares one texture among images of equal pixels, size and format, and decides how long it stays.
 * m_Textures finds textures by key but holds them weakly; they are kept alive by the entries in
 * m_Images, by the lists of drawn textures and by their users. GetTexture fills both tables, and a
 * purge removes the entries of images that have ended. GetInstance gives null until CreateInstance
 * has succeeded.
 */
#include "vTextureResourceManager.h"

#include <Easel/KelPixelImage.h>
#include <OndixBase/vImageConverter.h>
#include <OndixKernel/vHash.h>
#include <OndixKernelTools/vTextureUtils.h>
#include <Trowel/KelChecks.h>

#include <new>
#include <utility>

#include "textures/vNETextureTables.h"

namespace {
vTextureResourceManager* s_Instance = nullptr;
}

bool vTextureResourceManager::CreateInstance() {
    if (s_Instance == nullptr) {
        s_Instance = new (std::nothrow) vTextureResourceManager;
    }
    return s_Instance != nullptr;
}

void vTextureResourceManager::DestroyInstance() {
    // The pointer is cleared before the deletion, so GetInstance already gives null while the
    // destructor runs, and a second call does nothing.
    delete std::exchange(s_Instance, nullptr);
}

vTextureResourceManager* vTextureResourceManager::GetInstance() {
    return s_Instance;
}

vTextureResource* vTextureResourceManager::GetTexture(const KelPixelImage* image, bool isRGBA) {
    if (image == nullptr) {
        Check_Pointer_Failed__("iImage");
        return nullptr;
    }
    const vTextureFormat::Type format = vImageConverter::ConvertFormat(image->GetFormat());
    // A pixel size of 0 is accepted only for block-compressed formats.
    if (image->GetPixelSize() == 0 && !vTextureFormat::GetInfo(format).IsBlockCompressed()) {
        Check_TRUE_Failed__(
            "format == RGB_S3TC_DXT1 || format == RGBA_S3TC_DXT1 ||format == RGBA_S3TC_DXT3 || "
            "format == RGBA_S3TC_DXT5");
        return nullptr;
    }
    const void* const texels = vNETextureTables::GetTexels(*image);
    if (texels == nullptr) {
        return nullptr;  // a picture of no size
    }
    int width = 0;
    int height = 0;
    image->GetSize(width, height);
    // Part of the key, so that a converted texture and a plain one of the same pixels stay apart.
    // An image that is RGBA8 already has one key for both requests.
    const bool isConverted = isRGBA && format != vTextureFormat::RGBA8;
    Key key{0, static_cast<uint32_t>(width), static_cast<uint32_t>(height), format, isConverted};
    // Hashes the pixels as they came, so a known texture is found without converting anything.
    key.m_Hash = ONK::MurmurHash3_x86_32(
        texels, vTextureUtils::ComputeImageSizeInBytes(key.m_Width, key.m_Height, 1, 0, format), 0);

    ONK::vWeakPtr<vTextureResource>& known = m_Textures[key];
    // Null for a new key as well as for a texture that has ended; both cases create one. If that
    // fails, null is stored and the next call tries again.
    ONK::vSmartPtr<vTextureResource> texture = known.Lock();
    if (!texture) {
        if (isConverted) {
            KelPixelImage converted(*image);
            converted.ConvertTo(RGBA_8BIT);
            texture = _CreateTexture(&converted);
        } else {
            texture = _CreateTexture(image);
        }
        known = texture;
    }
    // The key is the address of the weak reference, not of the image. The entry holds that object,
    // so its address can't be reused while the entry exists. Changed pixels replace the image's
    // former texture.
    auto reference = KelReference<KelSysWeakRef>::Adopt(image->GetComponentWeakRef());
    Image& entry = m_Images[reference.Get()];
    entry = {std::move(reference), std::move(texture)};
    return entry.m_Texture.Get();
}

ONK::vSmartPtr<vTextureResource> vTextureResourceManager::_CreateTexture(const KelPixelImage* image) {
    vTexture::ResourceDesc desc;
    vTexture::TransferDesc transfer;
    vImageConverter::CreateTextureDesc(desc, transfer, image, true);
    return vTextureResource::CreateInstance(desc, transfer);
}

void vTextureResourceManager::NotifyNewFrame() {
    // A frame may begin more than once before something is drawn.
    if (!m_DrawnTextures.empty()) {
        // With A drawn in one frame and B in the next, A is kept after the first call and released
        // by the second, when B takes its place.
        m_FormerDrawnTextures = std::exchange(m_DrawnTextures, {});
        m_HasDrawn = true;
    }
}

void vTextureResourceManager::ReleaseImage(KelReference<KelPixelImage> image) {
    if (!image) {
        return;
    }
    // Must be fetched before the image is let go, which may destroy it. Only if nobody else holds
    // the image is its entry removed, so callers should move their reference in.
    const auto reference = KelReference<KelSysWeakRef>::Adopt(image->GetComponentWeakRef());
    image = {};
    if (!reference->GiveObject()) {
        m_Images.erase(reference.Get());
    }
}

void vTextureResourceManager::OnMaterialEnded() {
    // With 80 images the 11th ended material starts a purge; with fewer than 8, each one does.
    if (++m_EndedMaterials > m_Images.size() / 8) {
        _RemoveDeadImages();
    }
}

void vTextureResourceManager::_RemoveDeadImages() {
    m_EndedMaterials = 0;
    // Nothing drawn since the last purge: the textures kept for immediate drawing go, too.
    if (!std::exchange(m_HasDrawn, false)) {
        m_FormerDrawnTextures.clear();
    }
    // Images come first, because their entries hold the textures; only afterwards can the weak
    // pointers below turn out empty.
    std::erase_if(m_Images, [](const auto& entry) { return !entry.second.m_Image->GiveObject(); });
    // As long as there are more images, those that ended take little memory, and the search would take time.
    if (m_Textures.size() > m_Images.size()) {
        std::erase_if(m_Textures, [](const auto& entry) { return !entry.second.Lock(); });
    }
}
