/*
 * Brings the backend up before the managers and takes the managers down in the reverse order of
 * their creation.
 */
#include "Anvil/vRasterizerLifeCycle.h"

#include "Anvil/vBackendManager.h"
#include "Anvil/vCapabilitiesManager.h"
#include "Anvil/vGPUIDManager.h"
#include "Anvil/vRasterizerManager.h"

bool vRasterizerLifeCycle::Initialize() {
    const uint32_t api = 2;
    vBackendManager::InitializeBackend(&api, 1);
    // The first failure ends the chain, so no later manager is created.
    return vRasterizerManager::CreateInstance() && vCapabilitiesManager::CreateInstance() &&
           vGPUIDManager::CreateInstance();
}

bool vRasterizerLifeCycle::Terminate() {
    vGPUIDManager::DestroyInstance();
    vCapabilitiesManager::DestroyInstance();
    vRasterizerManager::DestroyInstance();
    return true;
}

int32_t vRasterizerLifeCycle::AbnormalTerminate(int32_t code) {
    return code;
}
