/*
 * Makes texture descriptions and their texel data out of host images, DDS files and other image
 * files, and scales images to sides that are powers of two. Each source is first described, then
 * its texels are shared or copied into a blob, and both are put into a texture wrapper as the last
 * step, so a failed call leaves the wrapper as it was. CreateTextureDescFromFile and
 * ReadInformation share one path, which tells DDS files by their content and leaves others to the
 * host's readers. Layers of an array must agree in size and format with the first one.
 */
#include <Arbor/KelVizBaseCodeExtension.h>
#include <Bedrock/KelFiles.h>
#include <OndixBase/vImageConverter.h>
#include <OndixKernel/vLog.h>
#include <OndixKernel/vProfiler.h>
#include <OndixKernelTools/vTextureUtils.h>
#include <Trowel/KelChecks.h>

#include <cctype>
#include <cstring>
#include <memory>
#include <new>
#include <string>
#include <utility>

#include "textures/vNETextureTables.h"

namespace {

constexpr char kSourceFile[] = "vImageConverter.cpp";

using Image = KelReference<KelPixelImage>;

struct POTSize {
    uint32_t m_Width;
    uint32_t m_Height;
};

// A side of 0 or above 2^31 has no power of two.
bool HasPowerOfTwo(uint32_t side) {
    return side != 0 && side <= 1u << 31;
}

// Rounds both sides up. If that adds more texels than the tolerance, the sides that had to change
// are rounded down instead: 300 x 200 with tolerance 10000 would become 512 x 256, which is 131072
// against 70000 allowed, so it becomes 256 x 128. Tolerance 0 means no limit. Both sides must have
// passed HasPowerOfTwo, because bit_ceil is undefined beyond 2^31.
POTSize ComputePOTSize(uint32_t width, uint32_t height, uint32_t tolerance) {
    POTSize size{std::bit_ceil(width), std::bit_ceil(height)};
    // In 64 bits, since two sides of 2^31 make 2^62 texels.
    const auto area = [](uint64_t a, uint64_t b) { return a * b; };
    if (tolerance != 0 && area(size.m_Width, size.m_Height) > area(width, height) + tolerance) {
        // The comparison shifts by 1 or 0, so a side that is a power of two already stays. A side
        // of 1 is one, hence none can drop to 0.
        size.m_Width >>= size.m_Width != width;
        size.m_Height >>= size.m_Height != height;
    }
    return size;
}

// Here blue-first texels stay as they are; only grey ones answer in every colour.
vNETextureTables::AdjustedFormat GetSampledFormat(vTextureFormat::Type format) {
    const bool isGrey = format == vTextureFormat::R8 || format == vTextureFormat::R32F;
    return {format, isGrey ? vTexture::kRedOnlySwizzle : vTexture::kIdentitySwizzle};
}

vTexture::ResourceDesc Describe(const KelPixelImage& image, bool generateMips) {
    int width = 0;
    int height = 0;
    image.GetSize(width, height);
    vTexture::ResourceDesc desc =
        vNETextureTables::MakeDesc(static_cast<uint32_t>(width), static_cast<uint32_t>(height),
                                   GetSampledFormat(vNETextureTables::FromPixelImage(image.GetFormat())));
    desc.m_GenerateMips = generateMips;
    return desc;
}

uint64_t GetImageSize(const vTexture::ResourceDesc& desc) {
    // Depth and mip count of the description don't enter, so for an array this is the size of one
    // layer's top level.
    return vTextureUtils::ComputeImageSizeInBytes(desc.m_Width, desc.m_Height, 1, 0, desc.m_Format);
}

// The texels of an image that nobody changes any more. They live as long as the blob needs them.
vTexture::TransferDesc ShareTexels(const Image& image, const vTexture::ResourceDesc& desc) {
    const void* const texels = vNETextureTables::GetTexels(*image);
    // The shared pointer points to the texels but owns a reference to the image, so the image
    // lives until the last blob lets go, and nothing is copied.
    return {
        vDataBlob(std::shared_ptr<const void>(std::make_shared<Image>(image), texels), GetImageSize(desc))};
}

// Black layers; an empty blob when there is no room for them.
vDataBlob AllocateLayers(uint64_t layerSize, uint32_t count) {
    uint64_t size = 0;
    // A product that doesn't fit 64 bits would wrap to a small size, and the layers copied later
    // would run past the end.
    if (__builtin_mul_overflow(layerSize, count, &size)) {
        return {};
    }
    try {
        return vDataBlob(size);
    } catch (const std::bad_alloc&) {
        return {};
    }
}

vTexture::ResourceDesc DescribeLayers(uint32_t width, uint32_t height, uint32_t count,
                                      vTextureFormat::Type format, bool generateMips) {
    vTexture::ResourceDesc desc = vNETextureTables::MakeDesc(width, height, {format});
    desc.m_Depth = count;
    desc.m_GenerateMips = generateMips;
    return desc;
}

vTexture::TransferDesc MakeLayerTransfer(vDataBlob data) {
    vTexture::TransferDesc transfer;
    transfer.m_Data = std::move(data);
    // The blob holds just the top level of each layer.
    transfer.m_LevelCount = 1;
    return transfer;
}

bool IsDDSFile(const char* path) {
    // The deleter closes the file on every way out and isn't called when opening failed.
    const std::unique_ptr<std::FILE, void (*)(std::FILE*)> file(KelFOpen(path, "rb"), KelFClose);
    char magic[4];
    // A file shorter than four bytes fails the read and so is no DDS file.
    return file && std::fread(magic, sizeof(magic), 1, file.get()) == 1 &&
           std::memcmp(magic, "DDS ", sizeof(magic)) == 0;
}

vTexture::ResourceDesc Describe(const vDDSImage& image, bool generateMips) {
    vTexture::ResourceDesc desc =
        vNETextureTables::MakeDesc(image.get_width(), image.get_height(),
                                   GetSampledFormat(vNETextureTables::FromDDS(image.get_format())));
    // The cube is tested first and the height last: only an image that is neither cube nor volume
    // can count as 1D, for instance 512 x 1.
    desc.m_Type = image.is_cubemap()        ? vTexture::TypeCube
                  : image.is_volume()       ? vTexture::Type3D
                  : image.get_height() != 1 ? vTexture::Type2D
                                            : vTexture::Type1D;
    // Depth means slices for a volume and array elements for anything else.
    desc.m_Depth = image.is_volume() ? image.get_depth() : image.get_array_size();
    desc.m_MipCount = image.get_mip_count();
    // Levels that come with the file are kept; generating them is only asked for when it holds
    // nothing but the top level.
    desc.m_GenerateMips = generateMips && desc.m_MipCount == 1;
    return desc;
}

bool LoadDDS(vDDSImage& image, const char* path, bool headerOnly) {
    if (image.load(path, true, headerOnly)) {
        return true;
    }
    ONK::LogDefault(4, "File %s is missing, damaged or no DDS file that textures can be made of",
                    path != nullptr ? path : "");
    return false;
}

// The names under which the host knows its image readers.
std::string PrepareExtensionForPixelImage(std::string extension) {
    for (char& character : extension) {
        // By way of unsigned char, because toupper is undefined for the negative values that a
        // plain char may have.
        character = static_cast<char>(std::toupper(static_cast<unsigned char>(character)));
    }
    return extension == "JPG" ? "JPEG" : extension == "TIF" ? "TIFF" : extension;
}

Image LoadPixelImage(const char* path, const char* extension) {
    // Locked only when the host works with several threads, and then until the image has been
    // created.
    KelMutexUniqueLock lock(s_MutexForNewKelBaseUnknown);
    if (KelVizBaseCodeExtension::GetCodeExtensionUseMultiPro()) {
        lock.Lock();
    }
    // The host goes by the content too: to ask again without the extension would only decode a refused file
    // once more.
    return Image::Adopt(
        KelPixelImage::CreateFromFile(PrepareExtensionForPixelImage(extension).c_str(), path, 1, 0));
}

}  // namespace

