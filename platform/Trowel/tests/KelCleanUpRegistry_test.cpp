/*
 * Ends child processes in two ways and compares the order in which their exit handlers write.
 * EXPECT_EXIT matches what the child prints to stderr, which is why Say writes there.
 */
#include <Bedrock/KelSystem.h>
#include <Bedrock/exit_callback.h>
#include <Trowel/KelCleanUpRegistry.h>
#include <gtest/gtest.h>

#include <cstdio>
#include <cstdlib>
#include <vector>

namespace {

void Say(const char* what) {
    std::fprintf(stderr, "%s\n", what);
}

// The engine's order: a hook at load, then the clean-up, then the exit callbacks. The end runs backwards.
[[noreturn]] void StartAndExit(bool shutDownFirst) {
    std::atexit([] { Say("load hook"); });
    KelCleanUpRegistry::RegisterVisualizationCleanUp([] {
        Say("clean-up");
        return true;
    });
    KelCleanUpRegistry::Initialize();
    KelCleanUpRegistry::Initialize();
    // Static, since the exit handler below can't capture anything. It is constructed before that
    // handler is registered, so it is destroyed only after the handler has run.
    static std::vector<int> s_Ids;
    s_Ids.push_back(orv::internal::exit_callback(
                        [](int code) {
                            Say("callback");
                            return code;
                        },
                        2)
                        .id());
    std::atexit([] { orv::internal::exit_callback::call(s_Ids); });
    if (shutDownFirst)
        KelCleanUpRegistry::Run();
    KelExit(0);
}

TEST(KelCleanUpRegistry, RunsOnceBetweenTheCallbacksAndTheLoadHook) {
    // Each statement runs in a child process of its own, so handlers and the registry's state
    // don't carry over. In the second, the early Run uses up the function and the one at exit
    // prints nothing.
    EXPECT_EXIT(StartAndExit(false), testing::ExitedWithCode(0), "^callback\nclean-up\nload hook\n$");
    EXPECT_EXIT(StartAndExit(true), testing::ExitedWithCode(0), "^clean-up\ncallback\nload hook\n$");
}

}  // namespace
