/*
 * Fills capture descriptions from the host's various wishes and turns the result back into what
 * the host expects. The Describe functions set area, layout, source and number type, and for
 * textures also the handle to copy into. UseMemory can then point the description at an image's
 * own pixels. After the draw, TakeMemory or ToImage hands over the result: a set m_Target means
 * that the pixels are in the image already, otherwise they are in m_Data.
 */
#include "views/vNEFrameCapture.h"

#include <Arbor/KelTexturePixelImage.h>
#include <Arbor/KelVisuTexture.h>
#include <OndixKernel/vLog.h>

#include <algorithm>
#include <cstring>
#include <utility>

#include "textures/vNETexture.h"
#include "textures/vNETextureIdWrapper.h"

namespace {

void SetArea(vCaptureDescription& capture, const vNEFrameCapture::vArea& area) {
    capture.m_X = area.m_X;
    capture.m_Y = area.m_Y;
    capture.m_Width = area.m_Width;
    capture.m_Height = area.m_Height;
}

void Describe(vCaptureDescription& capture, const vNEFrameCapture::vArea& area,
              vCaptureDescription::Layout layout, vCaptureDescription::Source source, bool isBytes) {
    SetArea(capture, area);
    capture.m_Layout = layout;
    capture.m_Source = source;
    capture.m_8Bit = isBytes;
}

uint32_t GetHandle(const ONK::vSmartPtr<vTextureResource>& resource) {
    // A missing resource gives the handle 0.
    return resource ? resource->GetHandle() : 0;
}

uint32_t GetLastLayer(const vTextureResource& resource) {
    constexpr uint32_t faces = 6;
    const vTexture::ResourceDesc& desc = resource.GetDesc();
    // A cube ends at face 5 whatever its depth says. For others a depth of 0 counts as 1, so that
    // the subtraction can't wrap around: 0 and 1 give layer 0, 4 gives layer 3.
    return desc.m_Type == vTexture::TypeCube ? faces - 1 : std::max(desc.m_Depth, 1u) - 1;
}

KelPixelImageFormat GetImageFormat(const vCaptureDescription& capture) {
    // Goes by the layout alone and doesn't look at m_8Bit. That fits pixel images, which are
    // described as RGBA bytes, and texture images, whose depth is described as floats.
    return capture.m_Layout == vCaptureDescription::eOneChannel ? R_FLOAT : RGBA_8BIT;
}

// Null when it has none.
void* GetPixels(KelPixelImage& image) {
    // Plain pixels win over compressed ones, and floats are tried last.
    void* const pixels = image.GetPixels() ? image.GetPixels() : image.GetCompressedPixels();
    return pixels ? pixels : image.GetFloatPixels();
}

}  // namespace

void vNEFrameCapture::DescribeColor(vCaptureDescription& capture, const vArea& area, uint32_t mode) {
    Describe(capture, area, vCaptureDescription::eRGBA, vCaptureDescription::eColor0, mode == 0);
}

void vNEFrameCapture::DescribeDepth(vCaptureDescription& capture, const vArea& area, uint32_t mode) {
    Describe(capture, area, vCaptureDescription::eOneChannel, vCaptureDescription::eDepth, mode == 0);
}

void vNEFrameCapture::DescribePixelImage(vCaptureDescription& capture, const vArea& area, int mode) {
    using Source = vCaptureDescription::Source;
    constexpr Source sources[] = {Source::eColor, Source::eColor0, Source::eLayer0, Source::eLayer1};
    // Modes 0 to 3 pick from the table; -1 or 4 would lie outside it and read eColor instead.
    const bool isKnown = mode >= 0 && static_cast<size_t>(mode) < std::size(sources);
    Describe(capture, area, vCaptureDescription::eRGBA, isKnown ? sources[mode] : Source::eColor, true);
}

void vNEFrameCapture::UseMemory(vCaptureDescription& capture, KelPixelImage* image) {
    if (image == nullptr || GetPixels(*image) == nullptr) {
        // Without pixels to write into, m_Target stays unset, and ToImage gives the image the
        // block that was read.
        return;
    }
    int width = 0;
    int height = 0;
    image->GetSize(width, height);
    const KelPixelImageFormat format = GetImageFormat(capture);
    // Compares by value across signed and unsigned, so that a width of -1 isn't taken for a huge
    // one.
    if (image->GetFormat() == format && std::cmp_greater_equal(width, capture.m_Width) &&
        std::cmp_greater_equal(height, capture.m_Height)) {
        capture.m_Target = GetPixels(*image);
        // The image's width, not the area's: 800 pixels captured into an image 1000 wide leave
        // 1000 here.
        capture.m_TargetWidth = static_cast<uint32_t>(width);
    } else {
        ONK::LogOnce(4, "An image that a capture goes into must be %s and have at least %u x %u pixels",
                     format == R_FLOAT ? "R_FLOAT" : "RGBA_8BIT", capture.m_Width, capture.m_Height);
    }
}

