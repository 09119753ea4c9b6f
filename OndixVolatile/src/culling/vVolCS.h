#pragma once
#include <Kiln/vCullingSystem.h>

#include <vector>

class KelSupport;
class KelViewpoint;
class vNEMaterialCache;
class vPassSystemRuntime;

// Stands in the scene of a viewpoint for everything that is culled there: the culling systems of the
// retained scene don't stand in it themselves but listen here. Held by the viewpoint. Main thread, except
// for the one worker thread "Culling Render" of all viewpoints.
class vVolCS final : public vNode3DCS {
public:
    static ONK::vSmartPtr<vVolCS> Create(KelSupport& support, KelViewpoint& viewpoint,
                                         vNEMaterialCache& materials, bool compiledReps, bool isDirectOnly);

    vRecyclePoolRef<vPushContext> PreCull(vRecyclePoolRef<vPushContext> context) override;
    void Cull(vPushContext& context) override;
    void Prepare(vPushContext& context) override;

    // Listeners are called in the order in which they came. Null is ignored.
    void AddListener(vCullingSystem* system);
    // The last listener takes the place.
    void RemoveListener(vCullingSystem* system);

    // What the frames of the host's immediate drawing need. Every frame is culled when it is drawn, so that
    // none ever waits.
    void Invalidate() {}
    void SetQueuedFramesOnly() {}
    void SetCompiledReps(bool) {}
    void SetPassSystemRuntime(vPassSystemRuntime*) {}
    bool NeedsCull() const { return false; }
    bool HasQueuedFrames() const { return false; }
    void ClearPendingLists() {}
    void FlushDeferredReleases() {}
    void ResetDisplayLists(bool) {}

    // The engine's start and end; on the thread that starts and ends the engine.
    static void StartCullingThread();
    static void StopCullingThread();
    // From an exit path on any thread: nobody waits for a culling task any more.
    static void AbortCulling();

private:
    vVolCS() = default;

    std::vector<ONK::vSmartPtr<vCullingSystem>> m_Listeners;
};
