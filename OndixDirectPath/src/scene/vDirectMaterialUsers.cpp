/*
 * Remembers which nodes were built with which materials and material applications, by address. Add
 * records a node and subscribes to changes, the callbacks collect in m_Outdated what has changed,
 * and TakeOutdated hands over the nodes concerned and drops their records.
 */
#include "scene/vDirectMaterialUsers.h"

#include <Arbor/KelGraphicMaterial.h>
#include <Arbor/RurMaterialApplication.h>

#include <utility>

#include "drawing/vDirectMaterialKey.h"

void vDirectMaterialUsers::Add(vDirectNode& node, const vDirectMaterialKey& key) {
    for (RurMaterialApplication* const application : {key.m_MaterialApplication, key.m_ShownApplication}) {
        // Subscribes only when the node is new to the application, so adding it again, or a key
        // that names the same application twice, doesn't subscribe twice.
        if (application != nullptr && m_Users[application].m_Nodes.insert(&node).second) {
            SubscribeForMaterialApplicationUpdates(application->GetCallbackManager());
        }
    }
    if (KelGraphicMaterial* const material = key.m_ShownMaterial) {
        Users& users = m_Users[material];
        // The first node fixes the values that later changes are compared with.
        if (users.m_Nodes.empty()) {
            users.m_BuiltWith = _GetBuiltWith(*material);
        }
        if (users.m_Nodes.insert(&node).second) {
            SubscribeForMaterialUpdates(material);
        }
    }
}

vDirectMaterialUsers::Nodes vDirectMaterialUsers::TakeOutdated() {
    Nodes nodes;
    for (const void* const material : std::exchange(m_Outdated, {})) {
        // Whoever is built again is added again.
        const auto users = m_Users.find(material);
        // Needs no check for a missing entry: the callbacks mark only what is in m_Users, and
        // _Forget erases from both.
        nodes.insert(users->second.m_Nodes.begin(), users->second.m_Nodes.end());
        m_Users.erase(users);
    }
    return nodes;
}

// An empty result means that the values can't tell whether a rebuild is needed, so each change to
// such a material counts.
std::optional<vDirectMaterialUsers::BuiltWith> vDirectMaterialUsers::_GetBuiltWith(
    KelGraphicMaterial& material) {
    const int kind = material.GetMatType();
    if (kind == KelGraphicMaterial::eSceneMaterialHolder || kind == KelGraphicMaterial::ePhysical ||
        material.IsShader() != nullptr) {
        return {};
    }
    const l_KelGraphicMaterial& letter = *material.GetLetter();
    return {{material.GetMaterialPropertiesActivation(),
             material.GetCoefficient(KelGraphicMaterial::eTransparency), letter.IsTransparent(),
             material.IsAlphaTestEnabled(), letter.m_SparseTexture}};
}

void vDirectMaterialUsers::OnMaterialModified(KelGraphicMaterial* material) {
    const auto users = m_Users.find(material);
    const auto builtWith = _GetBuiltWith(*material);
    // A change that leaves all the recorded values equal doesn't make the nodes outdated.
    if (users != m_Users.end() && (!builtWith || users->second.m_BuiltWith != builtWith)) {
        m_Outdated.insert(material);
    }
}

void vDirectMaterialUsers::OnMaterialApplicationModified(RurMaterialApplication* application) {
    if (m_Users.contains(application)) {
        m_Outdated.insert(application);
    }
}

// Both must go together, or TakeOutdated would look up an entry that no longer exists.
void vDirectMaterialUsers::_Forget(const void* material) {
    m_Users.erase(material);
    m_Outdated.erase(material);
}
