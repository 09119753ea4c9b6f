/*
 * Copies a measured car paint's parameters from the scene material's model to the renderer
 * material under their own names, then turns on the shader options that go with them. Build does
 * the copying, BuildMappings adds the texture mappings from the application, and GetEffect finds
 * the effect to draw with.
 */
#include <Arbor/RurMaterial.h>
#include <Arbor/RurMaterialModel.h>
#include <Kiln/vEffect.h>
#include <Kiln/vMaterial.h>

#include <string>

#include "materials/vMaterialBuilderHelpers.h"
#include "materials/vNEMaterialBuilders.h"
#include "materials/vNEMaterialParameters.h"
#include "textures/vNETexture.h"

namespace {

// Binds texture and sampler under names derived from the parameter's: "flakes" would give
// "flakes_map" and "flakes_map_sampler". Without a texture neither is set.
void ExportTexture(int index, const std::string& name, const RurMaterial& material, vMaterial& target,
                   float lodBias) {
    const IRurTexturePtr texture = vMaterialBuilderHelpers::FindTexture(material, index);
    if (!texture) {
        return;
    }
    target.SetParameterTexture((name + "_map").c_str(), vNETexture_GetResource(texture).Get());
    vMaterialBuilderHelpers::ExportSampler(index, (name + "_map_sampler").c_str(), material, target, lodBias);
}

}  // namespace

void vMaterialXRiteCarPaint2Builder::Build(const RurMaterial* material, vMaterial* target,
                                           const vMaterialBuilderParams* parameters) {
    const RurMaterialModel* const model = material != nullptr ? material->GetMaterialModel() : nullptr;
    if (model == nullptr || target == nullptr) {
        return;
    }
    for (int i = 0; i < static_cast<int>(model->GetParameterCount()); ++i) {
        RurMaterialParameter parameter;
        // One unreadable parameter is skipped, and the rest are still copied.
        if (!vMaterialBuilderHelpers::ReadParameter(*model, i, parameter)) {
            continue;
        }
        const std::string name = parameter.m_Name.ToUtf8();
        // Which slice of the measured table belongs to which pair of angles.
        if (name == "thetaFI_sliceLUT") {
            // This parameter is an array of integers, so it bypasses the general copy and the
            // texture lookup.
            vMaterialBuilderHelpers::CopyParameterInts(i, name.c_str(), *material, *target);
        } else if (vMaterialBuilderHelpers::CopyParameter(i, parameter, *material, *target)) {
            ExportTexture(i, name, *material, *target, parameters->m_TextureLodBias);
        }
    }
    target->EnableOption("XRiteCarPaint2", 1);

    // Starts at zero so that the option stays off if the call below writes nothing.
    int32_t hasClearCoat = 0;
    material->GetParameterValue1i(material->GetParameterIndex("clearcoat_enabled"), hasClearCoat);
    if (hasClearCoat > 0) {
        target->EnableOption("SO_XRITE_CARPAINT2_CLEARCOAT", 1);
    }
}

void vMaterialXRiteCarPaint2Builder::BuildMappings(const RurMaterialApplication* application,
                                                   vMaterial* target) {
    if (application != nullptr && target != nullptr) {
        // The helper gets the option name because each effect has its own for the mapping count.
        vMaterialBuilderHelpers::ExportMappings(*application, *target, "SO_XRITECARPAINT2_MAPPING_COUNT");
    }
}

vEffect* vMaterialXRiteCarPaint2Builder::GetEffect(const RurMaterial* /*material*/) {
    return vMaterialBuilderHelpers::FindEffect("XRiteCarPaint2");
}
