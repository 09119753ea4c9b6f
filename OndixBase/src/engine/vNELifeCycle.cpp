#include <Anvil/vCapabilitiesManager.h>
#include <Anvil/vDeviceManager.h>
#include <Anvil/vGraphicsDebugTools.h>
#include <Anvil/vRasterizerLifeCycle.h>
#include <Bedrock/KelSystem.h>
#include <Bedrock/exit_callback.h>
#include <Kiln/vKilnLifeCycles.h>
#include <Kiln/vRenderManager.h>
#include <OndixBase/vNELifeCycle.h>
#include <OndixKernel/vAllocators.h>
#include <OndixKernel/vLifeCycle.h>
#include <OndixKernel/vLog.h>
#include <OndixKernel/vSystem.h>
#include <OndixKernel/vThreadPoolManager.h>
#include <Trowel/KelCleanUpRegistry.h>
#include <Windows/Runtime.h>

#include <atomic>
#include <cstdlib>
#include <memory>
#include <vector>

#include "engine/vNEDriverRegistry.h"
#include "engine/vNEHostServices.h"
#include "engine/vNEInstallation.h"
#include "engine/vNELifeCycleModules.h"
#include "frame/vVolCS.h"
#include "vNERecording.h"
#include "vNESettings.h"

namespace {

enum class State : int { NeverInitialized = 0, Initialized = 1, Terminated = 2 };

std::atomic<State> s_State{State::NeverInitialized};
uint32_t s_InitializingThread = 0;
// A plain pointer: an exit without Terminate leaves the modules alone, because others may still use what they
// own.
ONK::vLifeCycleManager* s_Manager = nullptr;
bool s_WorkerStarted = false;

// Handlers registered later run earlier: those of Initialize still find the engine running, and a clean-up
// that comes after this one finds nothing to do.
[[maybe_unused]] const int s_ExitHook = std::atexit([] { s_State = State::Terminated; });

void ApplyDebugSwitches() {
    if (vNESettings::IsPresent("RurRenderDoc")) {
        vGraphicsDebugTools::Init(1, 0);
    }
    if (vNESettings::IsPresent("RurNsight")) {
        vGraphicsDebugTools::Init(0, 0);
    }
    if (vNESettings::IsPresent("RurDbg")) {
        ONK::AttachAllDebuggers();
    }
    if (vNESettings::IsPresent("RurExceptionFilter")) {
        constexpr uint32_t accessViolation = 0xC0000005u;
        ONK::SetCustomExceptionFilter(accessViolation, 4);
    }
}

template <class Module>
void Register(const char* name) {
    if (!s_Manager->IsRegistered(name)) {
        s_Manager->Register(name, std::make_unique<Module>());
    }
}

// The order is the order of the start; the end runs it backwards.
void RegisterModules() {
    Register<ONK::vLoggerLifeCycle>("ONK::vLoggerLifeCycle");
    Register<vResourceManagerLifeCycle>("vResourceManagerLifeCycle");
    Register<vRenderEngineConfigLifeCycle>("vRenderEngineConfigLifeCycle");
    Register<vRasterizerLifeCycle>("vRasterizerLifeCycle");
    Register<vNEDeviceCreationLifeCycle>("vNEDeviceCreationLifeCycle");
    Register<vRenderEngineLifeCycle>("vRenderEngineLifeCycle");
    Register<vRendererLifeCycle>("vRendererLifeCycle");
    Register<vNEBaseLifeCycle>("vNEBaseLifeCycle");
    Register<vVolLifeCycle>("vVolLifeCycle");
    Register<vDirectLifeCycle>("vDirectLifeCycle");
    Register<vNEMemoryManagerLifeCycle>("vNEMemoryManagerLifeCycle");
}

void HookShutdown() {
    KelCleanUpRegistry::RegisterVisualizationCleanUp(&vNELifeCycle::Terminate);
    KelCleanUpRegistry::Initialize();

    const orv::internal::exit_callback callback(&vNELifeCycle::AbnormalExit, 2);
    if (callback.is_installed()) {
        return;
    }
    // The list is built before its handler is registered, so that it is still there when the handler runs.
    static std::vector<int> s_ExitCallbacks;
    if (std::atexit([] { orv::internal::exit_callback::call(s_ExitCallbacks); }) == 0) {
        s_ExitCallbacks.push_back(callback.id());
    }
}

void ReportBindlessTextures(const vCapabilitiesManager& capabilities) {
    const char* status = "Bindless Textures status: Inactive";
    if (capabilities.IsFeatureSupported(vCapabilitiesManager::eBindlessTexturesNV)) {
        status = "Bindless Textures status: Activated by NV";
    } else if (capabilities.IsFeatureSupported(vCapabilitiesManager::eBindlessTexturesARB)) {
        status = "Bindless Textures status: Activated by ARB";
    }
    ONK::LogAbendTrace(3, "%s", status);
    ONK::LogDefault(5, "%s", status);
}

// Recorded sessions that need ray tracing end at once on a machine without it.
void ExitTestRunWithoutRayTracing(const vCapabilitiesManager& capabilities) {
    if (vNEIsCapturingOrReplaying() && vNESettings::IsPresent("ExitIfNonRTX") &&
        !capabilities.IsAlgorithmSupported(vCapabilitiesManager::eRayTracing)) {
        KelExit(0);
    }
}

}  // namespace

bool vNELifeCycle::Initialize() {
    if (s_State != State::NeverInitialized) {
        return true;
    }
    s_InitializingThread = _Thrd_id();
    ApplyDebugSwitches();
    vNEInstallation_SetDefault();

    // What exists already stems from a start that threw half-way; it is taken up where it stopped.
    if (s_Manager == nullptr) {
        s_Manager = new ONK::vLifeCycleManager;
    }
    ONK::InitAllocator();
    vDeviceManager::CreateInstance();
    vNEDriverRegistry::CreateInstance();
    RegisterModules();
    if (!s_WorkerStarted) {
        vVolCS::StartCullingThread();
        s_WorkerStarted = true;
    }
    s_Manager->InitializeModules();

    HookShutdown();
    s_State = State::Initialized;
    vNEHostServices_Install();

    if (const auto* capabilities = vCapabilitiesManager::GetInstance()) {
        ReportBindlessTextures(*capabilities);
        ExitTestRunWithoutRayTracing(*capabilities);
    }
    return true;
}

bool vNELifeCycle::IsInitialized() {
    return s_State == State::Initialized;
}

bool vNELifeCycle::Terminate() {
    if (s_State != State::Initialized) {
        return true;
    }
    // Also a host that exits while it draws still uses everything.
    if (_Thrd_id() != s_InitializingThread || vRenderManager::IsLocked()) {
        ONK::LogDefault(4, "Impossible to exit cleanly, will not release resources!");
        return false;
    }
    ONK::vThreadPoolManager::DestroyThreadPool();
    vVolCS::StopCullingThread();
    vNEHostServices_Remove();
    const bool terminated = s_Manager->TerminateModules();
    vNEDriverRegistry::DestroyInstance();
    vDeviceManager::DestroyInstance();
    ONK::DestroyAllocator();
    if (terminated) {
        s_Manager->Finalize();
    }
    delete s_Manager;
    s_Manager = nullptr;
    s_State = State::Terminated;
    return true;
}

int vNELifeCycle::AbnormalExit(int code) {
    // The host's own codes for an end that it has already prepared.
    if (code == 106 || code == 107) {
        return code;
    }
    vVolCS::AbortCulling();
    return vRasterizerLifeCycle::AbnormalTerminate(code);
}
