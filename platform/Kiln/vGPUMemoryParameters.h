#pragma once
#include <cstdint>
#include <limits>

// Told to watch the video memory or to stop watching. The argument is always null.
class vGPUMemoryListener {
public:
    virtual void StartMonitoring(void* data) = 0;
    virtual void StopMonitoring(void* data) = 0;

protected:
    ~vGPUMemoryListener() = default;
};

// How much video memory the renderer uses and how it is kept within its limit. One plain global, valid before
// the engine starts.
struct vGPUMemoryParameters {
    enum Flag : uint32_t {
        eUnloadingOff = 1,
        eCacheLargeIndexData = 4,
    };

    static vGPUMemoryParameters s_instance;

    uint64_t m_Used = 0;  // bytes; over the limit when it reaches m_Limit
    uint64_t m_Reserved[2] = {};
    uint64_t m_Limit = std::numeric_limits<uint64_t>::max();
    uint32_t m_Flags = 0;
    vGPUMemoryListener* m_Listener = nullptr;  // not owned
};
