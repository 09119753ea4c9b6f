/*
 * Culls a frame on the worker thread that all viewpoints share. _QueueCullingTask builds the
 * renders on the calling thread and posts _RunCullingTask, which fills the display lists of the
 * frame's viewpoints; _JoinCullTask waits, keeps the places as they stand and drops the renders.
 * While m_Synchro is set, the frame in flight and the renders belong to the worker and must not be
 * touched elsewhere. StartCullingThread has to run before a task can be queued, and after
 * StopCullingThread or AbortCulling no new one is.
 */
#include <Arbor/Kel3DViewpoint.h>
#include <Arbor/KelCulledPlace.h>
#include <Arbor/KelCullingRender.h>
#include <Arbor/KelGraphicMaterial.h>
#include <Arbor/KelPooledDisplayList.h>
#include <Arbor/KelReps.h>
#include <Arbor/KelSupport.h>
#include <Arbor/KelViewMode.h>
#include <Arbor/KelVisualizationScheduler.h>
#include <Arbor/l_KelSupport.h>
#include <Bedrock/KelFatalError.h>
#include <OndixBase/vVolController.h>
#include <OndixKernel/vProfiler.h>
#include <OndixKernel/vThreadUtils.h>
#include <OndixKernel/vTimer.h>
#include <OndixKernel/vWorkerThread.h>
#include <Plinth/KelHighlightCullingRenders.h>

#include <algorithm>
#include <atomic>
#include <unordered_set>
#include <utility>

#include "frame/vVolCS.h"
#include "frame/vVolCullingFrame.h"
#include "viewdata/vNEViewpointRenderData.h"

namespace {

// Null before the start and after the stop, and then _QueueCullingTask returns without a task.
ONK::vWorkerThread* s_Worker = nullptr;
// Atomic because AbortCulling may set it from another thread.
std::atomic<bool> s_Stopped{false};

// Calls come in pairs, +1 when a task is queued and -1 when it is joined, or the scheduler's count
// would drift.
void CountCullingThreads(int change) {
    if (auto* const scheduler = KelVisualizationScheduler::GetInstance()) {
        scheduler->IncrementMultithreadFlag(change);
    }
}

// Both eyes see the same elements, so the second one gets what was culled for the first.
void ShareDisplayLists(KelViewpoint& from, KelViewpoint& to) {
    // What the second viewpoint held from before is cleared first, or it would be shown along with
    // the shared lists.
    to.ResetFilledDisplayList();
    for (KelPooledDisplayList* const displayList : from.GetFilledDisplayList()) {
        to.AddFilledDisplayList(displayList);
        to.DoNotResetFilledDisplayList(displayList);
    }
}

// The frame is drawn later, but shows its parts as they stand and look now, as the retained scene does.
void KeepPlaces(const vVolCullingFrame& frame, const KelSupport& support) {
    // One set of sections serves the whole walk over cameras, viewpoints and places.
    KelCulledSections sections(&support);
    for (const auto& [camera, viewpoints] : frame.m_Cameras) {
        for (const auto& viewpoint :
             {viewpoints.m_Main, viewpoints.m_Highlight, viewpoints.m_PreHighlight, viewpoints.m_OnTop}) {
            // A camera may lack some of the four viewpoints.
            if (!viewpoint) {
                continue;
            }
            const auto* const viewpoint3D = KelSysDynamicCast<Kel3DViewpoint>(viewpoint.Get());
            const auto worldScale = viewpoint3D ? viewpoint3D->GetWorldScaleMatrix() : Kel4x4Matrix();
            for (const KelPooledDisplayList* const displayList : viewpoint->GetFilledDisplayList()) {
                for (const auto& place : displayList->m_Places) {
                    place->Keep(worldScale, sections);
                }
            }
        }
    }
}

}  // namespace

