#pragma once
#include <Arbor/IRurTexture.h>
#include <Kiln/vCaptureDescription.h>

#include <cstdint>

class KelPixelImage;
class KelTexturePixelImage;
class KelVisuTexture;

// How the host's wishes for pixels are described to the renderer, and how it gets what was read.
namespace vNEFrameCapture {

// In pixels of the support.
struct vArea {
    uint32_t m_X = 0;
    uint32_t m_Y = 0;
    uint32_t m_Width = 0;
    uint32_t m_Height = 0;
};

// Writes to pixels that are another's.
struct vInPlace : vCaptureDescription {
    ~vInPlace() { m_Data = nullptr; }
};

// Colours of what the viewpoints drew. Mode 0 reads bytes, others read floats.
void DescribeColor(vCaptureDescription& capture, const vArea& area, uint32_t mode);
// Likewise.
void DescribeDepth(vCaptureDescription& capture, const vArea& area, uint32_t mode);
// Modes 2 and 3 read the picture of one eye.
void DescribePixelImage(vCaptureDescription& capture, const vArea& area, int mode);
// The whole image. False when its format can't be read into.
bool DescribeInPlace(vInPlace& capture, KelPixelImage& image);
void DescribeVisuTexture(vCaptureDescription& capture, const vArea& area, KelVisuTexture& texture);
// A layer that the texture doesn't have is its last one.
void DescribeTexture(vCaptureDescription& capture, const vArea& area, IRurTexture& texture, uint32_t layer);

// The block that was read, to be freed by the caller with free(); may be null.
void* TakeMemory(vCaptureDescription& capture);
// Puts the pixels into the image, or into a new one without an image. One that has pixels already gets them
// only when its format is the same and its size large enough. Null when there are no pixels.
KelPixelImage* ToImage(vCaptureDescription& capture, KelPixelImage* image);
KelTexturePixelImage* ToTextureImage(vCaptureDescription& capture, KelTexturePixelImage* image);

}  // namespace vNEFrameCapture
