// The way of pixels to a texture: each step at no less than half the speed of memcpy on the same bytes.
#include <OndixBase/vImageConverter.h>
#include <OndixKernelTools/vDDSImage.h>
#include <benchmark/benchmark.h>

#include <algorithm>
#include <cstring>
#include <vector>

namespace {

using Format = ONK::SUPPORTED_FORMAT;
using Image = KelReference<KelPixelImage>;

// 16 MiB of RGBA pixels: no cache holds two of them.
constexpr int kSide = 2048;
// The bytes that each benchmark but Convert handles in a round. size_t{4} makes the whole product
// a size_t.
constexpr size_t kSize = size_t{4} * kSide * kSide;

// The yardstick for the others.
void Copy(benchmark::State& state) {
    const std::vector<uint8_t> from(kSize, 1);
    std::vector<uint8_t> to(kSize);
    for (auto _ : state) {
        std::memcpy(to.data(), from.data(), kSize);
        // Nothing reads the copy, so without these two calls the compiler could leave it out.
        benchmark::DoNotOptimize(to.data());
        benchmark::ClobberMemory();
    }
    state.SetBytesProcessed(state.iterations() * static_cast<int64_t>(kSize));
}
BENCHMARK(Copy);

// Turns the image over in place. The width has to fit the format so that width * kSide pixels take
// kSize bytes.
void Flip(benchmark::State& state, Format::Type format, uint32_t width, bool isCompressed) {
    std::vector<uint8_t> pixels(kSize, 1);
    for (auto _ : state) {
        vDDSImage::flip(pixels.data(), width, kSide, kSize, format, isCompressed);
        benchmark::ClobberMemory();
    }
    state.SetBytesProcessed(state.iterations() * static_cast<int64_t>(kSize));
}
BENCHMARK_CAPTURE(Flip, RGBA8, Format::RGBA8, kSide, false);
// 16 bytes per pixel, four times those of RGBA8, so a quarter of the width.
BENCHMARK_CAPTURE(Flip, RGBA32F, Format::RGBA32F, kSide / 4, false);
// BC1 takes half a byte per pixel: 16384 * 2048 / 2 is 16 MiB again. BC3 below takes a whole byte
// and needs half this width.
BENCHMARK_CAPTURE(Flip, BC1, Format::BC1, kSide * 8, true);
BENCHMARK_CAPTURE(Flip, BC3, Format::BC3, kSide * 4, true);

// From the host's image to the description of a texture.
void Describe(benchmark::State& state) {
    const auto image = Image::Adopt(new KelPixelImage(kSide, kSide, RGBA_8BIT));
    vTexture::ResourceDesc desc;
    vTexture::TransferDesc transfer;
    for (auto _ : state) {
        vImageConverter::CreateTextureDesc(desc, transfer, image.Get(), true);
        benchmark::DoNotOptimize(transfer);
    }
    state.SetBytesProcessed(state.iterations() * static_cast<int64_t>(kSize));
}
BENCHMARK(Describe);

void DescribeLayers(benchmark::State& state) {
    // 2048 x 512 pixels are 4 MiB, and kSize counts them four times.
    const auto image = Image::Adopt(new KelPixelImage(kSide, kSide / 4, RGBA_8BIT));
    const KelPixelImage* const images[] = {image.Get()};
    for (auto _ : state) {
        // A new wrapper in each round, so that its creation is measured as well.
        const ONK::vRefPtr<vTextureWrapper> wrapper = vTextureWrapper::Create();
        vImageConverter::CreateTextureArrayDesc(wrapper, images, 4, true, true);
        benchmark::DoNotOptimize(wrapper);
    }
    state.SetBytesProcessed(state.iterations() * static_cast<int64_t>(kSize));
}
BENCHMARK(DescribeLayers);

// The bytes are those of the larger image.
void Convert(benchmark::State& state, KelPixelImageFormat from, KelPixelImageFormat to) {
    const int fromSize = KelPixelImage::GetPixelSize(from);
    std::vector<uint8_t> pixels(size_t{kSide} * kSide * fromSize, 1);
    for (auto _ : state) {
        // A new image in each round, since ConvertTo leaves the image in the target format and a
        // second call would have nothing to convert. It borrows `pixels`, which must therefore
        // outlive it; this saves a copy that would be measured too.
        const auto image =
            Image::Adopt(new KelPixelImage(kSide, kSide, from, pixels.data(), KelPixelImage::BORROW));
        image->ConvertTo(to);
        benchmark::DoNotOptimize(image->GetPixels());
    }
    // RGB to RGBA counts 4 bytes per pixel, the target's; RGBA to grey also counts 4, the
    // source's.
    state.SetBytesProcessed(state.iterations() * int64_t{kSide} * kSide *
                            std::max(fromSize, KelPixelImage::GetPixelSize(to)));
}
BENCHMARK_CAPTURE(Convert, RGBToRGBA, RGB_8BIT, RGBA_8BIT);
BENCHMARK_CAPTURE(Convert, BGRAToRGBA, BGRA_8BIT, RGBA_8BIT);
BENCHMARK_CAPTURE(Convert, RGBAToGrey, RGBA_8BIT, R_8BIT);
BENCHMARK_CAPTURE(Convert, FloatsToRGBA, RGBA_FLOAT, RGBA_8BIT);

}  // namespace
