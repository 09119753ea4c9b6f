/*
 * Keeps one clean-up function for whichever comes first, the host's call or the process's exit.
 */
#include <Trowel/KelCleanUpRegistry.h>

#include <atomic>
#include <cstdlib>

namespace {
constinit std::atomic<bool (*)()> s_Function{nullptr};
constinit std::atomic<bool> s_Initialized{false};
}  // namespace

void KelCleanUpRegistry::RegisterVisualizationCleanUp(bool (*function)()) {
    s_Function = function;
}

void KelCleanUpRegistry::Initialize() {
    if (!s_Initialized.exchange(true))
        std::atexit(Run);
}

void KelCleanUpRegistry::Run() {
    // Emptied before the call, so a second Run finds null.
    if (const auto function = s_Function.exchange(nullptr))
        function();
}
