/*
 * Keeps a bounded history of a scene's frames and writes it as a table. Each call of
 * addFrameEventsStats closes one frame, and DumpDataOnFile writes one row per kept frame, oldest
 * first.
 */
#include <OndixKernel/vDirectStats.h>
#include <OndixKernel/vLog.h>

#include <fstream>
#include <locale>

std::string vDirectMultiFrameStats::s_DumpPath;

void vDirectMultiFrameStats::addFrameEventsStats(const vFrameEventsStats& stats) {
    constexpr size_t kMaxFrames = 1000;

    m_FrameEvents = stats;
    // Takes whatever direct statistics were set last, so those of this frame must be added before
    // its events.
    m_History.push_back({stats, m_LastDirectStats});
    if (m_History.size() > kMaxFrames) {
        m_History.pop_front();
    }
}

void vDirectMultiFrameStats::DumpDataOnFile() const {
    if (s_DumpPath.empty()) {
        return;
    }
    std::ofstream file(s_DumpPath);
    // Another global locale could group digits or use a decimal comma, which would split a number
    // into two columns.
    file.imbue(std::locale::classic());
    file << "frame,added,modified,removed,feature events,built,refreshed,"
            "nodes,instanced nodes,reps,average instances,min instances,max instances,bytes,not "
            "visible,culling nodes,"
            "observer 1,observer 2,observer 3,observer 4,observer 5,observer 6,observer 7,observer 8\n";
    for (const auto& [events, stats] : m_History) {
        // Must follow the header's order: 7 event columns, 9 scene columns, then 8 counters.
        file << events.m_FrameNumber << ',' << events.m_OccurrencesAdded << ','
             << events.m_OccurrencesModified << ',' << events.m_OccurrencesRemoved << ','
             << events.m_FeatureEvents << ',' << events.m_NodesBuilt << ',' << events.m_NodesRefreshed << ','
             << stats.m_NodeCount << ',' << stats.m_InstancedNodeCount << ',' << stats.m_RepCount << ','
             << stats.m_AverageInstances << ',' << stats.m_MinInstances << ',' << stats.m_MaxInstances << ','
             << stats.m_MemorySize << ',' << stats.m_NotVisibleCount << ',' << stats.m_CullingNodeCount;
        for (const uint64_t counter : stats.m_ObserverStats.m_Counters) {
            file << ',' << counter;
        }
        file << '\n';
    }
    // Closing flushes the rest, so the check below also sees late write errors, as well as a
    // failed opening.
    file.close();
    if (!file) {
        ONK::LogDefault(4, "Can't write the scene statistics to %s", s_DumpPath.c_str());
    }
}
