#pragma once
#include <Kiln/vResource.h>
#include <OndixBase/Export.h>
#include <OndixBase/vTextureWrapper.h>

// Loads image files as textures of their own size for the resource manager.
class ONDIXBASE_API vNETextureLoader : public vResourceLoader {
public:
    vResource* Load(const char* path) const override;
    // Only takes note: the resource manager releases the texture.
    int32_t Unload(vResource* resource) const override;

protected:
    // False for files that can't be read, and for block-compressed ones that the hardware can't use.
    bool _Load(const char* path, ONK::vRefPtr<vTextureWrapper>& wrapper) const;
};
