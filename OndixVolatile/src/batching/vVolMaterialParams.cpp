/*
 * Writes the values of a draw's record into a renderer material, partly through
 * vNEMaterialParameters and partly by shader parameter name. The material cache calls Apply on a
 * material it has just taken from the pool, after setting technique and options, so whatever is
 * done to the options here has to build on those. The templates hold what several records share
 * and rely only on equal field names. A null material is left alone.
 */
#include "batching/vVolMaterialParams.h"

#include <Kiln/vMaterial.h>
#include <Kiln/vRenderMatrix.h>
#include <OndixBase/vNETextureManager.h>

#include <algorithm>

#include "materials/vNEMaterialParameters.h"

namespace {

KelRurColorf ToColor(const vVolColor& color) {
    return {color[0], color[1], color[2], color[3]};
}

// What the records of all looks in space have.
template <class Params>
void ApplyClipping(const Params& params, vMaterial& material) {
    // The whole array goes along with its size, six, even when the list in it ends earlier.
    vNEMaterialParameters::SetClipPlaneIndices(params.m_ClipPlanes.data(), params.m_ClipPlanes.size(),
                                               &material);
    vNEMaterialParameters::SetClipSphereIndices(params.m_ClipSpheres.data(), params.m_ClipSpheres.size(),
                                                &material);
    vNEMaterialParameters::SetSectionMaps(params.m_SectionMap, params.m_ClipVolumeMap, &material);
}

template <class Params>
void ApplyLightsAndBones(const Params& params, vMaterial& material) {
    // Needs fields that only the geometry and textured records have; the others carry no light map
    // or bones.
    vNEMaterialParameters::SetLightMap(params.m_LightMap, &material);
    vNEMaterialParameters::SetLightChannels(params.m_LightChannels, &material);
    vNEMaterialParameters::SetBones(params.m_BoneTransformationBuffer, params.m_BonePositionBuffer,
                                    params.m_BoneCount, &material);
}

template <class Params>
void ApplyAtlas(const Params& params, vMaterial& material) {
    material.SetParameterTexture("atlasTexture", params.m_Atlas);
    // All five text records come through here, so u_Color has the same source in each.
    material.SetParameterFloat4("u_Color", params.m_Color.data());
}

}  // namespace

void vVolGeometryMaterialParams::Apply(vMaterial* material) const {
    if (!material) {
        return;
    }
    vNEMaterialParameters::SetLegacyPhong(ToColor(m_Color), m_Specular, m_Shininess, material);
    vNEMaterialParameters::SetVertexColorFactor(m_VertexColorFactor, material);
    ApplyClipping(*this, *material);
    ApplyLightsAndBones(*this, *material);
    vNEMaterialParameters::SetCurveClipping(m_CurveClippingIds, material);
    vNEMaterialParameters::SetCapping(m_CCID, m_CappingColor, material);
    vNEMaterialParameters::SetSectionColor(m_SectionProfileColor, material);
    // Only zero or not matters here; the value itself isn't passed on. The option comes on top of
    // those the cache has set before.
    if (m_GlobalColor != 0) {
        material->EnableOption("GlobalGASColor", 1);
    }
}

void vVolTexturedMaterialParams::Apply(vMaterial* material) const {
    // Without a graphic material nothing is written, and the material keeps just the technique and
    // options from the cache.
    if (!material || !m_GraphicMaterial) {
        return;
    }
    // The host's material starts with options of its own.
    const vShaderOptions::Options options = material->GetOptions();
    vNEMaterialParameters::SetFromGraphicMaterial(m_GraphicMaterial, ToColor(m_Color), m_OpacityFactor,
                                                  m_ColorFactor, 0, material);
    // SetFromGraphicMaterial works on the same material and may change its options, so the earlier
    // ones were read before it and are joined with the result here.
    material->SetOptions(vShaderOptions::CombineOptions(options, material->GetOptions()));
    ApplyClipping(*this, *material);
    ApplyLightsAndBones(*this, *material);
    // m_TextureMatrix is a number to look up, not the matrix. The sixteen doubles behind it are
    // read untested, so it must belong to an existing matrix. They are narrowed because the
    // parameter takes floats.
    const double* const source = vRenderMatrix::Get(m_TextureMatrix);
    std::array<float, 16> matrix;
    std::transform(source, source + matrix.size(), matrix.begin(),
                   [](double value) { return static_cast<float>(value); });
    vNEMaterialParameters::SetTextureMatrix(matrix.data(), material);
}

void vVolMarkerMaterialParams::Apply(vMaterial* material) const {
    if (material) {
        vNEMaterialParameters::SetMarker(ToColor(m_Color), m_PointSize, m_MarkerType, material);
        ApplyClipping(*this, *material);
    }
}

void vVolText3DMaterialParams::Apply(vMaterial* material) const {
    if (!material) {
        return;
    }
    ApplyAtlas(*this, *material);
    material->SetParameterFloat4("u_AmbientColor", m_AmbientColor.data());
    // The same colour that ApplyAtlas has put into u_Color; the zeros below leave no specular
    // part.
    material->SetParameterFloat4("u_DiffuseColor", m_Color.data());
    material->SetParameterFloat4("u_SpecularColor", 0, 0, 0, 0);
    material->SetParameterFloat3("u_AnchorPoint", m_AnchorPoint.data());
    ApplyClipping(*this, *material);
}

void vVolImageMaterialParams::Apply(vMaterial* material) const {
    if (!material) {
        return;
    }
    material->SetParameterFloat4("u_Color", m_Color.data());
    material->SetParameterFloat2("u_ImageSize", m_Size.data());
    material->SetParameterFloat2("u_ImageOffset", m_Offset.data());
    material->SetParameterTexture("imageTexture", m_Texture);
    material->SetParameterInt("u_ImageAlpha", m_Alpha);
    // Without a texture manager the image is still set up, only its sampler isn't touched.
    if (vNETextureManager* const textures = vNETextureManager::GetInstance()) {
        material->SetParameterSampler("sampler", textures->GetSampler({}));
    }
}

void vVolTextMaterialParams::Apply(vMaterial* material) const {
    if (material) {
        ApplyAtlas(*this, *material);
        material->SetParameterFloat("u_Gamma", m_Gamma);
        // Sixteen floats, handed over in the order in which the record holds them.
        material->SetParameterMatrix("u_Filter", m_Filter.data());
    }
}

void vVolTextGammaMaterialParams::Apply(vMaterial* material) const {
    if (material) {
        ApplyAtlas(*this, *material);
        material->SetParameterFloat("u_Gamma", m_Gamma);
    }
}

void vVolTextOutlineMaterialParams::Apply(vMaterial* material) const {
    if (material) {
        ApplyAtlas(*this, *material);
        material->SetParameterFloat4("u_OutlineColor", m_OutlineColor.data());
        material->SetParameterFloat("u_OutlineThreshold", m_OutlineThreshold);
    }
}

void vVolTextColorMaterialParams::Apply(vMaterial* material) const {
    if (material) {
        ApplyAtlas(*this, *material);
    }
}
