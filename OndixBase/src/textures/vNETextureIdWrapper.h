#pragma once
#include <Arbor/KelVisuTexture.h>
#include <Kiln/vTextureResource.h>
#include <OndixKernel/vPointers.h>

// A visu texture of the host with its renderer texture.
class vNETextureIdWrapper : public KelVisuTexture {
public:
    vNETextureIdWrapper(std::uint32_t width, std::uint32_t height, KelTextureFormat format, int mode);
    ~vNETextureIdWrapper() override;

    const ONK::vSmartPtr<vTextureResource>& GetResource() const { return m_Resource; }
    void ReleaseGPUResources();

private:
    ONK::vSmartPtr<vTextureResource> m_Resource;
};
