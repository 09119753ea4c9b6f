#pragma once
#include <condition_variable>
#include <cstdint>
#include <cstdlib>
#include <mutex>

// What to read from a frame buffer after an execution, and what was read.
struct vCaptureDescription {
    enum Layout : uint32_t { eRGB = 0, eRGBA = 1, eOneChannel = 2 };
    enum Source : uint32_t { eColor0 = 0, eLayer0 = 6, eLayer1 = 7, eColor = 8, eDepth = 16 };

    vCaptureDescription() = default;
    vCaptureDescription(const vCaptureDescription&) = delete;
    vCaptureDescription& operator=(const vCaptureDescription&) = delete;
    ~vCaptureDescription() { std::free(m_Data); }

    uint32_t m_Layout = eRGB;
    uint32_t m_Source = eColor0;
    uint32_t m_8Bit = 0;  // 1: bytes, 0: floats
    // Of malloc, so that a pixel image can take the block over
    void* m_Data = nullptr;
    // Another's memory to write into instead, and how many texels lie from one of its rows to the next
    void* m_Target = nullptr;
    uint32_t m_TargetWidth = 0;
    bool m_IsRead = false;   // either of them has the pixels
    uint32_t m_Texture = 0;  // to copy into instead of memory
    uint32_t m_X = 0;        // the part outside the frame buffer reads as zero
    uint32_t m_Y = 0;
    uint32_t m_Width = 0;
    uint32_t m_Height = 0;
    uint32_t m_Layer = 0;  // of the texture
};

// Tells a host that streams pixels that a frame is there. Everything it points to is the host's.
struct vSyncedCaptureDescription {
    vSyncedCaptureDescription(std::mutex& mutex, std::condition_variable& condition, bool& ready,
                              bool& second)
        : m_Mutex(mutex), m_Condition(condition), m_Ready(ready), m_Second(second) {}

    std::mutex& m_Mutex;
    std::condition_variable& m_Condition;
    bool& m_Ready;   // set by each execution
    bool& m_Second;  // the host's own

    uint64_t m_Callback = 0;
    uint32_t m_Format[2] = {};
    uint32_t m_Width = 0;
    uint32_t m_Height = 0;
    uint32_t m_FrameBuffer = 0;
};
