/*
 * Fills a renderer material from a host material that brings its own shader effect, and finds that
 * effect. Build first lets the builder of the inherited engine effect write its values, then sets
 * the active technique and copies the model's own parameters, so an own parameter replaces an
 * inherited value of the same name. The inherited effect is looked up again on each call instead
 * of being stored, so Build and BuildMappings don't depend on each other's state. GetEffect takes
 * the effect from the shader itself, whatever that inherits.
 */
#include <Arbor/KelIShader.h>
#include <Arbor/RurMaterial.h>
#include <Arbor/RurMaterialApplication.h>
#include <Arbor/RurMaterialModel.h>
#include <Kiln/vEffect.h>
#include <Kiln/vMaterial.h>
#include <OndixBase/vZEFXEffect.h>
#include <Spindle/KelString.h>
#include <Trowel/KelChecks.h>

#include <string>

#include "materials/vMaterialBuilderHelpers.h"
#include "materials/vNEMaterialBuilders.h"
#include "materials/vNEMaterialParameters.h"
#include "textures/vNETexture.h"

namespace {

// Overriding effects are written against this release of the TaviPBR model.
constexpr uint32_t kTaviPBRRelease = 4210;

// Selects the builder that runs ahead of the own parameters. None and Unfilled lead to the same
// steps: no base builder is called.
enum class Base {
    None,      // no shader, or one that inherits nothing
    Unfilled,  // takes nothing from scene materials
    BaseShaded,
    TaviPBR
};

// The engine's effect that the model's own one inherits. One without a way to fill it is reported.
Base FindBase(const RurMaterialModel& model) {
    KelIShader* const shader = model.GetShader();
    KelString name;
    // Any result but 0 counts as inheriting nothing, and the name is then not looked at.
    if (shader == nullptr || shader->GetInheritedEffectName(name) != 0) {
        return Base::None;
    }
    if (name == "TaviPBR") {
        return Base::TaviPBR;
    }
    if (name == "BaseShaded") {
        return Base::BaseShaded;
    }
    // GASLook0 passes silently. Other names are reported but end as Unfilled too, so their own
    // parameters still get exported.
    if (name != "GASLook0") {
        CheckFailure__("Unsupported PZEFX1-inherited effect");
    }
    return Base::Unfilled;
}

void ExportTexture(int index, const char* name, const RurMaterial& material, vMaterial& target,
                   float lodBias) {
    // An empty performance texture counts: it takes the texture away.
    IRurTexturePtr texture;
    if (FAILED(material.GetParameterPerformanceTexture(index, texture))) {
        material.GetParameterTexture(index, texture);
    }
    if (texture) {
        target.SetParameterTexture(name, vNETexture_GetResource(texture).Get());
        vMaterialBuilderHelpers::ExportSampler(index, name, material, target, lodBias);
    }
}

// Sorts out what CopyParameter doesn't cover. Sixteen floats go out as a matrix, sixteen integers
// are reported and not written, and a colour of four components takes the last branch.
void ExportParameter(int index, const RurMaterialParameter& parameter, const RurMaterial& material,
                     vMaterial& target, float lodBias) {
    constexpr uint32_t matrixSize = 16;
    const std::string name = parameter.m_Name.ToUtf8();
    // The kind shares its field with flags such as eMultiplyAdd, so the comparisons below need the
    // masked value.
    const uint32_t kind = parameter.m_Kind & RurMaterialParameter::eKindMask;
    const bool isMatrix = parameter.m_ComponentCount == matrixSize;
    if (kind == RurMaterialParameter::eTexture) {
        ExportTexture(index, name.c_str(), material, target, lodBias);
    } else if (isMatrix && (kind == RurMaterialParameter::eFloat || kind == RurMaterialParameter::eColor)) {
        vMaterialBuilderHelpers::CopyParameterMatrix(index, name.c_str(), material, target);
    } else if (isMatrix && kind == RurMaterialParameter::eInteger) {
        CheckFailure__("Unsupported combination of parameter type and size");
    } else {
        vMaterialBuilderHelpers::CopyParameter(index, parameter, material, target);
    }
}

}  // namespace

// A missing material, model or target ends the call silently. The parameters are dereferenced
// without a check and must not be null.
void vMaterialShaderOverrideBuilder::Build(const RurMaterial* material, vMaterial* target,
                                           const vMaterialBuilderParams* parameters) {
    const RurMaterialModel* const model = material != nullptr ? material->GetMaterialModel() : nullptr;
    if (model == nullptr || target == nullptr) {
        return;
    }
    const Base base = FindBase(*model);
    if (base == Base::TaviPBR) {
        // The fixed release also picks the shader's version option: 4210 makes this builder enable
        // SO_TAVIPBR_ver19x.
        vMaterialTaviPBRBuilder(kTaviPBRRelease).Build(material, target, parameters);
    } else if (base == Base::BaseShaded) {
        vMaterialBasicBuilder().Build(material, target, parameters);
    }

    KelUnicodeString technique;
    // Without an active technique the target keeps the one it has.
    if (SUCCEEDED(material->GetActiveTechnique(technique))) {
        target->SetTechnique(technique.ToUtf8().c_str());
    }

    // The first parameter stands for the effect itself.
    for (int i = 1; i < static_cast<int>(model->GetParameterCount()); ++i) {
        RurMaterialParameter parameter;
        if (vMaterialBuilderHelpers::ReadParameter(*model, i, parameter) &&
            !vMaterialBuilderHelpers::IsIdentifier(parameter)) {
            ExportParameter(i, parameter, *material, *target, parameters->m_TextureLodBias);
        }
    }
}

// Only materials that inherit TaviPBR get mappings here; for the others the target is left
// untouched. Unlike in Build, a missing material or model is reported.
void vMaterialShaderOverrideBuilder::BuildMappings(const RurMaterialApplication* application,
                                                   vMaterial* target) {
    if (application == nullptr || target == nullptr) {
        return;
    }
    const RurMaterial* const material = application->GetPerformanceMaterial();
    if (material == nullptr) {
        Check_Pointer_Failed__("pRurMat");
        return;
    }
    const RurMaterialModel* const model = material->GetMaterialModel();
    if (model == nullptr) {
        Check_Pointer_Failed__("pModel");
        return;
    }
    if (FindBase(*model) == Base::TaviPBR) {
        vMaterialTaviPBRBuilder(kTaviPBRRelease).BuildMappings(application, target);
    }
}

vEffect* vMaterialShaderOverrideBuilder::GetEffect(const RurMaterial* material) {
    constexpr int engineImplementation = 3;
    const RurMaterialModel* const model = material != nullptr ? material->GetMaterialModel() : nullptr;
    KelIShader* const shader = model != nullptr ? model->GetShader() : nullptr;
    // The cast below depends on this check: only a shader with implementation 3 is taken for a
    // vZEFXEffect.
    if (shader == nullptr || shader->GetImplementation() != engineImplementation) {
        return nullptr;
    }
    // The smart pointer holds the shader's material while its effect is being asked for.
    const ONK::vSmartPtr<vMaterial> own = static_cast<vZEFXEffect*>(shader)->GetvMaterial();
    return own ? own->GetEffect() : nullptr;
}