bool vNEFrameCapture::DescribeInPlace(vCaptureDescription& capture, KelPixelImage& image) {
    const KelPixelImageFormat format = image.GetFormat();
    const bool isBytes = format == RGB_8BIT || format == RGBA_8BIT;
    // Returns before the description is touched.
    if (!isBytes && format != RGB_FLOAT && format != RGBA_FLOAT) {
        ONK::LogOnce(4,
                     "An image that a support draws into must be RGB_8BIT, RGBA_8BIT, RGB_FLOAT or "
                     "RGBA_FLOAT");
        return false;
    }
    int width = 0;
    int height = 0;
    image.GetSize(width, height);
    Describe(
        capture, {0, 0, static_cast<uint32_t>(width), static_cast<uint32_t>(height)},
        format == RGB_8BIT || format == RGB_FLOAT ? vCaptureDescription::eRGB : vCaptureDescription::eRGBA,
        vCaptureDescription::eColor, isBytes);
    capture.m_Target = GetPixels(image);
    // The area covers the whole image, so both widths are equal.
    capture.m_TargetWidth = capture.m_Width;
    return true;
}

void vNEFrameCapture::DescribeVisuTexture(vCaptureDescription& capture, const vArea& area,
                                          KelVisuTexture& texture) {
    // Comes before the handle is read below.
    texture.CreateGPUTexture(0);
    const bool isDepth = texture.GetFormat() == eKelTextureFormatDepth;
    constexpr uint8_t floatType = 6;
    Describe(capture, area, isDepth ? vCaptureDescription::eOneChannel : vCaptureDescription::eRGBA,
             isDepth ? vCaptureDescription::eDepth : vCaptureDescription::eColor,
             texture.GetDataType() != floatType);
    // A texture of another class leaves m_Texture as it was.
    if (const auto* const engineTexture = dynamic_cast<const vNETextureIdWrapper*>(&texture)) {
        capture.m_Texture = GetHandle(engineTexture->GetResource());
    }
}

void vNEFrameCapture::DescribeTexture(vCaptureDescription& capture, const vArea& area, IRurTexture& texture,
                                      uint32_t layer) {
    Describe(capture, area, vCaptureDescription::eRGBA, vCaptureDescription::eColor, true);
    const auto* const engineTexture = dynamic_cast<const vNETexture*>(&texture);
    if (engineTexture != nullptr && engineTexture->GetResource()) {
        capture.m_Texture = GetHandle(engineTexture->GetResource());
        // With a depth of 4, layer 7 becomes 3; on a cube it becomes 5.
        capture.m_Layer = std::min(layer, GetLastLayer(*engineTexture->GetResource()));
    }
}

void* vNEFrameCapture::TakeMemory(vCaptureDescription& capture) {
    // Clears the pointer, so that the block has one owner; a second call gives null.
    return std::exchange(capture.m_Data, nullptr);
}

KelPixelImage* vNEFrameCapture::ToImage(vCaptureDescription& capture, KelPixelImage* image) {
    // Checked before an image is made, so that a failed read leaves nothing to delete.
    if (!capture.m_IsRead) {
        return nullptr;
    }
    if (image == nullptr) {
        image = new KelPixelImage;
    }
    // The pixels were written straight into the image, which only has to be told.
    if (capture.m_Target != nullptr) {
        image->OnPixelsChanged();
    } else if (GetPixels(*image) == nullptr &&
               image->SetPixels(static_cast<int>(capture.m_Width), static_cast<int>(capture.m_Height),
                                GetImageFormat(capture), capture.m_Data, 1) == 0) {
        capture.m_Data = nullptr;  // now the image's
    }
    return image;
}

KelTexturePixelImage* vNEFrameCapture::ToTextureImage(vCaptureDescription& capture,
                                                      KelTexturePixelImage* image) {
    // Made here because ToImage would make a plain KelPixelImage, and only after a successful
    // read, since ToImage otherwise returns null and the new image would be lost.
    if (capture.m_IsRead && image == nullptr) {
        image = new KelTexturePixelImage;
    }
    return ToImage(capture, image) != nullptr ? image : nullptr;
}