void vVolCS::_QueueCullingTask() {
    // Without a task m_Synchro stays null, so the next join has nothing to wait for and just
    // clears the frame.
    if (!m_FrameInFlight || !s_Worker || s_Stopped) {
        return;
    }
    // With no main render the task skips the main viewpoints, which leaves the ordinary reps to
    // the retained scene.
    if (!m_IsDirectOnly) {
        m_Renders[eMain] = _CreateCullingRender();
    }
    if (m_FrameInFlight->m_MainViewpoint) {
        m_Renders[eHighlight] = _CreateHighlightRender(eHighlight);
        m_Renders[ePreHighlight] = _CreateHighlightRender(ePreHighlight);
        m_Renders[eOnTop] = _CreateCullingRender();
        if (KelCullingRender* const onTop = m_Renders[eOnTop].get()) {
            for (const int kind : {3, 7, 6, 5}) {
                onTop->Disable(kind, 1);
            }
        }
    }
    // The two highlight renders were already set up in _CreateHighlightRender, with a choice of
    // their own about GPU data.
    for (const RenderKind kind : {eMain, eOnTop}) {
        if (m_Renders[kind]) {
            _SetupCullingRender(*m_Renders[kind], true);
        }
    }
    if (m_FrameInFlight->HasCompiledReps() && m_Renders[eMain]) {
        // The keys are handed over before the task is posted, so the worker doesn't read the set
        // of observers itself.
        for (const uint64_t key : m_CompiledRepObservers) {
            m_Renders[eMain]->RegisterObserverForCompiledRep(key);
        }
        m_Renders[eMain]->SetIgnoreCompiledRep(1);
    }

    CountCullingThreads(1);
    const auto node = ONK::vTaskNode::CreateNode(*s_Worker);
    // From here on _JoinCullTask sees a task in flight.
    m_Synchro = std::make_unique<ONK::vSynchroNode>(node);
    node->AddTask(ONK::vTaskDetail::vPooledTask::CreateNode([this] {
        // An exception can't cross to the main thread by itself. It is stored in the frame, and
        // _DrawOldestFrame throws it again after the join.
        try {
            _RunCullingTask();
        } catch (...) {
            m_FrameInFlight->m_CullingError = std::current_exception();
        }
    }));
}

std::unique_ptr<KelCullingRender> vVolCS::_CreateCullingRender() const {
    std::unique_ptr<KelRender> render(m_Support->CreateCullingRender());
    // The host returns the base type, so its kind is checked before the cast below. Null is passed
    // on, and callers have to test for it.
    if (render && !render->GetMetaObject()->IsAKindOf(KelCullingRender::MetaObject())) {
        KelFatalError("AssertionFailed:render->GetMetaObject()->IsAKindOf(KelCullingRender::MetaObject())");
    }
    return std::unique_ptr<KelCullingRender>(static_cast<KelCullingRender*>(render.release()));
}

void vVolCS::_SetupCullingRender(KelCullingRender& render, bool keepsGPUData) const {
    const l_KelSupport& letter = *m_Support->GetLetter();
    vVolController* const controller = vVolController::GetInstance();
    bool isAllowed = true;
    // All three must hold: the support allows it, the caller wants it and there is a controller.
    // Otherwise the render gets no storage, and the controller isn't dereferenced below.
    isAllowed = letter.IsGPUStorageManagerAllowed(isAllowed) && keepsGPUData && controller;
    render.ActivateSprites(letter.AreSpritesActivated());
    render.SetSubSupportData(letter.GetSubSupportData());
    render.SetGPUStorageManager(isAllowed ? controller->GetGPUStorage() : nullptr);
    render.SetTexturesStorageManager(nullptr);
    render.DisableHighlight(1);
    render.DisablePrehighlight(1);
    render.SetEnableVDrawInfo(1);
}

// Picks one of three renders. In a main 3D viewpoint the polite one wins, even if outline or halo
// is on too; next comes the advanced one if any of its four switches is on. Everything else, and
// each viewpoint that isn't main 3D, gets the host's ordinary render with material view modes.
// Null when highlighting is off or the host makes no render.
std::unique_ptr<KelCullingRender> vVolCS::_CreateHighlightRender(RenderKind kind) {
    const bool isPreHighlight = kind == ePreHighlight;
    const KelRurHighlightRenderingData data =
        m_Support->GetLetter()->GetHighlightRendering(isPreHighlight ? 1 : 0);
    if (!data.IsActivated()) {
        return nullptr;
    }
    const bool isMain3D = Kel3DViewpoint::IsMain3D(m_FrameInFlight->m_MainViewpoint.Get());
    const bool isPolite = isMain3D && data.m_PoliteOn != 0;
    std::unique_ptr<KelCullingRender> render;
    if (isPolite) {
        auto polite = std::make_unique<KelPolitnessHighlightCullingRender>(m_Support, data.m_PoliteData,
                                                                           _GetGlyphMaterial(kind, data));
        polite->SetColor(data.m_PoliteClearColor);
        if (data.m_MultiColor != 0) {
            polite->SetMultiColorHighlightActivate(1);
            for (uint32_t i = 0; i < data.m_MultiColors.size(); ++i) {
                polite->SetMultiColorHighlight(i, data.m_MultiColors[i]);
            }
        }
        render = std::move(polite);
    } else if (isMain3D && (data.m_OutlineOn || data.m_HaloOn || data.m_ScanOn || data.m_AdvancedPoliteOn)) {
        render = std::make_unique<KelAdvancedHighlightCullingRender>(m_Support, data);
    } else {
        render = _CreateCullingRender();
        if (!render) {
            return nullptr;
        }
        render->SetViewMode(eKelViewMaterials);
        render->SetViewMode(eKelViewDefaultMaterial, 0);
        render->SetViewMode(eKelViewShading, 1);
        if (isPreHighlight) {
            render->SetFurtive(1);
        }
    }

    // The polite render is the one that goes without the GPU storage.
    _SetupCullingRender(*render, !isPolite);
    render->DisableFurtive(1);
    // Kind 3 is left on here, unlike in the on-top render.
    for (const int disabled : {7, 6, 5}) {
        render->Disable(disabled, 1);
    }
    if (isPreHighlight) {
        render->SetPreHighlightOnHiddenObj(1);
        render->m_PreHighlightFlag = 1;
    } else {
        render->SetHighlightOnHiddenObj(1);
    }
    return render;
}

