#include <OndixBase/vNETextureLoader.h>

vResource* vNETextureLoader::Load(const char* /*path*/) const {
    return nullptr;
}

std::int32_t vNETextureLoader::Unload(vResource* /*resource*/) const {
    return 0;
}
