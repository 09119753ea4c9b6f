#include "render/vVolRender.h"

void vVolRender::DrawScissor(const KelScissorBlock*, const KelGraphicAttributeSet*) {}
void vVolRender::EndDrawScissor() {}
void vVolRender::SetScissor(int, int, int, int) {}
void vVolRender::UnsetScissor() {}
void vVolRender::DrawClippingPlanes(const KelClippingPlaneBlock*) {}
void vVolRender::EndDrawClippingPlanes(const KelClippingPlaneBlock*) {}
void vVolRender::DrawClippingSections(l_KelRurClippingSectionsFilter*) {}
void vVolRender::EndDrawClippingSections(l_KelRurClippingSectionsFilter*) {}
void vVolRender::DrawClippingVolumes(l_KelRurClippingVolumesFilter*) {}
void vVolRender::EndDrawClippingVolumes(l_KelRurClippingVolumesFilter*) {}
void vVolRender::DrawClippingSpheres(l_KelRurClippingSphereFilter*) {}
void vVolRender::EndDrawClippingSpheres(l_KelRurClippingSphereFilter*) {}
void vVolRender::DrawCurveClipping(l_KelRurCurveClippingFilter*) {}
void vVolRender::EndDrawCurveClipping() {}
void vVolRender::UploadGPGPUPrimitive(RurGPGPUPrimitive&) {}
