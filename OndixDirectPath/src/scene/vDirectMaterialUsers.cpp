#include "scene/vDirectMaterialUsers.h"

#include <Arbor/KelGraphicMaterial.h>
#include <Arbor/RurMaterialApplication.h>

#include <utility>

#include "drawing/vDirectMaterialKey.h"

namespace {

bool IsClassic(const KelGraphicMaterial& material) {
    return material.GetMatType() != KelGraphicMaterial::eSceneMaterialHolder &&
           material.GetMatType() != KelGraphicMaterial::ePhysical && material.IsShader() == nullptr;
}

}  // namespace

void vDirectMaterialUsers::Add(vDirectNode& node, const vDirectMaterialKey& key) {
    for (RurMaterialApplication* const application : {key.m_MaterialApplication, key.m_ShownApplication}) {
        if (application != nullptr && m_Users[application].insert(&node).second) {
            SubscribeForMaterialApplicationUpdates(application->GetCallbackManager());
        }
    }
    if (key.m_ShownMaterial != nullptr && m_Users[key.m_ShownMaterial].insert(&node).second) {
        SubscribeForMaterialUpdates(key.m_ShownMaterial);
        if (IsClassic(*key.m_ShownMaterial)) {
            m_BuiltWith.try_emplace(key.m_ShownMaterial, _GetBuiltWith(*key.m_ShownMaterial));
        }
    }
}

vDirectMaterialUsers::Nodes vDirectMaterialUsers::TakeOutdated() {
    Nodes nodes;
    for (const void* const material : std::exchange(m_Outdated, {})) {
        // Whoever is built again is added again.
        const auto users = m_Users.find(material);
        nodes.insert(users->second.begin(), users->second.end());
        m_Users.erase(users);
        m_BuiltWith.erase(material);
    }
    return nodes;
}

vDirectMaterialUsers::BuiltWith vDirectMaterialUsers::_GetBuiltWith(KelGraphicMaterial& material) {
    const l_KelGraphicMaterial& letter = *material.GetLetter();
    return {material.GetMatType(),
            material.IsShader(),
            material.GetMaterialPropertiesActivation(),
            material.GetCoefficient(KelGraphicMaterial::eTransparency),
            letter.IsTransparent(),
            material.IsAlphaTestEnabled(),
            letter.m_SparseTexture};
}

void vDirectMaterialUsers::OnMaterialModified(KelGraphicMaterial* material) {
    const auto known = m_BuiltWith.find(material);
    if (known == m_BuiltWith.end() || known->second != _GetBuiltWith(*material)) {
        _Outdate(material);
    }
}

void vDirectMaterialUsers::_Outdate(const void* material) {
    if (m_Users.contains(material)) {
        m_Outdated.insert(material);
    }
}

void vDirectMaterialUsers::_Forget(const void* material) {
    m_Users.erase(material);
    m_BuiltWith.erase(material);
    m_Outdated.erase(material);
}
