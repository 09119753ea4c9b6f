#include <Anvil/vCapabilitiesManager.h>
#include <Anvil/vRasterizerManager.h>
#include <Anvil/vRenderEngineConfig.h>
#include <Anvil/vTechVizUtils.h>
#include <Arbor/KelCharacterFont.h>
#include <Bedrock/KelSystem.h>
#include <OndixBase/Driver.h>
#include <OndixBase/vVolController.h>
#include <Satchel/KelRecord.h>
#include <Spindle/KelUnicodeString.h>
#include <Trowel/KelChecks.h>
#include <Windows/HResult.h>

#include <algorithm>
#include <array>
#include <cstdlib>
#include <string>
#include <string_view>

#include "engine/vNEStartGuard.h"
#include "vNERecording.h"
#include "vNESettings.h"

// What the driver interface tells the host about the machine and its texts.

namespace {

// False, with the output untouched, when there is no capability manager or it doesn't know the answer.
bool QueryCapability(uint32_t capability, uint32_t& value) {
    const auto* capabilities = vCapabilitiesManager::GetInstance();
    return capabilities != nullptr && SUCCEEDED(capabilities->GetCapability(0, capability, value));
}

// Rasterizer and host order the fields of a record differently.
RurVRAMRecord ToHostRecord(const vGPUMemoryRecord& record) {
    return {{record.m_Total, record.m_Available, record.m_Shared}, {record.m_Flags, record.m_Device}};
}

}  // namespace

int32_t Driver_DrawMenb(int32_t code) {
    static const int32_t s_UseDrawInfo = vNESettings::GetInt("VolUseDrawInfo", 1);
    static const int32_t s_BuffersAllowed = vNESettings::GetInt("KEL_VBO_ALLOWED", 1);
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

void Driver_GetMaxTextureSize(uint32_t* size) {
    vNEEnsureStarted();
    if (size != nullptr) {
        QueryCapability(vCapabilitiesManager::eMaxTextureSize, *size);
    }
}

void Driver_GetMaxViewportSize(uint32_t* width, uint32_t* height) {
    vNEEnsureStarted();
    if (width == nullptr || height == nullptr) {
        return;
    }
    if (uint32_t size = 0; QueryCapability(vCapabilitiesManager::eMaxViewportSize, size)) {
        *width = *height = size;
    }
    constexpr uint32_t most = 8192;
    const auto isUsable = [](uint32_t side) { return side != 0 && side <= most; };
    if (!isUsable(*width) || !isUsable(*height)) {
        *width = *height = most;
    }
}

void Driver_GetSoftMaxViewportSize(uint32_t* width, uint32_t* height) {
    Driver_GetMaxViewportSize(width, height);
}

void Driver_GetMaxPBufferSize(uint32_t* width, uint32_t* height) {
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

void Driver_GetRGBASize(int32_t* red, int32_t* green, int32_t* blue, int32_t* alpha) {
    for (int32_t* size : {red, green, blue, alpha}) {
        if (size != nullptr) {
            *size = 8;
        }
    }
}

void Driver_GetGPUMemoryInformation(uint32_t* maximum, uint32_t* current) {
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
    uint32_t count = 0;
    manager->GetMemoryRecords(records.data(), count);
    status->m_Count = std::min<uint32_t>(count, records.size());
    std::transform(records.begin(), records.begin() + status->m_Count, status->m_Records, ToHostRecord);
    return status;
}

RurVRAMRecord* Driver_GetVRAMStatusForDev(RurVRAMRecord* record, int32_t device) {
    if (record != nullptr) {
        *record = {};
    }
    vNEEnsureStarted();
    auto* manager = vRasterizerManager::GetInstance();
    if (manager != nullptr && record != nullptr) {
        vGPUMemoryRecord memory{};
        // The rasterizer counts its GPUs from 1.
        manager->GetMemoryRecord(static_cast<uint32_t>(device) + 1, memory);
        *record = ToHostRecord(memory);
    }
    return record;
}

int32_t Driver_GetGraphicAcceleration() {
    vNEEnsureStarted();
    const auto* capabilities = vCapabilitiesManager::GetInstance();
    if (vRasterizerManager::GetInstance() == nullptr || capabilities == nullptr) {
        return 0;
    }
    constexpr uint32_t fullyAcceleratedVendor = 10;
    return capabilities->GetGraphicCardVendor() == fullyAcceleratedVendor ? 2 : 1;
}

void Driver_GetGraphicCardDriver(uint16_t* first, uint16_t* second, uint16_t* third, uint16_t* fourth) {
    vNEEnsureStarted();
    const auto* capsManager = vCapabilitiesManager::GetInstance();
    if (capsManager == nullptr) {
        Check_Pointer_Failed__("capsManager");
        return;
    }
    std::array<uint32_t, 4> parts{};
    capsManager->GetDriverVersion(parts[0], parts[1], parts[2], parts[3]);
    const std::array outputs{first, second, third, fourth};
    for (size_t i = 0; i < outputs.size(); ++i) {
        if (outputs[i] != nullptr) {
            *outputs[i] = static_cast<uint16_t>(parts[i]);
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
    int32_t nbGPU = 0;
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

int32_t Driver_GetLinkedGPUState() {
    const auto* capabilities = vCapabilitiesManager::GetInstance();
    const int32_t state = capabilities != nullptr ? capabilities->GetLinkedGPUState() : -1;
    return state >= 0 && state <= 2 ? state : -1;
}

void Driver_GetInnerHWND(uint32_t value, void* pointer) {
    if (auto* manager = vRasterizerManager::GetInstance()) {
        manager->GetInnerWindow(value, pointer);
    }
}

int32_t Driver_GetSharedContext() {
    return E_FAIL;
}

bool Driver_IsAlgoSupported(const char* name) {
    const auto* capabilities = vCapabilitiesManager::GetInstance();
    if (capabilities == nullptr || name == nullptr) {
        return false;
    }
    const std::string_view algorithm = name;
    if (algorithm == "Raytracing") {
        return capabilities->IsAlgorithmSupported(vCapabilitiesManager::eRayTracing);
    }
    if (algorithm == "DLSSAlgo") {
        return capabilities->IsAlgorithmSupported(vCapabilitiesManager::eDLSSAlgorithm);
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
        return capabilities->IsFeatureSupported(vCapabilitiesManager::eVariableRateShading);
    }
    if (feature == "BindlessTextures") {
        return capabilities->IsFeatureSupported(vCapabilitiesManager::eBindlessTexturesARB) ||
               capabilities->IsFeatureSupported(vCapabilitiesManager::eBindlessTexturesNV);
    }
    return feature == "DLSS" && capabilities->IsFeatureSupported(vCapabilitiesManager::eDLSS);
}

bool Driver_IsClippingSectionsSupported() {
    const auto* capabilities = vCapabilitiesManager::GetInstance();
    const uint32_t version = capabilities != nullptr ? capabilities->GetMaxOpenGLVersionSupported() : 0;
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

void Driver_GetTextPixelDimension(const KelUnicodeString* text, int32_t size, float* width, float* height,
                                  float* depth, float* fontHeight, const int32_t* fontId) {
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

// --- Handed on to the rasterizer ---

double Driver_AOIGetInfoNumber(int32_t info) {
    return vTechVizUtils::AOIGetInfoNumber(info);
}

const char* Driver_AOIGetInfoString(int32_t info) {
    return vTechVizUtils::AOIGetInfoString(info);
}

void Driver_AOISetProperty(int32_t property, uint32_t value, void* pointer) {
    vTechVizUtils::AOISetProperty(property, value, pointer);
}
