/*
 * Keeps at most one streaming capture, paired with the description that the host holds. Enable
 * makes the pair, Follow lends out the capture with the current frame buffer, and Disable lets
 * both go.
 */
#include "views/vNEPixelStreaming.h"

#include <algorithm>
#include <utility>

// The capture signals through members of the host's description.
struct vNEPixelStreaming::Stream {
    explicit Stream(std::shared_ptr<RurSyncedCaptureDescription> host)
        : m_Host(std::move(host)),
          m_Capture(m_Host->m_Mutex, m_Host->m_Condition, m_Host->m_PictureReady, m_Host->m_HostFlag) {}

    // Declared before the capture, which uses its members, so that it is built first and destroyed
    // last.
    const std::shared_ptr<RurSyncedCaptureDescription> m_Host;
    vSyncedCaptureDescription m_Capture;
};

RurSyncedCaptureDescription* vNEPixelStreaming::Enable(uint64_t callback, const uint32_t* format,
                                                       uint32_t width, uint32_t height) {
    if (m_Capture) {
        return nullptr;
    }
    const auto& host = m_HostDescriptions.emplace_back(std::make_shared<RurSyncedCaptureDescription>());
    const auto stream = std::make_shared<Stream>(host);
    // Points to the capture but shares ownership of the whole stream, so a caller of Follow keeps
    // the host's description alive even after Disable.
    m_Capture = {stream, &stream->m_Capture};
    m_Capture->m_Callback = callback;
    if (format != nullptr) {
        std::copy_n(format, 2, m_Capture->m_Format);
    }
    m_Capture->m_Width = width;
    m_Capture->m_Height = height;
    return host.get();
}

void vNEPixelStreaming::Disable(const RurSyncedCaptureDescription* description) {
    m_Capture.reset();
    std::erase_if(m_HostDescriptions, [=](const auto& held) { return held.get() == description; });
}

std::shared_ptr<vSyncedCaptureDescription> vNEPixelStreaming::Follow(uint32_t frameBuffer) {
    if (m_Capture) {
        m_Capture->m_FrameBuffer = frameBuffer;
    }
    return m_Capture;
}
