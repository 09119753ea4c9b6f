/*
 * Tests the nodes of one culling system against a context's cameras and hands newly visible nodes
 * to the owner for building. Cull first reads the cameras, because their number sets the record
 * size, then allocates the frame's buffers, resolves the clipping planes and splits the slots into
 * parallel jobs. The jobs share one vDirectCullContext that points straight into the columns. Only
 * after they have run are the counters reported and the build queues read.
 */
#include <Arbor/KelDrawnSection.h>
#include <Kiln/vCamera.h>
#include <OndixKernel/vProfiler.h>

#include <algorithm>
#include <cstring>

#include "culling/vDirectCS.h"
#include "culling/vDirectParallel.h"
#include "frame/vVolCS.h"
#include "scene/vDirectScene.h"
#include "viewdata/vNEViewpointRenderData.h"

namespace {

using vNameId = ONK::Profiler::vNameId;

// At least 2048 slots, and few enough blocks for the processors.
uint32_t ChooseGrain(uint32_t slotCount, uint32_t processorCount) {
    // Doubling stops once the whole blocks fit the limit. For 1,000,000 slots and 8 processors the
    // limit is 48: a grain of 16384 gives 61 blocks, so it becomes 32768, which gives 30 and a
    // remainder. A processor count of 0 is treated as 1.
    const uint32_t maxBlocks = std::min(6 * std::max(processorCount, 1u), 512u);
    uint32_t grain = 2048;
    while (slotCount / grain > maxBlocks) {
        grain *= 2;
    }
    return grain;
}

void ClearRecordTable(vDirectCullRecord** table, uint32_t size) {
    constexpr uint32_t blockSize = 1 << 16;
    vDirectParallelBlocks(size, blockSize, [table](uint32_t begin, uint32_t end) {
        std::memset(table + begin, 0, (end - begin) * sizeof(vDirectCullRecord*));
    });
}

}  // namespace

void vDirectCS::Cull(vPushContext& context) {
    static const vNameId s_Scope = ONK::Profiler::RegisterName("vDirectCS::Cull");
    const ONK::Profiler::vProfiler2 scope(s_Scope);
    vDirectCullContext cull;
    // _ReadCameras stands last because it reads the render data through the context. On any of
    // these failures the context gets no output from this cull.
    if (m_Owner == nullptr || m_impl == nullptr || !context.m_RenderData || !_ReadCameras(context, cull)) {
        return;
    }
    vNEViewpointRenderData& renderData = *context.m_RenderData;
    cull.recordBase = static_cast<uint32_t>(context.m_RecordOffsets[1] - context.m_RecordOffsets[0]);
    _AllocateCullBuffers(context, cull);
    cull.fixedSizeThreshold = renderData.m_CullingPrecisionPerMM;
    cull.frustumCulling = renderData.m_CullingAllowed != 0;
    cull.statistics = renderData.m_RasterizerCounters != 0;
    cull.clipping = !m_ClipPlaneSlots.empty() || renderData.m_ClippingPlaneInfo != 0;
    if (cull.clipping) {
        _ResolveClipPlanes(renderData);
        cull.sparesUncut =
            KelDrawnSection::OfSupport(renderData.m_Appearance.m_ClippingPlaneMode).m_SparesUncut;
        cull.globalPlanes = &m_GlobalClipPlanes;
        cull.slotPlanes = &m_NodeClipPlanes;
    }
    cull.visibilityStamp = m_Owner->GetVisibilityStamp();
    _RunCullJobs(context, cull);

    if (cull.statistics && GetNodeCount() != 0) {
        auto& profiler = *ONK::vProfilerManager::GetInstance();
        profiler.RegisterStateValue(40, cull.frustumRejections);
        profiler.RegisterStateValue(41, cull.screenSizeRejections);
        profiler.RegisterStateValue(43, cull.clippingRejections);
    }
    _RefreshVisibleNodes(cull, renderData);
}

