/*
 * Feeds 1500 frames of statistics into the history and checks the file it dumps: a header line,
 * then the newest 1000 frames, oldest first.
 */
#include <OndixKernel/vDirectStats.h>
#include <gtest/gtest.h>

#include <fstream>
#include <string>
#include <vector>

namespace {

TEST(vDirectStats, DumpsTheLastThousandFrames) {
    vDirectMultiFrameStats stats;
    for (uint64_t frame = 1; frame <= 1500; ++frame) {
        vDirectStats snapshot;
        snapshot.m_NodeCount = 10 * frame;
        snapshot.m_AverageInstances = 2.5f;
        stats.addObsStat(snapshot.m_ObserverStats);
        stats.addDirectStats(snapshot);
        stats.addFrameEventsStats({.m_FrameNumber = frame});
    }
    // Runs before this test has set a path; the call just has to return.
    stats.DumpDataOnFile();

    vDirectMultiFrameStats::s_DumpPath = testing::TempDir() + "OndixKernel_vDirectStats.csv";
    stats.DumpDataOnFile();
    std::ifstream file(vDirectMultiFrameStats::s_DumpPath);
    std::vector<std::string> lines;
    for (std::string line; std::getline(file, line);) {
        lines.push_back(line);
    }
    ASSERT_EQ(lines.size(), 1001u);
    // The first frame kept is 1500 - 1000 + 1 = 501, with a node count of 10 * 501 = 5010.
    EXPECT_EQ(lines[1], "501,0,0,0,0,0,0,5010,0,0,2.5,0,0,0,0,0,0,0,0,0,0,0,0,0");
    EXPECT_EQ(lines[1000].substr(0, 5), "1500,");
    // Header and rows must have the same number of columns, so a new field needs both.
    EXPECT_EQ(std::count(lines[0].begin(), lines[0].end(), ','),
              std::count(lines[1].begin(), lines[1].end(), ','));
    std::remove(vDirectMultiFrameStats::s_DumpPath.c_str());
}

}  // namespace
