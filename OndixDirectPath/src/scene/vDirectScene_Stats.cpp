/*
 * Measures the scene and reports it to the profiler and to a file. Statistics exist only while
 * m_Stats is set, either by the debug mode or by a running profiler, and m_OwnedByProfiler decides
 * which of the two may end them. _StartStatsFrame closes the previous frame and opens a new one,
 * _UpdateStats adds the state of the scene, and the builds that follow are counted into the same
 * frame. GetStats and GetMemoryUsage compute their figures directly from the nodes and work
 * without m_Stats.
 */
#include <Arbor/RurSGOccurrenceObserver.h>
#include <Kiln/vGeometry.h>
#include <OndixKernel/vProfiler.h>

#include <algorithm>
#include <map>
#include <unordered_set>
#include <utility>

#include "culling/vDirectCS.h"
#include "scene/vDirectNode.h"
#include "scene/vDirectScene.h"
#include "viewdata/vNEViewpointRenderData.h"

namespace {

// The values are passed on with 32 bits, so one of 2^32 or more arrives modulo 2^32.
void Publish(std::initializer_list<std::pair<int, uint64_t>> values) {
    for (const auto& [state, value] : values) {
        ONK::vProfilerManager::GetInstance()->RegisterStateValue(state, static_cast<uint32_t>(value));
    }
}

}  // namespace

// 1 starts statistics if there are none, and 0 writes and ends those that the profiler doesn't
// own. Other values change nothing, nor does a repeated 1.
void vDirectScene::SetStatsActivation(int32_t debugObserverMode) {
    if (!m_Stats) {
        if (debugObserverMode == 1) {
            m_Stats = std::make_unique<vDirectMultiFrameStats>();
        }
    } else if (debugObserverMode == 0 && !m_Stats->m_OwnedByProfiler) {
        _DumpStats();
    }
}

// The last frame has no successor that would publish its events, so this is done here before the
// file is written.
void vDirectScene::_DumpStats() {
    if (m_Stats) {
        _PublishFrameEvents();
        m_Stats->DumpDataOnFile();
        m_Stats.reset();
    }
}

// Needs m_Stats, which both callers have tested. Builds and refreshes are counted after
// _UpdateStats has run, so these two values can only be published once the frame is over. Frame
// number 0 means that no frame has been started yet.
void vDirectScene::_PublishFrameEvents() {
    const vFrameEventsStats& events = m_Stats->m_FrameEvents;
    if (events.m_FrameNumber != 0) {
        m_Stats->addFrameEventsStats(events);
        Publish({{56, events.m_NodesBuilt}, {57, events.m_NodesRefreshed}});
    }
}

void vDirectScene::_StartStatsFrame() {
    if (m_Stats) {
        _PublishFrameEvents();
        ++m_Stats->m_FrameCounter;
        m_SGObs->ActivatePPCounters(true);
        m_SGObs->ResetPPCounters();
        // Replaces the whole struct, which sets the other counters back; hence the events are
        // published first.
        m_Stats->m_FrameEvents = {.m_FrameNumber = m_Stats->m_FrameCounter};
    }
}

void vDirectScene::_UpdateStats() {
    if (!m_Stats) {
        return;
    }
    static const auto s_Scope = ONK::Profiler::RegisterName("vDirectScene::DebugCounters");
    const ONK::Profiler::vProfiler2 scope(s_Scope);
    const vFrameEventsStats& events = m_Stats->m_FrameEvents;
    // GetStats walks all nodes, so a frame without added, removed or modified occurrences reuses
    // the last result. The first frame has none to reuse and computes it in any case.
    const bool isUnchanged =
        events.m_OccurrencesAdded + events.m_OccurrencesRemoved + events.m_OccurrencesModified == 0;
    vDirectStats stats = m_Stats->m_LastDirectStats;
    if (!isUnchanged || m_Stats->m_FrameCounter <= 1) {
        GetStats(stats, m_Stats->m_OwnedByProfiler);
    }
    m_Stats->addObsStat(stats.m_ObserverStats);
    m_Stats->addDirectStats(stats);
    m_SGObs->GetPPCounters(m_Stats->m_PostProcessCounters);
    const auto& observed = stats.m_ObserverStats.m_Counters;
    Publish({{46, stats.m_NodeCount},
             {47, stats.m_CullingNodeCount},
             {48, stats.m_RepCount},
             {49, stats.m_MemorySize},
             {50, observed[5]},
             {51, observed[1]},
             {52, observed[2]},
             {53, events.m_OccurrencesAdded},
             {54, events.m_OccurrencesRemoved},
             {55, events.m_OccurrencesModified},
             {58, events.m_FeatureEvents}});
}