void vDirectCS::_AllocateCullBuffers(vPushContext& context, vDirectCullContext& cull) {
    static const vNameId s_Scope = ONK::Profiler::RegisterName("Allocate Buffers");
    const ONK::Profiler::vProfiler2 scope(s_Scope);
    // Node ids index this table, so it has to reach the highest id. Ids 0, 1 and 5 need 6 entries,
    // of which 3 belong to no node here and have to be cleared.
    const uint32_t tableSize = m_HighestNodeId + 1;
    cull.recordOf = static_cast<vDirectCullRecord**>(
        context.GetFrameAllocator().Alloc(size_t{tableSize} * sizeof(vDirectCullRecord*), 16));
    // The kernels write the entries of all nodes, so only ids of other scenes' nodes need this. It would cost
    // a third of the culling.
    if (GetNodeCount() != tableSize) {
        ClearRecordTable(cull.recordOf, tableSize);
    }
    // A later cull for the same context leaves the first one's results there.
    context.m_CullingOutputs.emplace(this, reinterpret_cast<void**>(cull.recordOf));
    context.m_HighestNodeIds.emplace(this, m_HighestNodeId);
    cull.records = static_cast<uint8_t*>(context.GetFrameAllocator().Alloc(
        size_t{vDirectCullRecord::GetSize(cull.cameraCount)} * GetNodeCount(), 16));

    _PadColumns();
    cull.x = m_Columns.m_X.Data();
    cull.y = m_Columns.m_Y.Data();
    cull.z = m_Columns.m_Z.Data();
    cull.radius = m_Columns.m_Radius.Data();
    cull.node = m_Columns.m_Node.Data();
    cull.flags = m_Columns.m_Flags.Data();
    cull.stamp = m_Columns.m_Stamp.Data();
    cull.buildQueue = m_Columns.m_BuildQueue.Data();
    cull.id = m_Columns.m_NodeId.Data();
    cull.clipSlots = m_Columns.m_ClipSlots.data();
    // The end of the real nodes, which may lie before the end of the padded columns that the jobs
    // cover.
    cull.xEnd = cull.x + GetNodeCount();
}

void vDirectCS::_RunCullJobs(vPushContext& context, vDirectCullContext& cull) {
    static const vNameId s_Scope = ONK::Profiler::RegisterName("vDirectCS::_Cull");
    const ONK::Profiler::vProfiler2 scope(s_Scope);
    ONK::vCPUInfos cpu;
    ONK::GetCPUInfos(cpu);
    cull.wideVectors = (cpu.m_Features & ONK::vCPUInfos::s_256BitVectors) != 0;
    const uint32_t slotCount = m_Columns.m_X.PaddedSize();
    cull.grain = ChooseGrain(slotCount, cpu.m_ProcessorCount);
    // Rounds up so that a partial last block gets its entry, and gives at least one entry even
    // without slots.
    const uint32_t jobCount = std::max((slotCount + cull.grain - 1) / cull.grain, 1u);
    // The zeros matter: _RefreshVisibleNodes reads every entry, including that of a job that
    // didn't run.
    m_JobCounts.assign(jobCount, 0);
    cull.jobCounts = m_JobCounts.data();
    cull.jobRecords = context.ReserveJobRecords(jobCount);
    vDirectParallelBlocks(slotCount, cull.grain,
                          [&cull](uint32_t begin, uint32_t end) { _CullJob(cull, begin, end); });
    // Counts the jobs that ran, not the entries reserved, since jobCount is 1 even for empty
    // columns.
    context.m_JobRecordCount += cull.jobsRun;
}

