/*
 * Tells procedural names by their extension and makes a texture from an image, with a temporary
 * wrapper in between that works out its description and transfer.
 */
#include "textures/vNEProceduralTexture.h"

#include <Kiln/vTextureResource.h>
#include <OndixBase/vImageConverter.h>

#include <cstring>
#include <string_view>

bool vNEIsProceduralName(const char* name) {
    // The last dot decides: "a.proc.png" gives ".png" and is refused.
    const char* dot = std::strrchr(name, '.');
    const std::string_view extension = dot != nullptr ? dot : "";
    return extension == ".proc" || extension == ".procedural";
}

vTextureResource* vNECreateProceduralTexture(const KelPixelImage* image, const char* name) {
    const ONK::vRefPtr<vTextureWrapper> wrapper = vTextureWrapper::Create();
    if (!wrapper || FAILED(vImageConverter::CreateTextureDesc(wrapper, image, true))) {
        return nullptr;
    }
    auto* texture = vTextureResource::CreateInstance(wrapper->GetDesc(), wrapper->GetTransferDesc());
    if (texture != nullptr) {
        texture->SetResourceName(name);
    }
    return texture;
}
