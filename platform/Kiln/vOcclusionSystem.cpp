/*
 * Stores boxes and node ids by slot, counts the queries, and answers from the context's table of
 * results, without working out any visibility itself.
 */
#include "Kiln/vOcclusionSystem.h"

#include <algorithm>

void vOcclusionSystem::SetAABB(vOcclusionContextImpl* context, uint32_t slot, const float* box,
                               uint32_t nodeId) {
    if (context == nullptr) {
        return;
    }
    context->m_NodeIds[slot] = nodeId;
    std::copy_n(box, 8, context->m_Boxes[slot].begin());
}

// The order matters: nodes with a box are first set to seen, then stored results overwrite that.
// The array must reach up to the highest node id in either table.
void vOcclusionSystem::GetResults(vOcclusionContextImpl* context, uint8_t* results) {
    for (const auto& [slot, nodeId] : context->m_NodeIds) {
        results[nodeId] = 1;
    }
    for (const auto& [nodeId, result] : context->m_Results) {
        results[nodeId] = result;
    }
}

void vOcclusionSystem::GetResultsWithCounters(vOcclusionContextImpl* context, uint8_t* results,
                                              uint32_t& count) {
    GetResults(context, results);
    count = static_cast<uint32_t>(
        std::ranges::count_if(context->m_Results, [](const auto& result) { return result.second == 0; }));
}

bool vOcclusionSystem::IsOcclusionResultValid(const vOcclusionContextImpl* context, uint32_t nodeId) {
    return context->m_Results.contains(nodeId);
}

void vOcclusionSystem::QueryNodes(vOcclusionContextImpl* context, uint32_t slotCount, const uint32_t*,
                                  uint32_t* changedSlots, const uint32_t*, void**, uint32_t) {
    if (context == nullptr) {
        return;
    }
    ++context->m_QueryCount;
    // One bit per slot, rounded up to whole words: 33 slots clear two words, 0 slots none.
    std::fill_n(changedSlots, (slotCount + 31) / 32, 0);
}
