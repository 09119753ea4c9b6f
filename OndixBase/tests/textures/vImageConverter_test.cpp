/*
 * Runs picture files and in-memory images through vImageConverter and compares the texels that
 * reach the texture. MakeFiles encodes one two-coloured picture in several formats, PictureFiles
 * writes it out, the converter fills a vTextureWrapper, and MakeTexture builds the texture whose
 * corners ExpectPicture reads back. Other tests cover refused input, rounding to powers of two,
 * layers, DDS cubes and volumes, and the mapping of formats. The refusal test picks entries of
 * MakeFiles by index, so their order matters.
 */
#include <Anvil/vGraphicsCore.h>
#include <Bedrock/KelReports.h>
#include <Kiln/vTextureResource.h>
#include <OndixBase/vImageConverter.h>
#include <OndixKernelTools/vTextureUtils.h>
#include <gtest/gtest.h>
#include <sys/resource.h>

#include <algorithm>
#include <array>
#include <functional>

#include "PictureFiles.h"
#include "textures/vNETextureTables.h"

#define STB_IMAGE_WRITE_STATIC
#define STB_IMAGE_WRITE_IMPLEMENTATION
#include <stb/stb_image_write.h>

namespace {

using Bytes = PictureFiles::Bytes;
using Image = KelReference<KelPixelImage>;
using Wrapper = ONK::vRefPtr<vTextureWrapper>;
using Texture = ONK::vSmartPtr<vTextureResource>;
using Color = std::array<int, 3>;

// A picture of two bands that every file kind can hold.
constexpr int kWidth = 24, kHeight = 16;
// All six values differ, so a swapped channel or band shows. Resizing to powers of two must change
// the width of 24 but not the height of 16.
constexpr Color kTop = {200, 100, 50}, kBottom = {20, 60, 120};

// Rows run from the upper to the lower one: 24 * 16 * 3 = 1152 values, the first 576 from kTop.
// With the scale 1 / 256, 200 becomes 0.78125, which ExpectTexel multiplies back.
template <class T>
std::vector<T> MakePicture(T scale) {
    std::vector<T> pixels;
    for (int y = 0; y < kHeight; ++y)
        for (int x = 0; x < kWidth; ++x)
            for (const int value : y < kHeight / 2 ? kTop : kBottom)
                pixels.push_back(static_cast<T>(value) * scale);
    return pixels;
}

// m_Error is the difference allowed per channel, 0 where a format keeps the values exactly.
struct Kind {
    const char* m_File;
    Bytes m_Bytes;
    int m_Error = 0;
};

// Callers rely on the positions: 0 is the PNG, 1 the BMP, 2 the TGA and 5 the TIFF. Add new kinds
// at the end.
std::vector<Kind> MakeFiles() {
    const Bytes rgb = MakePicture<uint8_t>(1);
    const std::vector<float> floats = MakePicture<float>(1 / 256.0f);
    // The stb writers may deliver a file in several pieces, so the callback appends to the Bytes
    // behind its context pointer.
    const auto write = [](const std::function<int(stbi_write_func*, void*)>& writer) {
        Bytes file;
        writer(
            [](void* bytes, void* data, int size) {
                const auto* begin = static_cast<const uint8_t*>(data);
                static_cast<Bytes*>(bytes)->insert(static_cast<Bytes*>(bytes)->end(), begin, begin + size);
            },
            &file);
        return file;
    };
    return {
        {"a.png", write([&](auto* f, void* c) {
             return stbi_write_png_to_func(f, c, kWidth, kHeight, 3, rgb.data(), kWidth * 3);
         })},
        {"a.bmp", write([&](auto* f, void* c) {
             return stbi_write_bmp_to_func(f, c, kWidth, kHeight, 3, rgb.data());
         })},
        {"a.tga", write([&](auto* f, void* c) {
             return stbi_write_tga_to_func(f, c, kWidth, kHeight, 3, rgb.data());
         })},
        {"a.jpg", write([&](auto* f, void* c) {
             // JPEG is lossy even at quality 100, hence the tolerance of 4.
             return stbi_write_jpg_to_func(f, c, kWidth, kHeight, 3, rgb.data(), 100);
         }),
         4},
        {"a.hdr", write([&](auto* f, void* c) {
             // Radiance files share one exponent between 8-bit mantissas. 200 / 256 lies between
             // 0.5 and 1, so kTop is stored as 200, 100, 50; kBottom has an exponent one lower and
             // becomes 40, 120, 240. Nothing is rounded, so no tolerance is needed.
             return stbi_write_hdr_to_func(f, c, kWidth, kHeight, 3, floats.data());
         })},
        {"a.tif", PictureFiles::MakeTIFF(kWidth, kHeight, rgb)},
        // Its content decides, not its name.
        {"dds.png", PictureFiles::MakeDDS(kWidth, kHeight, 1, rgb)},
    };
}

void ExpectTexel(const Texture& texture, uint32_t layer, uint32_t x, uint32_t y, const Color& expected,
                 int error) {
    const uint8_t* data = vGraphicsCore::GetTextureData(texture->GetHandle(), 0, layer);
    ASSERT_NE(data, nullptr);
    const vTexture::ResourceDesc& desc = texture->GetDesc();
    // Rows are taken as tightly packed: the last texel of 24 x 16 at 3 bytes starts at (15 * 24 +
    // 23) * 3 = 1149.
    data += (size_t{y} * desc.m_Width + x) * vTextureFormat::GetInfo(desc.m_Format).m_Bytes;
    for (size_t i = 0; i < expected.size(); ++i) {
        float value = data[i];
        if (desc.m_Format == vTextureFormat::RGB32F) {
            std::memcpy(&value, data + i * 4, 4);
            value *= 256;
        }
        EXPECT_NEAR(value, expected[i], error) << "channel " << i << " at " << x << ", " << y;
    }
}

// The first row is the lower one.
void ExpectPicture(const Texture& texture, int error, uint32_t layer = 0, bool isTurned = false) {
    ASSERT_TRUE(texture);
    const vTexture::ResourceDesc& desc = texture->GetDesc();
    ExpectTexel(texture, layer, 0, 0, isTurned ? kTop : kBottom, error);
    ExpectTexel(texture, layer, desc.m_Width - 1, desc.m_Height - 1, isTurned ? kBottom : kTop, error);
}

Texture MakeTexture(const Wrapper& wrapper) {
    return vTextureResource::CreateInstance(wrapper->GetDesc(), wrapper->GetTransferDesc());
}

// Turns the rows in the wrapper's own buffer, so only textures made afterwards show it, and a
// second call restores the picture. The description stays unchanged.
void Flip(const Wrapper& wrapper) {
    using namespace vNETextureTables;
    const vTexture::ResourceDesc desc = wrapper->GetDesc();
    vDDSImage::flip(wrapper->GetTransferDesc().m_Data.GetData(), desc.m_Width, desc.m_Height,
                    vTextureUtils::ComputeImageSizeInBytes(desc.m_Width, desc.m_Height, 1, 0, desc.m_Format),
                    GetFlipFormat(ToHostFormat({desc.m_Format, desc.m_Swizzle})), false);
}

TEST(vImageConverter, TakesEveryFileKindToTheTexture) {
    const PictureFiles files;
    for (const Kind& kind : MakeFiles()) {
        SCOPED_TRACE(kind.m_File);
        const std::string path = files.Write(kind.m_File, kind.m_Bytes);
        Texture texture;
        {
            const Wrapper wrapper = vTextureWrapper::Create();
            ASSERT_EQ(vImageConverter::CreateTextureDescFromFile(wrapper, path.c_str(), true), S_OK);
            texture = MakeTexture(wrapper);
        }
        // Uploaded only now, when the wrapper is gone.
        ExpectPicture(texture, kind.m_Error);
        EXPECT_EQ(texture->GetDesc().m_Width, 24u);
        EXPECT_TRUE(texture->GetDesc().m_GenerateMips);

        const Wrapper turned = vTextureWrapper::Create();
        vImageConverter::CreateTextureDescFromFile(turned, path.c_str(), false);
        Flip(turned);
        ExpectPicture(MakeTexture(turned), kind.m_Error, 0, true);
        Flip(turned);
        ExpectPicture(MakeTexture(turned), kind.m_Error);

        Wrapper resized;
        // Tolerance 0 rounds 24 up to 32. The bands are horizontal, so the corner colours survive
        // the scaling.
        ASSERT_EQ(vImageConverter::CreatePOTTextureDesc(resized, turned, 0), S_OK);
        EXPECT_EQ(resized->GetDesc().m_Width, 32u);
        EXPECT_EQ(resized->GetDesc().m_Height, 16u);
        ExpectPicture(MakeTexture(resized), kind.m_Error);
        Wrapper same;
        // With nothing to resize the answer is S_FALSE and the source itself comes back, not a
        // copy.
        EXPECT_EQ(vImageConverter::CreatePOTTextureDesc(same, resized, 0), S_FALSE);
        EXPECT_EQ(same, resized);

        vTexture::ResourceDesc desc;
        EXPECT_EQ(vImageConverter::ReadInformation(desc, path.c_str()), S_OK);
        EXPECT_EQ(desc, turned->GetDesc());

        const Wrapper layers = vTextureWrapper::Create();
        // A kind that KelPixelImage cannot open gives null and takes the route through file paths.
        // Either way the same picture goes in twice.
        if (const auto image = Image::Adopt(KelPixelImage::CreateFromFile(path.c_str()))) {
            const KelPixelImage* images[] = {image.Get(), image.Get()};
            ASSERT_EQ(vImageConverter::CreateTextureArrayDesc(layers, images, 2, false, false), S_OK);
        } else {
            const char* paths[] = {path.c_str(), path.c_str()};
            ASSERT_EQ(vImageConverter::CreateTextureDescFromFiles(layers, paths, 2, false), S_OK);
        }
        EXPECT_EQ(layers->GetDesc().m_Depth, 2u);
        EXPECT_EQ(layers->GetDesc().m_Format, turned->GetDesc().m_Format);
        // Reads layer 1, as layer 0 would look right even if the second picture were lost.
        ExpectPicture(MakeTexture(layers), kind.m_Error, 1);
    }
}

// ru_maxrss is a high-water mark that does not fall when memory is freed, so the difference of two
// calls also shows buffers that are already gone.
long GetPeakMemory() {
    rusage usage{};
    getrusage(RUSAGE_SELF, &usage);
    return usage.ru_maxrss;  // KiB
}

// Each case must return E_FAIL, leave the wrapper's description at its default and log a report
// that names the path.
TEST(vImageConverter, RefusesHostileFilesWithAWord) {
    std::vector<Kind> cases = MakeFiles();
    for (Kind& kind : cases) {
        kind.m_Bytes.resize(kind.m_Bytes.size() / 2);
    }
    // Builds a whole file anew, since those in cases are cut in half by now, and overwrites bytes
    // in place. The new bytes must fit within the file.
    const auto add = [&](const char* name, size_t file, size_t place, const Bytes& bytes) {
        cases.push_back({name, MakeFiles()[file].m_Bytes});
        std::ranges::copy(bytes, cases.back().m_Bytes.begin() + static_cast<std::ptrdiff_t>(place));
    };
    add("huge.png", 0, 16, {0x7F, 0xFF, 0xFF, 0xFF, 0x7F, 0xFF, 0xFF, 0xFF});
    // A BMP has its little-endian width at offset 18 and height at 22. This claims 65536 x 32768,
    // or 6 GiB at 3 bytes a texel.
    add("huge.bmp", 1, 18, {0, 0, 1, 0, 0, 0x80, 0, 0});
    add("huge.tga", 2, 12, {0xFF, 0xFF, 0xFF, 0xFF});
    add("huge.tif", 5, 18, {0, 0, 1, 0});
    const Bytes rgb = MakePicture<uint8_t>(1);
    cases.push_back({"huge.dds", PictureFiles::MakeDDS(1u << 16, 1u << 15, 1, rgb)});
    // In 32 bits 0xFFFFFFFF squared wraps to 1, so a size computed that way would be 3 bytes and
    // seem to fit the 1152 present.
    cases.push_back({"wrapping.dds", PictureFiles::MakeDDS(0xFFFFFFFF, 0xFFFFFFFF, 1, rgb)});
    cases.push_back({"no-levels.dds", PictureFiles::MakeDDS(kWidth, kHeight, 0, rgb)});
    // A 24 x 16 picture has five levels at most: 24, 12, 6, 3 and 1 texels wide.
    cases.push_back({"many-levels.dds", PictureFiles::MakeDDS(kWidth, kHeight, 0xFFFFFFFF, rgb)});
    cases.push_back({"empty.dds", {}});
    // The content is a whole PNG; the missing extension is enough for a refusal.
    cases.push_back({"no-extension", MakeFiles()[0].m_Bytes});

    KelReports::SetEcho(false);
    const PictureFiles files;
    // Measured after the cases are built, so their own bytes do not count.
    const long before = GetPeakMemory();
    for (const Kind& kind : cases) {
        SCOPED_TRACE(kind.m_File);
        const std::string path = files.Write(kind.m_File, kind.m_Bytes);
        KelReports::Clear();
        const Wrapper wrapper = vTextureWrapper::Create();
        EXPECT_EQ(vImageConverter::CreateTextureDescFromFile(wrapper, path.c_str(), true), E_FAIL);
        EXPECT_EQ(wrapper->GetDesc(), vTexture::ResourceDesc());
        const auto reports = KelReports::GetAll();
        EXPECT_TRUE(std::ranges::any_of(reports, [&](const KelReport& report) {
            return report.kind == KelReport::Kind::Log && report.level == 4 &&
                   report.text.find(path) != std::string::npos;
        }));
    }
    // The limit is 64 MiB for all cases together, which filling a buffer of a claimed 6 GiB would
    // exceed.
    EXPECT_LT(GetPeakMemory() - before, 64 * 1024);
}

TEST(vImageConverter, ComputesPowersOfTwo) {
    // 7 is no power of two, so an output that still holds it was not written.
    constexpr uint32_t untouched = 7;
    // Tolerance 0 rounds up. With 1000, 512 x 200 goes down to 512 x 128, as 512 x 256 would add
    // 28672 texels. 65536 x 65535 goes up, as that adds 65536, less than 0x40000 = 262144. Above
    // 2^31 no power of two is left in 32 bits.
    const struct {
        uint32_t m_Width, m_Height, m_Tolerance;
        HRESULT m_Result;
        uint32_t m_NewWidth, m_NewHeight;
    } cases[] = {
        {300, 200, 0, S_OK, 512, 256},
        {300, 200, 1000, S_OK, 256, 128},
        {512, 200, 1000, S_OK, 512, 128},
        {256, 128, 0, S_FALSE, untouched, untouched},
        {300, 0, 0, E_INVALIDARG, untouched, untouched},
        {(1u << 31) + 1, 2, 0, E_INVALIDARG, untouched, untouched},
        // Areas above 32 bits.
        {65536, 65535, 0x40000, S_OK, 65536, 65536},
        {65536, 40000, 0x40000, S_OK, 65536, 32768},
    };
    for (const auto& c : cases) {
        uint32_t width = untouched, height = untouched;
        EXPECT_EQ(vImageConverter::ComputePOTResolution(c.m_Width, c.m_Height, width, height, c.m_Tolerance),
                  c.m_Result);
        EXPECT_EQ(width, c.m_NewWidth) << c.m_Width << " x " << c.m_Height;
        EXPECT_EQ(height, c.m_NewHeight) << c.m_Width << " x " << c.m_Height;
    }
}

TEST(vImageConverter, RefusesToResizeWhatIsNoSinglePicture) {
    // The last row shows the order of checks: a width of 256 needs no resize, so even a compressed
    // cube gets S_FALSE before its shape or format matters.
    const struct {
        vTexture::Type m_Type;
        vTextureFormat::Type m_Format;
        uint32_t m_Width, m_Depth;
        HRESULT m_Result;
    } cases[] = {
        {vTexture::TypeCube, vTextureFormat::RGBA8, 300, 1, E_NOTIMPL},
        {vTexture::Type3D, vTextureFormat::RGBA8, 300, 8, E_NOTIMPL},
        {vTexture::Type2D, vTextureFormat::RGBA8, 300, 8, E_NOTIMPL},
        {vTexture::Type2D, vTextureFormat::BC1_SRGB, 300, 1, E_UNEXPECTED},
        {vTexture::Type2D, vTextureFormat::RGBA16F, 300, 1, E_UNEXPECTED},
        {vTexture::Type2D, vTextureFormat::RGBA8, 300, 1, E_FAIL},  // there are no texels
        {vTexture::TypeCube, vTextureFormat::BC1, 256, 1, S_FALSE},
    };
    for (const auto& c : cases) {
        const Wrapper source = vTextureWrapper::Create();
        // A sparse description gives the wrapper a shape without texels. The width also serves as
        // the height.
        vImageConverter::CreateSparseTextureDesc(source, {c.m_Type, c.m_Format, vTexture::UsageDefault,
                                                          c.m_Width, c.m_Width, c.m_Depth, 1, false});
        Wrapper result;
        EXPECT_EQ(vImageConverter::CreatePOTTextureDesc(result, source, 0), c.m_Result);
        EXPECT_EQ(result, FAILED(c.m_Result) ? Wrapper() : source);
    }
    Wrapper result;
    EXPECT_EQ(vImageConverter::CreatePOTTextureDesc(result, {}, 0), E_INVALIDARG);
}

TEST(vImageConverter, PutsImagesIntoLayers) {
    const uint8_t one[] = {1, 2}, two[] = {3, 4};
    const auto first = Image::Adopt(new KelPixelImage(2, 1, R_8BIT, one, KelPixelImage::COPY));
    const auto second = Image::Adopt(new KelPixelImage(2, 1, R_8BIT, two, KelPixelImage::COPY));
    const auto longer = Image::Adopt(new KelPixelImage(4, 1, R_8BIT));
    const auto other = Image::Adopt(new KelPixelImage(2, 1, RG_8BIT));
    const auto blocks = Image::Adopt(new KelPixelImage(4, 4, RGB_S3TC_DXT1));
    const auto empty = Image::Adopt(new KelPixelImage(0, 0, R_8BIT));
    // A null image after the first becomes a layer of zeros. With m_Replicate the first image
    // fills all layers, and even the longer third one is ignored. The failing rows have no first
    // image, another size, another format, no pixels or compressed blocks.
    const struct {
        std::array<const KelPixelImage*, 3> m_Images;
        bool m_Replicate;
        HRESULT m_Result;
        Bytes m_Texels;
    } cases[] = {
        {{first.Get(), nullptr, second.Get()}, false, S_OK, {1, 2, 0, 0, 3, 4}},
        {{first.Get(), nullptr, longer.Get()}, true, S_OK, {1, 2, 1, 2, 1, 2}},
        {{nullptr, first.Get(), first.Get()}, false, E_FAIL, {}},
        {{first.Get(), longer.Get(), first.Get()}, false, E_FAIL, {}},
        {{first.Get(), other.Get(), first.Get()}, false, E_FAIL, {}},
        {{empty.Get(), empty.Get(), empty.Get()}, false, E_FAIL, {}},
        {{blocks.Get(), blocks.Get(), blocks.Get()}, false, E_FAIL, {}},
    };
    for (const auto& c : cases) {
        const Wrapper wrapper = vTextureWrapper::Create();
        EXPECT_EQ(
            vImageConverter::CreateTextureArrayDesc(wrapper, c.m_Images.data(), 3, false, c.m_Replicate),
            c.m_Result);
        const vDataBlob data = wrapper->GetTransferDesc().m_Data;
        EXPECT_EQ(Bytes(data.GetData(), data.GetData() + data.GetSize()), c.m_Texels);
    }
}

TEST(vImageConverter, LayersOfFilesTakeTheFirstLevel) {
    const PictureFiles files;
    // Level 0 takes 2 * 1 * 3 = 6 bytes and level 1 the other 3. As layers, 7, 8 and 9 must not
    // slip in between.
    const std::string mips =
        files.Write("a.dds", PictureFiles::MakeDDS(2, 1, 2, {1, 2, 3, 4, 5, 6, 7, 8, 9}));
    const std::string other = files.Write("b.dds", PictureFiles::MakeDDS(1, 1, 1, {1, 2, 3}));
    const Wrapper wrapper = vTextureWrapper::Create();
    const char* same[] = {mips.c_str(), mips.c_str()};
    ASSERT_EQ(vImageConverter::CreateTextureDescFromFiles(wrapper, same, 2, false), S_OK);
    const vDataBlob data = wrapper->GetTransferDesc().m_Data;
    EXPECT_EQ(Bytes(data.GetData(), data.GetData() + data.GetSize()),
              (Bytes{1, 2, 3, 4, 5, 6, 1, 2, 3, 4, 5, 6}));
    const char* different[] = {mips.c_str(), other.c_str()};
    EXPECT_EQ(vImageConverter::CreateTextureDescFromFiles(wrapper, different, 2, false), E_FAIL);

    // A file that brings its levels never has them generated.
    ASSERT_EQ(vImageConverter::CreateTextureDescFromFile(wrapper, mips.c_str(), true), S_OK);
    EXPECT_EQ(wrapper->GetDesc().m_MipCount, 2u);
    EXPECT_FALSE(wrapper->GetDesc().m_GenerateMips);
}

TEST(vImageConverter, DDSFilesMayBeCubesAndVolumes) {
    // Counted in 32-bit words from the start of the file, magic number included: bytes 24 and 112.
    constexpr size_t kDepthWord = 6, kCapsWord = 28;
    constexpr uint32_t kCube = 0xFE00, kVolume = 0x200000;
    // A DDS cube stores a face with all its levels before the next one, here 12 + 3 = 15 bytes.
    // m_Depth stays 1 for a cube but counts the slices of a volume.
    const struct {
        const char* m_File;
        uint32_t m_Caps, m_FileDepth, m_Mips, m_LayerSize, m_LayerCount;
        vTexture::Type m_Type;
        uint32_t m_Depth;
    } cases[] = {
        {"cube.dds", kCube, 0, 2, 12 + 3, 6, vTexture::TypeCube, 1},
        {"volume.dds", kVolume, 3, 1, 12, 3, vTexture::Type3D, 3},
    };
    const PictureFiles files;
    for (const auto& c : cases) {
        SCOPED_TRACE(c.m_File);
        // All black but the last layer.
        Bytes pixels(c.m_LayerSize * (c.m_LayerCount - 1));
        pixels.resize(pixels.size() + c.m_LayerSize, 9);
        Bytes file = PictureFiles::MakeDDS(2, 2, c.m_Mips, pixels);
        std::memcpy(&file[kDepthWord * 4], &c.m_FileDepth, 4);
        std::memcpy(&file[kCapsWord * 4], &c.m_Caps, 4);
        const Wrapper wrapper = vTextureWrapper::Create();
        ASSERT_EQ(
            vImageConverter::CreateTextureDescFromFile(wrapper, files.Write(c.m_File, file).c_str(), false),
            S_OK);
        const Texture texture = MakeTexture(wrapper);
        ASSERT_TRUE(texture);
        EXPECT_EQ(texture->GetDesc().m_Type, c.m_Type);
        EXPECT_EQ(texture->GetDesc().m_Depth, c.m_Depth);
        const auto getTexel = [&](uint32_t level, uint32_t layer) {
            return int{*vGraphicsCore::GetTextureData(texture->GetHandle(), level, layer)};
        };
        // Reads the smallest level, because a wrong step between faces would pick up a neighbour's
        // bytes: face 5 of the cube must hold 9, face 4 still 0.
        EXPECT_EQ(getTexel(c.m_Mips - 1, c.m_LayerCount - 1), 9);
        EXPECT_EQ(getTexel(c.m_Mips - 1, c.m_LayerCount - 2), 0);
    }
}

// Formats that differ only in channel order, such as eRGBA8 and eBGRA8, must stay distinct through
// the round trip, or red and blue would be exchanged.
TEST(vNETextureTables, AdjustedFormatsKeepTheHostFormat) {
    using Host = IRurTextureFormat;
    for (const Host::Type format :
         {Host::eR8, Host::eRG8, Host::eRGB8, Host::eRGBA8, Host::eBGR8, Host::eBGRA8, Host::eRGBA8_SRGB,
          Host::eDXT1, Host::eDXT3, Host::eDXT5, Host::eR16F, Host::eRGBA16F, Host::eR32F, Host::eRGB32F,
          Host::eRGBA32F, Host::eBC4, Host::eBC5, Host::eBC6HS}) {
        EXPECT_EQ(vNETextureTables::ToHostFormat(
                      vNETextureTables::AdjustFormat(IRurTextureUtils::ConvertFormatTo_vTexture(format))),
                  format);
    }
}

}  // namespace
