// Small updates of textures, queued between two frames and applied in one batch at the next one.
#include <OndixBase/vNETextureManager.h>
#include <benchmark/benchmark.h>

#include <cstdlib>
#include <vector>

#include "textures/vNETexture.h"
#include "textures/vNETextureFactory.h"

namespace {

// The setting is read when the program starts; this comes before.
[[gnu::constructor(101)]] void QueueUpdates() {
    setenv("RurTexturePipelinedUpdate", "1", 1);
}

constexpr int kUpdates = 10000;

struct Textures {
    Textures(size_t count, uint32_t size) {
        vNETextureManager::CreateInstance();
        vNETextureFactory factory;
        for (size_t i = 0; i < count; ++i) {
            m_Textures.push_back(factory.CreateTextureGPUOnly(IRurTextureFormat::eRGBA8, size, size, 1));
        }
    }
    ~Textures() {
        m_Textures.clear();
        vNETextureManager::DestroyInstance();
    }
    std::vector<IRurTexturePtr> m_Textures;
};

void Push(const Textures& textures, std::vector<uint8_t>& texels, uint32_t size) {
    for (int i = 0; i < kUpdates; ++i) {
        textures.m_Textures[i % textures.m_Textures.size()]->Update(texels.data(), IRurTextureFormat::eRGBA8,
                                                                    size, size, 0, 0, false, false);
    }
}

// What the frame pays, by the number of textures and their side in texels.
void ApplyQueuedUpdates(benchmark::State& state) {
    const auto size = static_cast<uint32_t>(state.range(1));
    const Textures textures(state.range(0), size);
    std::vector<uint8_t> texels(size_t{size} * size * 4, 1);
    for (auto _ : state) {
        state.PauseTiming();
        Push(textures, texels, size);
        state.ResumeTiming();
        vNETextureManager::BeginPipelinedUpdates();
        vNETextureManager::EndPipelinedUpdates();
    }
    state.SetItemsProcessed(state.iterations() * kUpdates);
}
BENCHMARK(ApplyQueuedUpdates)
    ->ArgNames({"textures", "side"})
    ->Args({1, 16})
    ->Args({100, 16})
    ->Args({100, 64})
    ->Unit(benchmark::kMillisecond);

// The whole way, from the host's call on.
void QueueAndApplyUpdates(benchmark::State& state) {
    const auto size = static_cast<uint32_t>(state.range(1));
    const Textures textures(state.range(0), size);
    std::vector<uint8_t> texels(size_t{size} * size * 4, 1);
    for (auto _ : state) {
        Push(textures, texels, size);
        vNETextureManager::BeginPipelinedUpdates();
        vNETextureManager::EndPipelinedUpdates();
    }
    state.SetItemsProcessed(state.iterations() * kUpdates);
}
BENCHMARK(QueueAndApplyUpdates)
    ->ArgNames({"textures", "side"})
    ->Args({1, 16})
    ->Args({100, 16})
    ->Unit(benchmark::kMillisecond);

}  // namespace
