/*
 * Appends systems to the scene's lists in the order of the calls, duplicates included.
 */
#include "Kiln/vScene.h"

void vScene::AddCullingSystem(vCullingSystem* system) {
    if (system != nullptr) {
        m_CullingSystems.emplace_back(system);
    }
}

void vScene::AddLightSystem(vLightSystem* system) {
    if (system != nullptr) {
        m_LightSystems.emplace_back(system);
    }
}
