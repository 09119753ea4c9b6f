// How the cache fills a renderer material from the host's material and the key.
#include <Arbor/KelGraphicMaterial.h>
#include <Arbor/KelReference.h>
#include <Arbor/KelRurBaseEnv.h>
#include <Arbor/RurMaterialApplication.h>
#include <Kiln/vMaterial.h>
#include <OndixBase/vZEFXEffect.h>

#include "engine/vNEDefaultResources.h"
#include "environment/vNEClippingVolumeCache.h"
#include "materials/vNEMaterialCache.h"
#include "materials/vNEMaterialParameters.h"
#include "vPhysicalMaterial.h"

namespace {

KelRurColorf ToColor(const vNEMaterialKey::Color& color) {
    return {color[0], color[1], color[2], color[3]};
}

// The key's options on top of those that the material has from its source.
void AddOptions(vMaterial& material, vNEMaterialKey& key) {
    // Read before the next line writes: the key must report the material's own options, without
    // those that the key itself adds.
    key.materialOptions = material.GetOptions();
    material.SetOptions(vShaderOptions::CombineOptions(key.options, key.materialOptions));
}

// Gives the noise volume to materials of the default look, and only while ambiance 3 is not
// activated. Without the default resources there is no effect to compare with, and nothing is
// written.
void SetNoise(vMaterial& material) {
    constexpr int kPhysicallyBasedAmbiance = 3;
    const vNEDefaultResources* const resources = vNEDefaultResources::GetInstance();
    if (resources != nullptr &&
        material.GetEffect() == resources->GetEffect(vNEDefaultResources::Effect::DefaultLook) &&
        !KelRurBaseEnv::IsAmbianceActivated(kPhysicallyBasedAmbiance)) {
        material.SetParameterTexture("NoiseVolumeTextureMap", resources->GetVolumeNoise());
    }
}

// The key's options replace the cloned ones instead of being combined with them, so none are
// reported as the host's. The key's colour is written over the clone, which is why it counts in
// the comparison of keys.
void SetUpShader(vMaterial& material, const vMaterial& source, vNEMaterialKey& key) {
    material.CloneFrom(&source);
    material.SetOptions(key.options);
    material.SetParameterFloat4("u_DiffuseColor", key.colour.data());
    material.SetParameterFloat4("u_AmbientColor", key.colour.data());
    key.materialOptions = {};
    key.colourSignificant = true;
}

// Combines three sets of options: the key's, those of the cloned material and those of the
// physical material, to which AlphaTest is added when the graphic material has it enabled. Only
// the last set is reported in key.materialOptions. Without a source the material gets the key's
// options alone.
void SetUpPhysical(vMaterial& material, const KelGraphicMaterial& graphicMaterial,
                   const vPhysicalMaterial& physical, vNEMaterialKey& key) {
    auto options = key.options;
    key.materialOptions = {};
    // There is none while the engine is stopped.
    if (const vMaterial* source = physical.GetMaterial()) {
        material.CloneFrom(source);
        material.SetParameterFloat("u_Transparence", key.opacity);
        vNEMaterialParameters::SetTextureProjection(graphicMaterial, &material);
        key.materialOptions = physical.GetMaterialOptions().GetOptions();
        if (graphicMaterial.IsAlphaTestEnabled()) {
            key.materialOptions = vShaderOptions::EnableOption(key.materialOptions, "AlphaTest", 1);
        }
        options = vShaderOptions::CombineOptions(material.GetOptions(), options);
        options = vShaderOptions::CombineOptions(key.materialOptions, options);
    }
    material.SetOptions(options);
    // The key's colour is not used above, so keys that differ only in it can share a material.
    key.colourSignificant = false;
}

}  // namespace

