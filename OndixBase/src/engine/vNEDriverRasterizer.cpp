#include <Arbor/KelTexturePixelImage.h>
#include <Arbor/KelVisuTexture.h>
#include <Arbor/l_KelSupport.h>
#include <Bedrock/KelSystem.h>
#include <Kiln/vGPUMemoryParameters.h>
#include <Kiln/vRenderManager.h>
#include <OndixBase/Driver.h>
#include <OndixBase/vNETextureManager.h>
#include <OndixBase/vVolController.h>
#include <OndixBase/vVolPacketGenerator.h>
#include <OndixBase/vZEFXEffect.h>
#include <Windows/HResult.h>

#include <algorithm>
#include <cstdlib>
#include <new>
#include <vector>

#include "engine/vNECPUBufferPool.h"
#include "engine/vNEComputeManager.h"
#include "engine/vNEDefaultResources.h"
#include "engine/vNEDriverRegistry.h"
#include "engine/vNEGPUIDManager.h"
#include "engine/vNEStartGuard.h"
#include "engine/vNEStopRestart.h"
#include "engine/vNETesselation.h"
#include "textures/vNESparseManager.h"
#include "textures/vNETexture.h"
#include "textures/vNETextureContextFactory.h"
#include "textures/vNETextureFactory.h"
#include "textures/vNETextureIdWrapper.h"
#include "vPhysicalMaterial.h"
#include "vid/vVidTextureCache.h"
#include "views/vNERawBufferUploads.h"
#include "views/vNESupport.h"
#include "views/vNEWindow.h"

// What the driver interface makes and changes. Its questions are in vNEDriverQuestions.cpp.

namespace {

// The registry's own pointer to an object that the host names by a base class; null for one that isn't
// registered.
template <class T, class Base>
T* FindRegistered(const std::vector<T*>& objects, const Base* object) {
    const auto found = std::find_if(objects.begin(), objects.end(),
                                    [&](T* entry) { return static_cast<Base*>(entry) == object; });
    return found != objects.end() ? *found : nullptr;
}

KelSupport* CreateGPUSupport(const KelSupport* model, const IRurTexturePtr& target, int32_t layer,
                             uint64_t parameter, bool isVolatile) {
    vNEEnsureStarted();
    const ONK::vSmartPtr<vTextureResource> resource = vNETexture_GetResource(target);
    if (!resource) {
        return nullptr;
    }
    return new (std::nothrow) vNESupport(model, resource, layer, parameter, isVolatile);
}

// Of those windows that are still open.
void BeginVolatileFrame(const std::vector<KelGraphicWindow*>& frame) {
    const auto* registry = vNEDriverRegistry::GetInstance();
    auto* controller = vVolController::GetInstance();
    if (registry == nullptr || controller == nullptr) {
        return;
    }
    list<KelGraphicWindow> openWindows;
    for (KelGraphicWindow* window : frame) {
        if (FindRegistered(registry->GetGraphicWindows(), window) != nullptr) {
            openWindows.Append(window);
        }
    }
    controller->NotifyNewFrame(openWindows);
}

}  // namespace

// --- The engine ---

int32_t Driver_InitializeRenderEngine() {
    vNEEnsureStarted();
    return S_OK;
}

void Driver_StopRenderEngine() {
    vRenderManager::CallUnlocked(&vNEStopRenderEngine);
}

void Driver_RestartRenderEngine() {
    vRenderManager::CallUnlocked(&vNERestartRenderEngine);
}

void Driver_NotifyNewFrame(const list<KelGraphicWindow>* windows) {
    const auto* registry = vNEDriverRegistry::GetInstance();
    if (windows == nullptr || registry == nullptr) {
        return;
    }
    // The notification reaches callbacks of the host, which may close any window of the frame.
    const std::vector<KelGraphicWindow*> frame(windows->begin(), windows->end());
    for (const KelGraphicWindow* window : frame) {
        if (vNEWindow* open = FindRegistered(registry->GetGraphicWindows(), window)) {
            open->NotifyNewFrame();
        }
    }
    vRenderManager::BeginFrame();
    // What the host draws just now still uses what a new frame takes back.
    vRenderManager::CallUnlocked([frame] { BeginVolatileFrame(frame); });
}

