#pragma once
#include <array>
#include <cstdint>
#include <unordered_map>

// Boxes of the nodes that hidden ones are to be found among. Only the occlusion system looks into it.
class vOcclusionContextImpl {
public:
    using Box = std::array<float, 8>;

    std::unordered_map<uint32_t, uint32_t> m_NodeIds;  // by slot
    std::unordered_map<uint32_t, Box> m_Boxes;         // by slot
    uint32_t m_QueryCount = 0;
    // By node id, 0 for a hidden node. Filled by those who want to see what becomes of it.
    std::unordered_map<uint32_t, uint8_t> m_Results;
};

// Finds hidden nodes. Nothing is rasterised: nodes without a result in the context are seen. Boxes and
// queries are kept.
class vOcclusionSystem {
public:
    static vOcclusionContextImpl* CreateContext() { return new vOcclusionContextImpl; }
    static void DeleteContext(vOcclusionContextImpl* context) { delete context; }

    static void SetAABB(vOcclusionContextImpl* context, uint32_t slot, const float* box, uint32_t nodeId);

    // One byte per node id: 0 hidden, 1 seen. Nodes without a box keep their byte.
    static void GetResults(vOcclusionContextImpl* context, uint8_t* results);
    // count: hidden nodes
    static void GetResultsWithCounters(vOcclusionContextImpl* context, uint8_t* results, uint32_t& count);
    // From any thread, also during a query.
    static bool IsOcclusionResultValid(const vOcclusionContextImpl* context, uint32_t nodeId);

    // On a worker. matrices, nodeIds: by slot; records: by node id, up to the highest id. Clears the bits of
    // the changed slots.
    static void QueryNodes(vOcclusionContextImpl* context, uint32_t slotCount, const uint32_t* matrices,
                           uint32_t* changedSlots, const uint32_t* nodeIds, void** records,
                           uint32_t highestId);
};
