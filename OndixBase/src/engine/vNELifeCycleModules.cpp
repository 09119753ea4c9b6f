/*
 * Implements the engine's own steps of start and end, mostly by creating and destroying
 * process-wide instances. vNELifeCycle registers them in the order of the start, and the end runs
 * backwards, so each step may count on those registered before it in both directions. The driver
 * registry and the device manager are created ahead of all modules.
 */
#include "engine/vNELifeCycleModules.h"

#include <Anvil/vDeviceManager.h>
#include <Anvil/vRenderEngineConfig.h>
#include <Arbor/KelVizBaseCodeExtension.h>
#include <Kiln/vResourceManager.h>
#include <Lintel/IVIImmersiveConfigurationManager.h>
#include <OndixBase/vNERenderEngine.h>
#include <OndixBase/vNETextureManager.h>
#include <Spindle/KelMutex.h>
#include <Windows/HResult.h>

#include "engine/vNEDefaultResources.h"
#include "engine/vNEDriverRegistry.h"
#include "engine/vNEMemoryManager.h"
#include "engine/vNEResourceConfig.h"
#include "frame/vVolModule.h"
#include "materials/vNEMaterialPool.h"
#include "vTextureResourceManager.h"

bool vRenderEngineConfigLifeCycle::Initialize() {
    return vNEResourceConfig_Configure();
}

bool vRenderEngineConfigLifeCycle::Terminate() {
    vRenderEngineConfigManager::DestroyInstance();
    vNEResourceConfig_Destroy();
    // This step ends after the rasterizer's and the engine's, which are registered later.
    // vNELifeCycle::Terminate makes the same call once more after all modules.
    vDeviceManager::DestroyInstance();
    return true;
}

bool vNEDeviceCreationLifeCycle::Initialize() {
    // Stays 0 when there is no immersive manager; only the value 1 asks for an immersive device.
    int immersiveState = 0;
    if (auto* immersive = IVIImmersiveConfigurationManager::GetManager()) {
        immersive->GetImmersiveState(immersiveState);
    }
    if (auto* devices = vDeviceManager::GetInstance()) {
        const RECT area{.left = 0, .top = 0, .right = 25, .bottom = 25};
        uint32_t device = 0;
        int32_t linkedGPU = 0;
        // Windows ask for their device again; this call only makes sure that one exists.
        devices->GetRurRasterizerWindowDevice(nullptr, area, false, immersiveState == 1, device, linkedGPU);
    }
    // A missing device manager or a failed request does not stop the start, as the outputs are not
    // looked at.
    return true;
}

bool vNEDeviceCreationLifeCycle::Terminate() {
    return true;
}

bool vRenderEngineLifeCycle::Initialize() {
    if (!vNERenderEngine::CreateInstance()) {
        return false;
    }
    vNERenderEngine::GetInstance()->Init();
    return true;
}

bool vRenderEngineLifeCycle::Terminate() {
    vNERenderEngine::DestroyInstance();
    return true;
}

bool vNEBaseLifeCycle::Initialize() {
    // No effect may be created while the services that it needs are being built.
    KelMutexUniqueLock noEffects(s_MutexForCreateZEFX0Effect);
    // Taken before the first service and kept through all four creations.
    noEffects.Lock();
    const HRESULT textureManager = vNETextureManager::CreateInstance();
    vNEMaterialPool::Create();
    vNEDefaultResources::CreateInstance();
    vTextureResourceManager::CreateInstance();
    // Every creation is attempted even if an earlier one failed; the result depends on the texture
    // manager and the shared texture resources alone.
    return vTextureResourceManager::GetInstance() != nullptr && SUCCEEDED(textureManager);
}

bool vNEBaseLifeCycle::Terminate() {
    // Comes first, because the listed objects give up their GPU resources while the services below
    // still exist. Those are then destroyed in the reverse order of their creation.
    if (auto* registry = vNEDriverRegistry::GetInstance()) {
        registry->ReleaseGPUObjects();
    }
    if (auto* resources = vResourceManager::GetInstance()) {
        resources->PurgeCache();
    }
    vTextureResourceManager::DestroyInstance();
    vNEDefaultResources::DestroyInstance();
    vNEMaterialPool::Destroy();
    vNETextureManager::DestroyInstance();
    return true;
}

bool vVolLifeCycle::Initialize() {
    return vVolModule::Initialize();
}

bool vVolLifeCycle::Terminate() {
    return vVolModule::Terminate();
}

bool vNEMemoryManagerLifeCycle::Initialize() {
    vNEMemoryManager::CreateInstance();
    return true;
}

bool vNEMemoryManagerLifeCycle::Terminate() {
    vNEMemoryManager::DestroyInstance();
    return true;
}
