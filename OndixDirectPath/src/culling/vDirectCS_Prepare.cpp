/*
 * Runs the work of one culling system for a context, from choosing the passes to emptying the
 * lists. Prepare turns passes into entries, reads the occlusion results, starts the next query as
 * a task and walks the record pages, where visible nodes become packets and ray traced ones become
 * instances. Records that aren't ready are queued on the way, and are prepared before anything is
 * pushed. Packets keep pointers to the entries, so these must not move until pushing is over. The
 * query task is awaited at the end, because it uses the same context and columns.
 */
#include <Kiln/vNEComputeTask.h>
#include <Kiln/vOcclusionSystem.h>
#include <Kiln/vPrimitive.h>
#include <Kiln/vPushContext.h>
#include <OndixKernel/vProfiler.h>
#include <OndixKernel/vTaskManager.h>
#include <Trowel/KelChecks.h>

#include <algorithm>
#include <limits>
#include <utility>

#include "culling/vDirectCS.h"
#include "culling/vDirectCSImpl.h"
#include "culling/vDirectImplCullingServicesHandler.h"
#include "engine/vNEMemoryManager.h"
#include "geometry/vSharedBuffers.h"
#include "scene/vDirectScene.h"
#include "viewdata/vNEViewpointRenderData.h"

namespace {

using vNameId = ONK::Profiler::vNameId;

// Starting and waiting have to use the same number, or Prepare would wait for something else.
constexpr int kOcclusionTask = 1;

// Clearing a vector keeps its storage. Swapping with an empty temporary hands the storage over,
// and it is released at the end of the statement.
template <class Container>
void FreeMemory(Container& container) {
    Container().swap(container);
}

// Nodes whose result isn't valid are drawn, and count as seen.
bool IsOccluded(const vOcclusionContextImpl* context, std::vector<uint8_t>& results, uint32_t nodeId) {
    if (!vOcclusionSystem::IsOcclusionResultValid(context, nodeId)) {
        // The value is also written back, so whoever reads the array after the filling finds the
        // node as seen. Only 0 means occluded; the initial 0xFF counts as seen too.
        results[nodeId] = 1;
    }
    return results[nodeId] == 0;
}

// Copies what the record holds at this moment. For a record that isn't ready, the mesh, draw
// command and mesh key are replaced later by _GenerateSortKeysMT. The part and the pick id depend
// on the node and are set by the caller.
vPacket MakePacket(const vDirectPrimitiveRecord& record) {
    vPacket packet;
    packet.m_Material = record.m_Material.Get();
    packet.m_Matrix = record.m_Matrix;
    packet.m_StatesOverride = record.m_StatesOverride;
    packet.m_Action = record.m_Action;
    packet.m_Mesh = record.m_Mesh;
    packet.m_MeshKey = record.m_MeshKey;
    packet.m_DrawCommand = record.m_DrawCommand;
    packet.m_OrderKey = record.m_OrderKey;
    packet.m_GeometryIndex = record.m_GeometryIndex;
    packet.m_GeometryIndexHigh = record.m_GeometryIndexHigh;
    return packet;
}

}  // namespace

