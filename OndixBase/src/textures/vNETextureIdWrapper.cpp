#include "textures/vNETextureIdWrapper.h"

#include "engine/vNEDriverRegistry.h"

vNETextureIdWrapper::vNETextureIdWrapper(std::uint32_t width, std::uint32_t height, KelTextureFormat format,
                                         int mode)
    : KelVisuTexture(width, height, format, mode) {
    if (auto* registry = vNEDriverRegistry::GetInstance()) {
        registry->AddVisuTexture(this);
    }
}

vNETextureIdWrapper::~vNETextureIdWrapper() {
    if (auto* registry = vNEDriverRegistry::GetInstance()) {
        registry->DropVisuTexture(this);
    }
}

void vNETextureIdWrapper::ReleaseGPUResources() {
    m_Resource.Reset();
}
