#include <Arbor/KelGraphicMaterial.h>
#include <Arbor/KelIShader.h>
#include <Arbor/RurMaterialNotifDispatcher.h>

#include <algorithm>

const KelMetaClass* KelGraphicMaterial::MetaObject() {
    static const KelMetaClass meta("KelGraphicMaterial", KelBaseUnknown::MetaObject());
    return &meta;
}

bool l_KelGraphicMaterial::IsTransparent() const {
    return m_Transparent || (m_Material.m_Shader != nullptr && m_Material.m_Shader->IsTransparent());
}

bool KelGraphicMaterial::IsAlphaTestEnabled() const {
    return m_AlphaTest || (m_Shader != nullptr && m_Shader->IsAlphaTestEnabled());
}

KelGraphicMaterial::~KelGraphicMaterial() {
    RurMaterialNotifDispatcher::NotifyDeleted(*this);
}

void KelGraphicMaterial::NotifyModified() {
    m_Version = KelMakeVersion();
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
