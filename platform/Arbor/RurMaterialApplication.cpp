/*
 * Answers which scene material and which texture mapping apply to a piece of geometry. The
 * application's own materials win over those of its graphic material, which RurMaterialHolder
 * looks up. A mapping is found in two steps: GetMappingOnUVSlot turns a slot into an id, and
 * GetMapping turns the id into the operator. Changes and the end of the object are announced
 * through RurMaterialNotifDispatcher.
 */
#include <Arbor/KelGraphicMaterial.h>
#include <Arbor/RurMaterialApplication.h>
#include <Arbor/RurMaterialHolder.h>
#include <Arbor/RurMaterialNotifDispatcher.h>

const KelMetaClass* RurMaterialApplication::MetaObject() {
    static const KelMetaClass meta("RurMaterialApplication", KelBaseUnknown::MetaObject());
    return &meta;
}

RurMaterialApplication::RurMaterialApplication() = default;

RurMaterialApplication::~RurMaterialApplication() {
    // Sent from the destructor's body because the members are still alive here; they are destroyed
    // after it.
    RurMaterialNotifDispatcher::NotifyDeleted(*this);
}

void RurMaterialApplication::NotifyModified() {
    RurMaterialNotifDispatcher::NotifyModified(*this);
}

void RurMaterialApplication::SetGraphicMaterial(KelGraphicMaterial* material) {
    m_GraphicMaterial = KelReference<KelGraphicMaterial>(material);
    NotifyModified();
}

KelGraphicMaterial* RurMaterialApplication::GetGraphicMaterial() const {
    return m_GraphicMaterial.Get();
}

RurMaterial* RurMaterialApplication::GetPerformanceMaterial() const {
    return m_PerformanceMaterial ? m_PerformanceMaterial
                                 : RurMaterialHolder::GetPerformanceMaterial(m_GraphicMaterial.Get());
}

RurMaterial* RurMaterialApplication::GetNonPerformanceMaterial() const {
    return m_NonPerformanceMaterial ? m_NonPerformanceMaterial
                                    : RurMaterialHolder::GetNonPerformanceMaterial(m_GraphicMaterial.Get());
}

int RurMaterialApplication::GetMappingOnUVSlot(RurMaterialEnum::UVSlot slot) const {
    const auto found = m_MappingOfSlot.find(slot);
    return found != m_MappingOfSlot.end() ? found->second : -1;
}

const RurMappingOperatorInfo* RurMaterialApplication::GetMapping(int id) const {
    const auto found = m_Mappings.find(id);
    return found != m_Mappings.end() ? &found->second : nullptr;
}

const KelTCProjector* RurMaterialApplication::GetTCProjector(const char* name) const {
    // The null test comes first because the lookup builds a std::string from name, which must not
    // be null.
    const auto found = name ? m_TCProjectors.find(name) : m_TCProjectors.end();
    return found != m_TCProjectors.end() ? &found->second : nullptr;
}

RurMaterialEnum::UVSlot RurMaterialApplication::GetParameterUVSlot(int parameter, bool) const {
    const auto found = m_SlotOfParameter.find(parameter);
    return found != m_SlotOfParameter.end() ? found->second : 0;
}

std::vector<int> RurMaterialApplication::GetParameterListWithModifiedUVSlot(bool) const {
    std::vector<int> parameters;
    // The result is in ascending order of parameter, as the map is sorted. A parameter stored with
    // slot 0 is listed too.
    for (const auto& [parameter, slot] : m_SlotOfParameter) {
        parameters.push_back(parameter);
    }
    return parameters;
}
