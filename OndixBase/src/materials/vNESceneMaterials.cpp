/*
 * Answers questions about a material by asking its material model and parameters; a null material
 * or one without a model counts as not physically based, so that Choose then falls back to the
 * performance form.
 */
#include "materials/vNESceneMaterials.h"

#include <Arbor/RurMaterial.h>
#include <Arbor/RurMaterialModel.h>

namespace vNESceneMaterials {

namespace {
constexpr uint32_t kTaviPBRType = 4;
}

bool IsTaviPBR(const RurMaterial* material) {
    const RurMaterialModel* const model = material ? material->GetMaterialModel() : nullptr;
    return model && model->GetTypeDesc().m_Type == kTaviPBRType;
}

RurMaterial* Choose(RurMaterial* performance, RurMaterial* authoring, bool preferAuthoring) {
    return preferAuthoring && IsTaviPBR(authoring) ? authoring : performance;
}

bool UsesSceneColor(const RurMaterial& material) {
    int32_t value = 0;
    return SUCCEEDED(material.GetParameterValue1i(material.GetParameterIndex("UseGASColor"), value)) &&
           value == 1;
}

}  // namespace vNESceneMaterials
