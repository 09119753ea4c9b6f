/*
 * Registers names, then measures scopes with profiling off and on. Scopes opened while it is off
 * must leave no totals, while those of two threads under one name must add up in one total.
 */
#include <OndixKernel/vProfiler.h>
#include <gtest/gtest.h>

#include <thread>

namespace {

using ONK::vProfilerManager;
namespace Profiler = ONK::Profiler;

TEST(vProfiler, SumsByNameWhileItIsOn) {
    const Profiler::vNameId name = Profiler::RegisterName("Cull");
    // Built at run time, so equal ids must come from equal characters and not from equal
    // addresses.
    EXPECT_EQ(Profiler::RegisterName(std::string("Cu") + "ll"), name);
    EXPECT_NE(Profiler::RegisterName("Cul"), name);

    { Profiler::vProfiler2 off(name); }
    EXPECT_TRUE(Profiler::GetTotals().empty());

    vProfilerManager::GetInstance()->SetProfilingMode(vProfilerManager::eProfiling);
    const auto measure = [name] {
        for (int i = 0; i < 1000; ++i) {
            Profiler::vProfiler2 scope(name, "flow", Profiler::GenerateNewFlowID());
        }
    };
    std::thread other(measure);
    measure();
    other.join();
    const std::vector<Profiler::vTotal> totals = Profiler::GetTotals();
    ASSERT_EQ(totals.size(), 1u);
    EXPECT_EQ(totals[0].name, "Cull");
    // 1000 scopes from each of the two threads.
    EXPECT_EQ(totals[0].calls, 2000u);
    EXPECT_GT(totals[0].seconds, 0.0);
}

}  // namespace
