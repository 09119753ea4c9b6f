#pragma once
#include <cstdint>

struct vCaptureDescription;

// Reads the description's rectangle of a frame buffer, as the last pass left it, into its memory or its
// texture.
void ReadFrameBuffer(uint32_t frameBuffer, vCaptureDescription& capture);