void Driver_PrepareNewFrame(const list<KelGraphicWindow>* windows) {
    auto* controller = vVolController::GetInstance();
    if (controller != nullptr && windows != nullptr) {
        controller->PrepareNewFrame(*windows);
    }
}

void Driver_DeleteRenderData(uint32_t* storage) {
    auto* generator = vVolPacketGenerator::GetInstance();
    if (storage != nullptr && generator != nullptr) {
        generator->Delete(storage);
    }
}

void Driver_SetVideoMemoryUnloading(bool allow) {
    auto& parameters = vGPUMemoryParameters::s_instance;
    if (allow) {
        parameters.m_Flags &= ~uint32_t{vGPUMemoryParameters::eUnloadingOff};
    } else {
        parameters.m_Flags |= vGPUMemoryParameters::eUnloadingOff;
    }
    if (parameters.m_Listener != nullptr) {
        allow ? parameters.m_Listener->StartMonitoring(nullptr)
              : parameters.m_Listener->StopMonitoring(nullptr);
    }
}

void Driver_UseOSMesaMode() {
    KelPutEnv("RurRasterType=SWOS");
}

void Driver_Tesselation(float*& vertices, int32_t contourCount, const int32_t* contourSizes,
                        int32_t* primitiveCount, int32_t*& indexCounts, int32_t*& types, int32_t*& indices,
                        int32_t* vertexCount, int32_t windingRule) {
    vNETesselationResult result;
    if (vertices == nullptr || contourSizes == nullptr ||
        !vNETesselate(vertices, contourCount, contourSizes, windingRule, result)) {
        return;
    }
    if (primitiveCount != nullptr) {
        *primitiveCount = result.m_PrimitiveCount;
    }
    indexCounts = result.m_IndexCounts;
    types = result.m_Types;
    indices = result.m_Indices;
    std::free(vertices);
    vertices = result.m_Vertices;
    if (vertexCount != nullptr) {
        *vertexCount = result.m_VertexCount;
    }
}

// --- Objects that the host then owns ---

KelGraphicWindow* Driver_CreateGraphicWindow(int32_t first, int32_t second, int32_t third) {
    vNEEnsureStarted();
    return new (std::nothrow) vNEWindow(first, second, third);
}

KelGraphicWindow* Driver_CreateSlaveGraphicWindow(int32_t first, int32_t second, KelGraphicWindow* master) {
    vNEEnsureStarted();
    return new (std::nothrow) vNEWindow(first, second, master, 0);
}

KelSupport* Driver_CreateSupport(const KelSupport* model, KelPixelImage* target, uint64_t parameter,
                                 uint32_t flags) {
    vNEEnsureStarted();
    return new (std::nothrow) vNESupport(model, target, parameter, flags);
}

KelSupport* Driver_CreateGPUSupport(const KelSupport* model, IRurTexturePtr target, int32_t layer,
                                    uint64_t parameter) {
    return CreateGPUSupport(model, target, layer, parameter, false);
}

KelSupport* Driver_CreateGPUVolatilSupport(const KelSupport* model, IRurTexturePtr target, int32_t layer,
                                           uint64_t parameter) {
    return CreateGPUSupport(model, target, layer, parameter, true);
}

RurTextureFactoryImpl* Driver_CreateTextureFactory() {
    vNEEnsureStarted();
    return new (std::nothrow) vNETextureFactory;
}

KelVisuContextFactory* Driver_SpecificCreateVisuContextFactory() {
    return new (std::nothrow) vNETextureContextFactory;
}

RurSparseManager* Driver_CreateSparseManager() {
    vNEEnsureStarted();
    return new (std::nothrow) vNESparseManager;
}

RurComputeManager* Driver_CreateComputeManager() {
    vNEEnsureStarted();
    return new (std::nothrow) vNEComputeManager;
}

RurGPUIDManager* Driver_CreateGPUIDManager() {
    vNEEnsureStarted();
    return new (std::nothrow) vNEGPUIDManager;
}

IRurCPUBufferPool* Driver_CreateCPUBufferPool() {
    vNEEnsureStarted();
    return new (std::nothrow) vNECPUBufferPool;
}

KelIPhysicalMaterial* Driver_CreatePhysicalMaterial(KelIPhysicalMaterialOwner* owner) {
    vNEEnsureStarted();
    return new (std::nothrow) vPhysicalMaterial(owner);
}

KelIShader* Driver_CreateZEFX0Effect() {
    vNEEnsureStarted();
    return new (std::nothrow) vZEFXEffect;
}