// Each of the two slots makes its material once and reuses it, but the colour is written again on
// every call because the support's settings may have changed. That is done while no task runs,
// since _CullNewFrame joins before it queues.
KelGraphicMaterial* vVolCS::_GetGlyphMaterial(RenderKind kind, const KelRurHighlightRenderingData& data) {
    KelReference<KelGraphicMaterial>& glyph = m_GlyphMaterials[kind == ePreHighlight ? 1 : 0];
    if (!glyph) {
        glyph = KelReference<KelGraphicMaterial>::Adopt(new KelGraphicMaterial("SymbolGlyph"));
    }
    const KelRurColor& color = data.m_PoliteClearColor;
    // An alpha of 300 becomes 255 and one of -5 becomes 0; the value stays on the scale of 0 to
    // 255.
    const auto alpha = static_cast<float>(std::clamp(data.m_PoliteAlpha, 0, 255));
    glyph->SetShaderParameter("GlyphColor",
                              {static_cast<float>(color.m_Red), static_cast<float>(color.m_Green),
                               static_cast<float>(color.m_Blue), alpha});
    glyph->SetShaderParameter("BorderWidth", {0.2f});
    return glyph.Get();
}

// Runs on the worker. First it sorts the viewpoints of all cameras into one list per render kind,
// then it culls kind by kind. A second eye isn't culled but takes over the lists of the first.
void vVolCS::_RunCullingTask() {
    const ONK::vTimer timer;
    auto* const profiler = ONK::vProfilerManager::GetInstance();
    // The name is put together only while profiling is on; otherwise the scope gets null.
    const ONK::Profiler::vProfiler2 scope(
        profiler->IsProfilingEnabled()
            ? ONK::Profiler::RegisterName("Culling Frame : " +
                                          m_FrameInFlight->m_RenderData->m_FrameIndexText)
            : nullptr);

    // Indexed by RenderKind, so the order must be that of the enum: main, highlight,
    // pre-highlight, on top.
    static constexpr KelReference<KelViewpoint> vVolCameraViewpoints::*kViewpoints[eRenderKindCount] = {
        &vVolCameraViewpoints::m_Main, &vVolCameraViewpoints::m_Highlight,
        &vVolCameraViewpoints::m_PreHighlight, &vVolCameraViewpoints::m_OnTop};
    const vVolCameraViewpoints* eyes[2] = {};
    std::array<list<KelViewpoint>, eRenderKindCount> lists;
    for (const auto& [camera, viewpoints] : m_FrameInFlight->m_Cameras) {
        // Eyes 1 and 2 go to slots 0 and 1. Cameras with another value are culled on their own and
        // share nothing.
        if (camera->m_Eye == 1 || camera->m_Eye == 2) {
            eyes[camera->m_Eye - 1] = &viewpoints;
        }
        for (uint32_t kind = 0; kind < eRenderKindCount && camera->m_Eye != 2; ++kind) {
            KelViewpoint* const viewpoint = (viewpoints.*kViewpoints[kind]).Get();
            // Cameras may share a viewpoint; listed twice, it would be culled twice.
            if (viewpoint && !lists[kind].Contains(viewpoint)) {
                lists[kind].Append(viewpoint);
            }
        }
    }
    for (uint32_t kind = 0; kind < eRenderKindCount; ++kind) {
        if (m_Renders[kind]) {
            m_Support->DrawWithRender(m_Renders[kind].get(), lists[kind]);
        }
        // Has to follow the culling of this kind, which fills the lists of the first eye. Both
        // eyes need a viewpoint of the kind.
        if (eyes[0] && eyes[1] && eyes[0]->*kViewpoints[kind] && eyes[1]->*kViewpoints[kind]) {
            ShareDisplayLists(*(eyes[0]->*kViewpoints[kind]), *(eyes[1]->*kViewpoints[kind]));
        }
    }

    if (profiler->IsCullingRenderTimeEnabled()) {
        profiler->SetCullingRenderTime(timer.GetElapsedTime());
    }
}

