// Replacing chunks in the shared vertex buffers: flat from a thousand chunks to a million, and from one
// thread to eight.
#include <Kiln/vBufferAlloc_v2.h>
#include <benchmark/benchmark.h>

#include <random>
#include <vector>

namespace {

constexpr uint32_t kVertexSize = 24;

uint64_t GetRandomSize(std::minstd_rand& random) {
    return uint64_t{kVertexSize} * (1 + random() % 40);
}

// Replaces one chunk among many: the time must not depend on their number.
void ReplaceChunk(benchmark::State& state) {
    vBufferAlloc_v2 allocator(0, 0x800000, 0x80000000);
    std::minstd_rand random;
    vBufferChunk::info info;
    std::vector<vBufferChunk::handle> chunks(state.range(0));
    for (vBufferChunk::handle& chunk : chunks) {
        chunk = allocator.Alloc(0, GetRandomSize(random), info);
    }
    for (auto _ : state) {
        vBufferChunk::handle& chunk = chunks[random() % chunks.size()];
        allocator.Free(chunk);
        chunk = allocator.Alloc(0, GetRandomSize(random), info);
        benchmark::DoNotOptimize(info);
    }
}
BENCHMARK(ReplaceChunk)->RangeMultiplier(10)->Range(1000, 1000000);

// The same from several threads, each with chunks of its own.
void ReplaceChunkFromThreads(benchmark::State& state) {
    static vBufferAlloc_v2& s_Allocator = *new vBufferAlloc_v2(0, 0x800000, 0x80000000);
    std::minstd_rand random(state.thread_index() + 1);
    vBufferChunk::info info;
    std::vector<vBufferChunk::handle> chunks(1000);
    for (auto _ : state) {
        vBufferChunk::handle& chunk = chunks[random() % chunks.size()];
        s_Allocator.Free(chunk);
        chunk = s_Allocator.Alloc(0, GetRandomSize(random), info);
    }
    for (const vBufferChunk::handle& chunk : chunks) {
        s_Allocator.Free(chunk);
    }
}
BENCHMARK(ReplaceChunkFromThreads)->ThreadRange(1, 8)->UseRealTime();

}  // namespace