// The order of the steps matters: filling queues the work, preparing completes the records and
// keys, pushing uses them, and the acceleration structures come after the primitives they are made
// from.
void vDirectCS::Prepare(vPushContext& context) {
    static const vNameId s_Scope = ONK::Profiler::RegisterName("vDirectCS::Prepare");
    const ONK::Profiler::vProfiler2 scope(s_Scope);
    if (m_Owner == nullptr || m_impl == nullptr) {
        return;
    }
    // The place of what the host has unloaded may belong to other parts now.
    const uint32_t unloadCount = vSharedBuffers::s_UnloadCount;
    // The exchange stores the new count at the same time, so any number of unloads since the last
    // call leads to a single purge.
    if (std::exchange(m_UnloadCount, unloadCount) != unloadCount) {
        PurgeDrawInfos(nullptr);
    }
    vDLEntries entries;
    _TouchDisplayLists(context, entries);
    // Read before the new query is started, since both work on m_OcclusionContext.
    std::vector<uint8_t> occlusion = _ReadOcclusion(context);
    // Looked up here: the query runs beside what else is done with the context.
    const vDirectCullOutputs outputs = FindCullOutputs(context);
    const uint64_t flowId = _StartOcclusionQuery(context, outputs);

    for (const vPushContext::RayTracingScene& scene : context.m_RayTracingScenes) {
        // An empty BVH has to be filled even when no record has changed.
        m_IsRayTracingDirty |= scene.m_BVH != nullptr && scene.m_BVH->IsEmpty();
    }
    if (!context.m_RayTracingScenes.empty()) {
        // Has to precede the filling, which picks up the records that are set back to eRTToPrepare
        // here.
        _FollowSharedStructures();
    }
    _FillDisplayLists(context, entries, outputs, occlusion);
    // The cast gives null for any other kind of service, and for none at all. Occlusion results
    // are passed as null when there are none, otherwise with the corrections that IsOccluded made
    // during the filling.
    if (auto* const service =
            dynamic_cast<vDirectImplCullingServicesHandler*>(m_Owner->GetCullingResultsService())) {
        service->Fill(*this, context, occlusion.empty() ? nullptr : occlusion.data());
    }
    _PreparePrimitives();
    _PushPackets(context);
    if (!context.m_RayTracingScenes.empty()) {
        _UpdateAccelerationStructures(context);
        m_IsRayTracingDirty = false;  // contexts without rays leave it to the others
    }
    // Each packet has set its own pass, and the last one would otherwise stay current.
    context.ClearCurrentPass();
    _PushComputeTasks(context, entries, outputs);
    // The task holds a reference to the context and reads the columns of this object, so it must
    // be over before Prepare returns.
    vTaskManager::GetInstance()->WaitTask(kOcclusionTask, flowId);
    _EndPrepare();
}

// Makes at most one entry per pass, so the reserved room is enough and the entries never move.
// Skipped passes leave gaps in the pass indices: if pass 1 of three is skipped, the entries hold
// the indices 0 and 2.
void vDirectCS::_TouchDisplayLists(const vPushContext& context, vDLEntries& entries) {
    static const vNameId s_Scope = ONK::Profiler::RegisterName("Touch DLs");
    const ONK::Profiler::vProfiler2 scope(s_Scope);
    const bool isPicking = context.m_RenderData && context.m_RenderData->m_GPUPickingActive != 0;
    entries.reserve(context.m_Passes.size());  // packets point at them
    for (uint32_t i = 0; i < context.m_Passes.size(); ++i) {
        const vPassEntry& pass = context.m_Passes[i];
        if (pass.m_FilterMask == 0 && pass.m_RequiredMask == 0) {
            continue;
        }
        const vDisplayList* const displayList = pass.m_DisplayList;
        if (displayList == nullptr) {
            break;  // the later passes draw nothing either
        }
        vDirectDLEntry& entry = entries.emplace_back();
        entry.m_DisplayList = pass.m_DisplayList;
        entry.m_PassIndex = i;
        entry.m_IncludeMask = displayList->m_FilterMask;
        entry.m_RequireMask = displayList->m_RequiredMask;
        if ((pass.m_Flags & vRenderPassDesc::eOcclusionResults) != 0) {
            entry.m_Flags |= vDirectDLEntry::eOcclusion;
        }
        if (isPicking && (displayList->m_PassDesc.m_Flags & vRenderPassDesc::ePickId) != 0) {
            entry.m_Flags |= vDirectDLEntry::ePickId;
        }
        // Without a valid camera the fields below are left as they are. _FillDisplayLists draws
        // only entries whose camera index isn't kNoCamera, but it may still use the others for
        // rays.
        if (displayList->m_CameraIndex < context.m_Cameras.size() &&
            context.m_Cameras[displayList->m_CameraIndex] != nullptr) {
            const vCamera& camera = *context.m_Cameras[displayList->m_CameraIndex];
            entry.m_CameraIndex = displayList->m_CameraIndex;
            entry.m_IsParallel = camera.m_ProjectionMode == 1;
            entry.m_DetailRadiusFactor = camera.m_SagPrecision * 0.5f - 1.0f;
            entry.m_DetailScale = camera.m_ScaledSagPrecision;
        }
    }
}

