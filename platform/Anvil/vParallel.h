#pragma once
#include <OndixKernel/vThreadPoolManager.h>
#include <oneapi/tbb/parallel_for.h>

#include <algorithm>
#include <atomic>
#include <cstddef>
#include <cstdint>

// Work that is spread over the engine's threads, which all end before the call does.
namespace vParallel {

// Runs body(i) for all i below `count` and waits. The counter orders the results before what follows in a way
// that the thread sanitizer sees too; it knows nothing of oneTBB's.
template <class Body>
void RunAll(size_t count, const Body& body) {
    std::atomic<size_t> finished = 0;
    tbb::parallel_for(size_t{0}, count, [&](size_t i) {
        body(i);
        finished.fetch_add(1, std::memory_order_release);
    });
    finished.load(std::memory_order_acquire);
}

// Runs body in the engine's arena. Isolated: a thread that waits for others must not start work that waits
// for the textures that the caller has locked.
template <class Body>
void RunIsolated(const Body& body) {
    ONK::vThreadPoolManager::GetTBBThreadPool().execute([&] { tbb::this_task_arena::isolate(body); });
}

// Runs body(first, end) for blocks of rows; few texels aren't worth the threads.
template <class Body>
void RunRows(uint32_t width, uint32_t height, const Body& body) {
    constexpr uint64_t kTexels = 1 << 16;  // of a block, about
    const uint32_t rows =
        static_cast<uint32_t>(std::clamp<uint64_t>(kTexels / std::max(width, 1u), 1, UINT32_MAX));
    if (height <= rows) {
        body(0u, height);
        return;
    }
    RunIsolated([&] {
        RunAll((size_t{height} - 1) / rows + 1, [&](size_t block) {
            const auto first = static_cast<uint32_t>(block) * rows;
            body(first, first + std::min(rows, height - first));
        });
    });
}

}  // namespace vParallel
