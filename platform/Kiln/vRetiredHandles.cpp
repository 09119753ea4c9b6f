/*
 * Collects handles of ended objects in a single locked queue and deletes them once enough frames
 * have passed. AddDraw and AddBuffer tag each entry with the current frame; EndFrame pops from the
 * front. The handles that an entry doesn't use are stored and passed on as 0.
 */
#include "Kiln/vRetiredHandles.h"

#include <Anvil/vCmdGroupManager.h>
#include <Anvil/vGraphicsCore.h>

#include <deque>
#include <mutex>

namespace {

constexpr uint32_t kFramesInFlight = 2;

struct Handles {
    uint32_t m_Frame;
    uint32_t m_Mesh;
    uint32_t m_DrawCommand;
    uint32_t m_Buffer;
};

struct Queue {
    std::mutex m_Mutex;
    std::deque<Handles> m_Handles;  // the oldest first
};

// Never destroyed: objects end during exit too.
Queue& GetQueue() {
    static Queue& s_Queue = *new Queue;
    return s_Queue;
}

void Add(uint32_t mesh, uint32_t drawCommand, uint32_t buffer) {
    Queue& queue = GetQueue();
    // The frame index is read under the lock, so entries are queued in the order of their frames.
    const std::lock_guard lock(queue.m_Mutex);
    queue.m_Handles.push_back({vGraphicsCore::GetCurrentFrameIndex(), mesh, drawCommand, buffer});
}

}  // namespace

void vRetiredHandles::AddDraw(uint32_t mesh, uint32_t drawCommand) {
    Add(mesh, drawCommand, 0);
}

void vRetiredHandles::AddBuffer(uint32_t buffer) {
    if (buffer != 0) {
        Add(0, 0, buffer);
    }
}

void vRetiredHandles::EndFrame() {
    Queue& queue = GetQueue();
    const uint32_t frame = vGraphicsCore::GetCurrentFrameIndex();
    const std::lock_guard lock(queue.m_Mutex);
    // The front is the oldest, so the loop can stop at the first entry that is too young. One
    // added in frame 7 stays in frame 8 and goes in frame 9.
    while (!queue.m_Handles.empty() && frame - queue.m_Handles.front().m_Frame >= kFramesInFlight) {
        const Handles& handles = queue.m_Handles.front();
        vGraphicsCore::DeleteMesh(nullptr, handles.m_Mesh);
        vCmdGroupManager::Delete(handles.m_DrawCommand);
        vGraphicsCore::DeleteBuffer(nullptr, handles.m_Buffer);
        queue.m_Handles.pop_front();
    }
}