vTextureFormat::Type vImageConverter::ConvertFormat(KelPixelImageFormat format) {
    return vNETextureTables::FromPixelImage(format);
}

// --- Powers of two

HRESULT vImageConverter::ComputePOTResolution(uint32_t width, uint32_t height, uint32_t& newWidth,
                                              uint32_t& newHeight, uint32_t tolerance) {
    if (!HasPowerOfTwo(width) || !HasPowerOfTwo(height)) {
        return E_INVALIDARG;
    }
    // S_FALSE says that nothing needs to change and leaves the outputs unset. SUCCEEDED holds for
    // it too, so callers have to compare with S_OK.
    if (vNETextureTables::HasPowerOfTwoSides(width, height)) {
        return S_FALSE;
    }
    const POTSize size = ComputePOTSize(width, height, tolerance);
    newWidth = size.m_Width;
    newHeight = size.m_Height;
    return S_OK;
}

HRESULT vImageConverter::CreatePOTImage(KelReference<KelPixelImage>& copy, const KelPixelImage& image,
                                        uint32_t tolerance) {
    int width = 0;
    int height = 0;
    image.GetSize(width, height);
    uint32_t newWidth = 0;
    uint32_t newHeight = 0;
    // Sides without a power of two end here as well, so S_FALSE covers both nothing to do and
    // nothing possible; the copy isn't touched.
    if (ComputePOTResolution(width, height, newWidth, newHeight, tolerance) != S_OK) {
        return S_FALSE;
    }
    auto zoomed =
        Image::Adopt(image.CreateZoomedImage(static_cast<int>(newWidth), static_cast<int>(newHeight), 3));
    if (!zoomed) {
        return E_FAIL;
    }
    copy = std::move(zoomed);
    return S_OK;
}

