/*
 * Stores copies of recorded command lists under handles and adds up the memory they take.
 * Frame-only handles wait in m_Handles, move to m_Executed at the first EndFrame and are deleted
 * at the second, so a command made in frame 5 goes at the end of frame 6.
 */
#include <Anvil/vCmdGroupManager.h>
#include <Anvil/vHandleTable.h>

#include <atomic>
#include <memory>
#include <mutex>
#include <vector>

namespace {

struct FrameOnlyCommands {
    std::mutex m_Mutex;
    std::vector<uint32_t> m_Handles;
    std::vector<uint32_t> m_Executed;  // of the last frame
};

FrameOnlyCommands& GetFrameOnlyCommands() {
    // Never destroyed, so that it can still be used while other static objects are torn down at
    // exit.
    static FrameOnlyCommands& s_Commands = *new FrameOnlyCommands;
    return s_Commands;
}

constinit std::atomic<uint64_t> s_AllocationSize = 0;

// Deletion must subtract what creation added, so this depends only on the stored list, which is
// handed out as const.
uint64_t GetSize(const vCommandList& commands) {
    return sizeof(vCommandList) + commands.GetCommands().size() * sizeof(vCommand);
}

uint32_t CreateCommand(const vCommandList& commands, uint32_t flags) {
    const uint32_t handle = GetHandleTable<vCommandList>().Add(std::make_shared<vCommandList>(commands));
    s_AllocationSize += GetSize(commands);
    if ((flags & vCmdGroupManager::kFrameOnly) != 0) {
        FrameOnlyCommands& frameOnly = GetFrameOnlyCommands();
        const std::lock_guard lock(frameOnly.m_Mutex);
        frameOnly.m_Handles.push_back(handle);
    }
    return handle;
}

}  // namespace

vRstAction vCmdGroupManager::CreateActionCommand(const vCommandList& commands, uint32_t flags) {
    return CreateCommand(commands, flags);
}

uint32_t vCmdGroupManager::CreateDrawCommand(const vCommandList& commands, uint32_t flags) {
    return CreateCommand(commands, flags);
}

void vCmdGroupManager::Delete(uint32_t handle) {
    if (const auto commands = GetHandleTable<vCommandList>().Remove(handle)) {
        s_AllocationSize -= GetSize(*commands);
    }
}

const vCommandList* vCmdGroupManager::GetCommands(uint32_t handle) {
    return GetHandleTable<vCommandList>().Find(handle).get();
}

uint64_t vCmdGroupManager::GetAllocationSize() {
    return s_AllocationSize;
}

void vCmdGroupManager::EndFrame() {
    std::vector<uint32_t> ended;
    {
        FrameOnlyCommands& frameOnly = GetFrameOnlyCommands();
        const std::lock_guard lock(frameOnly.m_Mutex);
        // Since ended starts empty, the two swaps also leave m_Handles empty for the next frame.
        ended.swap(frameOnly.m_Executed);
        frameOnly.m_Executed.swap(frameOnly.m_Handles);
    }
    // Outside the lock, which guards only the two lists.
    for (const uint32_t handle : ended) {
        Delete(handle);
    }
}
