#include "views/vNEPixelStreaming.h"

#include <algorithm>

RurSyncedCaptureDescription* vNEPixelStreaming::Enable(uint64_t callback, const uint32_t* format,
                                                       uint32_t width, uint32_t height) {
    if (m_Capture) {
        return nullptr;
    }
    RurSyncedCaptureDescription& host =
        *m_HostDescriptions.emplace_back(std::make_unique<RurSyncedCaptureDescription>());
    m_Capture = std::make_unique<vSyncedCaptureDescription>(host.m_Mutex, host.m_Condition,
                                                            host.m_PictureReady, host.m_HostFlag);
    m_Capture->m_Callback = callback;
    if (format != nullptr) {
        std::copy_n(format, 2, m_Capture->m_Format);
    }
    m_Capture->m_Width = width;
    m_Capture->m_Height = height;
    return &host;
}

void vNEPixelStreaming::Disable(const RurSyncedCaptureDescription* description) {
    m_Capture.reset();
    std::erase_if(m_HostDescriptions, [=](const auto& held) { return held.get() == description; });
}

vSyncedCaptureDescription* vNEPixelStreaming::Follow(uint32_t frameBuffer) {
    if (m_Capture) {
        m_Capture->m_FrameBuffer = frameBuffer;
    }
    return m_Capture.get();
}
