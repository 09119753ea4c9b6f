/*
 * Makes a chosen allocation fail while the engine starts or draws, and checks that a second try
 * completes the work. The replaced operator new counts down a number for its own thread and throws
 * once. LoseAllocation does this in a forked process, so each attempt begins with the parent's
 * untouched state and a crash is only a result. The tests repeat it for growing n.
 */
#include <Anvil/vRasterizerManager.h>
#include <Arbor/Kel3DViewpoint.h>
#include <Arbor/KelColorMap.h>
#include <Arbor/KelReps.h>
#include <Arbor/KelViewMode.h>
#include <Bedrock/KelReports.h>
#include <OndixBase/Driver.h>
#include <OndixBase/vNELifeCycle.h>
#include <dlfcn.h>
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdlib>
#include <cstring>
#include <new>

#include "PictureRows.h"
#include "engine/vNEStartGuard.h"

namespace {

// Allocations left to this thread before one fails; below 0 none does.
thread_local int s_AllocationsLeft = -1;

// oneTBB doesn't recover from losing one of its own: its threads wait for ever.
bool IsInTBB(const void* code) {
    // dladdr names the library that holds the address, here the code that called operator new.
    Dl_info info;
    return dladdr(code, &info) != 0 && std::strstr(info.dli_fname, "libtbb") != nullptr;
}

}  // namespace

void* operator new(size_t size) {
    // The count is cleared before the throw, so just one allocation fails. A call from TBB at 0
    // passes and leaves the count at 0 for the next caller.
    if (s_AllocationsLeft == 0 && !IsInTBB(__builtin_return_address(0))) {
        s_AllocationsLeft = -1;
        throw std::bad_alloc();
    }
    s_AllocationsLeft -= s_AllocationsLeft > 0;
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

// These values are also the child's exit codes.
enum Outcome { Undisturbed = 0, Resumed = 1, Broken = 2 };

// In a process of its own: the work loses its n-th allocation and is tried again.
Outcome LoseAllocation(int n, void (*prepare)(), void (*work)(), bool (*check)()) {
    const pid_t child = fork();
    if (child == 0) {
        KelReports::SetEcho(false);
        prepare();
        bool interrupted = false;
        s_AllocationsLeft = n;
        try {
            work();
        } catch (const std::bad_alloc&) {
            interrupted = true;
        }
        s_AllocationsLeft = -1;
        // The second run has no allocation to lose. It also follows an undisturbed first run, so
        // the work must bear being repeated.
        work();
        // _exit skips the exit handlers inherited from the parent.
        _exit(!check() ? Broken : interrupted ? Resumed : Undisturbed);
    }
    int status = 0;
    waitpid(child, &status, 0);
    return WIFEXITED(status) ? static_cast<Outcome>(WEXITSTATUS(status)) : Broken;
}

TEST(InterruptedStart, IsTakenUpAgain) {
    int resumed = 0;
    // Each of the first 60 allocations is tried, then every 61st: 60, 121, 182.
    for (int n = 0; n < 4000; n += n < 60 ? 1 : 61) {
        const Outcome outcome = LoseAllocation(
            n, [] {}, vNEEnsureStarted,
            [] {
                return vNELifeCycle::IsInitialized() && vRasterizerManager::GetInstance() != nullptr &&
                       vNELifeCycle::Terminate();
            });
        EXPECT_NE(outcome, Broken) << "allocation " << n;
        resumed += outcome == Resumed;
    }
    // Guards against passing without enough interrupted starts.
    EXPECT_GT(resumed, 40);
}

KelReference<KelSupport> s_Support;

// Three parts side by side.
void MakeSupport() {
    setenv("KelInstallPath", ONDIX_SAMPLE_INSTALLATION, 1);
    // Static, because the support keeps its address after this function returns.
    static KelColorMap s_Colors;
    KelSupport model(6, 2, nullptr);
    model.m_Settings.m_ColorMap = &s_Colors;
    model.m_Settings.m_ViewMode = eKelViewShading;
    model.m_Settings.m_GlobalAmbientLight = {1, 1, 1};
    s_Support = KelReference<KelSupport>::Adopt(Driver_CreateSupport(&model, nullptr, 0, 0));
    const auto view = KelReference<Kel3DViewpoint>::Adopt(new Kel3DViewpoint);
    view->SetMain3DViewpoint(1);
    view->SetFieldAngle(45);
    view->SetFocusDistance(3);
    view->Set({0, 0, 10}, {0, 0, -1}, {0, 1, 0});
    const auto root = KelReference<Kel3DBagRep>::Adopt(new Kel3DBagRep);
    // They fill columns 0, 3 and 5, hence W..W.W.
    for (const float x : {-2.5f, 0.5f, 2.5f}) {
        const auto part = KelReference<KelSurfacicRep>::Adopt(new KelSurfacicRep);
        part->m_Vertices.Set(KelVizVertexBuffer::ePositions,
                             {x - 0.5f, -1, 0, x + 0.5f, -1, 0, x + 0.5f, 1, 0, x - 0.5f, 1, 0});
        part->m_Triangles = std::vector<uint16_t>{0, 1, 2, 0, 2, 3};
        part->SetBoundingSphere({{x, 0, 0}, 2});
        root->AddChild(part.Get());
    }
    view->AddRootRep(root.Get());
    s_Support->AddViewpoint(view.Get());
}

TEST(InterruptedDraw, IsTakenUpAgain) {
    Outcome outcome = Resumed;
    // Goes on until a draw needs no more than n allocations; the assertion ends the loop at the
    // first broken one.
    for (int n = 0; outcome != Undisturbed; n += 53) {
        outcome = LoseAllocation(
            n, MakeSupport, [] { s_Support->Draw(); },
            [] {
                return ReadRows(*s_Support, 6, 2) == PictureRows{"W..W.W", "W..W.W"};
            });
        ASSERT_NE(outcome, Broken) << "allocation " << n;
    }
}

}  // namespace
