#pragma once
#include <Anvil/vCommandList.h>

#include <cstdint>

// Records draws for vCmdGroupManager::CreateDrawCommand.
class vDrawRecorder : public vCommandList {
public:
    void DrawIndexed(uint32_t count, uint32_t firstIndex, int32_t baseVertex) {
        Append({{}, vDrawIndexedCommand{count, firstIndex, baseVertex}});
    }
    void Draw(uint32_t count, uint32_t firstVertex) { Append({{}, vDrawCommand{count, firstVertex}}); }
};

// Records what runs between draws for vCmdGroupManager::CreateActionCommand.
class vActionRecorder : public vCommandList {
public:
    void MemBarrier(uint32_t flags = 0) { Append({{}, vMemoryBarrierCommand{flags}}); }
    void ClearFramebuffer(const vClearCommand& command) { Append({{}, command}); }
};
