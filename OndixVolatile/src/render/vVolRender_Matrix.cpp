#include "render/vVolRender.h"

int vVolRender::PushMatrix(const Kel3x3Matrix&) {
    return {};
}
int vVolRender::PushMatrix(const Kel4x4Matrix&) {
    return {};
}
int vVolRender::PopMatrix(KelRender*) {
    return {};
}
void vVolRender::PushTextureMatrix(const Kel4x4Matrix&) {}
void vVolRender::PopTextureMatrix() {}
void vVolRender::GetWorldScaleCancelMatrix(Kel4x4Matrix&) {}
void vVolRender::SetUVTransform(float, float, float, float) {}
void vVolRender::SetWorldScale(double, double, double) {}
void vVolRender::DrawDynamicGP(KelDynamicGP*, KelViewpoint*, const KelViewportRectangle&) {}
void vVolRender::PushDecal(KelDecalProjector*, KelGraphicMaterial*, const Kel4x4Matrix&, const float[4]) {}
void vVolRender::PopDecal(KelDecalProjector*) {}
void vVolRender::UpdateModelViewMatrix() {}
void vVolRender::UpdateTextureMatrix() {}
