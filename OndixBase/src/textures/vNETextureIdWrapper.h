#pragma once
#include <Anvil/vSampler.h>
#include <Arbor/KelVisuTexture.h>
#include <Kiln/vTextureResource.h>
#include <OndixKernel/vPointers.h>

// A visu texture of the host with its renderer's texture and its sampler. Both are made on first use,
// released when the render engine stops and made again on the next use. Main thread only.
class vNETextureIdWrapper : public KelVisuTexture {
public:
    vNETextureIdWrapper(uint32_t width, uint32_t height, KelTextureFormat format, int mode);
    ~vNETextureIdWrapper() override;

    int CreateGPUTexture(int option) override;
    void SetExactSize() override { _SetKind(Kind::ExactSize); }
    bool IsExactSize() const override { return m_Kind == Kind::ExactSize; }
    // Rounds up to a power of two.
    void SetSampleCount(uint32_t count) override;
    void SetCube() override { _SetKind(Kind::Cube); }
    bool IsCube() const override { return m_Kind == Kind::Cube; }
    void ReleaseGPUTexture() override;
    void UpdateSampler() override;

    // Empty until the texture is created, and when that failed.
    const ONK::vSmartPtr<vTextureResource>& GetResource() const { return m_Resource; }
    // 0 without parameters.
    handletd<vSampler> GetSampler() const { return m_Sampler; }

    // For the stop of the render engine.
    void ReleaseGPUResources();
    // For those who held a visu texture's resource over the stop: makes the new one and takes it instead. Any
    // other resource stays.
    static void Renew(ONK::vSmartPtr<vTextureResource>& resource);

private:
    enum class Kind : uint32_t { PowerOfTwo, ExactSize, Cube };

    void _SetKind(Kind kind);

    ONK::vSmartPtr<vTextureResource> m_Resource;
    ONK::vWeakPtr<vTextureResource> m_StoppedResource;  // the one that the last stop took
    vSampler::Desc m_SamplerDesc;
    handletd<vSampler> m_Sampler;
    Kind m_Kind = Kind::PowerOfTwo;
};
