/*
 * Loads a texture file into a renderer's resource in two steps: _Load decodes it into a wrapper
 * and checks that the hardware can use the format, then Load makes the resource from the wrapper's
 * description and data.
 */
#include <Anvil/vCapabilitiesManager.h>
#include <Kiln/vTextureResource.h>
#include <OndixBase/vImageConverter.h>
#include <OndixBase/vNETextureLoader.h>
#include <OndixKernel/vLog.h>

bool vNETextureLoader::_Load(const char* path, ONK::vRefPtr<vTextureWrapper>& wrapper) const {
    wrapper = vTextureWrapper::Create();
    if (FAILED(vImageConverter::CreateTextureDescFromFile(wrapper, path, true))) {
        return false;
    }
    // Only block-compressed formats depend on the hardware; without a capabilities manager they
    // are refused.
    if (!vTextureFormat::GetInfo(wrapper->GetDesc().m_Format).IsBlockCompressed()) {
        return true;
    }
    const auto* capabilities = vCapabilitiesManager::GetInstance();
    return capabilities != nullptr &&
           capabilities->IsFeatureSupported(vCapabilitiesManager::eBlockCompressedTextures);
}

vResource* vNETextureLoader::Load(const char* path) const {
    ONK::vRefPtr<vTextureWrapper> wrapper;
    return _Load(path, wrapper)
               ? vTextureResource::CreateInstance(wrapper->GetDesc(), wrapper->GetTransferDesc())
               : nullptr;
}

// Releases nothing itself: the result only tells a null pointer from a resource.
int32_t vNETextureLoader::Unload(vResource* resource) const {
    if (resource == nullptr) {
        ONK::LogDefault(4, "vTextureLoader::Unload : trying to delete NULL texture");
        return E_FAIL;
    }
    return S_OK;
}