// Runs at the end of RefreshScene, so statistics started here count from the next _StartStatsFrame
// on. When profiling stops, they are dropped without being written to a file, and those of the
// debug mode are left alone.
void vDirectScene::_FollowProfiler(const vNEViewpointRenderData& renderData) {
    if (renderData.m_RasterizerCounters == 0) {
        return;
    }
    const bool isProfiling = ONK::vProfilerManager::GetInstance()->IsProfilingEnabled();
    if (!m_Stats && isProfiling) {
        m_Stats = std::make_unique<vDirectMultiFrameStats>(true);
    } else if (m_Stats && m_Stats->m_OwnedByProfiler && !isProfiling) {
        m_Stats.reset();
    }
}

// Overwrites whatever the caller had in stats. The memory size is filled in only without the
// details.
void vDirectScene::GetStats(vDirectStats& stats, bool detailed) const {
    stats = {};
    stats.m_ObserverStats = m_SGObs->GetObserverStats(detailed ? 1 : 0);
    stats.m_NodeCount = m_Nodes.size();
    stats.m_CullingNodeCount = m_CullingSystem->GetNodeCount();
    std::map<const KelRep*, uint32_t> instances;
    for (const vDirectNode* const node : m_Nodes) {
        stats.m_NotVisibleCount += !node->HasFlag(vDirectNode::eVisible);
        const KelRep* const rep = node->GetRep();
        const RurSGOccurrenceHook* const hook = rep != nullptr ? rep->GetObserverHook() : nullptr;
        if (hook == nullptr) {
            continue;
        }
        const RurSGOccurrenceHook::NodeSet occurrences = hook->GetOccurrencesNodesForObserver(m_SGObs);
        if (!occurrences.IsEmpty()) {
            // Nodes of the same rep share one entry, so that m_RepCount counts reps while
            // m_InstancedNodeCount counts nodes.
            instances[rep] = occurrences.InstancesCount();
            ++stats.m_InstancedNodeCount;
        }
    }
    stats.m_RepCount = instances.size();
    // Below two instanced nodes the minimum, maximum and average keep their initial values. Two
    // nodes of a rep with 2 instances and one of a rep with 1 give minimum 1, maximum 2 and
    // average 3 / 2 = 1.5.
    if (stats.m_InstancedNodeCount >= 2) {
        uint64_t sum = 0;
        stats.m_MinInstances = stats.m_NodeCount;
        for (const auto& [rep, count] : instances) {
            sum += count;
            stats.m_MinInstances = std::min<uint64_t>(stats.m_MinInstances, count);
            stats.m_MaxInstances = std::max<uint64_t>(stats.m_MaxInstances, count);
        }
        stats.m_AverageInstances = static_cast<float>(sum) / static_cast<float>(instances.size());
    }
    if (!detailed) {
        stats.m_MemorySize = m_CullingSystem->GetSizeInBytes() + sizeof(vDirectScene);
    }
}

// Fills in, by position: total bytes, node count, node bytes with geometry, material count,
// material bytes and command bytes.
void vDirectScene::GetMemoryUsage(uint64_t (&sizes)[6]) const {
    uint64_t nodes = m_Nodes.size() * vDirectNode::GetMemorySize();
    std::unordered_set<const vGeometry*> known;
    for (const vDirectNode* const node : m_Nodes) {
        // Nodes can share a geometry, whose size counts at its first appearance only: two nodes
        // with one of 1000 bytes add 1000.
        if (node->m_Renderable && known.insert(node->m_Renderable.Get()).second) {
            nodes += node->m_Renderable->GetSizeInBytes();
        }
    }
    const uint64_t materials = m_Materials.GetSizeInBytes();
    const uint64_t commands = vCmdGroupManager::GetAllocationSize();
    const uint64_t all[6] = {commands + materials + nodes,   m_Nodes.size(), nodes,
                             m_Materials.GetMaterialCount(), materials,      commands};
    std::ranges::copy(all, sizes);
}
