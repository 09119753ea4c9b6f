#include "vTextureResourceManager.h"

#include <Easel/KelPixelImage.h>
#include <OndixBase/vImageConverter.h>
#include <OndixKernel/vHash.h>
#include <OndixKernelTools/vTextureUtils.h>
#include <Trowel/KelChecks.h>

#include <algorithm>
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
    delete std::exchange(s_Instance, nullptr);
}

vTextureResourceManager* vTextureResourceManager::GetInstance() {
    return s_Instance;
}

vTextureResource* vTextureResourceManager::GetTexture(const KelPixelImage* image, bool update) {
    if (image == nullptr) {
        Check_Pointer_Failed__("iImage");
        return nullptr;
    }
    const vTextureFormat::Type format = vImageConverter::ConvertFormat(image->GetFormat());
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
    Key key{0, static_cast<uint32_t>(width), static_cast<uint32_t>(height), format};
    key.m_Hash = ONK::MurmurHash3_x86_32(
        texels, vTextureUtils::ComputeImageSizeInBytes(key.m_Width, key.m_Height, 1, 0, format), 0);

    const auto holder = ImageHolder::Adopt(image->GetComponentWeakRef());
    if (const auto place = m_Places.find(key); place != m_Places.end()) {
        Entry& entry = m_Entries[place->second];
        if (std::ranges::find(entry.m_Images, holder.Get(), &ImageHolder::Get) == entry.m_Images.end()) {
            entry.m_Images.push_back(holder);
        }
        if (!entry.m_Texture) {
            entry.m_Texture = _CreateTexture(image);
        }
        return entry.m_Texture.Get();
    }
    if (update) {
        _ForgetImage(holder);
    }
    m_Entries.push_back({key, _CreateTexture(image), {holder}});
    m_Places.emplace(key, m_Entries.size() - 1);
    return m_Entries.back().m_Texture.Get();
}

ONK::vSmartPtr<vTextureResource> vTextureResourceManager::_CreateTexture(const KelPixelImage* image) {
    vTexture::ResourceDesc desc;
    vTexture::TransferDesc transfer;
    vImageConverter::CreateTextureDesc(desc, transfer, image, true);
    return vTextureResource::CreateInstance(desc, transfer);
}

void vTextureResourceManager::_ForgetImage(const ImageHolder& image) {
    for (size_t index = 0; index < m_Entries.size(); ++index) {
        std::vector<ImageHolder>& images = m_Entries[index].m_Images;
        const auto found = std::ranges::find(images, image.Get(), &ImageHolder::Get);
        if (found != images.end()) {
            images.erase(found);
            if (images.empty()) {
                _Erase(index);
            }
            return;
        }
    }
}

void vTextureResourceManager::_RemoveDeadImages() {
    for (size_t index = 0; index < m_Entries.size();) {
        std::vector<ImageHolder>& images = m_Entries[index].m_Images;
        std::erase_if(images, [](const ImageHolder& image) { return image->GiveObject() == nullptr; });
        if (images.empty()) {
            _Erase(index);
        } else {
            ++index;
        }
    }
}

void vTextureResourceManager::_Erase(size_t index) {
    m_Places.erase(m_Entries[index].m_Key);
    if (index + 1 != m_Entries.size()) {
        m_Entries[index] = std::move(m_Entries.back());
        m_Places[m_Entries[index].m_Key] = index;
    }
    m_Entries.pop_back();
}
