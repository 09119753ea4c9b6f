#pragma once
#include <Anvil/vCommandList.h>

#include <cstdint>

// Handle of an action command in packets and geometries; 0 = none.
using vRstAction = uint32_t;

// Turns recorded commands into handles and keeps them readable. From any thread.
class vCmdGroupManager {
public:
    // The command lives as long as the record of the frame that uses it: until the end of the next one.
    static constexpr uint32_t kFrameOnly = 0x80000000;

    // Never 0.
    static vRstAction CreateActionCommand(const vCommandList& commands, uint32_t flags = 0);
    static uint32_t CreateDrawCommand(const vCommandList& commands, uint32_t flags = 0);
    static void Delete(uint32_t handle);

    // Null for an unknown handle; valid until the command's deletion.
    static const vCommandList* GetCommands(uint32_t handle);
    static uint64_t GetAllocationSize();
    // Frees the commands of the frame before the one that was executed now.
    static void EndFrame();
};
