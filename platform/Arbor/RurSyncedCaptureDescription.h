#pragma once
#include <condition_variable>
#include <mutex>

// How the engine tells the host's streaming thread about a new picture. The engine makes it when streaming
// starts and ends it when streaming stops.
struct RurSyncedCaptureDescription {
    std::mutex m_Mutex;
    std::condition_variable m_Condition;
    bool m_PictureReady = false;  // set by the engine under the mutex, cleared by the host
    bool m_HostFlag = false;      // the host's own
};
