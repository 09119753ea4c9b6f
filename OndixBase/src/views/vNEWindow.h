#pragma once
#include <Kiln/vTextureResource.h>
#include <OndixKernel/vPointers.h>
#include <Plinth/KelGraphicWindow.h>

struct RurSyncedCaptureDescription;

// A graphic window of the host. The host owns it by counting; the driver registry knows it.
class vNEWindow : public KelGraphicWindow {
public:
    vNEWindow(int first, int second, int third);
    // A slave draws a part of its master's picture.
    vNEWindow(int first, int second, KelGraphicWindow* master, int last);
    ~vNEWindow() override;

    void NotifyNewFrame();
    void ReleaseGPUResources();
    void RestoreGPUResources();
    // An empty target detaches. False when the window takes no target.
    bool AttachRenderTarget(const ONK::vSmartPtr<vTextureResource>& target, int layer);
    RurSyncedCaptureDescription* EnablePixelStreaming(std::uint64_t callback, const std::uint32_t* format);
    void DisablePixelStreaming(RurSyncedCaptureDescription* description);
};
