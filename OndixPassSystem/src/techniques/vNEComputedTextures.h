#pragma once
#include <Anvil/vTexture.h>

#include "generation/vNEGenerator.h"

class vTextureResource;

// Textures that are computed for passes to read. The renderer's resource manager knows them, so that later
// generations find them by their names.
class vNEComputedTextures final : public vNEGenerator {
public:
    using vNEGenerator::vNEGenerator;

    // Whether there is one. It stays as long as the frame's texts need it.
    bool _Find(const std::string& name);
    // False when no texture can be made of the texels. The path is for those who ask where it came from.
    bool _Add(const std::string& name, const vTexture::ResourceDesc& desc, const vDataBlob& texels,
              const std::string& path = {});
    // The name for passes.
    std::string _Declare(const std::string& name);

private:
    void _Hold(vTextureResource* texture);
};
