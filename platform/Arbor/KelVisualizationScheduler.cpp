/*
 * Collects draw requests and turns them into frames, one RunFrame at a time. Requested windows
 * move from m_Requests to m_Frame, go through the window library's functions, and wait in
 * m_Unfinished when they still have work. The instance, the frame functions and the current cache
 * are shared by the whole process. Elements that are let go take a separate path: they are parked
 * while a cache is current, and released when that cache is deleted.
 */
#include <Arbor/KelVisualizationScheduler.h>
#include <Bedrock/KelBaseUnknown.h>

#include <algorithm>
#include <utility>

namespace {

KelVisualizationScheduler* s_Instance = nullptr;
KelFrameManager* s_FrameManager = nullptr;
KelVisualizationScheduler::FrameFunctions s_FrameFunctions;
std::atomic<KelCacheOfDestroyedElements*> s_Cache{nullptr};

// Built on first use, so a call during another file's static initialization finds it ready.
KelVisualizationScheduler::NewFrameFunction& GetNewFrameFunction() {
    static KelVisualizationScheduler::NewFrameFunction function;
    return function;
}

}  // namespace

KelCacheOfDestroyedElements::~KelCacheOfDestroyedElements() {
    for (KelBaseUnknown* element : m_Elements) {
        element->Release();
    }
}

bool KelCacheOfDestroyedElements::IsEmpty() const {
    const std::lock_guard lock(m_Mutex);
    return m_Elements.empty();
}

void KelCacheOfDestroyedElements::Park(KelBaseUnknown* element) {
    const std::lock_guard lock(m_Mutex);
    m_Elements.push_back(element);
}

KelVisualizationScheduler* KelVisualizationScheduler::CreateInstance() {
    if (!s_Instance) {
        s_Instance = new KelVisualizationScheduler;
    }
    return s_Instance;
}

KelVisualizationScheduler* KelVisualizationScheduler::GetInstance() {
    return s_Instance;
}

void KelVisualizationScheduler::DestroyInstance() {
    // The pointer is cleared first, so GetInstance answers null even while other references keep
    // the scheduler alive.
    if (KelVisualizationScheduler* scheduler = std::exchange(s_Instance, nullptr)) {
        scheduler->Release();
    }
}

int KelVisualizationScheduler::AddRef() {
    return ++m_cRef;
}

int KelVisualizationScheduler::Release() {
    // Kept in a local, because m_cRef is gone after the delete.
    const int remaining = --m_cRef;
    if (remaining == 0) {
        delete this;
    }
    return remaining;
}

void KelVisualizationScheduler::SetFrameManager(KelFrameManager* manager, const FrameFunctions& functions) {
    s_FrameManager = manager;
    s_FrameFunctions = functions;
}

KelFrameManager* KelVisualizationScheduler::GetFrameManager() {
    return s_FrameManager;
}

void KelVisualizationScheduler::SetNewFrameFunction(NewFrameFunction function) {
    GetNewFrameFunction() = std::move(function);
}

void KelVisualizationScheduler::DrawRequest(KelGraphicWindow* window) {
    if (window && std::find(m_Requests.begin(), m_Requests.end(), window) == m_Requests.end()) {
        m_Requests.push_back(window);
    }
}

void KelVisualizationScheduler::CancelDrawRequest(KelGraphicWindow* window) {
    std::erase(m_Requests, window);
    std::erase(m_Unfinished, window);
    // Nulled, not erased: RunFrame may be walking m_Frame by index, and an erase would make it
    // skip a window.
    std::replace(m_Frame.begin(), m_Frame.end(), window, static_cast<KelGraphicWindow*>(nullptr));
}

void KelVisualizationScheduler::RunFrame() {
    // Keeps the scheduler alive if a callback calls DestroyInstance during the frame.
    AddRef();
    // Emptied before the first callback, so a request made during the frame waits for the next
    // one.
    m_Frame = std::exchange(m_Requests, {});
    const auto callForEach = [this](void (*function)(KelGraphicWindow*)) {
        // By index: the call may cancel any window of the frame.
        for (size_t i = 0; function && i < m_Frame.size(); ++i) {
            if (m_Frame[i]) {
                function(m_Frame[i]);
            }
        }
    };
    callForEach(s_FrameFunctions.m_Request);
    // Added after the request calls, so these windows are drawn without one. With requests A, B
    // and unfinished B, C, the frame is A, B, C, and only A and B got m_Request.
    for (KelGraphicWindow* window : std::exchange(m_Unfinished, {})) {
        if (std::find(m_Frame.begin(), m_Frame.end(), window) == m_Frame.end()) {
            m_Frame.push_back(window);
        }
    }
    if (GetNewFrameFunction()) {
        list<KelGraphicWindow> windows;
        for (KelGraphicWindow* window : m_Frame) {
            if (window) {
                windows.Append(window);
            }
        }
        GetNewFrameFunction()(windows);
    }
    // Every window is drawn before the first one is finished.
    callForEach(s_FrameFunctions.m_Draw);
    callForEach(s_FrameFunctions.m_Finish);
    for (KelGraphicWindow* window : std::exchange(m_Frame, {})) {
        if (window && s_FrameFunctions.m_HasWork && s_FrameFunctions.m_HasWork(window)) {
            m_Unfinished.push_back(window);
        }
    }

    // What a subscriber registers at the frame's end belongs to the next frame.
    const auto destructors = std::exchange(m_DelayedDestructors, {});
    if (s_FrameFunctions.m_EndFrame) {
        s_FrameFunctions.m_EndFrame();
    }
    // Walks a local list, so a destructor may register another one, which then runs in the next
    // frame.
    for (const auto& destructor : destructors) {
        destructor();
    }
    // May delete the scheduler, so no member may be used after it.
    Release();
}

void KelVisualizationScheduler::RegisterGenericDelayedDestructor(std::function<void()> destructor) {
    m_DelayedDestructors.push_back(std::move(destructor));
}

void KelVisualizationScheduler::SetCacheOfDestroyedElements(KelCacheOfDestroyedElements* cache) {
    s_Cache = cache;
}

KelCacheOfDestroyedElements* KelVisualizationScheduler::RenewCacheOfDestroyedElements() {
    return new KelCacheOfDestroyedElements;
}

void KelVisualizationScheduler::ReleaseSafelyCacheOfDestroyedElements(KelCacheOfDestroyedElements* cache) {
    // A copy, because a failed exchange overwrites it. The current pointer is cleared only if it
    // still names this cache; a newer one stays current.
    KelCacheOfDestroyedElements* expected = cache;
    s_Cache.compare_exchange_strong(expected, nullptr);
    delete cache;
}

void KelVisualizationScheduler::ReleaseElement(KelBaseUnknown* element) {
    // Read once, so the test and Park use the same cache even if another becomes current in
    // between.
    if (KelCacheOfDestroyedElements* cache = s_Cache) {
        cache->Park(element);
    } else {
        element->Release();
    }
}
