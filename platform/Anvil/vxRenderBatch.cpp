/*
 * Takes the recorded commands out of the list and runs them one after another on the calling
 * thread. A read-back finds its buffer by handle only now, so it sees what the buffer holds at
 * execution, and hands the bytes to its callbacks.
 */
#include <Anvil/vGraphicsBuffer.h>
#include <Anvil/vHandleTable.h>
#include <Anvil/vTextureOperations.h>
#include <Anvil/vxRenderBatch.h>

#include <atomic>

namespace {

void RunReadBack(const vReadBackCommand& command) {
    const vBuffer::Region& region = command.m_Region;
    const auto buffer = GetHandleTable<vGraphicsBuffer>().Find(region.m_Buffer);
    // A copy: the callback may change or delete the buffer.
    const auto bytes = buffer != nullptr ? buffer->Read(region.m_Offset, region.m_Size) : std::nullopt;
    // Without a buffer or bytes the callbacks still run, with null and 0. The pointer is good only
    // during the call, as the copy ends with this function.
    for (const vReadBackCallback& callback : command.m_Callbacks) {
        if (callback.m_Function) {
            callback.m_Function(bytes ? bytes->data() : nullptr, bytes ? bytes->size() : 0);
        }
    }
}

}  // namespace

void vxRenderBatch::Execute() {
    std::vector<vCommand> commands;
    // Swapped out first, because a callback that appends to m_Commands would otherwise invalidate
    // the loop's iterators.
    commands.swap(m_Commands);
    for (const vCommand& command : commands) {
        switch (command.GetKind()) {
            case vCommand::Kind::GenerateMips:
                vTextureOperations::GenerateMips(std::get<vGenerateMipsCommand>(command.m_Values).m_Texture);
                break;
            case vCommand::Kind::ReadBack:
                RunReadBack(std::get<vReadBackCommand>(command.m_Values));
                break;
            case vCommand::Kind::MemoryBarrier:
                std::atomic_thread_fence(std::memory_order_seq_cst);
                break;
            default:
                break;  // draws, dispatches and their bindings are only kept for reading
        }
    }
}
