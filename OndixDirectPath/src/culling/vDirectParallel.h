#pragma once
#include <OndixKernel/vThreadPoolManager.h>
#include <oneapi/tbb/parallel_for.h>

#include <cstdint>

// Calls body(begin, end) for the blocks of [0, count) on the engine's workers and waits for them. Every block
// but the last has exactly blockSize elements, so that begin / blockSize numbers them.
template <class Body>
void vDirectParallelBlocks(uint32_t count, uint32_t blockSize, const Body& body) {
    const uint32_t blockCount = count / blockSize + (count % blockSize != 0 ? 1 : 0);
    const auto run = [&](uint32_t block) {
        const uint32_t begin = block * blockSize;
        body(begin, count - begin > blockSize ? begin + blockSize : count);
    };
    if (blockCount <= 1) {
        if (count != 0) {
            run(0);
        }
        return;
    }
    ONK::vThreadPoolManager::GetTBBThreadPool(-1).execute(
        [&] { tbb::parallel_for(0u, blockCount, run, tbb::simple_partitioner()); });
}
