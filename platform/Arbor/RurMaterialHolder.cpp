/*
 * Gets the scene materials out of a graphic material after checking its kind. The overloads for an
 * application forward to its getters, which come back to the overloads for a graphic material when
 * the application has no material of its own; the chain ends there.
 */
#include <Arbor/KelGraphicMaterial.h>
#include <Arbor/RurMaterialApplication.h>
#include <Arbor/RurMaterialHolder.h>

namespace {

bool IsHolder(const KelGraphicMaterial* material) {
    // The null test must precede GetMatType, as applications pass their graphic material on
    // unchecked.
    return material && material->GetMatType() == KelGraphicMaterial::eSceneMaterialHolder;
}

}  // namespace

RurMaterial* RurMaterialHolder::GetPerformanceMaterial(const KelGraphicMaterial* material) {
    return IsHolder(material) ? material->m_PerformanceMaterial : nullptr;
}

RurMaterial* RurMaterialHolder::GetPerformanceMaterial(const RurMaterialApplication* application) {
    return application ? application->GetPerformanceMaterial() : nullptr;
}

RurMaterial* RurMaterialHolder::GetNonPerformanceMaterial(const KelGraphicMaterial* material) {
    return IsHolder(material) ? material->m_NonPerformanceMaterial : nullptr;
}

RurMaterial* RurMaterialHolder::GetNonPerformanceMaterial(const RurMaterialApplication* application) {
    return application ? application->GetNonPerformanceMaterial() : nullptr;
}
