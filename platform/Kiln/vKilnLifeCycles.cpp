/*
 * Creates and destroys the resource manager's instance; only creating it can report failure.
 */
#include "Kiln/vKilnLifeCycles.h"

#include "Kiln/vResourceManager.h"

bool vResourceManagerLifeCycle::Initialize() {
    return vResourceManager::CreateInstance();
}

bool vResourceManagerLifeCycle::Terminate() {
    vResourceManager::DestroyInstance();
    return true;
}
