#pragma once
#include <Kiln/vResource.h>
#include <OndixBase/Export.h>

// Loads texture files with their sides resized to powers of two.
class ONDIXBASE_API vNETexturePOTLoader : public vResourceLoader {
public:
    vResource* Load(const char* path) const override;
    std::int32_t Unload(vResource* resource) const override;
};