bool vDirectCS::_ReadCameras(const vPushContext& context, vDirectCullContext& cull) {
    cull.cameraCount =
        static_cast<uint32_t>(std::min<size_t>(context.m_Cameras.size(), vDirectCullContext::kMaxCameras));
    for (uint32_t i = 0; i < cull.cameraCount; ++i) {
        const vCamera* camera = context.m_Cameras[i];
        if (camera == nullptr) {
            return false;
        }
        // As an unsigned number a negative index is far out of range, so such a camera is culled
        // with its own frustum instead of a substitute's.
        const auto cullingIndex = static_cast<uint32_t>(camera->m_CullingIndex);
        if (cullingIndex < context.m_CullingCameras.size()) {
            camera = context.m_CullingCameras[cullingIndex];
            if (camera == nullptr) {
                return false;
            }
        }
        cull.frustum[i] = camera->GetFrustumForCulling();
        const double* const position = camera->GetPosition();
        const vDirectPlane& axis = cull.frustum[i][0];
        // The eye's distance along the normal of plane 0. The kernels subtract it from a slot's to
        // get the depth: with the normal (0, 0, 1), an eye at z = 10 and a sphere at z = 35, that
        // is 35 - 10 = 25.
        cull.eyeOffset[i] = position[0] * axis.x + position[1] * axis.y + position[2] * axis.z;
        cull.perspective[i] = camera->m_ProjectionMode == 0 ? 1 : 0;
        // How large a part looks to a lamp says nothing of its shadow.
        cull.screenSizeThreshold[i] = camera->m_IsOfLamp ? 0 : context.m_RenderData->m_CullingPixelSize;
    }
    return true;
}

void vDirectCS::_ResolveClipPlanes(const vNEViewpointRenderData& renderData) {
    const vNEClipShapeTable& shapes = renderData.m_ClipAndProbes;
    // The slots that SetNodeClipPlanes hands out run from 0 without gaps, so the map's size is
    // also the size of this array.
    m_NodeClipPlanes.resize(m_ClipPlaneSlots.size());
    for (const auto& entry : m_ClipPlaneSlots) {
        m_NodeClipPlanes[entry.m_Value] = shapes.GetPlane(static_cast<uint32_t>(entry.m_Key));
    }
    const auto& ids = renderData.m_ClippingPlaneIds;
    // The count is capped by the id array, so a larger one can't make the loop read past its end.
    m_GlobalClipPlanes.resize(std::min<size_t>(renderData.m_ClippingPlaneInfo, ids.size()));
    for (size_t i = 0; i < m_GlobalClipPlanes.size(); ++i) {
        m_GlobalClipPlanes[i] = shapes.GetPlane(ids[i]);
    }
}

template <class T>
void vDirectCS::_PadColumn(ONK::vSIMDArray<T>& column) {
    // Fills the tail with zeros or nulls, because the wide kernel loads four slots even where
    // fewer are left. With 10 nodes, the group that starts at slot 8 also loads slots 10 and 11.
    std::fill(column.Data() + column.Size(), column.Data() + column.PaddedSize(), T());
}

void vDirectCS::_PadColumns() {
    _PadColumn(m_Columns.m_X);
    _PadColumn(m_Columns.m_Y);
    _PadColumn(m_Columns.m_Z);
    _PadColumn(m_Columns.m_Radius);
    _PadColumn(m_Columns.m_FilterMask);
    _PadColumn(m_Columns.m_Flags);
    _PadColumn(m_Columns.m_Stamp);
    _PadColumn(m_Columns.m_BuildQueue);
    _PadColumn(m_Columns.m_NodeId);
    _PadColumn(m_Columns.m_Node);
}

void vDirectCS::_RefreshVisibleNodes(const vDirectCullContext& cull, vNEViewpointRenderData& renderData) {
    const bool areNodesNew = cull.jobsWithNewBuilds != 0;
    if (areNodesNew) {
        for (size_t job = 0; job < m_JobCounts.size(); ++job) {
            // A job queues from its own first slot on, so the queue has gaps between jobs. With a
            // grain of 2048, job 2 starts at entry 4096, and only its count tells how many entries
            // are valid.
            m_Owner->QueueNodes({m_Columns.m_BuildQueue.Data() + job * cull.grain, m_JobCounts[job]});
        }
        m_Owner->RequestBuild(m_Index);
    }
    if (!m_Owner->IsRefreshDeferred() && (areNodesNew || m_Owner->IsDirty())) {
        // The volatile culling reads what the refresh changes.
        vVolCS::WaitAllCullTasks();
        m_Owner->RefreshSceneVisibility(renderData, static_cast<int32_t>(m_Index));
    }
}
