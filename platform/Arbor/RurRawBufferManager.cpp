/*
 * Gives access to the one manager while a flag allows it, and queues buffers for the engine.
 */
#include <Arbor/RurRawBuffer.h>
#include <Arbor/RurRawBufferManager.h>

namespace {

std::atomic<bool> s_Available{true};

}  // namespace

RurRawBufferManager* RurRawBufferManager::GetInstance() {
    static RurRawBufferManager manager;
    return s_Available ? &manager : nullptr;
}

void RurRawBufferManager::SetAvailable(bool available) {
    s_Available = available;
}

void RurRawBufferManager::Push(uint32_t list, l_RurRawBuffer* buffer) {
    Queue& queue = lists[list];
    const std::lock_guard lock(queue.incomingMutex);
    // Counted before the lock is released, so the entry already owns its reference when a drain
    // sees it.
    if (buffer) {
        buffer->AddRef();
    }
    queue.incoming.push_back(buffer);
}
