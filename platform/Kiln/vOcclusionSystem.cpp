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

void vOcclusionSystem::QueryNodes(vOcclusionContextImpl* context, uint32_t slotCount, const uint32_t*,
                                  uint32_t* changedSlots, const uint32_t*, void**, uint32_t) {
    if (context == nullptr) {
        return;
    }
    ++context->m_QueryCount;
    std::fill_n(changedSlots, (slotCount + 31) / 32, 0);
}
