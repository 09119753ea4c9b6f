#include <OndixBase/vNETexturePOTLoader.h>

vResource* vNETexturePOTLoader::Load(const char* /*path*/) const {
    return nullptr;
}

std::int32_t vNETexturePOTLoader::Unload(vResource* /*resource*/) const {
    return 0;
}
