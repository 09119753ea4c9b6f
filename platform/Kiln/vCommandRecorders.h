#pragma once
#include <Anvil/vCommandList.h>

#include <cstdint>

// Records draws for vCmdGroupManager::CreateDrawCommand.
class vDrawRecorder : public vCommandList {
public:
    void DrawIndexed(std::uint32_t count, std::uint32_t firstIndex, std::int32_t baseVertex) {
        Append({{}, vDrawIndexedCommand{count, firstIndex, baseVertex}});
    }
    void Draw(std::uint32_t count, std::uint32_t firstVertex) {
        Append({{}, vDrawCommand{count, firstVertex}});
    }
};

// Records what runs between draws for vCmdGroupManager::CreateActionCommand.
class vActionRecorder : public vCommandList {
public:
    void MemBarrier(std::uint32_t flags = 0) { Append({{}, vMemoryBarrierCommand{flags}}); }
    void ClearFramebuffer(const vClearCommand& command) { Append({{}, command}); }
};
