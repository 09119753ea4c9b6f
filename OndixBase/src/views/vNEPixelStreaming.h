#pragma once
#include <Arbor/RurSyncedCaptureDescription.h>
#include <Kiln/vCaptureDescription.h>

#include <cstdint>
#include <memory>
#include <vector>

// Tells a streaming thread of the host about every frame of one window or off-screen support, which owns it.
class vNEPixelStreaming {
public:
    // The two words of the format are handed on. Null while streaming is on.
    RurSyncedCaptureDescription* Enable(uint64_t callback, const uint32_t* format, uint32_t width,
                                        uint32_t height);
    // Without a description streaming ends, but the host may go on using the one it has.
    void Disable(const RurSyncedCaptureDescription* description);

    // For the next execution, which holds it to its end; null while streaming is off. The size stays as it
    // was when streaming began.
    std::shared_ptr<vSyncedCaptureDescription> Follow(uint32_t frameBuffer);

private:
    struct Stream;

    // What the host was given and hasn't given back.
    std::vector<std::shared_ptr<RurSyncedCaptureDescription>> m_HostDescriptions;
    std::shared_ptr<vSyncedCaptureDescription> m_Capture;
};
