/*
 * Turns plain values into the named parameters, samplers and options of a renderer material that
 * the caller passes in. The setters keep no state of their own, and small helpers do the checks
 * for null materials and absent buffers, so callers can pass on what they have. Textures for
 * markers and text come from the engine's shared instances, which may not exist yet; the colours
 * are written all the same. For scene materials the work goes to the builder of the material's
 * model, provided that it builds for the effect which the renderer material already has.
 */
#include "materials/vNEMaterialParameters.h"

#include <Arbor/KelCharacterFont.h>
#include <Arbor/RurMaterial.h>
#include <Arbor/RurMaterialApplication.h>
#include <Arbor/RurMaterialModel.h>
#include <Kiln/vMaterial.h>
#include <Kiln/vTextureResource.h>
#include <OndixBase/vNETextureManager.h>
#include <OndixBase/vTextureFont.h>
#include <OndixBase/vVolController.h>

#include <algorithm>

#include "engine/vNEDefaultResources.h"
#include "materials/vNESceneMaterials.h"
#include "viewdata/vNEViewpointRenderData.h"

namespace vNEMaterialParameters {

namespace {

using ClipNames = const char* const[kMaxClipShapes];

// The type fixes the length to kMaxClipShapes. A name too many doesn't compile, but one too few
// leaves a null pointer at the end, so both lists must grow together with the constant.
constexpr ClipNames kClipPlaneNames = {"u_ClipPlaneIndex_0", "u_ClipPlaneIndex_1", "u_ClipPlaneIndex_2",
                                       "u_ClipPlaneIndex_3", "u_ClipPlaneIndex_4", "u_ClipPlaneIndex_5"};
constexpr ClipNames kClipSphereNames = {"u_ClipSphereIndex_0", "u_ClipSphereIndex_1", "u_ClipSphereIndex_2",
                                        "u_ClipSphereIndex_3", "u_ClipSphereIndex_4", "u_ClipSphereIndex_5"};

// Writes the indices from slot 0 on and closes the list with a -1 if a slot is left. For {4, 7,
// -1, -1, -1, -1} the slots 0 and 1 get 4 and 7, slot 2 gets -1, and the slots 3 to 5 keep their
// old values. Six valid indices fill all slots and need no end. Null indices with a count of 0 are
// allowed and give an empty list.
void SetClipIndices(const ClipNames& names, const int32_t* indices, uint32_t count, vMaterial* material) {
    if (!material || (!indices && count != 0)) {
        return;
    }
    uint32_t slot = 0;
    // The order of the conditions matters: the bound is checked before the index is read, and the
    // index before it is written. A negative result of the write ends the list as well, at that
    // same slot.
    while (slot < std::min(count, kMaxClipShapes) && indices[slot] >= 0 &&
           material->SetParameterInt(names[slot], indices[slot]) >= 0) {
        ++slot;
    }
    if (slot < kMaxClipShapes) {
        material->SetParameterInt(names[slot], -1);  // ends the list for the shader
    }
}

void SetColors(const KelRurColorf& color, vMaterial& material) {
    for (const char* const name : {"u_AmbientColor", "u_DiffuseColor"}) {
        material.SetParameterFloat4(name, color.m_Red, color.m_Green, color.m_Blue, color.m_Alpha);
    }
}

// A sampler that the material already has is kept. Otherwise one is requested with the filter of a
// default KelTextureFilter. The result is empty when there is neither a sampler nor a texture
// manager.
handletd<vSampler> GetMarkerSampler(const vMaterial& material) {
    const handletd<vSampler> current = material.GetParameterSampler("markerSampler");
    vNETextureManager* const textures = vNETextureManager::GetInstance();
    if (current || !textures) {
        return current;
    }
    vSampler::Desc desc;
    vNETextureManager::GetTextureFilter(KelTextureFilter{}, desc.MinFilter, desc.MipFilter);
    // GetTextureFilter fills in the filters for minification and mip levels only, so magnification
    // takes over the first of them.
    desc.MagFilter = desc.MinFilter;
    return textures->GetSampler(desc);
}

void SetInt(const char* name, int32_t value, vMaterial* material) {
    if (material) {
        material->SetParameterInt(name, value);
    }
}

// A buffer of 0 means none and is skipped, which leaves an earlier binding in place.
void SetBuffer(const char* name, uint32_t buffer, vMaterial* material) {
    if (material && buffer != 0) {
        material->SetParameterBuffer(name, buffer);
    }
}

// The glyphs of the engine's first font. Null as long as there are none.
KelTexturePixelImage* GetTextAtlasImage() {
    // Each link from the controller to the atlas may be missing. A dynamic_cast of null gives null
    // again, so a gap anywhere, or a font of another class, ends in a null image.
    vVolController* const controller = vVolController::GetInstance();
    auto* const characterFont =
        dynamic_cast<vICharacterFont*>(controller ? controller->GetCharacterFont() : nullptr);
    auto* const font =
        dynamic_cast<vTextureFont*>(characterFont ? characterFont->GetTextureFont(0) : nullptr);
    const vTextureAtlas* const atlas = font ? font->GetAtlas() : nullptr;
    return atlas ? atlas->Texture() : nullptr;
}

}  // namespace

const char* GetClipPlaneIndexName(uint32_t index) {
    return index < kMaxClipShapes ? kClipPlaneNames[index] : nullptr;
}

const char* GetClipSphereIndexName(uint32_t index) {
    return index < kMaxClipShapes ? kClipSphereNames[index] : nullptr;
}

const char* GetClipVolumeMatrixIndexName() {
    return "u_ClipVolMatrixIndex";
}

const char* GetIBLCorrectionIndexName() {
    return "u_IBLCorrectionIndex";
}

const char* GetIBLLocalIndexName() {
    return "u_IBLLocalIndex";
}

void SetClipPlaneIndices(const int32_t* indices, uint32_t count, vMaterial* material) {
    SetClipIndices(kClipPlaneNames, indices, count, material);
}

void SetClipSphereIndices(const int32_t* indices, uint32_t count, vMaterial* material) {
    SetClipIndices(kClipSphereNames, indices, count, material);
}

void SetSectionMaps(int32_t sectionMap, int32_t clipVolumeMap, vMaterial* material) {
    if (!material) {
        return;
    }
    // Ids are cut to their low 16 bits: 0x12345 is written as 0x2345. The sign is tested before
    // that, since the mask would turn -1 into 65535.
    if (sectionMap >= 0) {
        material->SetParameterInt("u_SectionMapID", sectionMap & 0xFFFF);
    }
    if (clipVolumeMap >= 0) {
        material->SetParameterInt("u_ClipVolMapID", clipVolumeMap & 0xFFFF);
    }
}

void SetCurveClipping(int32_t curveIds, vMaterial* material) {
    SetInt("u_CurveClippingIDs", curveIds, material);
}

void SetCapping(int32_t id, const std::array<float, 4>& color, vMaterial* material) {
    if (material) {
        material->SetParameterInt("u_CCID", id);
        material->SetParameterFloat4("u_CappingColor", color.data());
    }
}

void SetSectionColor(const std::array<float, 3>& color, vMaterial* material) {
    if (material) {
        material->SetParameterFloat3("u_GPUSectionProfileColor", color.data());
    }
}

void SetLocalProbe(int32_t index, const vNEViewpointRenderData& renderData, vMaterial* material) {
    // The negative index has to be caught here: the cast below would make a huge unsigned number
    // of it.
    if (!material || index < 0) {
        return;
    }
    const vNEIBLLocalRecord& probe = renderData.GetLocalProbe(static_cast<uint32_t>(index));
    // What Lock returns lives until the end of the statement, so it is still there while the
    // material is given the pointer.
    material->SetParameterTexture("IBLLocalDiffuseTexture", probe.m_DiffuseTexture.Lock().Get());
    material->SetParameterTexture("IBLLocalSpecularTexture", probe.m_SpecularTexture.Lock().Get());
}

void SetLightMap(vTextureResource* texture, vMaterial* material) {
    if (material && texture) {
        material->SetParameterTexture("lightMapTexture", texture);
    }
}

void SetLightChannels(int32_t channels, vMaterial* material) {
    SetInt("u_LightChannels", channels, material);
}

void SetDecalId(int32_t id, vMaterial* material) {
    SetInt("u_DecalID", id, material);
}

void SetTextureMatrix(const float* matrix, vMaterial* material) {
    if (material) {
        material->SetParameterMatrix("u_TextureMatrix", matrix);
    }
}

void SetInstances(uint32_t buffer, vMaterial* material) {
    SetBuffer("CustomInstanceBuffer", buffer, material);
    SetBuffer("PZEFXInstanceBuffer", buffer, material);
}

void SetBones(uint32_t transformationBuffer, uint32_t positionBuffer, uint32_t count, vMaterial* material) {
    SetBuffer("BoneTransformationBuffer", transformationBuffer, material);
    SetBuffer("BonePositionBuffer", positionBuffer, material);
    // Unlike the buffers, the count is written even when it is 0, so a material that was used with
    // bones before doesn't keep its old count.
    SetInt("u_NumBones", static_cast<int32_t>(count), material);
}

void SetLegacyPhong(const KelRurColorf& color, float specularLevel, float shininess, vMaterial* material) {
    if (!material) {
        return;
    }
    SetColors(color, *material);
    // One level serves all four components, so the highlight has no tint of its own.
    material->SetParameterFloat4("u_SpecularColor", specularLevel, specularLevel, specularLevel,
                                 specularLevel);
    material->SetParameterFloat("u_Shininess", shininess);
    material->SetParameterFloat("u_Transparence", color.m_Alpha);
    // The material may have had a textured look before. Texture, sampler and option are all reset
    // so that only the colours count.
    material->SetParameterTexture("diffuseTexture", nullptr);
    material->SetParameterSampler("diffuseSampler", {});
    material->DisableOption("UseTexture");
}

void SetVertexColorFactor(float factor, vMaterial* material) {
    if (material) {
        material->SetParameterFloat("u_VertexColorFactor", factor);
    }
}

void SetMarker(const KelRurColorf& color, float pointSize, uint32_t markerType, vMaterial* material) {
    constexpr float kDefaultPointSize = 9;
    if (!material) {
        return;
    }
    SetColors(color, *material);
    // GetMarkerTexture can change the factor by which the point size is multiplied. It stays 1
    // when there are no default resources.
    float factor = 1;
    ONK::vSmartPtr<vTextureResource> texture;
    if (const vNEDefaultResources* const resources = vNEDefaultResources::GetInstance()) {
        texture = resources->GetMarkerTexture(markerType, factor);
    }
    // Sizes below 0.0001 count as not given. With a factor of 1.5, a size of 0 gives 1.5 * 9 =
    // 13.5 and a size of 4 gives 6. This is written before the test for the texture, so markers
    // without one get their size too.
    material->SetParameterFloat("u_PointSize",
                                factor * (pointSize < 0.0001f ? kDefaultPointSize : pointSize));
    if (!texture) {
        // Switched off explicitly, as the material may still have the option from an earlier
        // marker.
        material->DisableOption("MarkerTexture");
        return;
    }
    material->EnableOption("MarkerTexture", 1);
    material->SetParameterTexture("markerTexture", texture.Get());
    material->SetParameterSampler("markerSampler", GetMarkerSampler(*material));
}

void SetTextAtlas(const KelRurColorf& color, vMaterial* material) {
    if (!material) {
        return;
    }
    SetColors(color, *material);
    vNETextureManager* const textures = vNETextureManager::GetInstance();
    KelTexturePixelImage* const image = GetTextAtlasImage();
    // Without a manager or an image there is no texture. The material then has the colours only,
    // and its UseTexture option stays as it was.
    vTextureResource* const texture =
        textures && image ? textures->GetTexture(image, false, false, nullptr) : nullptr;
    if (texture) {
        material->SetParameterTexture("atlasTexture", texture);
        material->EnableOption("UseTexture", 1);
    }
}

void SetFromMaterialApplication(const RurMaterialApplication* application,
                                const vMaterialBuilderParams& parameters, vMaterial* material,
                                bool preferAuthoringMaterial, bool& usesSceneColor) {
    if (!application || !material) {
        return;
    }
    // Comes before the search for a builder, so the old options are gone even when none is found.
    // Callers add their own options after this call.
    material->SetOptions({});
    const RurMaterial* const sceneMaterial =
        vNESceneMaterials::Choose(application->GetPerformanceMaterial(),
                                  application->GetNonPerformanceMaterial(), preferAuthoringMaterial);
    // The chain passes null on from the chosen scene material to its builder. A builder therefore
    // implies a scene material, which the lines below rely on when they dereference it.
    RurMaterialModel* const model = sceneMaterial ? sceneMaterial->GetMaterialModel() : nullptr;
    RurMaterialBuilder* const builder = model ? model->GetMaterialBuilder() : nullptr;
    if (!builder) {
        return;
    }
    // A builder for another effect is not run, as the material was made for its own effect and
    // would be given values meant for a different one.
    if (builder->GetEffect(sceneMaterial) == material->GetEffect()) {
        builder->Build(sceneMaterial, material, &parameters);
        builder->BuildMappings(application, material);
    }
    // Outside the test of the effect: the caller learns whether the colour matters even when
    // nothing was built.
    usesSceneColor = vNESceneMaterials::UsesSceneColor(*sceneMaterial);
}

}  // namespace vNEMaterialParameters