void vNEMaterialCache::_SetUp(vMaterial& material, KelGraphicMaterial& graphicMaterial,
                              vNEMaterialKey& key) const {
    if (graphicMaterial.GetMatType() == KelGraphicMaterial::eSceneMaterialHolder) {
        // The other overload works on applications, so a temporary one carries the graphic
        // material there. That overload ends with ApplyKey itself, hence the return.
        const auto wrapper = KelReference<RurMaterialApplication>::Adopt(new RurMaterialApplication);
        wrapper->SetGraphicMaterial(&graphicMaterial);
        _SetUp(material, *wrapper, key);
        return;
    }
    // Tested before the physical type: a graphic material whose shader yields a renderer material
    // is set up from that, even if its type is ePhysical.
    if (const auto source = vZEFXEffect::GetvMaterial(graphicMaterial.IsShader())) {
        SetUpShader(material, *source, key);
    } else if (graphicMaterial.GetMatType() == KelGraphicMaterial::ePhysical) {
        const auto* physical = vPhysicalMaterial::FromInterface(graphicMaterial.GetPhysicalMaterial());
        if (physical == nullptr) {
            return;
        }
        SetUpPhysical(material, graphicMaterial, *physical, key);
    } else {
        if (key.markerType == 0) {
            vNEMaterialParameters::SetFromGraphicMaterial(&graphicMaterial, ToColor(key.colour), key.opacity,
                                                          _GetColorFactor(key), m_TextureLodBias, &material);
        } else {
            vNEMaterialParameters::SetMarker(ToColor(key.colour), key.pointSize,
                                             static_cast<uint32_t>(key.markerType), &material);
        }
        SetNoise(material);
        // Has to follow the setters: SetFromGraphicMaterial replaces the options and SetMarker
        // switches MarkerTexture. Added earlier, the key's options could be lost, and
        // materialOptions would not show what the setters chose.
        AddOptions(material, key);
        key.colourSignificant = key.markerType != 0 || graphicMaterial.GetMaterialPropertiesActivation() != 1;
    }
    ApplyKey(material, key);
}

void vNEMaterialCache::_SetUp(vMaterial& material, RurMaterialApplication& application,
                              vNEMaterialKey& key) const {
    const vMaterialBuilderParams parameters{.m_Color = ToColor(key.colour),
                                            .m_OpacityFactor = key.opacity,
                                            .m_ColorFactor = _GetColorFactor(key),
                                            .m_TextureLodBias = m_TextureLodBias};
    material.SetParameterFloat("u_Transparence", key.opacity);  // builders of classic looks write their own
    // Clears the material's options first, so the key's can only be added afterwards. When it
    // finds no builder, key.colourSignificant stays as the caller set it.
    vNEMaterialParameters::SetFromMaterialApplication(&application, parameters, &material,
                                                      key.preferAuthoringMaterial, key.colourSignificant);
    AddOptions(material, key);
    ApplyKey(material, key);
}

// Writes what comes from the key alone, whatever kind of host material was set up before. Buffers
// of 0, a null matrix or light map and negative map ids are skipped: the material then keeps what
// it already holds for them.
void vNEMaterialCache::ApplyKey(vMaterial& material, const vNEMaterialKey& key) const {
    using namespace vNEMaterialParameters;
    // A negative index is not written. With the key's defaults, the local index of -1 is skipped
    // while the correction index of 0 is written.
    const auto setIndex = [&material](const char* name, int32_t index) {
        if (index >= 0) {
            material.SetParameterInt(name, index);
        }
    };

    SetInstances(key.instanceBuffer, &material);
    if (key.textureMatrix != nullptr) {
        // The float copy is a temporary that lives until the end of this statement, so its pointer
        // is good for the call only.
        SetTextureMatrix(ONK::vTMatrix44<float>(*key.textureMatrix).Data(), &material);
    }
    SetCapping(key.ccid, key.cappingColour, &material);
    SetSectionColor(key.sectionProfileColour, &material);
    SetBones(key.boneTransformationBuffer, key.bonePositionBuffer, key.boneCount, &material);

    setIndex(GetIBLLocalIndexName(), key.iblLocalIndex);
    setIndex(GetIBLCorrectionIndexName(), key.iblCorrectionIndex);
    SetLightMap(key.lightMap, &material);
    // The default of UINT32_MAX becomes -1 here, which still has all 32 bits set.
    SetLightChannels(static_cast<int32_t>(key.lightChannels), &material);
    SetDecalId(static_cast<int32_t>(key.decalId), &material);

    SetClipPlaneIndices(key.clipPlanes.data(), key.clipPlanes.size(), &material);
    SetClipSphereIndices(key.clipSpheres.data(), key.clipSpheres.size(), &material);
    if (m_ClippingVolumes.BindBuffers(material, key.clipVolume)) {
        material.SetParameterInt(GetClipVolumeMatrixIndexName(),
                                 static_cast<int32_t>(key.clipVolumeMatrixIndex));
    }
    SetSectionMaps(key.sectionMap, key.clipVolumeMap, &material);
    SetCurveClipping(static_cast<int32_t>(key.curveClippingIds), &material);
}
