#include "render/vVolRender.h"

void vVolRender::ImmediateDraw3DMarker(const float*, int, KelSymbolType) {}
void vVolRender::ImmediateDraw3DLine(const float*, int, int, TessFlag) {}
void vVolRender::ImmediateDraw2DMarker(const float*, int, KelSymbolType) {}
void vVolRender::ImmediateDraw2DLine(const float*, int, int, TessFlag) {}
void vVolRender::ImmediateDraw2DPolygon(const float*, int, int, int, const int*, const int*, const int*,
                                        TessFlag) {}
void vVolRender::ImmediateDraw2DQuadStrip(const float*, int, const float*, const uint8_t&) {}
float vVolRender::_Next2DDepth() {
    return {};
}
void vVolRender::_DrawMarkers2D(const float*, int, KelSymbolType, float) {}
std::vector<std::array<float, 3>> vVolRender::_ClipInfiniteLine(const float*) const {
    return {};
}
