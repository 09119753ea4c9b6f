#pragma once
#include <atomic>
#include <cstdint>
#include <mutex>
#include <vector>

class l_RurRawBuffer;

// The raw buffers that wait for the engine. The engine drains the queues itself: it works on `work` and swaps
// it with `incoming`, to which any thread may add.
class RurRawBufferManager {
public:
    enum List : uint32_t { eCreations = 0, eUpdates = 1 };

    // Each entry holds one reference.
    struct Queue {
        std::vector<l_RurRawBuffer*> work;
        std::mutex workMutex;
        std::vector<l_RurRawBuffer*> incoming;
        std::mutex incomingMutex;
    };

    // Null while there is none.
    static RurRawBufferManager* GetInstance();
    static void SetAvailable(bool available);

    // Takes a reference. From any thread.
    void Push(uint32_t list, l_RurRawBuffer* buffer);

    std::atomic<uint8_t> busy{0};  // a drain is running
    Queue lists[2];
};
