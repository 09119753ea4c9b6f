/*
 * Checks the figures that a scene gives about itself: counts of nodes and instances, memory sizes,
 * and the values passed to the profiler. The first test reads them at one moment, after a single
 * refresh. The second follows the multi-frame stats, which exist while either the host's
 * activation or the profiling mode wants them.
 */
#include <OndixKernel/vProfiler.h>

#include "DirectFixture.h"

namespace {

class vDirectSceneStatsTest : public DirectFixture {};

TEST_F(vDirectSceneStatsTest, CountsNodesAndTheirReps) {
    KelRep& shared = m_Host.Add();
    KelRep& bag = m_Host.Add<Kel3DBagRep>();
    // The shared rep now hangs under the root and under the bag, so it has two nodes. With the two
    // reps added next that makes 4 nodes for 3 reps, an average of 4/3; the bag itself is not
    // counted.
    bag.AddChild(&shared);
    m_Host.Add();
    HostScene::Edit<RurSGMatrixFeature>(m_Host.Add());
    Refresh();
    vDirectStats stats;
    GetScene().GetStats(stats, false);
    EXPECT_EQ(stats.m_NodeCount, 4u);
    EXPECT_EQ(stats.m_CullingNodeCount, 4u);
    EXPECT_EQ(stats.m_NotVisibleCount, 0u);
    EXPECT_EQ(stats.m_RepCount, 3u);
    EXPECT_EQ(stats.m_InstancedNodeCount, 4u);
    EXPECT_EQ(stats.m_MinInstances, 1u);
    EXPECT_EQ(stats.m_MaxInstances, 2u);
    EXPECT_FLOAT_EQ(stats.m_AverageInstances, 4.0f / 3);
    EXPECT_GT(stats.m_MemorySize, 0u);

    // They all share the geometry of what wasn't drawn yet.
    uint64_t sizes[6];
    GetScene().GetMemoryUsage(sizes);
    // The first entry is the sum of the sizes at 2, 4 and 5, while entry 1 is the number of nodes.
    // The empty geometry counts once for all four nodes.
    EXPECT_EQ(sizes[0], sizes[2] + sizes[4] + sizes[5]);
    EXPECT_EQ(sizes[1], 4u);
    EXPECT_EQ(sizes[2], 4 * vDirectNode::GetMemorySize() + vGeometry::GetEmptyGeometry()->GetSizeInBytes());
}

TEST_F(vDirectSceneStatsTest, LastWhileSomebodyWantsThem) {
    vDirectScene& scene = GetScene();
    scene.SetStatsActivation(0);
    EXPECT_EQ(scene.GetMultiFrameStats(), nullptr);
    scene.SetStatsActivation(1);
    m_Host.Add();
    Refresh();
    ASSERT_NE(scene.GetMultiFrameStats(), nullptr);
    EXPECT_EQ(scene.GetMultiFrameStats()->m_FrameEvents.m_OccurrencesAdded, 1u);
    EXPECT_EQ(ONK::vProfilerManager::GetInstance()->GetStateValue(46), 1u);
    EXPECT_EQ(ONK::vProfilerManager::GetInstance()->GetStateValue(53), 1u);

    // What a cull builds belongs to its frame, and is known at the next one.
    DirectFrame frame(GetRenderData());
    frame.AddCamera();
    frame.AddPass(1);
    scene.GetCullingSystem()->Cull(frame.m_Context);
    Refresh();
    EXPECT_EQ(ONK::vProfilerManager::GetInstance()->GetStateValue(56), 1u);
    // No cull ran since the last refresh, so the value falls back to 0 and does not add up.
    Refresh();
    EXPECT_EQ(ONK::vProfilerManager::GetInstance()->GetStateValue(56), 0u);
    scene.SetStatsActivation(0);
    EXPECT_EQ(scene.GetMultiFrameStats(), nullptr);

    // The profiler has its own, which the host's mode leaves alone.
    GetRenderData().m_RasterizerCounters = 1;
    ONK::vProfilerManager::GetInstance()->SetProfilingMode(ONK::vProfilerManager::eProfiling);
    Refresh();
    // The host's own stats were dropped above, so those that survive this call are there for the
    // profiler.
    scene.SetStatsActivation(0);
    EXPECT_NE(scene.GetMultiFrameStats(), nullptr);
    ONK::vProfilerManager::GetInstance()->SetProfilingMode(0);
    Refresh();
    EXPECT_EQ(scene.GetMultiFrameStats(), nullptr);
}

}  // namespace
