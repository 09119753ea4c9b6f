/*
 * Loads a file as a texture with power-of-two sides: _Load decodes and checks it, a conversion
 * rescales it, and a failure of either gives null.
 */
#include <Kiln/vTextureResource.h>
#include <OndixBase/vImageConverter.h>
#include <OndixBase/vNETexturePOTLoader.h>

#include "textures/vNETextureTables.h"

vResource* vNETexturePOTLoader::Load(const char* path) const {
    ONK::vRefPtr<vTextureWrapper> file;
    ONK::vRefPtr<vTextureWrapper> wrapper;
    if (!_Load(path, file) ||
        FAILED(vImageConverter::CreatePOTTextureDesc(wrapper, file, vNETextureTables::kPOTTolerance))) {
        return nullptr;
    }
    return vTextureResource::CreateInstance(wrapper->GetDesc(), wrapper->GetTransferDesc());
}
