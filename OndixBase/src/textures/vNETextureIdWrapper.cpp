/*
 * Gives a visu texture of the host its GPU texture and sampler on demand. CreateGPUTexture makes
 * what is missing, the setters drop a texture that no longer fits, and two flags tell what is
 * still valid. Each object enters itself in the driver registry, which is how Renew finds the
 * texture that a resource from before a stop belonged to.
 */
#include "textures/vNETextureIdWrapper.h"

#include <Anvil/vCapabilitiesManager.h>
#include <Anvil/vGraphicsCore.h>
#include <OndixBase/vNETextureManager.h>

#include <algorithm>
#include <bit>
#include <utility>

#include "engine/vNEDriverRegistry.h"
#include "textures/vNETextureTables.h"
#include "vid/vVidTextureCache.h"

namespace {

// 0 becomes 1; beyond 2^31 there is none.
uint32_t RoundUpToPowerOfTwo(uint32_t value) {
    // std::bit_ceil is undefined when the result doesn't fit, hence the cap at 2^31. For example,
    // 600 becomes 1024 and 1024 stays.
    return std::bit_ceil(std::min(value, 1u << 31));
}

}  // namespace

vNETextureIdWrapper::vNETextureIdWrapper(uint32_t width, uint32_t height, KelTextureFormat format, int mode)
    : KelVisuTexture(width, height, format, mode) {
    // Without a registry the texture works all the same, but Renew can't find it.
    if (auto* registry = vNEDriverRegistry::GetInstance()) {
        registry->AddVisuTexture(this);
    }
}

vNETextureIdWrapper::~vNETextureIdWrapper() {
    vGraphicsCore::DeleteSampler(nullptr, m_Sampler);
    if (auto* cache = vVidTextureCache::GetInstance()) {
        cache->Remove(static_cast<const KelVisuTexture*>(this));
    }
    if (auto* registry = vNEDriverRegistry::GetInstance()) {
        registry->DropVisuTexture(this);
    }
}

// The kind decides the size and type of the GPU texture, so a change drops it and the next
// CreateGPUTexture makes the right one.
void vNETextureIdWrapper::_SetKind(Kind kind) {
    if (m_Kind != kind) {
        m_Kind = kind;
        ReleaseGPUTexture();
    }
}

void vNETextureIdWrapper::SetSampleCount(uint32_t count) {
    if (m_SampleCount != count) {
        m_SampleCount = RoundUpToPowerOfTwo(count);
        ReleaseGPUTexture();
    }
}

void vNETextureIdWrapper::ReleaseGPUTexture() {
    // The flag and not the pointer is tested, because after a failed creation the flag is set with
    // an empty pointer; clearing it permits a new try.
    if (m_GPUTextureCreated) {
        m_Resource.Reset();
        m_GPUTextureCreated = false;
    }
}

void vNETextureIdWrapper::ReleaseGPUResources() {
    // With no resource the older weak pointer stays, so a second stop without a use in between
    // doesn't lose the link that Renew needs.
    if (m_Resource) {
        m_StoppedResource = m_Resource;
    }
    ReleaseGPUTexture();
    // All samplers end with the stop: others tell by one of theirs whether they need new ones.
    vGraphicsCore::DeleteSampler(nullptr, std::exchange(m_Sampler, {}));
    m_SamplerUpToDate = false;
}

void vNETextureIdWrapper::Renew(ONK::vSmartPtr<vTextureResource>& resource) {
    const auto* registry = vNEDriverRegistry::GetInstance();
    // An empty pointer must not reach the loop: it would equal the empty lock of a texture that
    // was never stopped.
    if (!resource || registry == nullptr) {
        return;
    }
    for (vNETextureIdWrapper* texture : registry->GetVisuTextures()) {
        // The caller's own reference keeps the old resource alive, so the weak pointer can still
        // be locked and compared.
        if (texture->m_StoppedResource.Lock() == resource) {
            // If another holder has already renewed this texture, nothing new is made and both end
            // up with the same resource.
            texture->CreateGPUTexture(0);
            resource = texture->GetResource();
            return;
        }
    }
}

