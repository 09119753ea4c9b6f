/*
 * Creates texture wrappers through the context factory, puts them on the GPU and reads back what
 * was made. Create asks for the GPU texture before it reads the description, so a setter called on
 * a wrapper shows its effect at the next Create. The cases cover sides, samples, layers and the
 * sampler before and after the GPU resources are released.
 */
#include "textures/vNETextureIdWrapper.h"

#include <Anvil/vCapabilitiesManager.h>
#include <Anvil/vGraphicsCore.h>
#include <Arbor/KelReference.h>
#include <gtest/gtest.h>

#include "textures/vNETextureContextFactory.h"

namespace {

using Texture = KelReference<vNETextureIdWrapper>;

Texture MakeTexture(uint32_t width, uint32_t height) {
    constexpr KelTextureFormat rgba{5};
    return Texture::Adopt(
        static_cast<vNETextureIdWrapper*>(vNETextureContextFactory().NewVisuTexture(width, height, rgba, 0)));
}

vTexture::ResourceDesc Create(const Texture& texture) {
    texture->CreateGPUTexture(0);
    return texture->GetResource()->GetDesc();
}

std::pair<uint32_t, uint32_t> GetSize(const Texture& texture) {
    // Create returns a copy, and binding it to a const reference keeps that copy alive until both
    // sides are read.
    const vTexture::ResourceDesc& desc = Create(texture);
    return {desc.m_Width, desc.m_Height};
}

TEST(vNETextureIdWrapper, KindsHaveTheirSizes) {
    const Texture texture = MakeTexture(300, 200);
    // Without an exact size each side goes up to a power of two: 300 to 512 and 200 to 256.
    EXPECT_EQ(GetSize(texture), std::pair(512u, 256u));
    texture->SetExactSize();
    EXPECT_EQ(GetSize(texture), std::pair(300u, 200u));
    texture->SetCube();
    // The faces of a cube are square, so the larger side, 300, counts for both.
    EXPECT_EQ(GetSize(texture), std::pair(300u, 300u));
    EXPECT_EQ(Create(texture).m_Type, vTexture::TypeCube);
    EXPECT_EQ(GetSize(MakeTexture(0, 64)), std::pair(1u, 64u));

    // Too large for any memory: no texture, and no second try.
    const Texture huge = MakeTexture(~0u, ~0u);
    EXPECT_EQ(huge->CreateGPUTexture(0), 1);
    EXPECT_FALSE(huge->GetResource());
    EXPECT_TRUE(huge->IsGPUTextureCreated());
}

TEST(vNETextureIdWrapper, SamplesAndLayers) {
    const Texture texture = MakeTexture(4, 4);
    texture->SetLayerCount(6);
    Create(texture);
    // Three samples become four, and the new count drops the GPU texture until the next Create.
    // Setting four again further down changes nothing, so the texture stays.
    texture->SetSampleCount(3);
    EXPECT_EQ(texture->GetSampleCount(), 4u);
    EXPECT_FALSE(texture->IsGPUTextureCreated());
    EXPECT_EQ(Create(texture).m_SampleCount, 4u);
    EXPECT_EQ(Create(texture).m_Depth, 6u);
    texture->SetSampleCount(4);
    EXPECT_TRUE(texture->IsGPUTextureCreated());
}

TEST(vNETextureIdWrapper, ComesBackAfterAStop) {
    KelVisuTextureParameters parameters;
    parameters.m_WrappingS = KelTextureWrapping{1};
    parameters.m_SecondFilter = KelTextureFilter{5};
    parameters.m_AutoMipMapGeneration = true;
    const Texture texture = MakeTexture(300, 200);
    texture->SetParameters(&parameters);
    const auto getSampler = [&] {
        EXPECT_TRUE(Create(texture).m_GenerateMips);
        const vSampler::Desc* const sampler = vGraphicsCore::GetSamplerDesc(texture->GetSampler());
        // The fallback pair equals neither expected pair, so a missing sampler fails the
        // comparison instead of being dereferenced.
        return sampler != nullptr ? std::pair(sampler->WrapU, sampler->MipFilter)
                                  : std::pair(vWrapMode::MirrorOnce, vFilter::None);
    };
    vCapabilitiesManager::CreateInstance();
    EXPECT_EQ(getSampler(), std::pair(vWrapMode::Repeat, vFilter::Linear));

    texture->ReleaseGPUResources();
    EXPECT_FALSE(texture->GetResource());
    vCapabilitiesManager::GetInstance()->SetFeatureSupported(vCapabilitiesManager::eNonPowerOfTwoTextures,
                                                             false);
    EXPECT_EQ(getSampler(), std::pair(vWrapMode::ClampToEdge, vFilter::None));
}

}  // namespace
