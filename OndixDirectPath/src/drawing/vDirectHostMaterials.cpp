// Materials of draws that are shown with one of the host's.
#include <Arbor/KelGraphicMaterial.h>
#include <Arbor/KelRurRenderingStyleSet.h>
#include <Arbor/KelViewMode.h>
#include <Arbor/RurMaterial.h>
#include <Arbor/RurMaterialApplication.h>
#include <Arbor/RurMaterialHolder.h>
#include <Arbor/RurMaterialModel.h>
#include <Kiln/vMaterial.h>
#include <OndixBase/vZEFXEffect.h>

#include <algorithm>

#include "drawing/vDirectMaterialCache.h"
#include "drawing/vDirectMaterialRules.h"
#include "engine/vNEDefaultResources.h"
#include "materials/vNEMaterialCache.h"
#include "materials/vNEMaterialParameters.h"
#include "materials/vNEMaterialPool.h"
#include "materials/vNESceneMaterials.h"
#include "vPhysicalMaterial.h"
#include "viewdata/vNEViewpointRenderData.h"

namespace {

namespace Rules = vDirectMaterialRules;
using Effect = vNEDefaultResources::Effect;

// Null for a draw without an application, so that callers need just one check.
KelGraphicMaterial* GetGraphicMaterial(const RurMaterialApplication* application) {
    return application != nullptr ? application->GetGraphicMaterial() : nullptr;
}

// Others know surfaces only: markers keep their symbol and the colour of their part.
bool DrawsPoints(const KelGraphicMaterial& material) {
    const int kind = material.GetMatType();
    // A shader qualifies whatever the kind says.
    return material.IsShader() != nullptr ||
           (kind != KelGraphicMaterial::eSceneMaterialHolder && kind != KelGraphicMaterial::ePhysical);
}

bool MayHaveHostMaterial(const vDirectMaterialKey& key, const vNEAppearance& appearance, uint32_t viewMode) {
    // A quick test that spares most of the work for draws without a host material. One source is
    // enough: an application of the draw's own, the default application unless it is a reference
    // plane, the look material, or a custom style. For the look material the materials bit is
    // taken from the given view mode, but the by-element bit from the appearance.
    return key.m_MaterialApplication != nullptr ||
           (appearance.m_DefaultMaterialApplication &&
            (key.m_Flags & vDirectMaterialKey::eReferencePlane) == 0) ||
           ((viewMode & eKelViewMaterials) != 0 && (appearance.m_ViewMode & eKelViewByElement) != 0 &&
            appearance.m_GASLookMaterial) ||
           appearance.m_CustomRenderingStyle;
}

KelShownMaterial ChooseHostMaterial(const vDirectMaterialKey& key, const vNEAppearance& appearance,
                                    uint32_t viewMode, bool isLit) {
    // Null without custom styles. KelShownMaterial then picks among the style, the application and
    // the part's view.
    const KelRurPLMRenderingStyleData* const style =
        appearance.m_CustomRenderingStyle
            ? appearance.m_CustomRenderingStyle->GetRenderingStyle(key.m_RenderingStyle)
            : nullptr;
    return {appearance.GetPartView(), key.m_Kind, key.m_MaterialApplication, style, viewMode, isLit};
}

vNEMaterialKey::Color GetHostColor(const vDirectMaterialKey& key, const vNEAppearance& appearance,
                                   const KelRurColorf& color) {
    // Three sources in rising priority: the alpha of the colour, the transparency of the draw's
    // own material if its properties are active, and the translucent view. A transparency of 0.25
    // gives an alpha of 0.75, which the translucent view replaces in turn. The material asked here
    // is that of the draw's application, even if another one is shown.
    float alpha = color.m_Alpha;
    const KelGraphicMaterial* const own = GetGraphicMaterial(key.m_MaterialApplication);
    if (own != nullptr && own->GetMaterialPropertiesActivation() != 0) {
        alpha = 1.0f - own->GetCoefficient(KelGraphicMaterial::eTransparency);
    }
    if ((appearance.m_ViewMode & eKelViewTranslucent) != 0) {
        // Unlike the other lines, wires become translucent.
        using enum vDirectDrawKind;
        const bool isEdge = key.m_Kind == Edge || key.m_Kind == Grid || key.m_Kind == TransparentEdge;
        alpha = isEdge || Rules::IsBlack(color) ? 1.0f : kKelTranslucentAlpha;
    }
    return {color.m_Red, color.m_Green, color.m_Blue, alpha};
}

// All that doesn't depend on the kind of the host's material.
vNEMaterialKey MakeKey(const vDirectMaterialKey& key, const vNEMaterialKey::Color& color) {
    vNEMaterialKey result;
    result.colour = color;
    result.options = key.m_ShaderOptions;
    // The draw's key only points to floats owned by someone else, so the host key gets a matrix of
    // doubles from the pool instead.
    if (key.m_TextureMatrix != nullptr) {
        result.textureMatrix = vNEMaterialPool::AcquireMatrix(ONK::vTMatrix44<double>(key.m_TextureMatrix));
    }
    result.pointSize = key.m_PointSize;
    result.markerType = static_cast<int32_t>(key.m_MarkerType);
    result.instanceBuffer = key.m_InstanceBuffer;
    result.boneTransformationBuffer = key.m_BoneTransformationBuffer;
    result.bonePositionBuffer = key.m_BonePositionBuffer;
    result.boneCount = key.m_BoneCount;
    result.lightChannels = key.m_LightChannels;
    result.decalId = key.m_DecalId;
    result.curveClippingIds = key.m_CurveClippingIds;
    result.cappingColour = key.m_CappingColor;
    result.ccid = static_cast<int32_t>(key.m_CappingValue);
    result.sectionProfileColour = key.m_SectionProfileColor;
    result.iblLocalIndex = Rules::GetProbeIndex(key.m_IBLLocalIndex);
    result.iblCorrectionIndex = Rules::GetProbeIndex(key.m_IBLCorrectionIndex);
    // Points are keyed without a light map.
    result.lightMap = key.m_Kind == vDirectDrawKind::Point ? nullptr : key.m_LightMap;
    result.clipVolume = key.m_ClipVolume;
    result.clipVolumeFlags = key.m_ClipVolumeUniqueId;
    result.clipVolumeMatrixIndex = key.m_ClipVolumeMatrixIndex;
    // A negative first index means that there are no planes. Otherwise as many are copied as the
    // host key has room for, so the draw's array must be at least that long. The spheres below
    // follow the same rule.
    if (key.m_ClipPlanes[0] >= 0) {
        std::copy_n(key.m_ClipPlanes.begin(), result.clipPlanes.size(), result.clipPlanes.begin());
    }
    if (key.m_ClipSpheres[0] >= 0) {
        std::copy_n(key.m_ClipSpheres.begin(), result.clipSpheres.size(), result.clipSpheres.begin());
    }
    result.variant = key.m_NoPick;
    return result;
}

// The next functions complete the key for one kind of the host's materials each.

vMaterial* GetPhysicalMaterial(vNEMaterialCache& cache, const KelShownMaterial& host, vNEMaterialKey& key) {
    // Either step may yield nothing. The null result then makes the draw fall back to a material
    // of its own.
    const auto* const physical = vPhysicalMaterial::FromInterface(host.m_Graphic->GetPhysicalMaterial());
    const vMaterial* const source = physical != nullptr ? physical->GetMaterial() : nullptr;
    if (source == nullptr) {
        return nullptr;
    }
    key.effect = source->GetEffect();
    // Replaces what the caller chose from the lighting.
    key.useColourFactor = false;
    return cache.GetMaterialForGraphicMaterial(host.m_Graphic, key);
}

vMaterial* GetClassicMaterial(vNEMaterialCache& cache, const KelShownMaterial& host, vNEMaterialKey& key,
                              bool isPoint) {
    // A point needs the point effect even if the host's material is a look.
    if (isPoint) {
        key.effect = vNEDefaultResources::FindEffect(Effect::BasePoint);
    } else {
        key.effect =
            vNEDefaultResources::FindEffect(host.m_IsLook ? Effect::DefaultLook : Effect::BaseShaded);
    }
    // Markers take the colour in any case.
    key.colourSignificant = key.markerType != 0 || host.m_Graphic->GetMaterialPropertiesActivation() != 1;
    return cache.GetMaterialForGraphicMaterial(host.m_Graphic, key);
}

vMaterial* GetSceneMaterial(vNEMaterialCache& cache, const KelShownMaterial& host, vNEMaterialKey& key,
                            bool& isSceneMaterial) {
    // Picks one of the holder's two materials according to the preference set by the caller. From
    // here each missing link, be it material, model or builder, ends in a null effect, which is
    // handled in one place below.
    const RurMaterial* const material = vNESceneMaterials::Choose(
        RurMaterialHolder::GetPerformanceMaterial(host.m_Graphic),
        RurMaterialHolder::GetNonPerformanceMaterial(host.m_Graphic), key.preferAuthoringMaterial);
    RurMaterialModel* const model = material != nullptr ? material->GetMaterialModel() : nullptr;
    RurMaterialBuilder* const builder = model != nullptr ? model->GetMaterialBuilder() : nullptr;
    key.effect = builder != nullptr ? builder->GetEffect(material) : nullptr;
    if (key.effect == nullptr) {
        // The draw keeps its own look: nobody could fill a material of another effect. With a style, all that
        // is left is the colour of its edges, which may be invisible.
        const bool isOfStyle = host.m_Application == nullptr && !host.m_IsLook;
        return isOfStyle ? GetClassicMaterial(cache, host, key, false) : nullptr;
    }
    constexpr uint32_t kEffectType = 3;  // models with an effect of their own
    // The model and the material can't be null here, since the effect was obtained through both.
    // The fallback above returns earlier and so leaves the caller's flag false.
    isSceneMaterial = model->GetLetter()->GetTypeDesc().m_Type == kEffectType;
    key.colourSignificant = vNESceneMaterials::UsesSceneColor(*material);
    // With an application the cache is asked by that application, otherwise by the graphic
    // material, as for a style or a look.
    return host.m_Application != nullptr ? cache.GetMaterial(host.m_Application, key)
                                         : cache.GetMaterialForGraphicMaterial(host.m_Graphic, key);
}

}  // namespace

