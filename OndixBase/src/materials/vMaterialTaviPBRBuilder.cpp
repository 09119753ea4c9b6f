/*
 * Fills the renderer's TaviPBR material from a host material. Build enables the features that the
 * material uses, then writes defaults, the model's parameters with their textures and modifiers,
 * and at last the geometry's colour; later steps overwrite earlier ones where names coincide. The
 * builder's release decides how some parameters are read and which shader version is chosen.
 * BuildMappings adds the texture mappings of one application, independently of Build.
 */
#include <Arbor/RurMaterial.h>
#include <Arbor/RurMaterialApplication.h>
#include <Arbor/RurMaterialModel.h>
#include <Arbor/RurMaterialStrings.h>
#include <Kiln/vEffect.h>
#include <Kiln/vMaterial.h>
#include <Kiln/vTextureResource.h>
#include <Trowel/KelChecks.h>

#include <algorithm>
#include <string>
#include <vector>

#include "materials/vMaterialBuilderHelpers.h"
#include "materials/vNEMaterialBuilders.h"
#include "materials/vNEMaterialParameters.h"
#include "materials/vSubsurfaceTables.h"
#include "textures/vNETexture.h"
#include "vNESettings.h"

namespace {

// Releases of the material model from which on it means something else.
constexpr uint32_t kFirstRelease = 4210;
// Compared for equality in EnableFeatures, together with the first release, and not as the end of
// a range.
constexpr uint32_t kSheenAsNumberRelease = 4230;  // the last one
constexpr uint32_t kVersion22Release = 4240;

// Only the two exact releases have versions of their own; every other number, 4230 for example,
// gets ver21x.
const char* GetVersionOption(uint32_t release) {
    switch (release) {
        case kFirstRelease:
            return "SO_TAVIPBR_ver19x";
        case kVersion22Release:
            return "SO_TAVIPBR_ver22x";
        default:
            return "SO_TAVIPBR_ver21x";
    }
}

// False when the host can't deliver the value; callers must then not rely on the array.
bool ReadFloat3(const RurMaterial& material, const char* name, float (&value)[3]) {
    return SUCCEEDED(
        material.GetParameterValue3f(material.GetParameterIndex(name), value[0], value[1], value[2]));
}

void _EnableOptionIfPositiveOrTextured(const RurMaterial& material, const char* name, const char* option,
                                       vMaterial& target) {
    // An index of -1 means that the model has no such parameter, so the feature stays off.
    const int index = material.GetParameterIndex(name);
    if (index == -1) {
        return;
    }
    float value = 0;
    IRurTexturePtr texture;
    // The results may be ignored, because 0 and an empty texture are the start values and enable
    // nothing.
    material.GetParameterValue1f(index, value);
    material.GetParameterTexture(index, texture);
    // Either is enough: a clearcoat of 0 with a texture still needs the feature, since the texture
    // can supply the amount.
    if (value > 0 || texture) {
        target.EnableOption(option, 1);
    }
}

bool HasSheen(const RurMaterial& material) {
    float color[3] = {};
    // One positive component suffices, so 0, 0, 0.2 counts as sheen and black goes on to the
    // texture test.
    if (ReadFloat3(material, g_sheenColor, color) && std::ranges::max(color) > 0) {
        return true;
    }
    // A parameter that can have a texture counts, even while it has none.
    IRurTexturePtr texture;
    // Success of the call decides here, not whether the pointer is filled.
    return SUCCEEDED(material.GetParameterTexture(material.GetParameterIndex(g_sheenColor), texture));
}

void EnableFeatures(uint32_t release, const RurMaterial& material, vMaterial& target) {
    target.EnableOption(GetVersionOption(release), 1);

    // These two releases have the sheen as a single number, the others as a colour.
    if (release == kFirstRelease || release == kSheenAsNumberRelease) {
        _EnableOptionIfPositiveOrTextured(material, g_sheen, "SO_TAVIPBR_SHEEN", target);
    } else if (HasSheen(material)) {
        target.EnableOption("SO_TAVIPBR_SHEEN", 1);
    }
    _EnableOptionIfPositiveOrTextured(material, g_flakeCoverage, "SO_TAVIPBR_FLAKES", target);
    _EnableOptionIfPositiveOrTextured(material, g_clearcoat, "SO_TAVIPBR_CLEARCOAT", target);
    // Translucency is not looked at for the first release.
    if (release > kFirstRelease) {
        _EnableOptionIfPositiveOrTextured(material, g_translucency, "SO_TAVIPBR_TRANSLUCENCY", target);
    }

    float subsurfaceColor[3] = {};
    // The tables are set up only for a colour that isn't black, which spares other materials that
    // work.
    if (ReadFloat3(material, g_subsurfaceColor, subsurfaceColor) && std::ranges::max(subsurfaceColor) > 0) {
        target.EnableOption("SO_TAVIPBR_SUBSURFACE", 1);
        vSubsurfaceTables::_SetupSubsurface(&material, &target);
    }

    // Stays 0, and the option off, if the material has no such switch.
    int32_t cutsByAlbedo = 0;
    material.GetParameterValue1i(material.GetParameterIndex(g_UseAlphaDiffuseChannel), cutsByAlbedo);
    if (cutsByAlbedo != 0) {
        target.EnableOption("SO_TAVIPBR_CUTOUT_FROM_ALBEDO_ALPHA", 1);
    }
}

// Both values go out under fixed names, and neither is written when the host has none.
void ExportAttenuation(const RurMaterial& material, vMaterial& target) {
    vMaterialBuilderHelpers::CopyParameterFloat(material.GetParameterIndex(g_attenuationDistance),
                                                "attenuationDistance", material, target);
    vMaterialBuilderHelpers::CopyParameterFloat3(material.GetParameterIndex(g_attenuationColor),
                                                 "attenuationColor", material, target);
}

// Folds the material's overall alpha into the multiplier of the cutout opacity: 0.8 with a
// coefficient of 0.5 gives 0.4. Both factors start at 1, and failures are reported without ending
// the export.
void ExportCutoutMultiplier(const RurMaterial& material, vMaterial& target) {
    float alphaCoefficient = 1;
    if (FAILED(
            material.GetParameterValue1f(material.GetParameterIndex("AlphaCoefficient"), alphaCoefficient))) {
        Check_TRUE_Failed__(
            "SUCCEEDED(ipMat->GetParameterValue1f(alphaCoefficientIndex, alphaCoefficientValue))");
    }
    float multiplier = 1;
    float addend = 0;
    if (FAILED(material.GetParameterMADModifier1f(material.GetParameterIndex(g_cutoutOpacity), multiplier,
                                                  addend))) {
        Check_TRUE_Failed__(
            "SUCCEEDED(ipMat->GetParameterMADModifier1f(cutoutOpacityIndex, cutoutOpacity_m, "
            "cutoutOpacity_a))");
    }
    target.SetParameterFloat("cutoutOpacity_m", multiplier * alphaCoefficient);
}

// Writes value * m + a as two parameters ending in "_m" and "_a". Parameters without modifiers are
// skipped silently, and so are counts other than 1 and 3.
void ExportMultiplyAdd(int index, const std::string& name, uint32_t componentCount,
                       const RurMaterial& material, vMaterial& target) {
    bool supported = false;
    if (FAILED(material.IsMADSupported(index, supported)) || !supported) {
        return;
    }
    const std::string multiplierName = name + "_m";
    const std::string addendName = name + "_a";
    float m[3] = {};
    float a[3] = {};
    // The count is tested first, so the host is asked only in the form that fits the parameter.
    if (componentCount == 1 && SUCCEEDED(material.GetParameterMADModifier1f(index, m[0], a[0]))) {
        target.SetParameterFloat(multiplierName.c_str(), m[0]);
        target.SetParameterFloat(addendName.c_str(), a[0]);
    } else if (componentCount == 3 &&
               SUCCEEDED(material.GetParameterMADModifier3f(index, m[0], m[1], m[2], a[0], a[1], a[2]))) {
        target.SetParameterFloat3(multiplierName.c_str(), m);
        target.SetParameterFloat3(addendName.c_str(), a);
    }
}

// Every name derives from the parameter's. For "albedo" these are "albedo_map",
// "albedo_map_sampler" and "albedo_uv_transform", with the options "TaviPBR_albedo_uv_transform"
// and "TaviPBR_albedo_textured". Without a texture nothing is written or enabled.
void ExportTexture(int index, const std::string& name, const RurMaterial& material, vMaterial& target,
                   float lodBias) {
    const IRurTexturePtr texture = vMaterialBuilderHelpers::FindTexture(material, index);
    if (!texture) {
        return;
    }
    target.SetParameterTexture((name + "_map").c_str(), vNETexture_GetResource(texture).Get());

    const auto sampler = vMaterialBuilderHelpers::ExportSampler(index, (name + "_map_sampler").c_str(),
                                                                material, target, lodBias);
    // The sampler can be absent, so it is tested before its transformation is used. An identity
    // needs neither the option nor the matrix.
    if (sampler && !sampler->GetTransform().IsIdentity()) {
        const std::string transformName = name + "_uv_transform";
        target.EnableOption(("TaviPBR_" + transformName).c_str(), 1);
        target.SetParameterMatrix(transformName.c_str(),
                                  vMaterialBuilderHelpers::ConvertUVMatrix(sampler->GetTransform()).data());
    }
    target.EnableOption(("TaviPBR_" + name + "_textured").c_str(), 1);
    // Shared by all textures; enabling it again for the next one gives the same state.
    target.EnableOption("NeedUVs", 1);
}

void ExportParameters(const RurMaterial& material, vMaterial& target, float lodBias) {
    const RurMaterialModel& model = *material.GetMaterialModel();
    for (int i = 0; i < static_cast<int>(model.GetParameterCount()); ++i) {
        RurMaterialParameter parameter;
        // The order matters: ReadParameter fills the description that the next two calls use. If
        // CopyParameter doesn't know the kind, the modifiers and the texture are left out too.
        if (!vMaterialBuilderHelpers::ReadParameter(model, i, parameter) ||
            vMaterialBuilderHelpers::IsIdentifier(parameter) ||
            !vMaterialBuilderHelpers::CopyParameter(i, parameter, material, target)) {
            continue;
        }
        const std::string name = parameter.m_Name.ToUtf8();
        ExportMultiplyAdd(i, name, parameter.m_ComponentCount, material, target);
        ExportTexture(i, name, material, target, lodBias);
    }
}

// Materials can take their colour from the geometry that they are on.
void ExportGeometryColor(const RurMaterial& material, const vMaterialBuilderParams& parameters,
                         vMaterial& target) {
    int32_t usesGeometryColor = 0;
    // A model without this parameter leaves the 0, and the material keeps its own colour.
    material.GetParameterValue1i(material.GetParameterIndex("UseGASColor"), usesGeometryColor);
    if (usesGeometryColor == 0) {
        return;
    }
    const KelRurColorf& color = parameters.m_Color;
    const float factor = parameters.m_ColorFactor;
    // The factor brightens or darkens the colour only. A green of 0.4 with a factor of 0.5 arrives
    // as 0.2, while the alpha is passed on as it is.
    target.SetParameterFloat3(g_albedo, color.m_Red * factor, color.m_Green * factor, color.m_Blue * factor);
    target.SetParameterFloat(g_cutoutOpacity, color.m_Alpha);
}

}  // namespace