RurMaterialBuilder* Driver_GetMaterialBuilder(const RurMaterialTypeDesc* descriptor) {
    vNEEnsureStarted();
    return descriptor != nullptr ? vNEDefaultResources::CreateMaterialBuilder(*descriptor) : nullptr;
}

void Driver_CreateRawBuffer(RurRawBuffer* buffer) {
    vNEEnsureStarted();
    if (buffer != nullptr) {
        CreateRawBufferStorage(*buffer);
    }
}

// --- Single objects ---

int32_t Driver_AttachVisuTextureToGW(KelGraphicWindow* window, KelVisuTexture* texture, int32_t layer) {
    vNEEnsureStarted();
    const auto* registry = vNEDriverRegistry::GetInstance();
    if (window == nullptr || registry == nullptr) {
        return 0;
    }
    vNEWindow* engineWindow = FindRegistered(registry->GetGraphicWindows(), window);
    if (engineWindow == nullptr) {
        return 0;
    }
    ONK::vSmartPtr<vTextureResource> target;
    if (texture != nullptr) {
        vNETextureIdWrapper* engineTexture = FindRegistered(registry->GetVisuTextures(), texture);
        if (engineTexture == nullptr) {
            return 0;
        }
        engineTexture->CreateGPUTexture(0);
        target = engineTexture->GetResource();
        engineTexture->PrepareDataForFBO(0);
        if (!target) {
            return 0;
        }
    }
    const bool attached = engineWindow->AttachRenderTarget(target, layer);
    if (attached && texture != nullptr) {
        texture->SetTextureForFBO();
    }
    return attached;
}

RurSyncedCaptureDescription* Driver_EnablePixelStreaming(KelSupport* object, uint64_t callback,
                                                         const uint32_t* format) {
    if (object == nullptr) {
        return nullptr;
    }
    vNEEnsureStarted();
    const auto* registry = vNEDriverRegistry::GetInstance();
    if (registry == nullptr) {
        return nullptr;
    }
    if (vNESupport* support = FindRegistered(registry->GetSupports(), object)) {
        return support->EnablePixelStreaming(callback, format);
    }
    if (vNEWindow* window = FindRegistered(registry->GetGraphicWindows(), object)) {
        return window->EnablePixelStreaming(callback, format);
    }
    return nullptr;
}

void Driver_DisablePixelStreaming(KelSupport* object, RurSyncedCaptureDescription* description) {
    if (object == nullptr) {
        return;
    }
    vNEEnsureStarted();
    const auto* registry = vNEDriverRegistry::GetInstance();
    if (registry == nullptr) {
        return;
    }
    if (vNESupport* support = FindRegistered(registry->GetSupports(), object)) {
        support->DisablePixelStreaming(description);
    } else if (vNEWindow* window = FindRegistered(registry->GetGraphicWindows(), object)) {
        window->DisablePixelStreaming(description);
    }
}

int32_t Driver_RetargetGPUSupport(KelSupport* support, IRurTexturePtr target, int32_t layer) {
    vNEEnsureStarted();
    const auto* registry = vNEDriverRegistry::GetInstance();
    if (support == nullptr || registry == nullptr) {
        return 0;
    }
    vNESupport* engineSupport = FindRegistered(registry->GetSupports(), support);
    const ONK::vSmartPtr<vTextureResource> resource = vNETexture_GetResource(target);
    return engineSupport != nullptr && resource && engineSupport->RetargetGPUSupport(resource, layer);
}

int32_t Driver_RemoveTextureImage(const void* image) {
    vNEEnsureStarted();
    if (auto* cache = vVidTextureCache::GetInstance()) {
        cache->Remove(image);
    }
    auto* manager = vNETextureManager::GetInstance();
    return manager != nullptr && manager->RemoveTexture(static_cast<const KelTexturePixelImage*>(image));
}

void Driver_LogZModeActivation(KelSupport* support, int32_t mode) {
    if (support != nullptr) {
        support->GetLetter()->SetZMode(mode);
    }
}

void Driver_SparseActivation(KelSupport* support, int32_t on) {
    if (support != nullptr) {
        constexpr int sparseTextures = 8;
        support->GetLetter()->ActivateAlgo(static_cast<KelRurAlgo::Type>(sparseTextures), on);
    }
}
