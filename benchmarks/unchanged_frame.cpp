// What a frame costs when nothing has changed since the last one, by the number of viewpoints. It must not
// grow faster than their number, and it must allocate nothing: texts that are generated or parsed again would
// show there.
#include <Anvil/vSoftwareDevice.h>
#include <Arbor/Kel3DViewpoint.h>
#include <Arbor/KelReference.h>
#include <OndixBase/Driver.h>
#include <benchmark/benchmark.h>

#include <atomic>
#include <cstdlib>
#include <new>

#include "views/vNEWindow.h"

namespace {
std::atomic<size_t> s_Allocations{0};
}

void* operator new(size_t size) {
    ++s_Allocations;
    if (void* const memory = std::malloc(size)) {
        return memory;
    }
    throw std::bad_alloc();
}
void operator delete(void* memory) noexcept {
    std::free(memory);
}
void operator delete(void* memory, size_t) noexcept {
    std::free(memory);
}

namespace {

// The first viewpoint is the main one; each of them has its own pass system.
void UnchangedFrame(benchmark::State& state) {
    Driver_InitializeRenderEngine();
    vSoftwareDevice::SetDrawing(false);
    const auto window =
        KelReference<vNEWindow>::Adopt(static_cast<vNEWindow*>(Driver_CreateGraphicWindow(160, 90, 0)));
    window->Create(KelSysWidgetEx(CreateHostWindow({0, 0, 160, 90})));
    for (int64_t i = 0; i < state.range(0); ++i) {
        const auto viewpoint = KelReference<Kel3DViewpoint>::Adopt(new Kel3DViewpoint);
        viewpoint->SetMain3DViewpoint(i == 0);
        window->AddViewpoint(viewpoint.Get());
    }
    window->Expose();
    const auto draw = [&] {
        window->_PerformDraw(0, 0, 0);
        window->ExecuteAndEnd();
    };
    for (int i = 0; i < 10; ++i) {
        draw();
    }

    const size_t before = s_Allocations;
    for (auto _ : state) {
        draw();
    }
    state.counters["allocations"] =
        benchmark::Counter(static_cast<double>(s_Allocations - before), benchmark::Counter::kAvgIterations);
    state.counters["perViewpoint"] =
        benchmark::Counter(static_cast<double>(state.range(0)),
                           benchmark::Counter::kIsIterationInvariantRate | benchmark::Counter::kInvert);
}
BENCHMARK(UnchangedFrame)->ArgName("viewpoints")->Arg(1)->Arg(10)->Arg(100)->Unit(benchmark::kMicrosecond);

}  // namespace
