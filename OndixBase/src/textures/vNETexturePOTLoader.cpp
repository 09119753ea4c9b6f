#include <Kiln/vTextureResource.h>
#include <OndixBase/vImageConverter.h>
#include <OndixBase/vNETexturePOTLoader.h>

namespace {
// Pixels by which a picture may grow before it is shrunk instead.
constexpr std::uint32_t kTolerance = 0x40000;
}  // namespace

vResource* vNETexturePOTLoader::Load(const char* path) const {
    ONK::vRefPtr<vTextureWrapper> file;
    ONK::vRefPtr<vTextureWrapper> wrapper;
    if (!_Load(path, file) || FAILED(vImageConverter::CreatePOTTextureDesc(wrapper, file, kTolerance))) {
        return nullptr;
    }
    return vTextureResource::CreateInstance(wrapper->GetDesc(), wrapper->GetTransferDesc());
}
