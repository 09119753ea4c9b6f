/*
 * Checks how the engine starts and ends: on the thread that started it, on another one, through
 * the host's clean-up and around a stopped graphics side. A terminated engine doesn't start again
 * in its process, so a test that needs a running one must not follow a Terminate() in the same
 * process. The death tests put their ends into child processes, because std::exit ends whichever
 * process calls it.
 */
#include <Anvil/vRasterizerManager.h>
#include <OndixBase/vNELifeCycle.h>
#include <Satchel/KelRecord.h>
#include <Trowel/KelCleanUpRegistry.h>
#include <gtest/gtest.h>

#include <cstdlib>
#include <thread>

#include "Reports.h"
#include "engine/vNEDriverRegistry.h"
#include "engine/vNEStartGuard.h"
#include "engine/vNEStopRestart.h"

namespace {

TEST(LifeCycle, EndsOnlyOnTheThreadThatStarted) {
    EXPECT_TRUE(vNELifeCycle::Terminate());
    EXPECT_TRUE(vNELifeCycle::Initialize());
    EXPECT_TRUE(vNELifeCycle::IsInitialized());

    // The refused call must leave the engine whole, so that the starting thread can still end it
    // properly below.
    std::thread([] { EXPECT_FALSE(vNELifeCycle::Terminate()); }).join();
    EXPECT_TRUE(WasReported("Impossible to exit cleanly, will not release resources!"));
    EXPECT_NE(vNEDriverRegistry::GetInstance(), nullptr);

    EXPECT_TRUE(vNELifeCycle::Terminate());
    EXPECT_FALSE(vNELifeCycle::IsInitialized());
    EXPECT_EQ(vNEDriverRegistry::GetInstance(), nullptr);
    EXPECT_EQ(vRasterizerManager::GetInstance(), nullptr);

    // Once terminated, never started again.
    EXPECT_TRUE(vNELifeCycle::Initialize());
    EXPECT_FALSE(vNELifeCycle::IsInitialized());
}

TEST(LifeCycle, AbnormalExitReturnsTheCode) {
    vNELifeCycle::Initialize();
    // Code 0 comes back unchanged too, and the engine can still be terminated after all four
    // calls.
    for (const int code : {106, 107, 1, 0}) {
        EXPECT_EQ(vNELifeCycle::AbnormalExit(code), code);
    }
    EXPECT_TRUE(vNELifeCycle::Terminate());
}

TEST(LifeCycle, HostShutDownEndsTheEngine) {
    vNELifeCycle::Initialize();
    // Terminate() isn't called here: the end has to be reached through what the registry runs.
    KelCleanUpRegistry::Run();
    EXPECT_FALSE(vNELifeCycle::IsInitialized());
    EXPECT_EQ(vNEDriverRegistry::GetInstance(), nullptr);
}

// A host may drop the graphics side before it ever used it, and end while it is dropped.
TEST(LifeCycle, StartsAndEndsAroundAStop) {
    vNEStopRenderEngine();
    vNERestartRenderEngine();
    EXPECT_NE(vRasterizerManager::GetInstance(), nullptr);
    EXPECT_TRUE(vNELifeCycle::Initialize());
    vNEStopRenderEngine();
    EXPECT_TRUE(vNELifeCycle::Terminate());
    EXPECT_EQ(vRasterizerManager::GetInstance(), nullptr);
}

TEST(LifeCycleDeathTest, ProcessMayEndWithoutTerminate) {
    // In this style the child runs the test again from its first line up to the tested statement,
    // instead of forking amid threads.
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    EXPECT_EXIT(
        {
            vNEEnsureStarted();
            std::exit(3);
        },
        testing::ExitedWithCode(3), "");
    // The end comes on another thread than the start: nothing can be released, and nothing hangs.
    EXPECT_EXIT(
        {
            std::thread(vNEEnsureStarted).join();
            std::exit(4);
        },
        testing::ExitedWithCode(4), "Impossible to exit cleanly");
}

TEST(LifeCycleDeathTest, RecordedSessionEndsWithoutRayTracing) {
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    // Each child runs this line again and so has the variable, but SetMain() below acts in the
    // first child alone. There the start itself ends the process with 0, before exit(5) is
    // reached.
    setenv("ExitIfNonRTX", "", 1);
    KelRecord capture(KelRecord::Mode::Capture);
    EXPECT_EXIT(
        {
            KelRecord::SetMain(&capture);
            vNEEnsureStarted();
            std::exit(5);
        },
        testing::ExitedWithCode(0), "");
    // With the same variable but no main record, the start returns and exit(5) decides the code.
    EXPECT_EXIT(
        {
            vNEEnsureStarted();
            std::exit(5);
        },
        testing::ExitedWithCode(5), "");
}

}  // namespace