// Both maps use the culling system as key. If either lacks it, the result is empty, and then no
// occlusion query is started.
vDirectCullOutputs vDirectCS::FindCullOutputs(const vPushContext& context) const {
    const auto records = context.m_CullingOutputs.find(this);
    const auto highestId = context.m_HighestNodeIds.find(this);
    if (records == context.m_CullingOutputs.end() || highestId == context.m_HighestNodeIds.end()) {
        return {};
    }
    return {reinterpret_cast<vDirectCullRecord**>(records->second), highestId->second};
}

// An empty result stands for no occlusion test at all, which callers check before they index it.
std::vector<uint8_t> vDirectCS::_ReadOcclusion(const vPushContext& context) const {
    if (m_OcclusionContext == nullptr) {
        return {};
    }
    static const vNameId s_Scope = ONK::Profiler::RegisterName("Get Occlusion Result");
    const ONK::Profiler::vProfiler2 scope(s_Scope);
    // Node ids run from 0 up to and including the highest, so 9 needs 10 bytes. Adding in size_t
    // keeps the largest id from wrapping to 0. Bytes that aren't filled in stay at 0xFF and count
    // as seen.
    std::vector<uint8_t> results(m_HighestNodeId + size_t{1}, 0xFF);
    if (context.m_RenderData && context.m_RenderData->m_RasterizerCounters != 0) {
        uint32_t count = 0;
        vOcclusionSystem::GetResultsWithCounters(m_OcclusionContext, results.data(), count);
        ONK::vProfilerManager::GetInstance()->RegisterStateValue(42, count);
    } else {
        vOcclusionSystem::GetResults(m_OcclusionContext, results.data());
    }
    return results;
}

// Only the system with index 0 starts the query, and only if there are cull records to read. The
// returned id is 0 while profiling is off; the caller waits in either case.
uint64_t vDirectCS::_StartOcclusionQuery(vPushContext& context, const vDirectCullOutputs& outputs) {
    static const vNameId s_Scope = ONK::Profiler::RegisterName("StartOcclusion");
    const bool isProfiling = ONK::vProfilerManager::GetInstance()->IsProfilingEnabled();
    const uint64_t flowId = isProfiling ? ONK::Profiler::GenerateNewFlowID() : 0;
    const uint64_t flowId2 = isProfiling ? ONK::Profiler::GenerateNewFlowID() : 0;
    const ONK::Profiler::vProfiler2 scope(s_Scope, "flowName", flowId);
    if (m_OcclusionContext != nullptr && m_Index == 0 && outputs.m_Records != nullptr) {
        // The outputs are copied into the task, but the context is captured by reference and must
        // outlive it.
        vTaskManager::GetInstance()->StartTask(kOcclusionTask, [this, &context, outputs, flowId, flowId2] {
            static const vNameId s_TaskScope = ONK::Profiler::RegisterName("Occlusion QueryNode");
            const ONK::Profiler::vProfiler2 taskScope(s_TaskScope, "flowName", flowId, flowId2);
            _OcclusionQueryNode(context, outputs);
        });
    }
    return flowId;
}

// Runs inside the task, beside the filling and pushing. The occlusion context is therefore only
// certain to be in the push context once the task has been awaited.
void vDirectCS::_OcclusionQueryNode(vPushContext& context, const vDirectCullOutputs& outputs) {
    vOcclusionSystem::QueryNodes(m_OcclusionContext, GetNodeCount(), m_Columns.m_Matrix.data(),
                                 m_Columns.m_Changed.GetWords(), m_Columns.m_NodeId.Data(),
                                 reinterpret_cast<void**>(outputs.m_Records), outputs.m_HighestId);
    context.m_OcclusionContext = m_OcclusionContext;
}

