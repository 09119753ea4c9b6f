#pragma once
#include <Arbor/KelSupport.h>
#include <Kiln/vTextureResource.h>
#include <Plinth/KelGraphicWindow.h>

#include "views/vNEFrameCapture.h"
#include "views/vNEPixelStreaming.h"
#include "views/vNEViewport.h"

// What the engine's windows and off-screen supports have in common: all that the host asks of a support
// beyond the drawing itself. Host is the host's class that they implement. Main thread.
template <class Host>
class vNEDrawnSupport : public Host {
public:
    void AddViewpoint(KelViewpoint* viewpoint, int index = -1) override;
    void RemoveViewpoint(KelViewpoint* viewpoint) override;
    KelCharacterFont* GetCharacterFont() override;
    void OnAmbianceModified() override;

    void* CaptureDepth(uint32_t mode) override;
    void* CaptureColor(int ignored, uint32_t mode) override;
    KelPixelImage* CapturePixelImage(uint32_t x, uint32_t y, uint32_t width, uint32_t height,
                                     KelPixelImage* image, int mode) override;
    KelTexturePixelImage* CaptureTexturePixelImage(uint32_t x, uint32_t y, uint32_t width, uint32_t height,
                                                   KelTexturePixelImage* image, int ignored) override;
    void CaptureVisuTexture(uint32_t x, uint32_t y, uint32_t width, uint32_t height,
                            KelVisuTexture* texture) override;
    void CaptureTexture(uint32_t x, uint32_t y, uint32_t width, uint32_t height, IRurTexturePtr texture,
                        uint32_t layer) override;
    void CaptureTexture(uint32_t x, uint32_t y, uint32_t width, uint32_t height, IRurTexture* texture,
                        uint32_t layer) override;

    void GetViewpointMemoryStatistics(KelViewpoint* viewpoint, uint64_t sizes[6],
                                      float fragmentation[2]) override;
    void* QueryRasterizer(uint32_t value) override;
    vDirectStats& GetObserverStats(KelViewpoint* viewpoint, vDirectStats& stats) override;

    // Null when streaming is on already.
    RurSyncedCaptureDescription* EnablePixelStreaming(uint64_t callback, const uint32_t* format);
    void DisablePixelStreaming(RurSyncedCaptureDescription* description);

protected:
    template <class... Arguments>
    explicit vNEDrawnSupport(bool hasFixedModes, Arguments... arguments)
        : Host(arguments...), m_Viewport(hasFixedModes) {
        _InstallCharacterFont();
    }

    // Reads the last frame, for the captures above.
    virtual void _DrawCapture(vCaptureDescription& capture) = 0;

    // Whole pixels.
    struct vSize {
        uint32_t m_Width;
        uint32_t m_Height;
    };
    vSize _GetSize() const;
    // Runs what was recorded, here and by others. isInFrame: as vRenderManager::ExecuteRequests says
    void _ExecuteRequests(bool isInFrame);

    vNEViewport m_Viewport;
    uint32_t m_Device = 0;  // of the rasterizer; 0 until the window was shown
    // The texture that is drawn to in place of a buffer of the viewport.
    ONK::vSmartPtr<vTextureResource> m_Target;
    uint32_t m_TargetLayer = 0;

private:
    static void _InstallCharacterFont();

    vNEPixelStreaming m_Streaming;
};

extern template class vNEDrawnSupport<KelSupport>;
extern template class vNEDrawnSupport<KelGraphicWindow>;
