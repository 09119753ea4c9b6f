#include "render/vVolRender.h"

void vVolRender::ImmediateDraw3DImagePixel(const float*, const KelPixelImage*, int, int, int) {}
void vVolRender::ImmediateDraw2DImagePixel(const float*, const KelPixelImage*, int, int, int) {}