void vNETextureIdWrapper::UpdateSampler() {
    // Without parameters the flag stays false, so a later call tries again once there are some.
    if (m_SamplerUpToDate || m_Parameters == nullptr) {
        return;
    }
    vSampler::Desc desc;
    desc.WrapU = vNETextureManager::GetRurWrapMode(m_Parameters->GetWrappingS());
    desc.WrapV = vNETextureManager::GetRurWrapMode(m_Parameters->GetWrappingT());
    // Only the wrapping for S and T is read here, so the third direction follows S.
    desc.WrapW = desc.WrapU;
    // Magnification uses no mip levels, so that half of the answer is dropped.
    vFilter::Type ignored{};
    vNETextureManager::GetTextureFilter(m_Parameters->GetFirstFilter(), desc.MagFilter, ignored);
    vNETextureManager::GetTextureFilter(m_Parameters->GetSecondFilter(), desc.MinFilter, desc.MipFilter);

    uint32_t width = 0;
    uint32_t height = 0;
    GetDimension(width, height);
    const auto* capabilities = vCapabilitiesManager::GetInstance();
    // A missing capabilities manager counts as no support. Then a 600x512 texture loses repeat,
    // mirror and mip filtering, while clamping modes stay as they are.
    if ((capabilities == nullptr ||
         !capabilities->IsFeatureSupported(vCapabilitiesManager::eNonPowerOfTwoTextures)) &&
        !vNETextureTables::HasPowerOfTwoSides(width, height)) {
        for (vWrapMode::Type* wrap : {&desc.WrapU, &desc.WrapV, &desc.WrapW}) {
            if (*wrap == vWrapMode::Repeat || *wrap == vWrapMode::Mirror) {
                *wrap = vWrapMode::ClampToEdge;
            }
        }
        desc.MipFilter = vFilter::None;
    }

    vGraphicsCore::DeleteSampler(nullptr, m_Sampler);
    m_SamplerDesc = desc;
    vGraphicsCore::CreateSampler(nullptr, m_SamplerDesc, m_Sampler);
    m_SamplerUpToDate = true;
}

int vNETextureIdWrapper::CreateGPUTexture(int /*option*/) {
    // Comes before the early return, so a sampler that is out of date is replaced even when the
    // texture itself can stay.
    if (!m_SamplerUpToDate) {
        UpdateSampler();
    }
    if (m_GPUTextureCreated) {
        return 1;
    }

    uint32_t width = 0;
    uint32_t height = 0;
    GetDimension(width, height);
    // For a size of 600x300, PowerOfTwo gives 1024x512, Cube gives 600x600 and ExactSize leaves it
    // alone.
    if (m_Kind == Kind::PowerOfTwo) {
        width = RoundUpToPowerOfTwo(width);
        height = RoundUpToPowerOfTwo(height);
    } else if (m_Kind == Kind::Cube) {
        width = height = std::max(width, height);
    }

    vTexture::ResourceDesc desc =
        vNETextureTables::MakeDesc(width, height, {vNETextureTables::FromVisuTexture(m_Format, m_DataType)});
    desc.m_Type = m_Kind == Kind::Cube ? vTexture::TypeCube : vTexture::Type2D;
    desc.m_Depth = std::max(m_LayerCount, 1u);
    // The description has one byte for the samples.
    desc.m_SampleCount = std::max(m_SampleCount & 0xFF, 1u);
    const auto* capabilities = vCapabilitiesManager::GetInstance();
    const bool needsPowerOfTwo = capabilities != nullptr && !capabilities->IsFeatureSupported(
                                                                vCapabilitiesManager::eNonPowerOfTwoTextures);
    desc.m_GenerateMips = m_Parameters != nullptr && m_Parameters->GetAutoMipMapGeneration() &&
                          (needsPowerOfTwo || std::has_single_bit(width) || std::has_single_bit(height));

    m_Resource = vTextureResource::CreateInstance(desc);
    if (m_Resource) {
        m_Resource->Prepare();
    }
    // Also after a failure: it isn't tried again before a release.
    m_GPUTextureCreated = true;
    return 1;
}
