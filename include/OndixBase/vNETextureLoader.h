#pragma once
#include <Kiln/vResource.h>
#include <OndixBase/Export.h>

// Loads texture files for the resource manager.
class ONDIXBASE_API vNETextureLoader : public vResourceLoader {
public:
    vResource* Load(const char* path) const override;
    std::int32_t Unload(vResource* resource) const override;
};
