/*
 * Create keeps what is needed to fill a constant buffer, namely the view, the eye and the entries
 * of its description, and Update later runs each entry's callback with a freshly fetched context.
 */
#include "engine/vNEPassThroughUpdater.h"

#include <Kiln/vCamera.h>
#include <Kiln/vPassThroughContext.h>
#include <Kiln/vPassThroughFactory.h>

#include <algorithm>

vConstantBufferUpdater* vNEPassThroughUpdater::Create(const vSemanticContext& context,
                                                      const vDynamicCBDesc& desc) {
    uint32_t viewIndex = 0;
    int8_t eye = -1;
    if (!vPassThroughFactory::IsInPassThroughMode(context, viewIndex, eye)) {
        return nullptr;
    }
    vPassThroughUnsafeContext* const passThrough =
        context.m_PassThrough ? context.m_PassThrough->GetUnsafe() : nullptr;
    if (passThrough == nullptr) {
        return nullptr;
    }
    auto* const updater = new vNEPassThroughUpdater;
    // Borrowed, so it has to outlive the updater.
    updater->m_Context = passThrough;
    updater->m_ViewIndex = viewIndex;
    updater->m_SwapchainId = context.m_Camera ? context.m_Camera->GetSwapchainId() : 0;
    updater->m_Eye = eye;
    for (const auto& entries : desc.m_Entries) {
        // The groups are joined into one list in their order, as Update needs no grouping.
        updater->m_Entries.insert(updater->m_Entries.end(), entries.begin(), entries.end());
    }
    updater->m_BufferSize = desc.m_Size;
    return updater;
}

// Without an eye, m_Eye is -1 and the context of eye 0 is used.
void vNEPassThroughUpdater::Update(void* buffer) {
    // A copy, because each value has its own capacity and several buffers are filled at once.
    vSemanticContext context =
        m_Context->GetSemanticContext(m_ViewIndex, m_SwapchainId, std::max<int32_t>(m_Eye, 0));
    for (const vDynamicCBDesc::Entry& entry : m_Entries) {
        // A size of 0 means unknown: nothing is skipped and the capacity stays as it came.
        // Otherwise an entry at 192 of 256 bytes may write 64.
        if (m_BufferSize != 0) {
            if (entry.m_Offset >= m_BufferSize) {
                continue;
            }
            context.m_OutputCapacity = m_BufferSize - entry.m_Offset;
        }
        entry.m_Callback(context, static_cast<uint8_t*>(buffer) + entry.m_Offset);
    }
}
