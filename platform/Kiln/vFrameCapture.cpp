#include "Kiln/vFrameCapture.h"

#include "Kiln/vCaptureDescription.h"
#include "Kiln/vPassResourceManager.h"

#include <Anvil/vGraphicsCore.h>
#include <Anvil/vParallel.h>
#include <Anvil/vTexelCodec.h>
#include <Anvil/vTexelFloats.h>
#include <Anvil/vTexelImage.h>
#include <Anvil/vTextureOperations.h>

#include <algorithm>
#include <cstring>
#include <vector>

namespace {

using Format = vTextureFormat;

vRenderBufferTarget FindSource(uint32_t frameBuffer, uint32_t source) {
    if (source == vCaptureDescription::eDepth) {
        return vPassResourceManager::GetDepthTarget(frameBuffer);
    }
    vRenderBufferTarget target = vPassResourceManager::GetColorTarget(frameBuffer);
    if (source == vCaptureDescription::eLayer0 || source == vCaptureDescription::eLayer1) {
        const uint32_t layer = source - vCaptureDescription::eLayer0;
        target.m_Layer =
            vGraphicsCore::GetTextureData(target.m_Texture, 0, layer) != nullptr ? layer : target.m_Layer;
    }
    return target;
}

// The format that has the description's channels. Bytes of an sRGB target stay sRGB: that is what was shown.
Format::Type GetOutputFormat(const vCaptureDescription& capture, Format::Type source) {
    static constexpr Format::Type kBytes[] = {Format::RGB8, Format::RGBA8, Format::R8};
    static constexpr Format::Type kSRGBBytes[] = {Format::RGB8_SRGB, Format::RGBA8_SRGB, Format::R8_SRGB};
    static constexpr Format::Type kFloats[] = {Format::RGB32F, Format::RGBA32F, Format::R32F};

    const uint32_t layout = std::min<uint32_t>(capture.m_Layout, vCaptureDescription::eOneChannel);
    if (capture.m_8Bit == 0) {
        return kFloats[layout];
    }
    const bool isSRGB = Format::GetInfo(source).m_Encoding == Format::Encoding::SRGB;
    return isSRGB ? kSRGBBytes[layout] : kBytes[layout];
}

// Where the rectangle goes, zeroed where nothing is going to be written; null when there can't be memory.
uint8_t* FindMemory(vCaptureDescription& capture, uint32_t texelSize, bool isWhole) {
    if (capture.m_Target == nullptr) {
        uint64_t size = 0;
        if (!__builtin_mul_overflow(uint64_t{capture.m_Width} * capture.m_Height, texelSize, &size) &&
            size != 0) {
            capture.m_Data = std::calloc(size, 1);
        }
        capture.m_TargetWidth = capture.m_Width;
        return static_cast<uint8_t*>(capture.m_Data);
    }
    auto* const target = static_cast<uint8_t*>(capture.m_Target);
    for (uint64_t y = 0; y < capture.m_Height && !isWhole; ++y) {
        std::memset(target + y * capture.m_TargetWidth * texelSize, 0, uint64_t{capture.m_Width} * texelSize);
    }
    return target;
}

void CopyToTexture(const vRenderBufferTarget& source, const vCaptureDescription& capture, uint32_t width,
                   uint32_t height) {
    const vTexture::ResourceDesc* const target = vGraphicsCore::GetTextureDesc(capture.m_Texture);
    if (target == nullptr) {
        return;
    }
    width = std::min(width, target->m_Width);
    height = std::min(height, target->m_Height);
    vTextureOperations::Blit({source.m_Texture, 0, source.m_Layer, capture.m_X, capture.m_Y, width, height},
                             {capture.m_Texture, 0, capture.m_Layer, 0, 0, width, height}, vFilter::Nearest);
}

}  // namespace

void ReadFrameBuffer(uint32_t frameBuffer, vCaptureDescription& capture) {
    const vRenderBufferTarget source = FindSource(frameBuffer, capture.m_Source);
    const vTexture::ResourceDesc* const desc = vGraphicsCore::GetTextureDesc(source.m_Texture);
    if (desc == nullptr || !vTexelCodec::IsSupported(desc->m_Format)) {
        return;
    }
    const auto clip = [](uint32_t start, uint32_t size, uint32_t limit) {
        return start < limit ? std::min(size, limit - start) : 0;
    };
    const uint32_t width = clip(capture.m_X, capture.m_Width, desc->m_Width);
    const uint32_t height = clip(capture.m_Y, capture.m_Height, desc->m_Height);
    if (capture.m_Texture != 0) {
        CopyToTexture(source, capture, width, height);
        return;
    }

    const Format::Type format = GetOutputFormat(capture, desc->m_Format);
    const uint32_t texelSize = Format::GetInfo(format).m_Bytes;
    uint8_t* const texels = vGraphicsCore::GetTextureData(source.m_Texture, 0, source.m_Layer);
    const bool isWhole = texels != nullptr && width == capture.m_Width && height == capture.m_Height;
    uint8_t* const out = FindMemory(capture, texelSize, isWhole);
    capture.m_IsRead = out != nullptr;
    if (out == nullptr || texels == nullptr) {
        return;
    }
    if (format == desc->m_Format) {
        vTexelImages::CopyNearest(
            {format, texels, desc->m_Width, desc->m_Height}, {capture.m_X, capture.m_Y, width, height},
            {format, out, capture.m_TargetWidth, capture.m_Height}, {0, 0, width, height});
        return;
    }
    const uint64_t sourceSize = Format::GetInfo(desc->m_Format).m_Bytes;
    // Only depths and floats need all that the exact codec keeps.
    const bool isDepth = Format::GetInfo(desc->m_Format).IsDepth();
    const bool isExact = capture.m_8Bit == 0 || isDepth;
    vParallel::RunRows(width, height, [&](uint32_t firstRow, uint32_t endRow) {
        std::vector<vTexel> row(isExact ? width : 0);
        std::vector<vTexelFloats::Float4> colors(isExact ? 0 : width);
        for (uint32_t y = firstRow; y < endRow; ++y) {
            const uint64_t first = uint64_t{capture.m_Y + y} * desc->m_Width + capture.m_X;
            const uint8_t* const from = texels + first * sourceSize;
            uint8_t* const to = out + uint64_t{y} * capture.m_TargetWidth * texelSize;
            if (isExact) {
                vTexelCodec::Decode(desc->m_Format, from, width, row.data());
                if (isDepth) {
                    vTextureOperations::FindSurfaces(source.m_Texture, source.m_Layer, capture.m_X,
                                                     capture.m_Y + y, row);
                }
                vTexelCodec::Encode(format, row.data(), width, to);
            } else if (desc->m_Format == Format::RGBA8 && format == Format::RGB8) {
                // Four bytes at once are quicker; the next texel replaces the fourth.
                for (uint32_t x = 0; x < width; ++x) {
                    std::memcpy(to + size_t{3} * x, from + size_t{4} * x, x + 1 < width ? 4 : 3);
                }
            } else {
                vTexelFloats::GetDecodeRow(desc->m_Format)(from, width, colors.data());
                vTexelFloats::GetEncodeRow(format)(colors.data(), width, to);
            }
        }
    });
}
