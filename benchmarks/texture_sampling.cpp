// Reading a texture of 1024 x 1024 texels for a floor that is seen in perspective, and for a picture that is
// copied or averaged; the time is for 64 texels.
#include <Anvil/vGraphicsCore.h>
#include <Anvil/vTextureSampler.h>
#include <benchmark/benchmark.h>

#include <array>
#include <cstdint>
#include <vector>

namespace {

constexpr uint32_t kSize = 1024;
constexpr uint32_t kGroup = vTextureSampler::kGroup;

vTextureSampler MakeSampler(vTextureFormat::Type format, vWrapMode::Type wrap) {
    vTexture::ResourceDesc desc(vTexture::Type2D, format, 71, kSize, kSize, 1, 0, false);
    desc.m_GenerateMips = 1;
    std::vector<uint8_t> texels(size_t{kSize} * kSize * vTextureFormat::GetInfo(format).m_Bytes);
    for (size_t i = 0; i < texels.size(); ++i) {
        texels[i] = static_cast<uint8_t>(i * i >> 5);
    }
    vTexture::TransferDesc transfer;
    transfer.m_Data = vDataBlob(texels.data(), texels.size());
    transfer.m_LevelCount = 1;
    transfer.m_GenerateMipmaps = true;
    uint32_t handle = 0;
    vGraphicsCore::CreateTexture(nullptr, desc, transfer, handle);
    vSampler::Desc sampler;
    sampler.WrapU = sampler.WrapV = wrap;
    return vTextureSampler(vTexturePart::GetWhole(handle), sampler);
}

// u and v of texels, of those to the right, and of those in the next row.
using Group = std::array<std::array<float, kGroup>, 6>;

// Some parts of a floor up to the horizon, with the texture repeated on it.
std::vector<Group> MakeFloor() {
    std::vector<Group> groups;
    for (uint32_t y = 10; y < 720; y += y % 10 == 9 ? 190 : 1) {
        for (uint32_t x = 0; x < 4 * kGroup; x += kGroup) {
            Group& group = groups.emplace_back();
            for (uint32_t i = 0; i < kGroup; ++i) {
                const auto place = [&](size_t value, uint32_t column, uint32_t row) {
                    const float distance = 500 / static_cast<float>(row);
                    group[value][i] = (static_cast<float>(column) - 640) / 1280 * distance;
                    group[value + 1][i] = distance;
                };
                place(0, x + i, y);
                place(2, x + i + 1, y);
                place(4, x + i, y + 1);
            }
        }
    }
    return groups;
}

// The range: texels of a group.
void SampleFloor(benchmark::State& state, vTextureFormat::Type format, vWrapMode::Type wrap) {
    const vTextureSampler sampler = MakeSampler(format, wrap);
    static const std::vector<Group> s_Floor = MakeFloor();
    const auto count = static_cast<uint32_t>(state.range(0));
    vTextureSampler::Colors colors;
    size_t next = 0;
    for (auto _ : state) {
        const Group& group = s_Floor[next++ % s_Floor.size()];
        for (uint32_t i = 0; i < kGroup; i += count) {
            sampler.SampleGroup(
                {&group[0][i], &group[1][i], &group[2][i], &group[3][i], &group[4][i], &group[5][i]}, 0,
                count, colors, i);
        }
        benchmark::DoNotOptimize(colors);
    }
}
BENCHMARK_CAPTURE(SampleFloor, RGBA8, vTextureFormat::RGBA8, vWrapMode::Repeat)->Arg(1)->Arg(4)->Arg(kGroup);
BENCHMARK_CAPTURE(SampleFloor, RGB8, vTextureFormat::RGB8, vWrapMode::Repeat)->Arg(1)->Arg(4)->Arg(kGroup);
BENCHMARK_CAPTURE(SampleFloor, Mirrored, vTextureFormat::RGBA8, vWrapMode::Mirror)->Arg(kGroup);

// The range: texels of the picture for each one that is drawn.
void SamplePicture(benchmark::State& state, vTextureFormat::Type format) {
    const vTextureSampler sampler = MakeSampler(format, vWrapMode::ClampToEdge);
    std::array<float, kGroup> u;
    std::array<float, kGroup> v;
    for (uint32_t i = 0; i < kGroup; ++i) {
        const auto step = static_cast<float>(state.range(0));
        u[i] = (static_cast<float>(i) + 0.5f) * step / kSize;
        v[i] = (100 + 0.5f * step) / kSize;
    }
    vTextureSampler::Colors colors;
    for (auto _ : state) {
        sampler.SampleGroup({u.data(), v.data()}, 0, kGroup, colors);
        benchmark::DoNotOptimize(colors);
    }
}
BENCHMARK_CAPTURE(SamplePicture, RGBA8, vTextureFormat::RGBA8)->Arg(1)->Arg(2);
BENCHMARK_CAPTURE(SamplePicture, RGBA16F, vTextureFormat::RGBA16F)->Arg(1)->Arg(2);

}  // namespace