// Returns silently when the material, its model or the target is missing. The parameters are not
// checked and must be valid.
void vMaterialTaviPBRBuilder::Build(const RurMaterial* material, vMaterial* target,
                                    const vMaterialBuilderParams* parameters) {
    if (material == nullptr || material->GetMaterialModel() == nullptr || target == nullptr) {
        return;
    }
    EnableFeatures(m_Release, *material, *target);
    // The model's own parameters come later, because they win over what has been written under their names.
    ExportAttenuation(*material, *target);
    ExportCutoutMultiplier(*material, *target);
    ExportParameters(*material, *target, parameters->m_TextureLodBias);
    // Has to stay behind ExportParameters, which may write the albedo and the cutout opacity under
    // the same names.
    ExportGeometryColor(*material, *parameters, *target);
    target->EnableOption("TaviPBR", 1);

    // Looked up once, at the first build, and then kept for the life of the process. A later
    // change of the setting has no effect.
    static const bool smoothsHighlights = vNESettings::IsPresent("TaviPbrEnableSpecularAA");
    if (smoothsHighlights) {
        target->EnableOption("SO_TAVIPBR_SPECULAR_AA", 1);
    }
}

void vMaterialTaviPBRBuilder::BuildMappings(const RurMaterialApplication* application, vMaterial* target) {
    if (application == nullptr || target == nullptr) {
        return;
    }
    // The count sizes the array below, so the mappings have to be exported first.
    const uint32_t count =
        vMaterialBuilderHelpers::ExportMappings(*application, *target, "SO_TAVIPBR_MAPPING_COUNT");
    // The shader looks it up per mapping, though the application has only one.
    const std::vector<int32_t> semantics(count, static_cast<int32_t>(application->m_UVTransformSemantic));
    // One entry per mapping, all alike: three mappings get the application's semantic three times.
    target->SetParameterIntv("uvtrf_semantic", semantics.data(), count);
}

// The effect is the same for every material, so the argument goes unused.
vEffect* vMaterialTaviPBRBuilder::GetEffect(const RurMaterial* /*material*/) {
    return vMaterialBuilderHelpers::FindEffect("TaviPBR");
}
