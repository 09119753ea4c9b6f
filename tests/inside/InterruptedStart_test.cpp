#include <Anvil/vRasterizerManager.h>
#include <Bedrock/KelReports.h>
#include <OndixBase/vNELifeCycle.h>
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdlib>
#include <new>

#include "engine/vNEStartGuard.h"

namespace {

// Allocations left to this thread before one fails; below 0 none does.
thread_local int s_AllocationsLeft = -1;

}  // namespace

void* operator new(size_t size) {
    if (s_AllocationsLeft >= 0 && s_AllocationsLeft-- == 0) {
        throw std::bad_alloc();
    }
    if (void* memory = std::malloc(size != 0 ? size : 1)) {
        return memory;
    }
    throw std::bad_alloc();
}
void* operator new(size_t size, const std::nothrow_t&) noexcept {
    return std::malloc(size != 0 ? size : 1);
}
void operator delete(void* memory) noexcept {
    std::free(memory);
}
void operator delete(void* memory, size_t) noexcept {
    std::free(memory);
}

namespace {

enum Outcome { Undisturbed = 0, Resumed = 1, Broken = 2 };

// In a process of its own: the start loses its n-th allocation and is tried again.
Outcome StartWithFailure(int n) {
    const pid_t child = fork();
    if (child == 0) {
        KelReports::SetEcho(false);
        bool interrupted = false;
        s_AllocationsLeft = n;
        try {
            vNEEnsureStarted();
        } catch (const std::bad_alloc&) {
            interrupted = true;
        }
        s_AllocationsLeft = -1;
        vNEEnsureStarted();
        const bool works = vNELifeCycle::IsInitialized() && vRasterizerManager::GetInstance() != nullptr &&
                           vNELifeCycle::Terminate();
        _exit(!works ? Broken : interrupted ? Resumed : Undisturbed);
    }
    int status = 0;
    waitpid(child, &status, 0);
    return WIFEXITED(status) ? static_cast<Outcome>(WEXITSTATUS(status)) : Broken;
}

TEST(InterruptedStart, IsTakenUpAgain) {
    int resumed = 0;
    for (int n = 0; n < 4000; n += n < 60 ? 1 : 61) {
        const Outcome outcome = StartWithFailure(n);
        EXPECT_NE(outcome, Broken) << "allocation " << n;
        resumed += outcome == Resumed;
    }
    EXPECT_GT(resumed, 40);
}

}  // namespace
