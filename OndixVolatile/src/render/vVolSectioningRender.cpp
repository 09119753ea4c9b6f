#include "render/vVolSectioningRender.h"

const KelMetaClass* vVolSectioningRender::MetaObject() {
    static const KelMetaClass meta("vVolSectioningRender", KelDrawRender::MetaObject());
    return &meta;
}

vVolSectioningRender::vVolSectioningRender(KelSupport* support, vPassSystemRuntime* runtime)
    : KelDrawRender(support), m_Runtime(runtime) {}

void vVolSectioningRender::Push(const vVolCameraViewpoints*, vPushContext&) {}

int vVolSectioningRender::PushMatrix(const Kel3x3Matrix&) {
    return 0;
}

int vVolSectioningRender::PushMatrix(const Kel4x4Matrix&) {
    return 0;
}

int vVolSectioningRender::PopMatrix(KelRender*) {
    return 0;
}

void vVolSectioningRender::DrawClippingSections(l_KelRurClippingSectionsFilter*) {}
void vVolSectioningRender::DrawClippingVolumes(l_KelRurClippingVolumesFilter*) {}

vVolSectioningRender::vMatrix vVolSectioningRender::_GetCameraMatrix() const {
    return m_Matrices.back();
}
