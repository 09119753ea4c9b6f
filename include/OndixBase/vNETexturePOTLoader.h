#pragma once
#include <OndixBase/vNETextureLoader.h>

// Loads image files as textures whose sides are powers of two.
class ONDIXBASE_API vNETexturePOTLoader : public vNETextureLoader {
public:
    vResource* Load(const char* path) const override;
};
