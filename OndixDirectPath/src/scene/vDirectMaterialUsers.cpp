#include "scene/vDirectMaterialUsers.h"

#include <Arbor/KelGraphicMaterial.h>
#include <Arbor/RurMaterialApplication.h>

#include "drawing/vDirectMaterialKey.h"

void vDirectMaterialUsers::Add(vDirectNode& node, const vDirectMaterialKey& key) {
    for (RurMaterialApplication* const application : {key.m_MaterialApplication, key.m_ShownApplication}) {
        if (application != nullptr && m_Users[application].insert(&node).second) {
            SubscribeForMaterialApplicationUpdates(application->GetCallbackManager());
        }
    }
    if (key.m_ShownMaterial != nullptr && m_Users[key.m_ShownMaterial].insert(&node).second) {
        SubscribeForMaterialUpdates(key.m_ShownMaterial);
    }
}

// Whoever is built again is added again.
void vDirectMaterialUsers::_Outdate(const void* material) {
    if (const auto found = m_Users.find(material); found != m_Users.end()) {
        m_Outdated.insert(found->second.begin(), found->second.end());
        m_Users.erase(found);
    }
}
