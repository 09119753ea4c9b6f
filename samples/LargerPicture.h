#pragma once
#include <Arbor/KelReference.h>

class KelPixelImage;
class KelSupport;

// All that a window shows, drawn anew with `scale` times as many pixels in each direction, as for a print.
// Throws std::bad_alloc when there is no room for it; the window goes on all the same.
KelReference<KelPixelImage> DrawLarger(const KelSupport& window, int scale);
