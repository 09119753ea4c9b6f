#pragma once
#include <Arbor/KelReference.h>
#include <Kiln/vCullingSystem.h>
#include <Kiln/vNodeBase.h>
#include <OndixBase/vNEPassFilter.h>

#include <array>
#include <cstdint>
#include <deque>
#include <memory>
#include <set>
#include <vector>

#include "frame/vVolKeptMarks.h"

class KelCullingRender;
class KelGraphicMaterial;
class KelSupport;
class KelViewpoint;
class vNEMaterialCache;
class vPassSystemRuntime;
class vPassThroughContext;
class vVolCullingFrame;
class vVolRenderable;
struct KelRurHighlightRenderingData;

namespace ONK {
class vSynchroNode;
}

// Stands in the scene of a viewpoint for everything that is culled there: copies the viewpoint into culling
// frames, has the host cull them and hands them on to be drawn. The culling systems of the retained scene
// don't stand in the scene themselves but listen here. Held by the viewpoint. Main thread, except for the one
// worker thread "Culling Render" of all viewpoints, which only runs _RunCullingTask.
class vVolCS final : public vNode3DCS {
public:
    // isDirectOnly: the host's ordinary reps are drawn by the retained scene alone. Null when memory runs
    // out.
    static ONK::vSmartPtr<vVolCS> Create(KelSupport& support, KelViewpoint& viewpoint,
                                         vNEMaterialCache& materials, bool compiledReps, bool isDirectOnly);

    vRecyclePoolRef<vPushContext> PreCull(vRecyclePoolRef<vPushContext> context) override;
    void Cull(vPushContext& context) override;
    void Prepare(vPushContext& context) override;

    // Listeners are called in the order in which they came. Null is ignored.
    void AddListener(vCullingSystem* system);
    // The last listener takes the place.
    void RemoveListener(vCullingSystem* system);
    // Reps that such an observer has compiled are left to it, while SetCompiledReps is on.
    void AddCompiledRepObserver(uint64_t key) { m_CompiledRepObservers.insert(key); }
    void RemoveCompiledRepObserver(uint64_t key) { m_CompiledRepObservers.erase(key); }
    void SetCompiledReps(bool on) { m_CompiledReps = on; }

    // The next request culls a new frame; the next one draws a frame that waits.
    void Invalidate() { m_NewFrameRequested = true; }
    // The next request draws in any case: when no frame waits, it culls one and draws that at once. Until
    // then a requested frame isn't taken as a reason for a request of its own.
    void DrawInSameFrame() { m_DrawFrame = true; }
    bool NeedsCull() const { return HasQueuedFrames() || (m_NewFrameRequested && !m_DrawFrame); }
    bool HasQueuedFrames() const { return !m_QueuedFrames.empty(); }
    // One of them runs the passes with this switch.
    bool HasQueuedPasses(vNEPassFilter::EType type) const;
    void ClearPendingLists();
    // The next frame draws the marks of the selected parts in any case.
    void ForgetMarks() { m_Marks.Forget(); }
    // At the end of a request: waits for all culling tasks and lets go of what others have had their time
    // with.
    void FlushDeferredReleases();
    // What the host's culling left in the viewpoints of the drawn frame goes only if asked to.
    void ResetDisplayLists(bool resetViewpoints);
    void SetPassSystemRuntime(vPassSystemRuntime* runtime);

    // Afterwards no culling task of any viewpoint runs.
    static void WaitAllCullTasks() { _WaitAllCullTasks(); }
    // The engine's start and end; on the thread that starts and ends the engine.
    static void StartCullingThread();
    static void StopCullingThread();
    // From an exit path on any thread: nobody waits for a culling task any more.
    static void AbortCulling();

private:
    enum RenderKind : uint32_t { eMain, eHighlight, ePreHighlight, eOnTop, eRenderKindCount };

    vVolCS(KelSupport& support, KelViewpoint& viewpoint, vNEMaterialCache& materials, bool compiledReps,
           bool isDirectOnly);
    ~vVolCS() override;

    // One more frame of what the context says, behind those that wait.
    // False when memory runs out.
    bool _QueueFrame(const vRecyclePoolRef<vPushContext>& context);
    void _CullNewFrame(const ONK::vSmartPtr<vVolCullingFrame>& frame);
    // What the retained scene's culling takes as too small.
    void _FillCullingSizes(const vVolCullingFrame& frame) const;
    void _DrawOldestFrame(const vPushContext& context);
    // Length of a pixel on the near plane, times the precision; 0 without a picture.
    static double _ComputePixelCullingSize(float width, float height, double precision,
                                           const KelViewpoint* viewpoint);

    // The culling task of the frame in flight: vVolCS_Task.cpp.
    void _QueueCullingTask();
    void _JoinCullTask();
    void _RunCullingTask();
    void _SetupCullingRender(KelCullingRender& render, bool keepsGPUData) const;
    std::unique_ptr<KelCullingRender> _CreateCullingRender() const;
    // None when the support doesn't highlight.
    std::unique_ptr<KelCullingRender> _CreateHighlightRender(RenderKind kind);
    KelGraphicMaterial* _GetGlyphMaterial(RenderKind kind, const KelRurHighlightRenderingData& highlight);
    // Whether all selected parts that the frame culled belong to the retained scene, which tells of their
    // changes. Others may look different in each frame.
    bool _AreMarksRetained(const vVolCullingFrame& frame) const;
    static void _WaitAllCullTasks();
    // Those whose tasks _WaitAllCullTasks waits for.
    static std::set<vVolCS*>& _GetLiveSystems();

    KelSupport* m_Support;
    KelViewpoint* m_Viewpoint;
    vNEMaterialCache* m_Materials;
    bool m_CompiledReps;
    const bool m_IsDirectOnly;

    ONK::vRefPtr<vNode3D> m_Node;
    ONK::vRefPtr<vVolRenderable> m_Renderable;
    std::vector<ONK::vSmartPtr<vCullingSystem>> m_Listeners;

    bool m_NewFrameRequested = false;
    bool m_DrawFrame = false;
    bool m_IsSynchronous = false;
    std::deque<ONK::vSmartPtr<vVolCullingFrame>> m_QueuedFrames;  // the oldest first
    std::vector<ONK::vSmartPtr<vVolCullingFrame>> m_DrawnFrames;  // in this request
    struct PassThroughFrame {
        ONK::vSmartPtr<vVolCullingFrame> m_Frame;
        std::shared_ptr<vPassThroughContext> m_PassThrough;
        uint32_t m_Age = 0;  // in requests
    };
    std::vector<PassThroughFrame> m_PassThroughFrames;
    vVolKeptMarks m_Marks;  // of the newest frame

    // Written while no task runs.
    std::set<uint64_t> m_CompiledRepObservers;
    ONK::vSmartPtr<vVolCullingFrame> m_FrameInFlight;
    std::unique_ptr<ONK::vSynchroNode> m_Synchro;  // while a task is in flight
    std::array<std::unique_ptr<KelCullingRender>, eRenderKindCount> m_Renders;
    std::array<KelReference<KelGraphicMaterial>, 2> m_GlyphMaterials;  // highlight, pre-highlight
};
