/*
 * Takes the renderer down and brings it up again while the program runs. The stop works from the
 * users of GPU objects down to the device: registered drivers first, then caches, pools and
 * resources, and at last the device creation step and the rasterizer manager. The restart builds
 * in the opposite direction and ends by asking the windows to draw. The two share no flag: whether
 * the rasterizer manager exists tells them apart.
 */
#include "engine/vNEStopRestart.h"

#include <Anvil/vBackendManager.h>
#include <Anvil/vCapabilitiesManager.h>
#include <Anvil/vRasterizerManager.h>
#include <Anvil/vStateGroup.h>
#include <Kiln/vEffect.h>
#include <Kiln/vRenderManager.h>
#include <Kiln/vResourceManager.h>
#include <Kiln/vShaderBuilder.h>
#include <OndixBase/vNERenderEngine.h>
#include <OndixKernel/vLog.h>

#include "engine/vNEDefaultResources.h"
#include "engine/vNEDriverRegistry.h"
#include "engine/vNELifeCycleModules.h"
#include "frame/vVolModule.h"
#include "materials/vNEMaterialPool.h"

namespace {

// The back end the engine restarts on.
constexpr uint32_t s_GraphicsAPI = 2;

// The shader builder, the effects and the four state maps hold renderer objects by key, so they
// are emptied before the device goes.
void ClearRendererCaches() {
    vShaderBuilder::Instance().Clean();
    vEffect::ClearRuntimeShaders();
    vStateGroup::ClearStateGroups();
    vBlendStateResource::ClearMap();
    vRasterizerStateResource::ClearMap();
    vDepthStencilStateResource::ClearMap();
}

void RebuildShadersOnBackendEvents() {
    vBackendManager::RegisterCallback([](uint32_t event) {
        if (event == 1 || event == 3) {
            vShaderBuilder::Instance().Rebuild();
        }
    });
}

}  // namespace

void vNEStopRenderEngine() {
    const auto* capabilities = vCapabilitiesManager::GetInstance();
    // Without a capabilities manager the stop goes ahead; only a reported feature refuses it.
    if (capabilities != nullptr &&
        capabilities->IsFeatureSupported(vCapabilitiesManager::eContextNeverLost)) {
        ONK::LogDefault(
            4,
            "Stop render engine unavailable (knowing that context cannot be lost, some objects were "
            "freed on CPU side)");
        return;
    }
    if (auto* registry = vNEDriverRegistry::GetInstance()) {
        registry->ReleaseGPUObjects();
    }
    vVolModule::StopRenderEngine();
    ClearRendererCaches();
    vNEMaterialPool::Purge();
    vNEDefaultResources::DestroyInstance();
    if (auto* resources = vResourceManager::GetInstance()) {
        resources->UndeclareAll();
    }
    vRenderManager().ClearStateContextes();
    if (auto* engine = vNERenderEngine::GetInstance()) {
        engine->ResetBufferAllocators();
    }
    vNEDeviceCreationLifeCycle().Terminate();
    // Stays last: vNERestartRenderEngine takes the missing instance as the sign that the stop has
    // run.
    vRasterizerManager::DestroyInstance();
}

void vNERestartRenderEngine() {
    if (vRasterizerManager::GetInstance() != nullptr) {
        ONK::LogDefault(4, "Render engine cannot be restarted because it has not been stopped.");
        return;
    }
    vRasterizerManager::CreateInstance();
    // Nothing else has been built at this point, so a later call can simply try again.
    if (vRasterizerManager::GetInstance() == nullptr) {
        return;
    }
    vBackendManager::InitializeBackend(&s_GraphicsAPI, 1);
    RebuildShadersOnBackendEvents();
    vNEDeviceCreationLifeCycle().Initialize();

    auto* registry = vNEDriverRegistry::GetInstance();
    if (registry != nullptr) {
        registry->RecreateGPUObjects();
    }
    // After the registry's objects and before the redraw, so that windows find both in place when
    // they draw.
    vNEDefaultResources::CreateInstance();
    if (registry != nullptr) {
        registry->RedrawWindows();
    }
}