HRESULT vImageConverter::CreatePOTTextureDesc(ONK::vRefPtr<vTextureWrapper>& result,
                                              ONK::vRefPtr<vTextureWrapper> source, uint32_t tolerance) {
    if (!source) {
        return E_INVALIDARG;
    }
    // Refers into the source, which the parameter, passed by value, keeps alive even if result is
    // the same wrapper.
    const vTexture::ResourceDesc& desc = source->m_Desc;
    uint32_t width = 0;
    uint32_t height = 0;
    const HRESULT needsZoom = ComputePOTResolution(desc.m_Width, desc.m_Height, width, height, tolerance);
    if (needsZoom != S_OK) {
        if (needsZoom == S_FALSE) {
            // Hands back the source itself, not a copy, when its sides are fine already.
            result = source;
        }
        return needsZoom;
    }
    // A pixel image holds one picture only.
    if (desc.m_Type == vTexture::TypeCube || desc.m_Type == vTexture::Type3D || desc.m_Depth > 1) {
        return E_NOTIMPL;
    }
    const auto format = vNETextureTables::ToPixelImage(desc.m_Format);
    // Scaling needs single texels in a format that the host's images know, which rules out
    // block-compressed data.
    if (!format || vTextureFormat::GetInfo(desc.m_Format).IsBlockCompressed()) {
        return E_UNEXPECTED;
    }
    const vDataBlob& data = source->m_Transfer.m_Data;
    // Catches descriptions without texels, and data too short for the image that is about to read
    // it.
    if (data.GetData() == nullptr || data.GetSize() < GetImageSize(desc)) {
        return E_FAIL;
    }
    // Borrows the source's texels instead of copying them, so the source must outlive the scaling
    // below.
    const auto image =
        Image::Adopt(new KelPixelImage(static_cast<int>(desc.m_Width), static_cast<int>(desc.m_Height),
                                       *format, data.GetData(), KelPixelImage::BORROW));
    const auto zoomed =
        Image::Adopt(image->CreateZoomedImage(static_cast<int>(width), static_cast<int>(height), 3));
    if (!zoomed) {
        return E_FAIL;
    }
    // Described from the scaled image, so that size and format fit its texels; only the wish for
    // mips comes from the source. This has to happen before _Fill, which may overwrite the
    // description that desc refers to.
    const vTexture::ResourceDesc zoomedDesc = Describe(*zoomed, desc.m_GenerateMips != 0);
    if (!result) {
        result = vTextureWrapper::Create();
    }
    result->_Fill(zoomedDesc, ShareTexels(zoomed, zoomedDesc), zoomed);
    return S_OK;
}

