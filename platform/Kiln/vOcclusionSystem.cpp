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

void vOcclusionSystem::GetResults(vOcclusionContextImpl*, uint8_t*) {}

void vOcclusionSystem::GetResultsWithCounters(vOcclusionContextImpl*, uint8_t*, uint32_t& count) {
    count = 0;
}

bool vOcclusionSystem::IsOcclusionResultValid(const vOcclusionContextImpl*, uint32_t) {
    return false;
}

void vOcclusionSystem::QueryNodes(vOcclusionContextImpl* context, const uint32_t*, uint32_t* changedSlots,
                                  const uint32_t*, void**, uint32_t) {
    if (context == nullptr) {
        return;
    }
    ++context->m_QueryCount;
    const auto last =
        std::ranges::max_element(context->m_NodeIds, {}, [](const auto& node) { return node.first; });
    if (last != context->m_NodeIds.end()) {
        std::fill_n(changedSlots, last->first / 32 + 1, 0);
    }
}