// May be called at any time and repeatedly: without a task it only clears the frame and the
// renders. An error of the task isn't thrown here but stays in the frame.
void vVolCS::_JoinCullTask() {
    if (m_Synchro) {
        m_Synchro->Wait();
        m_Synchro.reset();
        CountCullingThreads(-1);
        // The lists are complete only after the wait, and both steps here read them through
        // m_FrameInFlight, so it is reset last.
        KeepPlaces(*m_FrameInFlight, *m_Support);
        if (m_Marks.IsUndecided() && _AreMarksRetained(*m_FrameInFlight)) {
            m_Marks.LetStay();
        }
    }
    m_FrameInFlight.Reset();
    m_Renders = {};
}

bool vVolCS::_AreMarksRetained(const vVolCullingFrame& frame) const {
    std::unordered_set<const KelRep*> others;
    for (const uint64_t key : m_CompiledRepObservers) {
        // The key is the address of the observer, stored as a number, so an observer must be
        // removed before it dies.
        const auto& observer = *reinterpret_cast<const RurSGOccurrenceObserver*>(key);
        for (const auto& place : observer.GetPlacesLeftToHost()) {
            others.insert(&place->GetRep());
        }
    }
    const KelRep* const root = m_Viewpoint->GetRootRep();
    // A place counts as retained if it hangs under the root of this viewpoint and its rep wasn't
    // left to the host.
    const auto isRetained = [&](const auto& place) {
        const KelRep& rep = place->GetRep();
        return (&place->GetTop() == root && !others.contains(&rep)) ||
               KelSysDynamicCast<Kel3DFinalRep>(&rep) != nullptr;  // has the bounds of the others
    };
    // A frame without compiled reps never qualifies. A camera without a highlight viewpoint, or
    // with empty lists, doesn't stand in the way.
    return frame.HasCompiledReps() && std::ranges::all_of(frame.m_Cameras, [&](const auto& camera) {
               const KelReference<KelViewpoint>& marked = camera.second.m_Highlight;
               return !marked ||
                      std::ranges::all_of(marked->GetFilledDisplayList(), [&](const auto* displayList) {
                          return std::ranges::all_of(displayList->m_Places, isRetained);
                      });
           });
}

std::set<vVolCS*>& vVolCS::_GetLiveSystems() {
    // Never destroyed: viewpoints may end during exit.
    static auto& s_Systems = *new std::set<vVolCS*>;
    return s_Systems;
}

void vVolCS::_WaitAllCullTasks() {
    // After the stop there is no worker left that could finish a task, so waiting might never end.
    if (s_Stopped) {
        return;
    }
    for (vVolCS* const system : _GetLiveSystems()) {
        system->_JoinCullTask();
    }
}

void vVolCS::StartCullingThread() {
    s_Worker = new ONK::vWorkerThread;
    s_Worker->RunSingle();
    const auto node = ONK::vTaskNode::CreateNode(*s_Worker);
    // The name is set by a first task because it applies to the thread that runs the call.
    node->AddTask(ONK::vTaskDetail::vPooledTask::CreateNode(
        [] { ONK::vThreadUtils::SetThreadName("Culling Render"); }));
}

void vVolCS::StopCullingThread() {
    // This must come before s_Stopped is set, because _WaitAllCullTasks returns at once
    // afterwards. The flag then keeps new tasks from reaching the worker while it is ended and
    // deleted.
    _WaitAllCullTasks();
    s_Stopped = true;
    s_Worker->StopThread();
    s_Worker->Join();
    delete s_Worker;
    s_Worker = nullptr;
}

void vVolCS::AbortCulling() {
    // Takes no lock and leaves the worker alone, so an exit path can't get stuck here.
    s_Stopped = true;
}
