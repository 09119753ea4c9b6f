#include <Anvil/vCapabilitiesManager.h>
#include <Anvil/vRasterizerManager.h>
#include <Anvil/vRenderEngineConfig.h>
#include <Anvil/vTechVizUtils.h>
#include <Arbor/KelCharacterFont.h>
#include <Arbor/KelTexturePixelImage.h>
#include <Arbor/KelVisuTexture.h>
#include <Arbor/l_KelSupport.h>
#include <Bedrock/KelSystem.h>
#include <Kiln/vGPUMemoryParameters.h>
#include <Kiln/vTextureResource.h>
#include <OndixBase/Driver.h>
#include <OndixBase/vNELifeCycle.h>
#include <OndixBase/vNETextureManager.h>
#include <OndixBase/vVolController.h>
#include <OndixBase/vVolPacketGenerator.h>
#include <OndixBase/vZEFXEffect.h>
#include <Satchel/KelRecord.h>
#include <Spindle/KelUnicodeString.h>
#include <Trowel/KelChecks.h>

#include <algorithm>
#include <array>
#include <cstdlib>
#include <new>
#include <string>
#include <string_view>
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
#include "vNERecording.h"
#include "vNESettings.h"
#include "vPhysicalMaterial.h"
#include "vid/vVidTextureCache.h"
#include "views/vNERawBufferUploads.h"
#include "views/vNESupport.h"
#include "views/vNEWindow.h"

void vNEEnsureStarted() {
    [[maybe_unused]] static const bool s_Started = vNELifeCycle::Initialize();
}

namespace {

// The registry's own pointer to an object that the host names by a base class; null for one that isn't
// registered.
template <class T, class Base>
T* FindRegistered(const std::vector<T*>& objects, const Base* object) {
    const auto found = std::find_if(objects.begin(), objects.end(),
                                    [&](T* entry) { return static_cast<Base*>(entry) == object; });
    return found != objects.end() ? *found : nullptr;
}

KelSupport* CreateGPUSupport(const KelSupport* model, const IRurTexturePtr& target, std::int32_t layer,
                             std::uint64_t parameter, bool isVolatile) {
    vNEEnsureStarted();
    const ONK::vSmartPtr<vTextureResource> resource = vNETexture_GetResource(target);
    if (!resource) {
        return nullptr;
    }
    return new (std::nothrow) vNESupport(model, resource, layer, parameter, isVolatile);
}

// False, with the output untouched, when there is no capability manager or it doesn't know the answer.
bool QueryCapability(std::uint32_t capability, std::uint32_t& value) {
    const auto* capabilities = vCapabilitiesManager::GetInstance();
    return capabilities != nullptr && SUCCEEDED(capabilities->GetCapability(0, capability, value));
}

// Rasterizer and host order the fields of a record differently.
RurVRAMRecord ToHostRecord(const vGPUMemoryRecord& record) {
    return {record.m_Total, record.m_Available, record.m_Shared, record.m_Flags, record.m_Device};
}

}  // namespace

// --- The engine ---

std::int32_t Driver_InitializeRenderEngine() {
    vNEEnsureStarted();
    return S_OK;
}

void Driver_StopRenderEngine() {
    vNEStopRenderEngine();
}

void Driver_RestartRenderEngine() {
    vNERestartRenderEngine();
}

void Driver_NotifyNewFrame(const list<KelGraphicWindow>* windows) {
    if (windows == nullptr) {
        return;
    }
    for (std::uint32_t i = 0; i < windows->GetCount() && (*windows)[i] != nullptr; ++i) {
        static_cast<vNEWindow*>((*windows)[i])->NotifyNewFrame();
    }
    if (auto* controller = vVolController::GetInstance()) {
        controller->NotifyNewFrame(*windows);
    }
}

void Driver_PrepareNewFrame(const list<KelGraphicWindow>* windows) {
    auto* controller = vVolController::GetInstance();
    if (controller != nullptr && windows != nullptr) {
        controller->PrepareNewFrame(*windows);
    }
}

void Driver_DeleteRenderData(std::uint32_t* storage) {
    auto* generator = vVolPacketGenerator::GetInstance();
    if (storage != nullptr && generator != nullptr) {
        generator->Delete(storage);
    }
}

