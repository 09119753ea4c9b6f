#pragma once
#include <Arbor/KelRurGPUStorageManager.h>
#include <Arbor/list.h>
#include <OndixBase/Export.h>
#include <OndixBase/vVolCacheOfDestroyedElements.h>

#include <cstdint>

class KelCharacterFont;
class KelGraphicWindow;
class vVolCharacterFont;

// Per-frame conductor of the host's immediate drawing. Main thread.
class ONDIXBASE_API vVolController {
public:
    // 0 when the controller exists afterwards, else 1.
    static int32_t CreateInstance();
    static void DestroyInstance();
    // Null before the volatile module started and after it ended.
    static vVolController* GetInstance();
    // At an engine stop: the host parks no destroyed elements any more. 1 without an instance, else 0.
    static int32_t Clean();

    // Begins a frame with the windows that it will draw. Uploads of raw buffers wait for PrepareNewFrame
    // while a window still draws what it culled before: that needs their former data.
    void NotifyNewFrame(const ::list<KelGraphicWindow>& windows);
    // A support that draws at once is a frame by itself. Only gives back what the frame before it used.
    void BeginFrame();
    void PrepareNewFrame(const ::list<KelGraphicWindow>& windows);
    // Uploads what the host changed in its raw buffers at once.
    void UpdateBuffers();

    // The cache for the elements that the host destroys from now on; new ones begin at most once a frame,
    // and not while the last is empty. The caller holds it as long as it uses what it culls now.
    ONK::vSmartPtr<vVolCacheOfDestroyedElements> SetCacheOfDestroyedElements(bool);

    // The one that all windows and supports share: a vVolCharacterFont, made when first asked for. Belongs to
    // the controller.
    KelCharacterFont* GetCharacterFont();
    uint32_t GetFrameCount() const { return m_FrameCount; }
    // The key under which the culling renders keep their GPU data.
    KelRurGPUStorageManager* GetGPUStorage() { return &m_GPUStorage; }

private:
    vVolController() = default;
    ~vVolController();

    KelRurGPUStorageManager m_GPUStorage{nullptr};
    ONK::vWeakPtr<vVolCacheOfDestroyedElements> m_Cache;
    bool m_MayRenewCache = true;  // not yet done in this frame
    uint32_t m_FrameCount = 0;
    bool m_HasPendingUploads = false;
    vVolCharacterFont* m_CharacterFont = nullptr;
};
