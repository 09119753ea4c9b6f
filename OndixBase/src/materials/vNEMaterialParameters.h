#pragma once
#include <Arbor/KelRurColor.h>

#include <array>
#include <cstdint>

class KelGraphicMaterial;
class RurMaterialApplication;
class vMaterial;
class vNEViewpointRenderData;
class vTextureResource;

// What a material's builder is told about the geometry that is to be drawn.
struct vMaterialBuilderParams {
    KelRurColorf m_Color;        // of the geometry, for materials that take it
    float m_OpacityFactor = 1;   // multiplies the material's opacity
    float m_ColorFactor = 1;     // multiplies the colour's red, green and blue
    float m_TextureLodBias = 0;  // for the samplers
};

// Writes the parameters that all draws share, and the classic looks, into renderer materials. The one home of
// their names: the semantics read some of them back from the material. Every setter leaves a null material
// alone and skips what it can't find.
namespace vNEMaterialParameters {

constexpr uint32_t kMaxClipShapes = 6;  // planes as well as spheres

// Null from kMaxClipShapes on.
const char* GetClipPlaneIndexName(uint32_t index);
const char* GetClipSphereIndexName(uint32_t index);
const char* GetClipVolumeMatrixIndexName();
const char* GetIBLCorrectionIndexName();
const char* GetIBLLocalIndexName();

// The list ends at its first negative index.
void SetClipPlaneIndices(const int32_t* indices, uint32_t count, vMaterial* material);
void SetClipSphereIndices(const int32_t* indices, uint32_t count, vMaterial* material);
// Negative ids are not written.
void SetSectionMaps(int32_t sectionMap, int32_t clipVolumeMap, vMaterial* material);
void SetCurveClipping(int32_t curveIds, vMaterial* material);
// id: 2 * index + 1, 0 without capping.
void SetCapping(int32_t id, const std::array<float, 4>& color, vMaterial* material);
void SetSectionColor(const std::array<float, 3>& color, vMaterial* material);

// The textures of the light probe whose index the material carries; nothing for a negative one.
void SetLocalProbe(int32_t index, const vNEViewpointRenderData& renderData, vMaterial* material);
void SetLightMap(vTextureResource* texture, vMaterial* material);
void SetLightChannels(int32_t channels, vMaterial* material);
void SetDecalId(int32_t id, vMaterial* material);
void SetTextureMatrix(const float* matrix, vMaterial* material);
// From planes, for parts without texture coordinates.
void SetTextureProjection(const KelGraphicMaterial& graphicMaterial, vMaterial* material);
// Buffers of 0 are not written.
void SetInstances(uint32_t buffer, vMaterial* material);
void SetBones(uint32_t transformationBuffer, uint32_t positionBuffer, uint32_t count, vMaterial* material);

void SetLegacyPhong(const KelRurColorf& color, float specularLevel, float shininess, vMaterial* material);
// Colours at vertices take the place of the geometry's colour: they are multiplied by what that is.
void SetVertexColorFactor(float factor, vMaterial* material);
void SetMarker(const KelRurColorf& color, float pointSize, uint32_t markerType, vMaterial* material);
void SetTextAtlas(const KelRurColorf& color, vMaterial* material);

// These two replace the shader options of the renderer material.
void SetFromGraphicMaterial(KelGraphicMaterial* graphicMaterial, const KelRurColorf& color,
                            float opacityFactor, float colorFactor, float textureLodBias,
                            vMaterial* material);
// `usesSceneColor` tells whether the scene material takes its colour from the parameters. It is written only
// when the scene material has a builder.
void SetFromMaterialApplication(const RurMaterialApplication* application,
                                const vMaterialBuilderParams& parameters, vMaterial* material,
                                bool preferAuthoringMaterial, bool& usesSceneColor);

}  // namespace vNEMaterialParameters
