#include "render/vVolRender.h"

void vVolRender::InheritAttributes(const KelGraphicAttributeSet*, uint32_t) {}
void vVolRender::SetPolygonOffset(int) {}
void vVolRender::SetCurrentAttribute(const KelGraphicAttributeSet&) {}
void vVolRender::BeginDrawSurfacicRep() {}
void vVolRender::EndDrawSurfacicRep() {}
void vVolRender::SetLineAttributes(int, int) {}
void vVolRender::SetPointTypeAttribute(int) {}
void vVolRender::SetPointSizeAttribute(float) {}
void vVolRender::SetAllElementInZMode(int) {}
void vVolRender::SetPolygonMode(int) {}
void vVolRender::SetBackFaceCullingMode(int) {}
void vVolRender::SetTwoSidedLightingMode(int) {}
void vVolRender::SetRepViewMode(uint32_t, int) {}
void vVolRender::SetCurrentDepth(float) {}
void vVolRender::SetDrawLayer(uint16_t) {}
void vVolRender::SetDrawGeomIndex(uint32_t) {}
void vVolRender::SetDrawPriority(uint16_t) {}
void vVolRender::SetZTestAnnotation(bool) {}
void vVolRender::SetAlphaTransparency(int) {}
void vVolRender::PushColor() {}
void vVolRender::PopColor() {}
const vVolColor& vVolRender::_GetLatchedColor() {
    return m_Color;
}
uint32_t* vVolRender::GetScratchIndices(uint32_t) {
    return nullptr;
}
uint32_t* vVolRender::GetScratch32A(uint32_t) {
    return nullptr;
}
uint32_t* vVolRender::GetScratch32B(uint32_t) {
    return nullptr;
}
uint16_t* vVolRender::GetScratch16(uint32_t) {
    return nullptr;
}
uint32_t* vVolRender::GetScratch32C(uint32_t) {
    return nullptr;
}
uint8_t* vVolRender::GetScratch8(uint32_t) {
    return nullptr;
}
