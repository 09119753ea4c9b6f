#include "views/vNESupport.h"

#include "engine/vNEDriverRegistry.h"

namespace {

void Enter(vNESupport* support) {
    if (auto* registry = vNEDriverRegistry::GetInstance()) {
        registry->AddSupport(support);
    }
}

}  // namespace

vNESupport::vNESupport(const KelSupport* model, KelPixelImage* /*target*/, std::uint64_t parameter,
                       std::uint32_t flags)
    : KelSupport(model) {
    m_HostParameter = parameter;
    m_HostFlags = flags;
    Enter(this);
}

vNESupport::vNESupport(const KelSupport* model, const ONK::vSmartPtr<vTextureResource>& target, int /*layer*/,
                       std::uint64_t parameter, bool /*isVolatile*/)
    : KelSupport(model) {
    m_HostParameter = parameter;
    const vTexture::ResourceDesc& desc = target->GetDesc();
    SetWidthAndHeight(static_cast<float>(desc.m_Width), static_cast<float>(desc.m_Height));
    Enter(this);
}

vNESupport::~vNESupport() {
    if (auto* registry = vNEDriverRegistry::GetInstance()) {
        registry->RemoveSupport(this);
    }
}

void vNESupport::ReleaseGPUResources() {}

void vNESupport::RestoreGPUResources() {}

bool vNESupport::RetargetGPUSupport(const ONK::vSmartPtr<vTextureResource>& /*target*/, int /*layer*/) {
    return false;
}

RurSyncedCaptureDescription* vNESupport::EnablePixelStreaming(std::uint64_t /*callback*/,
                                                              const std::uint32_t* /*format*/) {
    return nullptr;
}

void vNESupport::DisablePixelStreaming(RurSyncedCaptureDescription* /*description*/) {}
