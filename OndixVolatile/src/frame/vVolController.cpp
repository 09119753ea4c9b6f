/*
 * Holds the state that all viewpoints share from frame to frame. NotifyNewFrame opens a frame: it
 * notifies the pools and managers, creates pending raw buffers and either updates them or leaves
 * that to PrepareNewFrame. SetCacheOfDestroyedElements gives each culling frame the cache it has
 * to hold, renewed at most once per frame while one is alive. CreateInstance must come first, as
 * GetInstance just returns what is there.
 */
#include <Arbor/KelSupport.h>
#include <Arbor/KelVisualizationScheduler.h>
#include <Arbor/RurRawBufferManager.h>
#include <OndixBase/vNETextureManager.h>
#include <OndixBase/vVolController.h>
#include <Trowel/KelChecks.h>

#include <new>

#include "batching/vVolMaterialPool.h"
#include "frame/vVolDeferredReleaseMap.h"
#include "render/vVolStateTracker.h"
#include "text/vVolCharacterFont.h"
#include "vNESettings.h"
#include "vTextureResourceManager.h"
#include "vid/vVidController.h"
#include "views/vNERawBufferUploads.h"
#include "views/vNEWindow.h"

namespace {

constexpr uint32_t kFramesPerCollection = 10;  // of textures whose images died

vVolController* s_Instance = nullptr;

// Read once at program start; the setting counts as on with any value but "0".
const bool s_RenewsCacheOnEachFrame =
    vNESettings::IsPresent("RurRenewCacheOfDestroyedElementsOnEachFrame") &&
    !vNESettings::Equals("RurRenewCacheOfDestroyedElementsOnEachFrame", "0");

bool IsVolatileWorkPending(const list<KelGraphicWindow>& windows) {
    // The list ends at its first null entry, and each window must be a vNEWindow for the cast to
    // hold.
    for (uint32_t i = 0; i < windows.GetCount() && windows[i] != nullptr; ++i) {
        if (static_cast<const vNEWindow*>(windows[i])->HasVolatileWorkPending()) {
            return true;
        }
    }
    return false;
}

RurRawBufferManager* GetRawBufferManager() {
    RurRawBufferManager* const manager = RurRawBufferManager::GetInstance();
    // The failure is reported here, but callers still get null and have to test for it.
    if (!manager) {
        Check_Pointer_Failed__("RawBufferManager");
    }
    return manager;
}

}  // namespace

int32_t vVolController::CreateInstance() {
    if (s_Instance == nullptr) {
        s_Instance = new (std::nothrow) vVolController;
    }
    // 0 means success, also when the instance already existed; 1 means that memory ran out.
    return s_Instance ? 0 : 1;
}

void vVolController::DestroyInstance() {
    delete s_Instance;
    s_Instance = nullptr;
}

vVolController* vVolController::GetInstance() {
    return s_Instance;
}

vVolController::~vVolController() {
    KelVisualizationScheduler::SetCacheOfDestroyedElements(nullptr);
    if (m_CharacterFont) {
        // The supports that it was installed on may live on.
        if (KelSupport::_kelfont == m_CharacterFont) {
            KelSupport::_kelfont = nullptr;
        }
        m_CharacterFont->DestroyOGLCharacterFont();
    }
}

int32_t vVolController::Clean() {
    if (s_Instance == nullptr) {
        return 1;
    }
    KelVisualizationScheduler::SetCacheOfDestroyedElements(nullptr);
    return 0;
}

void vVolController::NotifyNewFrame(const list<KelGraphicWindow>& windows) {
    ++m_FrameCount;
    vVolDeferredReleaseMap::GetInstance()->NextFrame();
    // Lets the first SetCacheOfDestroyedElements of this frame look for a renewal; later calls
    // share its result.
    m_MayRenewCache = true;
    BeginFrame();
    // True in frames 10, 20, 30 and so on.
    if (m_FrameCount % kFramesPerCollection == 0) {
        vTextureResourceManager* const texResourceMgr = vTextureResourceManager::GetInstance();
        if (!texResourceMgr) {
            Check_Pointer_Failed__("texResourceMgr");
            return;
        }
        texResourceMgr->Clean();
    }
    // Buffers are created in any case. Their update waits for PrepareNewFrame if a window still
    // has volatile work pending.
    m_HasPendingUploads = IsVolatileWorkPending(windows);
    if (RurRawBufferManager* const rawBufferManager = GetRawBufferManager()) {
        _CreatePendingRawBuffers(*rawBufferManager);
        if (!m_HasPendingUploads) {
            _UpdatePendingRawBuffers(*rawBufferManager);
        }
    }
}

void vVolController::BeginFrame() {
    if (auto* tracker = vVolStateTracker::GetInstance()) {
        tracker->NotifyNewFrame();
    }
    if (auto* materials = vVolMaterialPool::GetInstance()) {
        materials->NotifyNewFrame();
    }
    if (auto* textures = vNETextureManager::GetInstance()) {
        textures->NotifyNewFrame();
    }
    if (auto* imageTextures = vTextureResourceManager::GetInstance()) {
        imageTextures->NotifyNewFrame();
    }
    vVidController::NotifyNewFrame();
}

void vVolController::PrepareNewFrame(const list<KelGraphicWindow>& /*windows*/) {
    // The flag is cleared only after an update, so without a manager the uploads stay pending.
    if (m_HasPendingUploads && GetRawBufferManager() != nullptr) {
        UpdateBuffers();
        m_HasPendingUploads = false;
    }
}

void vVolController::UpdateBuffers() {
    if (RurRawBufferManager* const rawBufferManager = GetRawBufferManager()) {
        _UpdatePendingRawBuffers(*rawBufferManager);
    }
}

// The argument is ignored. m_Cache doesn't keep the cache alive, the returned reference does, so a
// cache ends once the last frame that holds it is gone.
ONK::vSmartPtr<vVolCacheOfDestroyedElements> vVolController::SetCacheOfDestroyedElements(bool) {
    ONK::vSmartPtr<vVolCacheOfDestroyedElements> cache = m_Cache.Lock();
    if (m_MayRenewCache || !cache) {
        m_MayRenewCache = false;
        // An empty cache is used again in the next frame unless the setting forces a new one.
        if (!cache || s_RenewsCacheOnEachFrame || !cache->IsEmpty()) {
            const auto next = vVolCacheOfDestroyedElements::CreateInstance();
            // The old cache holds the new one, so that its end doesn't clear the scheduler's
            // current cache.
            if (cache && next) {
                cache->SetKeepAliveCache(next);
            }
            // Without memory for a new one the old one goes on.
            if (next) {
                cache = next;
                m_Cache = next;
            }
        }
    }
    KelVisualizationScheduler::SetCacheOfDestroyedElements(cache ? cache->GetCurrentCache() : nullptr);
    return cache;
}

KelCharacterFont* vVolController::GetCharacterFont() {
    // Made on first use; the destructor takes it down.
    if (!m_CharacterFont) {
        m_CharacterFont = new vVolCharacterFont;
    }
    return m_CharacterFont;
}
