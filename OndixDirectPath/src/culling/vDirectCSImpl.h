#pragma once
#include <Anvil/vCmdGroupManager.h>
#include <OndixKernel/vPointers.h>

#include <array>
#include <cstdint>
#include <memory>
#include <span>
#include <unordered_map>
#include <vector>

#include "culling/vDirectPrepare.h"

class vDirectNode;
class vMaterial;
class vNEComputeTask;
class vPrimitive;
class vPushContext;

// One primitive of a node in one level of detail, ready to be drawn without its geometry.
struct vDirectPrimitiveRecord {
    enum EPreparation : uint8_t { eReady = 0, eToPrepare = 1, eQueued = 2 };
    enum ERayTracing : uint8_t { eRTNothingToDo = 0, eRTToPrepare = 1, eNotRayTraceable = 3 };

    ONK::vSmartPtr<vMaterial> m_Material;
    uint32_t m_Matrix = 0;  // render matrix, and the next free record while this one is free
    uint32_t m_StatesOverride = 0;
    vRstAction m_Action = 0;
    // As of the primitive, once it was prepared.
    uint32_t m_Mesh = 0;
    uint32_t m_DrawCommand = 0;
    uint32_t m_MeshKey = 0;
    uint32_t m_OrderKey = 0;
    uint32_t m_GeometryIndex = 0;  // 30 bits
    uint8_t m_GeometryIndexHigh = 0;
    uint8_t m_Priority = 0;
    uint8_t m_Preparation = eToPrepare;
    uint8_t m_RayTracing = eRTToPrepare;
    // The primitive's bottom-level structure that the record is ready with, or that is out of date while it
    // is to be prepared.
    uint32_t m_Structure = 0;
    vPrimitive* m_Primitive = nullptr;  // kept alive by the node's geometry
};
static_assert(sizeof(vDirectPrimitiveRecord) <= 64, "One cache line");

// Levels of detail: a threshold and a draw record each, or none where nothing is drawn. Chains of one length
// lie together. Recycles them.
class vDirectLODChainPools {
public:
    static constexpr uint32_t kMaxLevels = 16;
    static constexpr uint32_t kNoRecord = 0xFFFFFFFF;

    // Length and place of a chain in one word.
    static uint32_t MakeHandle(uint32_t levels, uint32_t element) { return levels << 27 | element; }
    static uint32_t GetLevels(uint32_t handle) { return handle >> 27; }
    static uint32_t GetElement(uint32_t handle) { return handle & 0x7FFFFFF; }

    // Index of the chain, -1 when the length isn't between 1 and kMaxLevels. Both spans have that length.
    int32_t Allocate(std::span<const float> thresholds, std::span<const uint32_t> records);
    void Free(uint32_t levels, uint32_t element);

    // Valid until the next Allocate.
    std::span<const float> GetThresholds(uint32_t handle) const;
    std::span<const uint32_t> GetRecords(uint32_t handle) const;
    uint32_t GetLiveCount(uint32_t levels) const { return m_Pools[levels - 1].m_LiveCount; }

private:
    struct Pool {
        std::vector<uint32_t> m_Words;  // per chain its thresholds, then its records
        int32_t m_Free = -1;            // the first word of a free chain names the next one
        uint32_t m_LiveCount = 0;
    };

    std::array<Pool, kMaxLevels> m_Pools;
};

// The chains of all nodes with one effective filter mask, so that a display list is matched once for all of
// them.
class vDirectRecordPage : public ONK::vRefPtrObject {
public:
    static constexpr uint32_t kNoSlot = 0xFFFFFF;
    static constexpr uint32_t kFree = 0xFFFFFFFF;

    struct Entry {
        uint32_t m_NodeId = kFree;
        uint32_t m_Chain = kFree;  // handle of vDirectLODChainPools
    };

    explicit vDirectRecordPage(uint32_t index) : m_Index(index) {}

    void Free(uint32_t slot);
    // Cuts free entries off the end, and has the others used again from the last one on.
    void Trim();

    uint32_t m_Free = kNoSlot;
    const uint32_t m_Index;  // below 256
    uint64_t m_Mask = 0;
    std::vector<Entry> m_Entries;
    // Beside each entry: the node's next older entry (page index << 24 | slot), or the next free slot.
    std::vector<uint32_t> m_Links;
};

// Compute work of a node's geometry.
struct vDirectAuxItem {
    std::unique_ptr<vNEComputeTask> m_Task;
    uint32_t m_NodeId = 0;
    uint64_t m_FilterMask = 0;
};

// The draw records of a culling system, which owns it. Main thread; workers write the records that they
// prepare.
class vDirectCSImpl {
public:
    static constexpr uint32_t kNoChain = 0xFFFFFFFF;
    static constexpr uint32_t kMaxPages = 256;

    vDirectCSImpl() = default;
    vDirectCSImpl(const vDirectCSImpl&) = delete;
    vDirectCSImpl& operator=(const vDirectCSImpl&) = delete;
    ~vDirectCSImpl();

    // Index of a free record, which takes the value.
    uint32_t AddRecord(vDirectPrimitiveRecord&& record);
    // Puts a chain in front of the node's others. False, and the chain is freed with its records, when there
    // is no room left for the mask.
    bool AddChain(uint32_t nodeId, uint64_t mask, uint32_t chain);
    void ReleaseNodeRecords(const vDirectNode& node);

    // Calls visitor(record) for every record of the node's newest entry, or of all its entries.
    template <class Visitor>
    void VisitNodeRecords(uint32_t nodeId, bool onlyNewest, const Visitor& visitor) {
        uint32_t link = nodeId < m_ChainHeads.size() ? m_ChainHeads[nodeId] : kNoChain;
        while (link != kNoChain) {
            const vDirectRecordPage& page = *m_Pages[link >> 24];
            const uint32_t slot = link & vDirectRecordPage::kNoSlot;
            for (const uint32_t record : m_Chains.GetRecords(page.m_Entries[slot].m_Chain)) {
                if (record != vDirectLODChainPools::kNoRecord) {
                    visitor(m_Records[record]);
                }
            }
            link = onlyNewest ? kNoChain : page.m_Links[slot];
        }
    }

    // True when they are others than in the last frame.
    bool UpdatePassMaterialTables(const std::vector<vDirectDLEntry>& entries, vPushContext& context);

    std::unordered_map<uint64_t, uint32_t> m_PageOfMask;
    std::vector<ONK::vRefPtr<vDirectRecordPage>> m_Pages;  // in the order of their creation
    vDirectLODChainPools m_Chains;
    std::vector<vDirectPrimitiveRecord> m_Records;
    int32_t m_FreeRecord = -1;
    uint32_t m_RecordCount = 0;          // in use
    std::vector<uint32_t> m_ChainHeads;  // by node id: its newest entry as page index << 24 | slot
    std::vector<vDirectAuxItem> m_AuxItems;
    std::vector<uint32_t> m_PushConstants;  // by node id: the unique occurrence id
    std::vector<uint32_t> m_Places;         // by node id: in the order of the host's scene
    std::vector<vDirectPassMaterialTable> m_PassMaterialTables;

private:
    // Its records, too.
    void _FreeChain(uint32_t chain);
    // Null when there are too many masks.
    vDirectRecordPage* _FindOrAddPage(uint64_t mask);
};