// Tries to fill the entry with a material made from the host's. If it returns with the entry's
// material empty, SetupMaterial goes on with one of its own. What was written to the key by then,
// the shown material and whether it is opaque, stays and is used for that one.
void vDirectMaterialCache::_SetupHostMaterial(vDirectMaterialEntry& entry, vDirectMaterialKey& key,
                                              const vNEAppearance& appearance,
                                              const vNEViewpointRenderData& renderData, uint32_t viewMode) {
    if (m_MaterialCache == nullptr || !MayHaveHostMaterial(key, appearance, viewMode)) {
        return;
    }
    // SetupMaterial has set this flag before the call.
    const bool isLit = (entry.m_Flags & vDirectMaterialEntry::eLit) != 0;
    const KelShownMaterial host = ChooseHostMaterial(key, appearance, viewMode, isLit);
    // Noted even if null, so that the key always tells which material was chosen.
    key.m_ShownMaterial = host.m_Graphic;
    key.m_ShownApplication = host.m_Application;
    if (host.m_Graphic == nullptr) {
        return;
    }
    const vNEMaterialKey::Color color = GetHostColor(key, appearance, Rules::GetColor(key));
    const vGfxAttrib shown{key.m_Attributes, key.m_Color};
    // The host's material has the last word; it is told whether the colour's alpha differs from 1.
    const bool isTransparent = host.IsTransparent(shown, color[3] != 1.0f);
    // Has to precede the return for points below: their own material takes its alpha from this,
    // and an opaque one is forced to 1.
    key.m_IsOpaque = !isTransparent;
    if (key.m_Kind == vDirectDrawKind::Point && !DrawsPoints(*host.m_Graphic)) {
        return;
    }
    vNEMaterialKey hostKey = MakeKey(key, color);
    hostKey.useColourFactor = isLit;
    hostKey.opacity = host.GetOpacity(shown);

    bool isSceneMaterial = false;
    const int kind = host.m_Graphic->GetMatType();
    // The order of the cases decides: a scene material holder is treated as such before its shader
    // is looked at, and a shader goes before the physical kind. What remains is classic.
    if (kind == KelGraphicMaterial::eSceneMaterialHolder) {
        hostKey.preferAuthoringMaterial = appearance.m_QualityFlag != 0;
        entry.m_Material = GetSceneMaterial(*m_MaterialCache, host, hostKey, isSceneMaterial);
    } else if (const auto shader = vZEFXEffect::GetvMaterial(host.m_Graphic->IsShader())) {
        isSceneMaterial = true;
        hostKey.effect = shader->GetEffect();
        // With an alpha of 0.8 and an opacity of 0.5 the effect gets 0.5.
        hostKey.colour[3] = std::min(hostKey.colour[3], hostKey.opacity);  // it gets no other
        hostKey.useColourFactor = false;
        hostKey.colourSignificant = true;
        entry.m_Material = m_MaterialCache->GetMaterialForGraphicMaterial(host.m_Graphic, hostKey);
    } else if (kind == KelGraphicMaterial::ePhysical) {
        entry.m_Material = GetPhysicalMaterial(*m_MaterialCache, host, hostKey);
    } else {
        entry.m_Material =
            GetClassicMaterial(*m_MaterialCache, host, hostKey, key.m_Kind == vDirectDrawKind::Point);
    }
    if (isSceneMaterial) {
        entry.m_Flags |= vDirectMaterialEntry::eSceneMaterial;
    }
    // Returning before the transparent flag is set is fine for the fallback, which works out its
    // transparency from its own colour.
    if (!entry.m_Material) {
        return;
    }

    if (isTransparent) {
        entry.m_Flags |= vDirectMaterialEntry::eTransparent;
    }
    // A material from the host cache isn't kept in m_Entries, so Refresh doesn't reach it there.
    // Probe and light map are therefore set each time a draw asks for it.
    vNEMaterialParameters::SetLocalProbe(hostKey.iblLocalIndex, renderData, entry.m_Material.Get());
    vNEMaterialParameters::SetLightMap(key.m_LightMap, entry.m_Material.Get());
}