// Visits every used node of each page that some entry accepts. The mask belongs to the page, so
// the entries are chosen once per page and not for each node.
void vDirectCS::_FillDisplayLists(vPushContext& context, const vDLEntries& entries,
                                  const vDirectCullOutputs& outputs, std::vector<uint8_t>& occlusion) {
    static const vNameId s_Scope = ONK::Profiler::RegisterName("Fill DLs");
    const ONK::Profiler::vProfiler2 scope(s_Scope);
    vNEMemoryManager* const memory = vNEMemoryManager::GetInstance();
    if (memory != nullptr && !context.m_RayTracingScenes.empty()) {
        memory->CheckHQAOBudget();
    }
    const uint16_t drawStamp = memory != nullptr ? memory->GetFrameCounter() : 0;
    std::vector<uint16_t>& drawStamps = GetDrawStamps();
    // The tables line up with the entries by index and are read in the page loop, so they are
    // updated first. The compound assignment makes the call even if the flag is already set.
    m_IsRayTracingDirty |= m_impl->UpdatePassMaterialTables(entries, context);

    std::vector<uint32_t> rayTraced;  // indices of entries
    std::vector<const vDirectDLEntry*> drawn;
    for (const auto& page : m_impl->m_Pages) {
        page->Trim();
        rayTraced.clear();
        drawn.clear();
        for (uint32_t i = 0; i < entries.size(); ++i) {
            if (!entries[i].Accepts(page->m_Mask)) {
                continue;
            }
            // An entry with a material table is used for rays only, even if it also has a camera.
            if (m_impl->m_PassMaterialTables[i].m_MaterialTable != nullptr) {
                rayTraced.push_back(i);
            } else if (entries[i].m_CameraIndex != vDirectDLEntry::kNoCamera) {
                drawn.push_back(&entries[i]);
            }
        }
        if (rayTraced.empty() && drawn.empty()) {
            continue;
        }
        for (const auto [nodeId, chain] : page->m_Entries) {
            if (nodeId == vDirectRecordPage::kFree) {
                continue;
            }
            // Comes before the cull record is looked up, because a node without one must still get
            // its instances.
            for (const uint32_t i : rayTraced) {
                _AddRayTracingInstance(chain, i, entries[i].m_DisplayList->m_RayTracingPassId);
            }
            const vDirectCullRecord* const record = outputs.Find(nodeId);
            if (record == nullptr) {
                continue;
            }
            for (const vDirectDLEntry* const entry : drawn) {
                // The test for an empty array must come first, since IsOccluded indexes it by node
                // id. Passes without the flag draw occluded nodes as well.
                const bool isOccluded = !occlusion.empty() &&
                                        (entry->m_Flags & vDirectDLEntry::eOcclusion) != 0 &&
                                        IsOccluded(m_OcclusionContext, occlusion, nodeId);
                if (!isOccluded && record->IsSeenBy(entry->m_CameraIndex)) {
                    // The stamp is set for every node that is seen, even if _DrawChain then finds
                    // it too far away to draw.
                    drawStamps[nodeId] = drawStamp;
                    _DrawChain(chain, *record, *entry);
                }
            }
        }
    }
}