void Driver_SetVideoMemoryUnloading(bool allow) {
    auto& parameters = vGPUMemoryParameters::s_instance;
    if (allow) {
        parameters.m_Flags &= ~std::uint32_t{vGPUMemoryParameters::eUnloadingOff};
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

void Driver_Tesselation(float*& vertices, std::int32_t contourCount, const std::int32_t* contourSizes,
                        std::int32_t* primitiveCount, std::int32_t*& indexCounts, std::int32_t*& types,
                        std::int32_t*& indices, std::int32_t* vertexCount, std::int32_t windingRule) {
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

KelGraphicWindow* Driver_CreateGraphicWindow(std::int32_t first, std::int32_t second, std::int32_t third) {
    vNEEnsureStarted();
    return new (std::nothrow) vNEWindow(first, second, third);
}

KelGraphicWindow* Driver_CreateSlaveGraphicWindow(std::int32_t first, std::int32_t second,
                                                  KelGraphicWindow* master) {
    vNEEnsureStarted();
    return new (std::nothrow) vNEWindow(first, second, master, 0);
}

KelSupport* Driver_CreateSupport(const KelSupport* model, KelPixelImage* target, std::uint64_t parameter,
                                 std::uint32_t flags) {
    vNEEnsureStarted();
    return new (std::nothrow) vNESupport(model, target, parameter, flags);
}

KelSupport* Driver_CreateGPUSupport(const KelSupport* model, IRurTexturePtr target, std::int32_t layer,
                                    std::uint64_t parameter) {
    return CreateGPUSupport(model, target, layer, parameter, false);
}

KelSupport* Driver_CreateGPUVolatilSupport(const KelSupport* model, IRurTexturePtr target, std::int32_t layer,
                                           std::uint64_t parameter) {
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

// --- Questions ---

std::int32_t Driver_DrawMenb(std::int32_t code) {
    static const std::int32_t s_UseDrawInfo = vNESettings::GetInt("VolUseDrawInfo", 1);
    static const std::int32_t s_BuffersAllowed = vNESettings::GetInt("KEL_VBO_ALLOWED", 1);
    switch (code) {
        case 0:
        case 100:
            return 1;
        case 110:
        case 120:
            return s_BuffersAllowed;
        case 111:
        case 121:
            return 25;
        case 112:
        case 122:
            return 25000000;
        case 200:
            vNEEnsureStarted();
            return s_UseDrawInfo;
        default:
            return 0;
    }
}

void Driver_GetMaxTextureSize(std::uint32_t* size) {
    vNEEnsureStarted();
    if (size != nullptr) {
        QueryCapability(vCapabilitiesManager::eMaxTextureSize, *size);
    }
}

void Driver_GetMaxViewportSize(std::uint32_t* width, std::uint32_t* height) {
    vNEEnsureStarted();
    if (width == nullptr || height == nullptr) {
        return;
    }
    if (std::uint32_t size = 0; QueryCapability(vCapabilitiesManager::eMaxViewportSize, size)) {
        *width = *height = size;
    }
    constexpr std::uint32_t most = 8192;
    const auto isUsable = [](std::uint32_t side) { return side != 0 && side <= most; };
    if (!isUsable(*width) || !isUsable(*height)) {
        *width = *height = most;
    }
}

void Driver_GetSoftMaxViewportSize(std::uint32_t* width, std::uint32_t* height) {
    Driver_GetMaxViewportSize(width, height);
}

void Driver_GetMaxPBufferSize(std::uint32_t* width, std::uint32_t* height) {
    if (width == nullptr || height == nullptr) {
        return;
    }
    if (vNEIsCapturingOrReplaying()) {
        *width = *height = 1024;
        return;
    }
    Driver_GetMaxTextureSize(width);
    Driver_GetMaxTextureSize(height);
}

void Driver_GetRGBASize(std::int32_t* red, std::int32_t* green, std::int32_t* blue, std::int32_t* alpha) {
    for (std::int32_t* size : {red, green, blue, alpha}) {
        if (size != nullptr) {
            *size = 8;
        }
    }
}

void Driver_GetGPUMemoryInformation(std::uint32_t* maximum, std::uint32_t* current) {
    if (maximum == nullptr) {
        Check_Pointer_Failed__("oMaxMemoryAvailable");
        return;
    }
    if (current == nullptr) {
        Check_Pointer_Failed__("oCurMemoryAvailable");
        return;
    }
    vNEEnsureStarted();
    const auto* capsManager = vCapabilitiesManager::GetInstance();
    if (capsManager == nullptr) {
        Check_Pointer_Failed__("capsManager");
        return;
    }
    capsManager->GetCapability(0, vCapabilitiesManager::eMaxMemoryAvailable, *maximum);
    capsManager->GetCapability(0, vCapabilitiesManager::eCurrentMemoryAvailable, *current);
}

RurVRAMStatus* Driver_GetVRAMStatus(RurVRAMStatus* status) {
    if (status != nullptr) {
        *status = {};
    }
    vNEEnsureStarted();
    auto* manager = vRasterizerManager::GetInstance();
    if (manager == nullptr || status == nullptr) {
        return status;
    }
    std::array<vGPUMemoryRecord, 8> records{};
    std::uint32_t count = 0;
    manager->GetMemoryRecords(records.data(), count);
    status->m_Count = std::min<std::uint32_t>(count, records.size());
    std::transform(records.begin(), records.begin() + status->m_Count, status->m_Records, ToHostRecord);
    return status;
}

RurVRAMRecord* Driver_GetVRAMStatusForDev(RurVRAMRecord* record, std::int32_t device) {
    if (record != nullptr) {
        *record = {};
    }
    vNEEnsureStarted();
    auto* manager = vRasterizerManager::GetInstance();
    if (manager != nullptr && record != nullptr) {
        vGPUMemoryRecord memory{};
        // The rasterizer counts its GPUs from 1.
        manager->GetMemoryRecord(static_cast<std::uint32_t>(device) + 1, memory);
        *record = ToHostRecord(memory);
    }
    return record;
}

std::int32_t Driver_GetGraphicAcceleration() {
    vNEEnsureStarted();
    const auto* capabilities = vCapabilitiesManager::GetInstance();
    if (vRasterizerManager::GetInstance() == nullptr || capabilities == nullptr) {
        return 0;
    }
    constexpr std::uint32_t fullyAcceleratedVendor = 10;
    return capabilities->GetGraphicCardVendor() == fullyAcceleratedVendor ? 2 : 1;
}

void Driver_GetGraphicCardDriver(std::uint16_t* first, std::uint16_t* second, std::uint16_t* third,
                                 std::uint16_t* fourth) {
    vNEEnsureStarted();
    const auto* capsManager = vCapabilitiesManager::GetInstance();
    if (capsManager == nullptr) {
        Check_Pointer_Failed__("capsManager");
        return;
    }
    std::array<std::uint32_t, 4> parts{};
    capsManager->GetDriverVersion(parts[0], parts[1], parts[2], parts[3]);
    const std::array outputs{first, second, third, fourth};
    for (std::size_t i = 0; i < outputs.size(); ++i) {
        if (outputs[i] != nullptr) {
            *outputs[i] = static_cast<std::uint16_t>(parts[i]);
        }
    }
}

void Driver_GetOpenGLVendorAndRenderer(const char** vendor, const char** renderer) {
    if (vendor == nullptr) {
        Check_Pointer_Failed__("oVendor");
        return;
    }
    if (renderer == nullptr) {
        Check_Pointer_Failed__("oRenderer");
        return;
    }
    vNEEnsureStarted();
    const auto* capsManager = vCapabilitiesManager::GetInstance();
    if (capsManager == nullptr) {
        Check_Pointer_Failed__("capsManager");
        return;
    }
    *vendor = vCapabilitiesManager::ConvertVendorID(capsManager->GetGraphicCardVendor());
    const vGPURecord* gpuList = nullptr;
    std::int32_t nbGPU = 0;
    capsManager->GetAvailableGPU(gpuList, nbGPU);
    if (gpuList == nullptr) {
        Check_Pointer_Failed__("gpuList");
        return;
    }
    // Fixed by the first answer, because hosts keep the pointer.
    static std::string s_Renderer;
    if (nbGPU <= 0) {
        Check_TRUE_Failed__("nbGPU > 0");
    } else if (s_Renderer.empty()) {
        s_Renderer = gpuList[0].m_Name;
    }
    *renderer = s_Renderer.c_str();
}

std::int32_t Driver_GetLinkedGPUState() {
    const auto* capabilities = vCapabilitiesManager::GetInstance();
    const std::int32_t state = capabilities != nullptr ? capabilities->GetLinkedGPUState() : -1;
    return state >= 0 && state <= 2 ? state : -1;
}

void Driver_GetInnerHWND(std::uint32_t value, void* pointer) {
    if (auto* manager = vRasterizerManager::GetInstance()) {
        manager->GetInnerWindow(value, pointer);
    }
}

std::int32_t Driver_GetSharedContext() {
    return E_FAIL;
}

bool Driver_IsAlgoSupported(const char* name) {
    const auto* capabilities = vCapabilitiesManager::GetInstance();
    if (capabilities == nullptr || name == nullptr) {
        return false;
    }
    const std::string_view algorithm = name;
    if (algorithm == "Raytracing") {
        return capabilities->IsAlgorithmSupported(9);
    }
    if (algorithm == "DLSSAlgo") {
        return capabilities->IsAlgorithmSupported(10);
    }
    return true;
}

bool Driver_IsFeatureSupported(const char* name) {
    const auto* capabilities = vCapabilitiesManager::GetInstance();
    if (capabilities == nullptr || name == nullptr) {
        return false;
    }
    const std::string_view feature = name;
    // Spelled as the hosts ask for it.
    if (feature == "VaribaleRateShading") {
        return capabilities->IsFeatureSupported(40);
    }
    if (feature == "BindlessTextures") {
        return capabilities->IsFeatureSupported(33) || capabilities->IsFeatureSupported(34);
    }
    return feature == "DLSS" && capabilities->IsFeatureSupported(47);
}

bool Driver_IsClippingSectionsSupported() {
    const auto* capabilities = vCapabilitiesManager::GetInstance();
    const std::uint32_t version = capabilities != nullptr ? capabilities->GetMaxOpenGLVersionSupported() : 0;
    return version >= 2 && version <= 6;
}

bool Driver_IsGammaCorrectionAvailable() {
    vNEEnsureStarted();
    const auto* manager = vRenderEngineConfigManager::GetInstance();
    const vRenderEngineConfig* config = manager != nullptr ? manager->GetConfig() : nullptr;
    return config != nullptr && config->IsGammaCorrectionAvailable();
}

bool Driver_IsInitWithOSMesa() {
    if (KelRecord::GetMain() != nullptr && vNESettings::StartsWith("RurSkipGPUCheckPCS", '1')) {
        const char* text = KelGetEnv("RurRasterType");
        const std::string_view type = text != nullptr ? text : "";
        const auto isOffscreen = [](std::string_view part) { return part == "OS" || part == "os"; };
        return isOffscreen(type.substr(0, 2)) || (type.size() > 2 && isOffscreen(type.substr(2, 2)));
    }
    return vRasterizerManager::IsOffscreenRasterizer();
}

KelCharacterFont* Driver_GetGlobalCharacterFont() {
    auto* controller = vVolController::GetInstance();
    return controller != nullptr ? controller->GetCharacterFont() : nullptr;
}

void Driver_GetTextPixelDimension(const KelUnicodeString* text, std::int32_t size, float* width,
                                  float* height, float* depth, float* fontHeight,
                                  const std::int32_t* fontId) {
    vNEEnsureStarted();
    KelCharacterFont* font = Driver_GetGlobalCharacterFont();
    if (font == nullptr || text == nullptr || width == nullptr || height == nullptr || depth == nullptr ||
        fontHeight == nullptr || fontId == nullptr) {
        return;
    }
    if (text->GetLengthInChar() == 0) {
        *width = *height = *depth = *fontHeight = 0.0f;
        return;
    }
    const int formerFont = KelCharacterFont::_currentFont;
    KelCharacterFont::_currentFont = *fontId;
    const int index = font->GetFontIndex(static_cast<float>(size));
    // A font without sizes has no entry for any index.
    if (index >= 0 && index < font->GetSizeCount() * KelCharacterFont::kStyleCount) {
        int w = 0;
        int h = 0;
        int d = 0;
        font->GetStringSize(*text, &w, &h, &d, index);
        *width = static_cast<float>(std::abs(w));
        *height = static_cast<float>(std::abs(h));
        *depth = static_cast<float>(std::abs(d));
        *fontHeight = static_cast<float>(font->GetFontHeight(index));
    }
    KelCharacterFont::_currentFont = formerFont;
}

// --- Single objects ---

std::int32_t Driver_AttachVisuTextureToGW(KelGraphicWindow* window, KelVisuTexture* texture,
                                          std::int32_t layer) {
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

RurSyncedCaptureDescription* Driver_EnablePixelStreaming(KelSupport* object, std::uint64_t callback,
                                                         const std::uint32_t* format) {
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

std::int32_t Driver_RetargetGPUSupport(KelSupport* support, IRurTexturePtr target, std::int32_t layer) {
    vNEEnsureStarted();
    const auto* registry = vNEDriverRegistry::GetInstance();
    if (support == nullptr || registry == nullptr) {
        return 0;
    }
    vNESupport* engineSupport = FindRegistered(registry->GetSupports(), support);
    const ONK::vSmartPtr<vTextureResource> resource = vNETexture_GetResource(target);
    return engineSupport != nullptr && resource && engineSupport->RetargetGPUSupport(resource, layer);
}

std::int32_t Driver_RemoveTextureImage(const void* image) {
    vNEEnsureStarted();
    if (auto* cache = vVidTextureCache::GetInstance()) {
        cache->Remove(image);
    }
    auto* manager = vNETextureManager::GetInstance();
    return manager != nullptr && manager->RemoveTexture(static_cast<const KelTexturePixelImage*>(image));
}

void Driver_LogZModeActivation(KelSupport* support, std::int32_t mode) {
    if (support != nullptr) {
        support->GetLetter()->SetZMode(mode);
    }
}

void Driver_SparseActivation(KelSupport* support, std::int32_t on) {
    if (support != nullptr) {
        constexpr int sparseTextures = 8;
        support->GetLetter()->ActivateAlgo(static_cast<KelRurAlgo::Type>(sparseTextures), on);
    }
}

// --- Handed on to the rasterizer ---

double Driver_AOIGetInfoNumber(std::int32_t info) {
    return vTechVizUtils::AOIGetInfoNumber(info);
}

const char* Driver_AOIGetInfoString(std::int32_t info) {
    return vTechVizUtils::AOIGetInfoString(info);
}

void Driver_AOISetProperty(std::int32_t property, std::uint32_t value, void* pointer) {
    vTechVizUtils::AOISetProperty(property, value, pointer);
}

// --- Fixed answers: what stands behind these entries is done elsewhere, or no longer needed ---

void Driver_ApiMarker() {}
void Driver_DeleteDLTexture() {}
void Driver_DeleteFBO() {}
void Driver_DeleteRenderAllData() {}
void Driver_DeleteRenderBuffer() {}
void Driver_RemoveRurMaterial() {}
void Driver_UnmapBuffer() {}

void* Driver_CreateGraphicWindowAux() {
    return nullptr;
}
void* Driver_CreateHardOcclusionSupport() {
    return nullptr;
}
void* Driver_CreateSupportDC() {
    return nullptr;
}
void* Driver_GetOGLVendor() {
    return nullptr;
}
void* Driver_LoadShaderTexture() {
    return nullptr;
}
void* Driver_LoadShaderTextureFile() {
    return nullptr;
}
void* Driver_MapBuffer() {
    return nullptr;
}
void* Driver_UncompressDXTNPixelImage() {
    return nullptr;
}

std::int32_t Driver_GetNonPowerOfTwoSupport() {
    return 1;
}
std::int32_t Driver_GetPBufferSupport() {
    return 1;
}
std::int32_t Driver_GetShadowMappingAbilityFlag() {
    return 1;
}
std::int32_t Driver_GetTextureRectangleAbilityFlag() {
    return 1;
}
std::int32_t Driver_IsOSMesaMode() {
    return 1;
}
std::int32_t Driver_IsOpenGLExtensionPresent() {
    return 1;
}
std::int32_t ORVALIS_Tarn2_INTERNAL_OndixBase() {
    return 1;
}
