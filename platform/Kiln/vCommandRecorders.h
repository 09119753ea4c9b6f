#pragma once
#include <Anvil/vCommandList.h>

#include <cstdint>

// Records draws for vCmdGroupManager::CreateDrawCommand.
class vDrawRecorder : public vCommandList {
public:
    // What refers to a vertex from endVertex on isn't drawn.
    void DrawIndexed(uint32_t count, uint32_t firstIndex, int32_t baseVertex, uint32_t endVertex) {
        Append({{}, vDrawIndexedCommand{count, firstIndex, baseVertex, endVertex}});
    }
    void Draw(uint32_t count, uint32_t firstVertex) { Append({{}, vDrawCommand{count, firstVertex}}); }
};

// Records what runs between draws for vCmdGroupManager::CreateActionCommand.
class vActionRecorder : public vCommandList {
public:
    void MemBarrier(uint32_t flags = 0) { Append({{}, vMemoryBarrierCommand{flags}}); }
    void ClearFramebuffer(const vClearCommand& command) { Append({{}, command}); }
};
