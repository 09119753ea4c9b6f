#include <Arbor/KelGraphicMaterial.h>
#include <Arbor/RurMaterialNotifDispatcher.h>

#include <algorithm>

const KelMetaClass* KelGraphicMaterial::MetaObject() {
    static const KelMetaClass meta("KelGraphicMaterial", KelBaseUnknown::MetaObject());
    return &meta;
}

KelGraphicMaterial::~KelGraphicMaterial() {
    RurMaterialNotifDispatcher::NotifyDeleted(*this);
}

void KelGraphicMaterial::NotifyModified() {
    RurMaterialNotifDispatcher::NotifyModified(*this);
}

void KelGraphicMaterial::GetColor(uint32_t kind, float rgb[3]) const {
    static constexpr float kNone[3] = {};
    std::copy_n(kind < eColorCount ? m_Colors[kind] : kNone, 3, rgb);
}

float KelGraphicMaterial::GetCoefficient(uint32_t kind) const {
    return kind < eColorCount ? m_Coefficients[kind] : 0.0f;
}

void KelGraphicMaterial::GetPlanar(uint32_t component, float out[4]) const {
    static constexpr float kNone[4] = {};
    std::copy_n(component < 2 ? m_Planar[component] : kNone, 4, out);
}