// --- Descriptions and pixel images

HRESULT vImageConverter::CreateSparseTextureDesc(ONK::vRefPtr<vTextureWrapper> wrapper,
                                                 const vTexture::ResourceDesc& desc) {
    if (!wrapper || desc.m_Width == 0 || desc.m_Height == 0 || desc.m_Depth == 0 || desc.m_MipCount == 0) {
        ONK::LogDefault(4,
                        "%s : Invalid arguments: width %d, height %d, depth %d, mipLevel %d, or wrappedPtr.",
                        "vImageConverter::CreateSparseTextureDesc", desc.m_Width, desc.m_Height, desc.m_Depth,
                        desc.m_MipCount);
        return E_FAIL;
    }
    // Only the description is set, with an empty transfer.
    wrapper->_Fill(desc, {});
    return S_OK;
}

HRESULT vImageConverter::CreateTextureDesc(vTexture::ResourceDesc& desc, vTexture::TransferDesc& transfer,
                                           const KelPixelImage* image, bool generateMips) {
    if (image == nullptr) {
        return E_FAIL;
    }
    desc = Describe(*image, generateMips);
    // The size comes from the description, so that has to be filled first.
    transfer = {vDataBlob(vNETextureTables::GetTexels(*image), GetImageSize(desc))};
    return S_OK;
}

HRESULT vImageConverter::CreateTextureDesc(ONK::vRefPtr<vTextureWrapper> wrapper, const KelPixelImage* image,
                                           bool generateMips) {
    vTexture::ResourceDesc desc;
    vTexture::TransferDesc transfer;
    const HRESULT result = wrapper ? CreateTextureDesc(desc, transfer, image, generateMips) : E_FAIL;
    if (SUCCEEDED(result)) {
        wrapper->_Fill(desc, transfer);
    }
    return result;
}

HRESULT vImageConverter::CreateTextureArrayDesc(ONK::vRefPtr<vTextureWrapper> wrapper,
                                                const KelPixelImage* const* images, uint32_t count,
                                                bool generateMips, bool replicateFirst) {
    if (!wrapper || images == nullptr || count == 0 || images[0] == nullptr) {
        return E_FAIL;
    }
    const vTexture::ResourceDesc first = Describe(*images[0], generateMips);
    // Images without a pixel size or without texels in memory get size 0 and are refused together
    // with those whose size can't be computed.
    const uint64_t layerSize =
        images[0]->GetPixelSize() != 0 && vNETextureTables::GetTexels(*images[0]) != nullptr
            ? GetImageSize(first)
            : 0;
    if (layerSize == 0) {
        ONK::LogDefault(4,
                        "The computed image size is NULL. Can come if the image has wrong size or a "
                        "compressed format.");
        return E_FAIL;
    }
    const vDataBlob layers = AllocateLayers(layerSize, count);
    if (layers.GetData() == nullptr) {
        return E_FAIL;
    }
    for (uint32_t i = 0; i < count; ++i) {
        // When the first image is repeated, the others are never read, so the array may then hold
        // a single pointer; otherwise it needs count of them.
        const KelPixelImage* const image = images[replicateFirst ? 0 : i];
        if (image == nullptr) {
            ONK::LogDefault(4, "curImage ptr must not be NULL. Skipping the slice");
            // The layer stays black and the call can still succeed.
            continue;
        }
        // The copy below takes layerSize bytes from each image, which is right only if size and
        // format equal the first one's.
        if (Describe(*image, generateMips) != first) {
            return E_FAIL;
        }
        // Layers lie one behind the other: with 64 bytes each, layer 3 starts at byte 192.
        std::memcpy(layers.GetData() + i * layerSize, vNETextureTables::GetTexels(*image), layerSize);
    }
    wrapper->_Fill(DescribeLayers(first.m_Width, first.m_Height, count, first.m_Format, generateMips),
                   MakeLayerTransfer(layers));
    return S_OK;
}

// --- Files

HRESULT vImageConverter::CreateTextureDescFromFile(ONK::vRefPtr<vTextureWrapper> wrapper, const char* path,
                                                   bool generateMips) {
    return _CreateTextureDescFromFile(wrapper, path, generateMips, false);
}

