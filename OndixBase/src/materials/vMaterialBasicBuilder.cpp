/*
 * Fills a renderer material with the colours, the opacity and the one texture of a host material,
 * to be drawn with the shared base effect. Build writes the colours first and the texture after
 * them; both steps read the host's parameters by name and write shader parameters and options on
 * the target. A number that can't be read is reported and doesn't stop the build. The texture is
 * optional: UseTexture is switched off at the start and turned on only once a resource and a
 * sampler description are there.
 */
#include <Arbor/RurMaterial.h>
#include <Arbor/RurMaterialModel.h>
#include <Kiln/vEffect.h>
#include <Kiln/vMaterial.h>
#include <Kiln/vTextureResource.h>
#include <OndixBase/vNETextureManager.h>
#include <Trowel/KelChecks.h>

#include <algorithm>
#include <array>

#include "engine/vNEDefaultResources.h"
#include "materials/vMaterialBuilderHelpers.h"
#include "materials/vNEMaterialBuilders.h"
#include "materials/vNEMaterialParameters.h"
#include "textures/vNETexture.h"
#include "vMaterialSamplers.h"
#include "views/vNEWindow.h"

namespace {

// Reads by parameter name. A value that can't be read is reported as the given expression and replaced.

int32_t ReadInt(const RurMaterial& material, const char* name, const char* expression) {
    int32_t value = 0;
    if (FAILED(material.GetParameterValue1i(material.GetParameterIndex(name), value))) {
        Check_TRUE_Failed__(expression);
    }
    return value;
}

// The parameter value doubles as the fallback: the host writes over it, and whatever it holds
// after a failed read is returned.
float ReadFloat(const RurMaterial& material, const char* name, float value, const char* expression) {
    if (FAILED(material.GetParameterValue1f(material.GetParameterIndex(name), value))) {
        Check_TRUE_Failed__(expression);
    }
    return value;
}

// A colour times its coefficient.
std::array<float, 3> ReadColor(const RurMaterial& material, const char* colorName,
                               const char* colorExpression, const char* factorName,
                               const char* factorExpression) {
    std::array<float, 3> c = {};
    if (FAILED(material.GetParameterValue3f(material.GetParameterIndex(colorName), c[0], c[1], c[2]))) {
        Check_TRUE_Failed__(colorExpression);
    }
    // The factor falls back to 1, so a colour without its coefficient keeps its full strength. A
    // colour of (0.5, 1, 0) with a coefficient of 0.5 gives (0.25, 0.5, 0).
    const float factor = ReadFloat(material, factorName, 1.0f, factorExpression);
    return {c[0] * factor, c[1] * factor, c[2] * factor};
}

// Specular colour, shininess and opacity come from the material in either case; UseGASColor
// decides whether ambient and diffuse come from the material or from the builder's parameters.
void ExportColors(const RurMaterial& material, const vMaterialBuilderParams& parameters, vMaterial& target) {
    const bool usesGeometryColor =
        ReadInt(material, "UseGASColor", "SUCCEEDED(ipMat->GetParameterValue1i(i_UseGasColor, useGasColor))");

    const auto specular =
        ReadColor(material, "SpecularColor",
                  "SUCCEEDED(ipMat->GetParameterValue3f(i_SpecularColor, val.x, val.y, val.z))",
                  "SpecularCoeff", "SUCCEEDED(ipMat->GetParameterValue1f(i_SpecularCoeff, fVal))");
    target.SetParameterFloat4("u_SpecularColor", specular[0], specular[1], specular[2], 0.0f);
    target.SetParameterFloat("u_Shininess",
                             ReadFloat(material, "ShininessCoeff", 0.0f,
                                       "SUCCEEDED(ipMat->GetParameterValue1f(i_ShininessCoeff, fVal))"));

    const float transparency =
        ReadFloat(material, "TransparencyCoeff", 0.0f,
                  "SUCCEEDED(ipMat->GetParameterValue1f(i_TransparencyCoeff, transparence))");
    const float alphaCoefficient =
        ReadFloat(material, "AlphaCoefficient", 1.0f,
                  "SUCCEEDED(ipMat->GetParameterValue1f(i_AlphaCoeff, alphaCoeff))");
    // Three opacities multiply: a transparency of 0.25, an alpha coefficient of 0.8 and an opacity
    // factor of 0.5 give 0.75 * 0.8 * 0.5 = 0.3. The fallbacks, 0 for the transparency and 1 for
    // the coefficient, leave the other terms unchanged.
    const float alpha = (1.0f - transparency) * alphaCoefficient * parameters.m_OpacityFactor;
    target.SetParameterFloat("u_Transparence", alpha);

    // Written in both cases, so a target that is built again doesn't keep the factor of an earlier
    // build.
    vNEMaterialParameters::SetVertexColorFactor(usesGeometryColor ? parameters.m_ColorFactor : 1, &target);
    if (usesGeometryColor) {
        const KelRurColorf& color = parameters.m_Color;
        const float factor = parameters.m_ColorFactor;
        for (const char* name : {"u_AmbientColor", "u_DiffuseColor"}) {
            // One colour serves as both ambient and diffuse. The factor scales red, green and blue
            // but not alpha, which is the given colour's own; in this branch the opacity computed
            // above reaches the target only as u_Transparence.
            target.SetParameterFloat4(name, color.m_Red * factor, color.m_Green * factor,
                                      color.m_Blue * factor, color.m_Alpha);
        }
        return;
    }
    const auto ambient =
        ReadColor(material, "AmbientColor",
                  "SUCCEEDED(ipMat->GetParameterValue3f(i_AmbientColor, val.x, val.y, val.z))",
                  "AmbientCoeff", "SUCCEEDED(ipMat->GetParameterValue1f(i_AmbientCoeff, fVal))");
    // Here the computed opacity goes into the fourth component as well as into u_Transparence.
    target.SetParameterFloat4("u_AmbientColor", ambient[0], ambient[1], ambient[2], alpha);
    const auto diffuse =
        ReadColor(material, "DiffuseColor",
                  "SUCCEEDED(ipMat->GetParameterValue3f(i_DiffuseColor, val.x, val.y, val.z))",
                  "DiffuseCoeff", "SUCCEEDED(ipMat->GetParameterValue1f(i_DiffuseCoeff, fVal))");
    target.SetParameterFloat4("u_DiffuseColor", diffuse[0], diffuse[1], diffuse[2], alpha);
}

// The host's numbers go to the renderer as they are.
handletd<vSampler> GetSampler(const RurMaterialTextureSampler& sampler) {
    auto* const textures = vNETextureManager::GetInstance();
    if (textures == nullptr) {
        // Without a texture manager the handle is empty, and ExportTexture passes it on all the
        // same.
        return {};
    }
    // The defaults stay in force for whatever the host's sampler doesn't describe.
    vSampler::Desc desc = vMaterialSamplers::MakeDefault();
    std::ranges::copy(sampler._border, desc.BorderColor.begin());
    // The casts keep the number, so they rest on both enumerations counting their modes alike. If
    // either side is renumbered, a translation is needed here.
    desc.WrapU = static_cast<vWrapMode::Type>(sampler._u);
    desc.WrapV = static_cast<vWrapMode::Type>(sampler._v);
    desc.WrapW = static_cast<vWrapMode::Type>(sampler._w);
    desc.MagFilter = static_cast<vFilter::Type>(sampler._mag);
    desc.MinFilter = static_cast<vFilter::Type>(sampler._min);
    desc.MipFilter = static_cast<vFilter::Type>(sampler._mip);
    return textures->GetSampler(desc);
}

// How the shader mixes the texture with the lit colour.
uint16_t GetTextureFunction(int32_t hostFunction, IRurTextureFormat::Type format) {
    // The result ends up both as a shader integer and as an option value. Host numbers 1 and 3
    // pass through, unknown ones give 0, and 2 splits by format: eRGB8 gives 4, while a format
    // outside the list stays 2.
    switch (hostFunction) {
        case 1:
        case 3:
            return static_cast<uint16_t>(hostFunction);
        case 2: {
            // Formats without alpha have a function of their own.
            constexpr IRurTextureFormat::Type opaqueFormats[] = {
                IRurTextureFormat::eR8, IRurTextureFormat::eRGB8, IRurTextureFormat::eBGR8,
                IRurTextureFormat::eDXT1, IRurTextureFormat::eRGB32F};
            return std::ranges::find(opaqueFormats, format) != std::end(opaqueFormats) ? 4 : 2;
        }
        default:
            return 0;
    }
}

void ExportPlane(const RurMaterial& material, const char* hostName, const char* expression, const char* name,
                 vMaterial& target) {
    float plane[4] = {};
    if (FAILED(material.GetParameterValue4f(material.GetParameterIndex(hostName), plane[0], plane[1],
                                            plane[2], plane[3]))) {
        Check_TRUE_Failed__(expression);
    }
    // Set even after a failed read, so the target doesn't keep the plane of an earlier build.
    target.SetParameterFloat4(name, plane);
}

void ExportProjection(const RurMaterial& material, vMaterial& target) {
    constexpr int32_t lastPlanar = 2;
    constexpr int32_t special = 3;
    int32_t projection = ReadInt(material, "TextureMapping",
                                 "SUCCEEDED(ipMat->GetParameterValue1i(i_TextureMapping, texMapping))");
    // Modes out of range count as 0: both -1 and 4 end up there. This also keeps the cast to
    // uint16_t below from changing the number.
    if (projection < 0 || projection > special) {
        projection = 0;
    }
    // Takes back the UseTexture that ExportTexture has just switched on, which is why that
    // function calls this one last. The projection parameter and option are left as they were.
    if (projection == special && vNEWindow::IsMultipipeVirtualWindowActive()) {
        target.DisableOption("UseTexture");
        return;
    }
    target.SetParameterInt("u_MaterialTextureProjection", projection);
    target.EnableOption("VolMaterial_TextureProjection", static_cast<uint16_t>(projection));
    // Only modes 1 and 2 get planes; for 0 and 3 the plane parameters of the target aren't
    // touched.
    if (projection >= 1 && projection <= lastPlanar) {
        ExportPlane(material, "ProjectionPlaneS",
                    "SUCCEEDED(ipMat->GetParameterValue4f(i_TextureProjectionPlaneS, plane.x, plane.y, "
                    "plane.z, plane.w))",
                    "u_MaterialTextureProjPlaneS", target);
        ExportPlane(material, "ProjectionPlaneT",
                    "SUCCEEDED(ipMat->GetParameterValue4f(i_TextureProjectionPlaneT, plane.x, plane.y, "
                    "plane.z, plane.w))",
                    "u_MaterialTextureProjPlaneT", target);
    }
}

void ExportTexture(const RurMaterial& material, vMaterial& target) {
    // Off first, so that the early return below leaves the material untextured even if the target
    // had a texture from an earlier build.
    target.DisableOption("UseTexture");
    const int index = material.GetParameterIndex("Texture");
    const IRurTexturePtr texture = vMaterialBuilderHelpers::FindTexture(material, index);
    const ONK::vSmartPtr<vTextureResource> resource = vNETexture_GetResource(texture);
    RurMaterialTextureSampler sampler;
    if (!resource || FAILED(material.GetParameterSampler(index, sampler))) {
        return;
    }
    uint32_t size[3] = {};
    texture->GetSize(size);
    // An image one pixel high gets the option value 2 instead of 1: 256 x 1 counts as a line, 256
    // x 256 and 1 x 256 do not.
    const bool isLine = size[0] > 0 && size[1] == 1;
    target.SetParameterTexture("diffuseTexture", resource.Get());
    target.EnableOption("UseTexture", isLine ? 2 : 1);
    target.SetParameterSampler("diffuseSampler", GetSampler(sampler));

    const uint16_t function = GetTextureFunction(
        ReadInt(material, "TextureFunction",
                "SUCCEEDED(ipMat->GetParameterValue1i(i_TextureFunction, textureFunction))"),
        texture->GetFormat());
    target.SetParameterInt("u_MaterialTextureFunction", function);
    target.EnableOption("VolMaterial_TextureFunction", function);
    ExportProjection(material, target);
}

}  // namespace

void vMaterialBasicBuilder::Build(const RurMaterial* material, vMaterial* target,
                                  const vMaterialBuilderParams* parameters) {
    // Without a material, its model or a target nothing is written, so a target keeps what it had.
    if (material == nullptr || material->GetMaterialModel() == nullptr || target == nullptr) {
        return;
    }
    ExportColors(*material, *parameters, *target);
    ExportTexture(*material, *target);
}

// This builder writes no mapping parameters, so the application has no influence on the target
// here.
void vMaterialBasicBuilder::BuildMappings(const RurMaterialApplication* /*application*/,
                                          vMaterial* /*target*/) {}

// One effect serves all materials of this builder; what sets them apart are the parameters and
// options written by Build.
vEffect* vMaterialBasicBuilder::GetEffect(const RurMaterial* /*material*/) {
    return vNEDefaultResources::FindEffect(vNEDefaultResources::Effect::BaseShaded);
}
