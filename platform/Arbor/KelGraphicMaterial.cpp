/*
 * Gathers what a graphic material's own flags, its shader and its physical material say about
 * transparency and alpha test; one yes is enough. RurMaterialNotifDispatcher hears of each
 * NotifyModified and of the material's destruction. Colours, coefficients and planes are read by
 * index, and an index out of range gives zeros instead of reading past the arrays.
 */
#include <Arbor/KelGraphicMaterial.h>
#include <Arbor/KelIPhysicalMaterial.h>
#include <Arbor/KelIShader.h>
#include <Arbor/RurMaterialNotifDispatcher.h>
#include <Spindle/KelString.h>

#include <algorithm>

const KelMetaClass* KelGraphicMaterial::MetaObject() {
    static const KelMetaClass meta("KelGraphicMaterial", KelBaseUnknown::MetaObject());
    return &meta;
}

namespace {

// The physical material counts only while m_MatType is ePhysical; with another kind, a pointer
// that is still set is ignored.
KelIPhysicalMaterial* GetPhysical(const KelGraphicMaterial& material) {
    return material.GetMatType() == KelGraphicMaterial::ePhysical ? material.GetPhysicalMaterial() : nullptr;
}

bool IsGlass(KelIPhysicalMaterial& material) {
    namespace Number = VPM::ParameterFloat;
    constexpr auto kDiffuse = VPM::ParameterFloat3::diffuse;
    KelString name;
    const auto isNamed = [&name](HRESULT hasName) { return SUCCEEDED(hasName) && !name.empty(); };
    const auto isTextured = [&](Number::Type type) {
        return material.GetFloatTextureMode(type) == 1 &&
               (material.HasFloatTexture(type) || isNamed(material.GetFloatTextureName(type, name)));
    };
    // Calls refused as in the interface's defaults leave the opaque value, multiplier 1 and addend
    // 0, so they can't make glass. A textured opacity starts from 1: a multiplier of 0.5 gives
    // 0.5, which is below 1 and means glass even with the alpha test on.
    const auto get = [&material](Number::Type type, bool hasTexture, float opaque) {
        float multiplier = 1, addend = 0;
        if (!hasTexture) {
            material.GetFloatParameter(type, opaque);
        }
        material.GetFloatMADCoefficients(type, multiplier, addend);
        return opaque * multiplier + addend;
    };
    const bool hasOpacityTexture = isTextured(Number::opacity);
    const bool hasTransparencyTexture = isTextured(Number::transparency);
    const bool hasColorAlpha = material.GetAlphaMode() == VPM::AlphaMode::eDiffuseChannel;
    const bool hasAlphaTexture =
        hasOpacityTexture || hasTransparencyTexture ||
        (hasColorAlpha && material.GetFloat3TextureMode(kDiffuse) == 1 &&
         (material.HasFloat3Texture(kDiffuse) || isNamed(material.GetFloat3TextureName(kDiffuse, name))));
    // What a texture cuts out needs no blending.
    return (hasAlphaTexture && !material.GetAlphaTest()) || get(Number::opacity, hasOpacityTexture, 1) < 1 ||
           get(Number::transparency, hasTransparencyTexture, 0) > 0 ||
           (hasColorAlpha && material.GetDiffuseAlphaMultiplier() < 1);
}

}  // namespace

bool l_KelGraphicMaterial::IsTransparent() const {
    KelIPhysicalMaterial* const physical = GetPhysical(m_Material);
    return m_Transparent || (m_Material.m_Shader != nullptr && m_Material.m_Shader->IsTransparent()) ||
           (physical != nullptr && IsGlass(*physical));
}

bool KelGraphicMaterial::IsAlphaTestEnabled() const {
    KelIPhysicalMaterial* const physical = GetPhysical(*this);
    return m_AlphaTest || (m_Shader != nullptr && m_Shader->IsAlphaTestEnabled()) ||
           (physical != nullptr && physical->GetAlphaTest());
}

// The members still exist while this body runs, so the dispatcher gets a readable material; what a
// derived class added is gone already.
KelGraphicMaterial::~KelGraphicMaterial() {
    RurMaterialNotifDispatcher::NotifyDeleted(*this);
}

void KelGraphicMaterial::NotifyModified() {
    // The version changes first, so that whoever asks for it during the notification gets the new
    // one.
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
