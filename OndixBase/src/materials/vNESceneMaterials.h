#pragma once

class RurMaterial;

// What everybody who draws with the host's scene materials asks about them.
namespace vNESceneMaterials {

bool IsTaviPBR(const RurMaterial* material);
// Of the two forms of a material, the one to draw with: the one that authors edit only when it is preferred
// and physically based.
RurMaterial* Choose(RurMaterial* performance, RurMaterial* authoring, bool preferAuthoring);
// True for a material that takes its colour from the geometry.
bool UsesSceneColor(const RurMaterial& material);

}  // namespace vNESceneMaterials
