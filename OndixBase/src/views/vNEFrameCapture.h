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

// Colours of what the viewpoints drew. Mode 0 reads bytes, others read floats.
void DescribeColor(vCaptureDescription& capture, const vArea& area, uint32_t mode);
// Likewise.
void DescribeDepth(vCaptureDescription& capture, const vArea& area, uint32_t mode);
// Modes 2 and 3 read the picture of one eye.
void DescribePixelImage(vCaptureDescription& capture, const vArea& area, int mode);
// The whole image. False when its format can't be read into.
bool DescribeInPlace(vCaptureDescription& capture, KelPixelImage& image);
void DescribeVisuTexture(vCaptureDescription& capture, const vArea& area, KelVisuTexture& texture);
// A layer that the texture doesn't have is its last one.
void DescribeTexture(vCaptureDescription& capture, const vArea& area, IRurTexture& texture, uint32_t layer);

// Has the described pixels written straight into the image when its format is the same and its size large
// enough. It may be null.
void UseMemory(vCaptureDescription& capture, KelPixelImage* image);
// The block that was read, to be freed by the caller with free(); may be null.
void* TakeMemory(vCaptureDescription& capture);
// The image that UseMemory was called with, or a new one without an image. One that had no pixels takes over
// those that were read. Null when there are none.
KelPixelImage* ToImage(vCaptureDescription& capture, KelPixelImage* image);
KelTexturePixelImage* ToTextureImage(vCaptureDescription& capture, KelTexturePixelImage* image);

}  // namespace vNEFrameCapture
