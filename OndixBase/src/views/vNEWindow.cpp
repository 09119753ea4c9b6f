#include "views/vNEWindow.h"

#include "engine/vNEDriverRegistry.h"

namespace {

void Enter(vNEWindow* window) {
    if (auto* registry = vNEDriverRegistry::GetInstance()) {
        registry->AddGraphicWindow(window);
    }
}

}  // namespace

vNEWindow::vNEWindow(int first, int second, int third) : KelGraphicWindow(first, second, third) {
    Enter(this);
}

vNEWindow::vNEWindow(int first, int second, KelGraphicWindow* /*master*/, int last)
    : KelGraphicWindow(first, second, last) {
    Enter(this);
}

vNEWindow::~vNEWindow() {
    if (auto* registry = vNEDriverRegistry::GetInstance()) {
        registry->RemoveGraphicWindow(this);
    }
}

void vNEWindow::NotifyNewFrame() {
    GenerateBeginDrawingEvent();
}

void vNEWindow::ReleaseGPUResources() {}

void vNEWindow::RestoreGPUResources() {}

bool vNEWindow::AttachRenderTarget(const ONK::vSmartPtr<vTextureResource>& /*target*/, int /*layer*/) {
    return false;
}

RurSyncedCaptureDescription* vNEWindow::EnablePixelStreaming(std::uint64_t /*callback*/,
                                                             const std::uint32_t* /*format*/) {
    return nullptr;
}

void vNEWindow::DisablePixelStreaming(RurSyncedCaptureDescription* /*description*/) {}
