#pragma once
#include <Arbor/list.h>

#include <atomic>
#include <functional>
#include <mutex>
#include <vector>

class KelBaseUnknown;
class KelFrameManager;
class KelGraphicWindow;

// Keeps host elements that were destroyed while a culling thread may still read them.
class KelCacheOfDestroyedElements {
public:
    KelCacheOfDestroyedElements() = default;
    // Gives up the last reference of everything that is parked.
    ~KelCacheOfDestroyedElements();
    KelCacheOfDestroyedElements(const KelCacheOfDestroyedElements&) = delete;
    KelCacheOfDestroyedElements& operator=(const KelCacheOfDestroyedElements&) = delete;

    bool IsEmpty() const;
    // Takes over one reference.
    void Park(KelBaseUnknown* element);

private:
    mutable std::mutex m_Mutex;
    std::vector<KelBaseUnknown*> m_Elements;
};

// The host's frame scheduler: windows ask it for a draw, and it draws them in the next frame, on the main
// thread. The host sets the new-frame function once; then, for each picture, it calls Draw on the windows
// that have changed, and RunFrame.
//
// A frame shows what was culled during the one before. So each picture comes one frame late, and the first
// one after a window's first Expose or a Resize is black. RunFrame draws such a window again without being
// asked: the host calls it as long as the window's HasVolatileWork says so, or it calls _ForceSynchro before
// Draw. While only parts and cameras move, one frame a picture is enough. When a view's place, the background
// or the view mode changes, the window starts again: a host that changes one before each frame, and runs only
// one, never shows a new picture.
//
// A host that copies the main view's camera to a further view does so before RunFrame or in the new-frame
// function. Copied after RunFrame, it has the window start again each time the camera stops or moves on.
//
// The light of a procedural sky is filtered over several frames, so the host goes on drawing while it is.
// In a stereo window that draws into a texture, CapturePixelImage for the other eye drops the frame under
// way, as Expose does.
class KelVisualizationScheduler {
public:
    // Makes the scheduler when there is none. The host keeps the reference that it starts with, so a Release
    // by the engine doesn't end it.
    static KelVisualizationScheduler* CreateInstance();
    // The engine's start makes one, too. Null before it and after DestroyInstance.
    static KelVisualizationScheduler* GetInstance();
    // Gives up the host's reference.
    static void DestroyInstance();

    int AddRef();
    int Release();

    // What the host's window library does in a frame.
    struct FrameFunctions {
        void (*m_Request)(KelGraphicWindow* window) = nullptr;  // the window must be redrawn
        void (*m_Draw)(KelGraphicWindow* window) = nullptr;
        void (*m_Finish)(KelGraphicWindow* window) = nullptr;  // executes what the draw left recorded
        void (*m_EndFrame)() = nullptr;
        // What the window culled still waits to be drawn, so the next frame draws it without a request.
        bool (*m_HasWork)(KelGraphicWindow* window) = nullptr;
    };
    static void SetFrameManager(KelFrameManager* manager, const FrameFunctions& functions);
    // Null until the window library has set one.
    static KelFrameManager* GetFrameManager();
    // Called at the start of every frame with the windows that will be drawn. The host hands them on to
    // Driver_NotifyNewFrame, without which the engine never lets go of what a frame used.
    using NewFrameFunction = std::function<void(::list<KelGraphicWindow>& windows)>;
    static void SetNewFrameFunction(NewFrameFunction function);

    // Remembers the window, once; never draws inside the call.
    void DrawRequest(KelGraphicWindow* window);
    // Forgets the window, also in the middle of a frame.
    void CancelDrawRequest(KelGraphicWindow* window);
    // One frame: draws the requested windows, ends the frame, then runs the delayed destructors that were
    // registered before its end.
    void RunFrame();

    // Runs the function at the end of the next frame.
    void RegisterGenericDelayedDestructor(std::function<void()> destructor);

    // Above 0 while culling threads read the scene.
    void IncrementMultithreadFlag(int change) { m_MultithreadFlag += change; }
    int GetMultithreadFlag() const { return m_MultithreadFlag; }

    // While a cache is current, the host parks in it what it destroys.
    static void SetCacheOfDestroyedElements(KelCacheOfDestroyedElements* cache);
    // A fresh cache, owned by the caller.
    static KelCacheOfDestroyedElements* RenewCacheOfDestroyedElements();
    // Frees the parked elements and the cache, which may still be the current one.
    static void ReleaseSafelyCacheOfDestroyedElements(KelCacheOfDestroyedElements* cache);
    // How the host lets go of an element: parks the reference in the current cache, or releases it at once.
    static void ReleaseElement(KelBaseUnknown* element);

private:
    KelVisualizationScheduler() = default;
    ~KelVisualizationScheduler() = default;

    std::atomic<int> m_cRef{1};
    std::vector<KelGraphicWindow*> m_Requests;
    std::vector<KelGraphicWindow*> m_Unfinished;
    std::vector<KelGraphicWindow*> m_Frame;  // windows of the running frame; null once cancelled
    std::vector<std::function<void()>> m_DelayedDestructors;
    std::atomic<int> m_MultithreadFlag{0};
};
