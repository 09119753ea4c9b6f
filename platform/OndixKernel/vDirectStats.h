#pragma once

#include <cstdint>
#include <deque>
#include <map>
#include <string>

// Statistics of a direct scene. The scene fills these records; nothing here measures by itself.

// Counters of the scene's observer. The second, third and sixth are published.
struct vObserverStats {
    uint64_t m_Counters[8] = {};
};

// One look at a scene.
struct vDirectStats {
    vObserverStats m_ObserverStats;
    uint64_t m_NodeCount = 0;
    uint64_t m_InstancedNodeCount = 0;
    uint64_t m_RepCount = 0;  // distinct reps of the instanced nodes
    float m_AverageInstances = 0.0f;
    uint64_t m_MinInstances = 0;
    uint64_t m_MaxInstances = 0;
    uint64_t m_MemorySize = 0;  // in bytes
    uint64_t m_NotVisibleCount = 0;
    uint64_t m_CullingNodeCount = 0;
};

// What happened to a scene in one frame.
struct vFrameEventsStats {
    uint64_t m_FrameNumber = 0;
    uint64_t m_OccurrencesAdded = 0;
    uint64_t m_OccurrencesModified = 0;
    uint64_t m_OccurrencesRemoved = 0;
    uint64_t m_FeatureEvents = 0;
    uint64_t m_NodesBuilt = 0;
    uint64_t m_NodesRefreshed = 0;
};

struct vPostProcessCounter {
    uint64_t m_Count = 0;
};

// The statistics of a scene over its last frames; the scene owns it.
class vDirectMultiFrameStats {
public:
    explicit vDirectMultiFrameStats(bool ownedByProfiler = false) : m_OwnedByProfiler(ownedByProfiler) {}

    // In this order once per frame; the frame's events complete its entry in the history.
    void addObsStat(const vObserverStats& stats) { m_LastDirectStats.m_ObserverStats = stats; }
    void addDirectStats(const vDirectStats& stats) { m_LastDirectStats = stats; }
    void addFrameEventsStats(const vFrameEventsStats& stats);

    // Writes the history as comma-separated values to s_DumpPath.
    void DumpDataOnFile() const;

    // Empty at first: nothing is written.
    static std::string s_DumpPath;

    const bool m_OwnedByProfiler;
    uint64_t m_FrameCounter = 0;
    vDirectStats m_LastDirectStats;
    vFrameEventsStats m_FrameEvents;
    std::map<uint32_t, vPostProcessCounter> m_PostProcessCounters;  // by post-process type

private:
    struct Frame {
        vFrameEventsStats m_Events;
        vDirectStats m_Stats;
    };

    std::deque<Frame> m_History;  // the last 1000 frames
};