// Picks the level of detail from a distance metric and queues a packet for it. With a factor of
// -0.5, a radius of 4 and a depth of 20, the distance is 18; a scale of 2 makes the metric 36.
// Among the thresholds 10, 40 and 100 that selects level 1.
void vDirectCS::_DrawChain(uint32_t chain, const vDirectCullRecord& cullRecord, const vDirectDLEntry& entry) {
    const float depth = cullRecord.GetDepth(entry.m_CameraIndex);
    const float distance = entry.m_IsParallel ? 1 : entry.m_DetailRadiusFactor * cullRecord.m_Radius + depth;
    // In this order a metric that isn't a number becomes the largest one.
    const float metric = std::min(std::numeric_limits<float>::max(), distance * entry.m_DetailScale);
    const std::span<const float> thresholds = m_impl->m_Chains.GetThresholds(chain);
    // Beyond the last threshold nothing is drawn. The metric is capped at the largest float, so a
    // chain ending with that value is drawn at any distance. This test also keeps the loop below
    // within the thresholds.
    if (metric > thresholds.back()) {
        return;
    }
    size_t level = 0;
    while (metric > thresholds[level]) {
        ++level;
    }

    const uint32_t index = m_impl->m_Chains.GetRecords(chain)[level];
    // A level may be left empty on purpose of the chain, and then draws nothing although the node
    // is in range.
    if (index == vDirectLODChainPools::kNoRecord) {
        return;
    }
    const vDirectPrimitiveRecord& record = m_impl->m_Records[index];
    vDirectPacketRecord& packet = m_Packets.emplace_back();
    packet.m_Packet = MakePacket(record);
    packet.m_Packet.m_Part = cullRecord.m_NodeId + 1;
    packet.m_Record = index;
    packet.m_SortOrder = entry.m_DisplayList->m_SortOrder;
    packet.m_Priority = record.m_Priority;
    // A record queued by an earlier packet isn't ready either, so this packet has to be completed
    // later as well.
    packet.m_IsPending = record.m_Preparation != vDirectPrimitiveRecord::eReady;
    packet.m_Depth = depth;
    packet.m_Place = m_impl->m_Places[cullRecord.m_NodeId];
    packet.m_Entry = &entry;
    // Only the first packet of a record gets here, as queuing changes the state.
    if (record.m_Preparation == vDirectPrimitiveRecord::eToPrepare) {
        _QueuePreparation(index);
    }
    if ((entry.m_Flags & vDirectDLEntry::ePickId) != 0) {
        _PushPickId(packet.m_Packet, cullRecord.m_NodeId);
    }
}

// The record is queued in any case, to receive the mesh later, while its primitive is prepared
// once and only if it needs it. Three new records that share a primitive give three prepared
// records and at most one prepare record.
void vDirectCS::_QueuePreparation(uint32_t index) {
    vDirectPrimitiveRecord& record = m_impl->m_Records[index];
    record.m_Preparation = vDirectPrimitiveRecord::eQueued;
    m_PreparedRecords.push_back(index);
    if (m_QueuedPrimitives.insert(record.m_Primitive).second && record.m_Primitive->NeedsPrepare()) {
        m_PrepareRecords.emplace_back().m_Primitive = record.m_Primitive;
    }
}

// The map is indexed by node id, and 0 in it means that the node has no constants to push. An id
// beyond its end is reported and the packet stays as it is.
void vDirectCS::_PushPickId(vPacket& packet, uint32_t nodeId) const {
    const std::vector<uint32_t>& nodeMap = m_impl->m_PushConstants;
    if (nodeId >= nodeMap.size()) {
        Check_TRUE_Failed__("nodeMap.size() > nodeID");
    } else if (nodeMap[nodeId] != 0) {
        PushConstants(packet, nodeMap[nodeId]);
    }
}

// An item needs a cull record and one entry that accepts its mask; which camera sees the node
// isn't asked. It adds a single clone however many entries match, and keeps its own task for later
// calls.
void vDirectCS::_PushComputeTasks(vPushContext& context, const vDLEntries& entries,
                                  const vDirectCullOutputs& outputs) const {
    for (const vDirectAuxItem& item : m_impl->m_AuxItems) {
        const auto accepts = [&item](const vDirectDLEntry& entry) {
            return entry.Accepts(item.m_FilterMask);
        };
        if (outputs.Find(item.m_NodeId) != nullptr && std::ranges::any_of(entries, accepts)) {
            context.m_ComputeTasks.emplace_back(item.m_Task->Clone());
        }
    }
}

// Must come after pushing and updating, which still read these lists. Those that are freed hold
// work for records that weren't ready, so one frame with many new nodes doesn't keep its storage
// occupied.
void vDirectCS::_EndPrepare() {
    m_Packets.clear();  // about as many come in the next frame
    FreeMemory(m_PrepareRecords);
    FreeMemory(m_RTPrepareRecords);
    FreeMemory(m_PreparedRecords);
    FreeMemory(m_RTPreparedRecords);
    FreeMemory(m_NewStructures);
    FreeMemory(m_QueuedPrimitives);
    FreeMemory(m_QueuedRTPrimitives);
    m_RTInstances.clear();
}
