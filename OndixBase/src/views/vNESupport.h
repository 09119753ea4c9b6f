#pragma once
#include <Arbor/KelSupport.h>
#include <Kiln/vTextureResource.h>
#include <OndixKernel/vPointers.h>

struct RurSyncedCaptureDescription;

// A surface that the host draws off-screen: into a pixel image, or into a texture.
class vNESupport : public KelSupport {
public:
    vNESupport(const KelSupport* model, KelPixelImage* target, std::uint64_t parameter, std::uint32_t flags);
    vNESupport(const KelSupport* model, const ONK::vSmartPtr<vTextureResource>& target, int layer,
               std::uint64_t parameter, bool isVolatile);
    ~vNESupport() override;

    void ReleaseGPUResources();
    void RestoreGPUResources();
    bool RetargetGPUSupport(const ONK::vSmartPtr<vTextureResource>& target, int layer);
    RurSyncedCaptureDescription* EnablePixelStreaming(std::uint64_t callback, const std::uint32_t* format);
    void DisablePixelStreaming(RurSyncedCaptureDescription* description);
};