HRESULT vImageConverter::ReadInformation(vTexture::ResourceDesc& desc, const char* path) {
    const ONK::vRefPtr<vTextureWrapper> wrapper = vTextureWrapper::Create();
    // Reading only the header applies to DDS files; other images are still decoded in full. The
    // caller's description changes only on success.
    const HRESULT result = _CreateTextureDescFromFile(wrapper, path, false, true);
    if (SUCCEEDED(result)) {
        desc = wrapper->m_Desc;
    }
    return result;
}

HRESULT vImageConverter::_CreateTextureDescFromFile(const ONK::vRefPtr<vTextureWrapper>& wrapper,
                                                    const char* path, bool generateMips, bool headerOnly) {
    static const ONK::Profiler::vNameId s_Name = ONK::Profiler::RegisterName("Create texture from File");
    const ONK::Profiler::vProfiler2 profiler(s_Name);
    if (path == nullptr || !wrapper) {
        return E_FAIL;
    }
    const char* const dot = std::strrchr(path, '.');
    // Required of DDS files too, although their content and not the extension identifies them.
    if (dot == nullptr) {
        ONK::LogDefault(4, "File %s has no extension. See function %s for code", path, kSourceFile);
        return E_FAIL;
    }
    if (IsDDSFile(path)) {
        vDDSImage image;
        if (!LoadDDS(image, path, headerOnly)) {
            return E_FAIL;
        }
        // The blob gets the buffer's holder and not a bare pointer, so the texels outlast the
        // local image.
        wrapper->_Fill(Describe(image, generateMips), {vDataBlob(image.get_buffer(), image.get_size())});
        return S_OK;
    }
    const Image image = LoadPixelImage(path, dot + 1);
    if (!image) {
        ONK::LogDefault(4, "Could not create pixelImage for file %s. See function %s for code", path,
                        kSourceFile);
        const std::string report =
            std::string("File: \"") + path + "\": Could not create the pixel image. Format is not supported.";
        CheckFailure__(report.c_str());
        return E_FAIL;
    }
    const vTexture::ResourceDesc desc = Describe(*image, generateMips);
    // The texels are shared with the image, not copied.
    wrapper->_Fill(desc, ShareTexels(image, desc), image);
    return S_OK;
}

HRESULT vImageConverter::CreateTextureDescFromFiles(ONK::vRefPtr<vTextureWrapper> wrapper,
                                                    const char* const* paths, uint32_t count,
                                                    bool generateMips) {
    if (!wrapper || paths == nullptr || count == 0) {
        return E_FAIL;
    }
    vTexture::ResourceDesc desc;
    uint64_t fileSize = 0;
    uint64_t layerSize = 0;
    vDataBlob layers;
    // One file is loaded at a time and freed before the next, so at most one is in memory beside
    // the layers.
    for (uint32_t i = 0; i < count; ++i) {
        vDDSImage image;
        if (!LoadDDS(image, paths[i], false) || image.is_volume() || image.is_cubemap() ||
            image.get_array_size() != 1) {
            return E_FAIL;
        }
        const vTextureFormat::Type format = vNETextureTables::FromDDS(image.get_format());
        // The first file sets size, format and file size for the rest, and the memory for the
        // layers is allocated only now that they are known.
        if (i == 0) {
            desc = DescribeLayers(image.get_width(), image.get_height(), count, format, generateMips);
            fileSize = image.get_size();
            layerSize = GetImageSize(desc);
            layers = AllocateLayers(layerSize, count);
        }
        // Also catches the failed allocation of the first round. Equal file sizes are asked for
        // besides equal sides and format, so a file with a different number of mip levels is
        // refused.
        if (layers.GetData() == nullptr || image.get_width() != desc.m_Width ||
            image.get_height() != desc.m_Height || format != desc.m_Format || image.get_size() != fileSize) {
            return E_FAIL;
        }
        // Copies the top level only, which comes first in a DDS file; further levels in the file
        // are left behind.
        std::memcpy(layers.GetData() + i * layerSize, image.get_buffer().get(), layerSize);
    }
    wrapper->_Fill(desc, MakeLayerTransfer(layers));
    return S_OK;
}
