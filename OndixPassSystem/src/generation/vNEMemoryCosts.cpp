/*
 * Estimates the graphics memory of a frame from descriptions, without asking the graphics card.
 * Evaluate walks the frame's pooled targets, texture files and buffers and sums their bytes by
 * kind. Targets go through _GetRenderTargetCost; a precise look at a texture file ends there too,
 * by way of a description made from the file, while the quick one goes by the file's length.
 */
#include "generation/vNEMemoryCosts.h"

#include <Bedrock/KelFiles.h>
#include <Kiln/vResourceManager.h>
#include <OndixBase/vImageConverter.h>

#include <algorithm>
#include <bit>

#include "generation/vNEFrame.h"

namespace {

// An estimate: formats that frames seldom use count one byte.
uint64_t GetPixelSize(vTextureFormat::Type format) {
    switch (format) {
        case vTextureFormat::RGB8:
        case vTextureFormat::D24:
            return 3;
        case vTextureFormat::RGBA8:
        case vTextureFormat::RGBA8_SRGB:
        case vTextureFormat::R16F:
        case vTextureFormat::RG16F:
        case vTextureFormat::R32F:
        case vTextureFormat::R32I:
        case vTextureFormat::R32UI:
        case vTextureFormat::D32F:
        case vTextureFormat::D24_S8:
            return 4;
        case vTextureFormat::RGBA16F:
        case vTextureFormat::RG32I:
        case vTextureFormat::RG32UI:
        case vTextureFormat::D32F_S8:
            return 8;
        case vTextureFormat::RGBA32F:
        case vTextureFormat::RGBA32UI:
            return 16;
        default:
            return 1;
    }
}

// A file that can't be opened counts 0 bytes, so the estimate goes on without it.
uint64_t GetFileSize(const char* path) {
    std::FILE* const file = KelFOpen(path, "rb");
    if (!file) {
        return 0;
    }
    const uint64_t size = KelFSize(file);
    KelFClose(file);
    return size;
}

}  // namespace

vNEMemoryCosts::vTargetCost vNEMemoryCosts::_GetRenderTargetCost(const vNEPassSystemTextureDesc& desc) const {
    const auto size = m_Frame.m_FrameBuffers._ResolveSize(desc.m_SizeMode, desc.m_Width, desc.m_Height,
                                                          desc.m_SizeReference);
    // A viewport can be upside down.
    double width = std::clamp<double>(size[0], 0, UINT32_MAX);
    double height = std::clamp<double>(size[1], 0, UINT32_MAX);
    // The reported size is cut to whole pixels, while the loop below goes on with the fractions.
    vTargetCost cost{static_cast<uint32_t>(width), static_cast<uint32_t>(height), 0};
    if (desc.IsView()) {
        return cost;
    }
    uint64_t pixels = 0;
    // A level count of 0 is taken as 1. The loop also ends once the area falls below one pixel: 8
    // x 2 with 10 levels adds 16 + 4 + 1 and stops at 1 x 0.25.
    for (uint32_t level = 0; level < std::max(desc.m_MipLevels, 1u) && width * height >= 1; ++level) {
        pixels += static_cast<uint64_t>(width * height);
        width /= 2;
        height /= 2;
    }
    // For example 1920 x 1080 in RGBA16F with one level, depth 1 and 4 samples: 2073600 * 8 * 4 =
    // 66355200 bytes.
    cost.m_Bytes = pixels * desc.m_Depth * GetPixelSize(desc.m_Format) * desc.m_SampleCount;
    return cost;
}

uint64_t vNEMemoryCosts::_GetTextureFileCost(const char* path, bool generateMips, bool precise) const {
    if (!precise) {
        const uint64_t size = GetFileSize(path);
        // A full mip chain adds 1/4 + 1/16 + ..., about a third. Multiplying first keeps the
        // integer division from losing it: 100 bytes give 133.
        return generateMips ? size * 4 / 3 : size;
    }
    const ONK::vRefPtr<vTextureWrapper> wrapper = vTextureWrapper::Create();
    if (FAILED(vImageConverter::CreateTextureDescFromFile(wrapper, path, generateMips))) {
        return 0;
    }
    const vTexture::ResourceDesc texture = wrapper->GetDesc();
    vNEPassSystemTextureDesc desc;
    desc.m_SizeMode = vNEPassSystemTextureDesc::FixedSize;
    desc.m_Width = static_cast<float>(texture.m_Width);
    desc.m_Height = static_cast<float>(texture.m_Height);
    // Depth and sample count are factors of the result, so a 0 would wipe out the whole cost.
    desc.m_Depth = std::max(texture.m_Depth, 1u);
    desc.m_SampleCount = std::max(texture.m_SampleCount, 1u);
    desc.m_Format = texture.m_Format;
    // Mips still to be generated count down to one pixel: a longer edge of 1024 gives 11 levels,
    // one of 1000 gives 10.
    desc.m_MipLevels =
        texture.m_MipCount < 2 && texture.m_GenerateMips
            ? static_cast<uint32_t>(std::bit_width(std::max(texture.m_Width, texture.m_Height)))
            : texture.m_MipCount;
    return _GetRenderTargetCost(desc).m_Bytes;
}

bool vNEMemoryCosts::Evaluate(vNEPassSystemFactory::GPUMemoryCost& cost, bool precise) const {
    const vResourceManager* const manager = vResourceManager::GetInstance();
    if (!manager) {
        return false;
    }
    const vNEFrameResources& resources = m_Frame.m_Resources;
    // Reset after the check for the manager, so that a failure leaves the caller's values alone.
    cost = {};
    for (int i = 0; i < resources.m_Pool.GetTargetCount(); ++i) {
        cost.m_RenderTargets += _GetRenderTargetCost(resources.m_Pool.GetTarget(i).GetDesc()).m_Bytes;
    }
    for (const vNEPassSystemTextureFile& file : resources.m_TextureFiles) {
        std::string path;
        // A negative result means that the file wasn't found; it then adds nothing.
        if (manager->FindResourceW("Texture", file.GetDesc().m_File.c_str(), path) >= 0) {
            cost.m_TextureFiles += _GetTextureFileCost(path.c_str(), file.GetDesc().m_GenerateMips, precise);
        }
    }
    for (const vNEPassSystemBuffer& buffer : resources.m_Buffers) {
        cost.m_TextureBuffers += buffer.GetDesc().m_Size;
    }
    for (const vNEPassSystemUnorderedBuffer& buffer : resources.m_UnorderedBuffers) {
        cost.m_UnorderedBuffers += buffer.GetDesc().m_Size;
    }
    cost.m_Total =
        cost.m_RenderTargets + cost.m_UnorderedBuffers + cost.m_TextureBuffers + cost.m_TextureFiles;
    // Reported as a number beside the total: these structures add no bytes, so a frame with
    // nothing else still returns false.
    cost.m_AccelerationStructureCount = static_cast<uint32_t>(resources.m_AccelerationStructures.size());
    return cost.m_Total != 0;
}
