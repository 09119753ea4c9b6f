/*
 * Runs the culling of one viewpoint as a pipeline over requests. PreCull decides what the request
 * does and queues a new frame, Cull starts the task of that frame and then draws the oldest one
 * queued, and Prepare passes the draw on to the renderable and the listeners. PreCull must come
 * before Cull, which consumes the flags left in m_NewFrameRequested and m_DrawFrame. A frame is
 * usually culled in one request and drawn in a later one; when nothing waits, one request does
 * both.
 */
#include "frame/vVolCS.h"

#include <Arbor/KelCullingRender.h>
#include <Arbor/KelGraphicMaterial.h>
#include <Arbor/KelProjection.h>
#include <Arbor/KelRurBaseEnv.h>
#include <Arbor/KelSupport.h>
#include <Arbor/KelViewpoint.h>
#include <Arbor/l_KelSupport.h>
#include <Kiln/vPassThroughContext.h>
#include <Kiln/vPushContext.h>
#include <OndixBase/vNEFilter.h>
#include <OndixBase/vVolController.h>
#include <OndixKernel/vWorkerThread.h>
#include <Plinth/ArborToPlinthConnectTool.h>

#include <algorithm>
#include <new>
#include <utility>

#include "frame/vVolCullingFrame.h"
#include "render/vVolRenderable.h"
#include "viewdata/vNEViewpointRenderData.h"

namespace {

// What the host may draw immediately.
uint64_t GetFilterMask() {
    using enum vNEFilter::EType;
    uint64_t mask = 0;
    for (const auto type : {Opaque,
                            Skin,
                            AlphaTest,
                            Transparent,
                            Edge,
                            TransparentEdge,
                            Other,
                            Furtive,
                            OnTop,
                            SectionProfile,
                            ClippingVolume,
                            Highlight,
                            HLPoliteFirst,
                            HLPoliteSecond,
                            PreHighlight,
                            PreHLPoliteFirst,
                            PreHLPoliteSecond,
                            GPGPU,
                            CurveClipping,
                            SparseTexture,
                            Outline,
                            NoRayTracing,
                            ShadowsCaster,
                            ReflectionsCaster}) {
        // A type missing from the list above contributes no bits, so the node's filter mask
        // doesn't let it in.
        mask |= vNEFilter::GetFilter(type).to_ullong();
    }
    return mask;
}

}  // namespace

ONK::vSmartPtr<vVolCS> vVolCS::Create(KelSupport& support, KelViewpoint& viewpoint,
                                      vNEMaterialCache& materials, bool compiledReps, bool isDirectOnly) {
    const ONK::vSmartPtr<vVolCS> system =
        new (std::nothrow) vVolCS(support, viewpoint, materials, compiledReps, isDirectOnly);
    // A system whose renderable couldn't be made is given up here, so callers get either null or
    // one with a renderable.
    return system && system->m_Renderable ? system : nullptr;
}

vVolCS::vVolCS(KelSupport& support, KelViewpoint& viewpoint, vNEMaterialCache& materials, bool compiledReps,
               bool isDirectOnly)
    : m_Support(&support),
      m_Viewpoint(&viewpoint),
      m_Materials(&materials),
      m_CompiledReps(compiledReps),
      m_IsDirectOnly(isDirectOnly),
      m_Node(vNode3D::CreateInstance()),
      m_Renderable(vVolRenderable::Create(&support)) {
    m_Node->m_FilterMask = GetFilterMask();
    m_Node->SetRenderable(m_Renderable.Get());
    _GetLiveSystems().insert(this);
}

vVolCS::~vVolCS() {
    // The task works on this object through a plain pointer, so it has to end before the members
    // go.
    _JoinCullTask();
    _GetLiveSystems().erase(this);
}

// Say nothing is queued and Invalidate was called: request 1 queues frame A and Cull starts its
// task but draws nothing. Request 2 finds A waiting, returns A's push context and draws A. If
// Invalidate was called again in between, request 2 also queues B behind A. With nothing queued
// and no flag set, the request is synchronous and its new frame is drawn at once.
vRecyclePoolRef<vPushContext> vVolCS::PreCull(vRecyclePoolRef<vPushContext> context) {
    vRecyclePoolRef<vPushContext> drawn = context;
    m_IsSynchronous = false;
    if (HasQueuedFrames()) {
        m_DrawFrame = true;
        drawn = m_QueuedFrames.front()->m_PushContext;
    } else if (m_DrawFrame || !m_NewFrameRequested) {
        // There is nothing to draw yet, and nobody is content to wait for it.
        m_NewFrameRequested = m_DrawFrame = m_IsSynchronous = true;
    }
    if (m_NewFrameRequested) {
        // Cull takes the back of the queue when this flag is set, so it must drop to false if no
        // frame could be made.
        m_NewFrameRequested = _QueueFrame(context);
    }
    // With the host's culling switched off, Cull starts no task and goes straight to drawing what
    // is queued; the marks can't be relied on then.
    if (!m_Support->GetLetter()->IsCullingRenderEnabled()) {
        m_NewFrameRequested = false;
        m_DrawFrame = true;
        m_Marks.Forget();
    }
    if (m_DrawFrame) {
        // These go to the context that is returned, which may belong to a frame queued in an
        // earlier request.
        drawn->m_NothingToDraw = 0;
        drawn->m_PrepareVolatile = 1;
    }
    return drawn;
}

bool vVolCS::_QueueFrame(const vRecyclePoolRef<vPushContext>& context) {
    const ONK::vSmartPtr<vVolCullingFrame> frame = vVolCullingFrame::Create(m_CompiledReps);
    if (!frame) {
        return false;
    }
    _JoinCullTask();  // before the marks of its frame are asked for
    const bool keepsMarks = m_Marks.Keep(*context, *m_Support, *m_Viewpoint);
    frame->Fill(context, m_Support, m_Viewpoint, m_Node.Get(), keepsMarks);
    m_QueuedFrames.push_back(frame);
    return true;
}

void vVolCS::Cull(vPushContext& context) {
    // Both requests are used up by reading them. The new frame is culled before the oldest is
    // drawn, since in a synchronous request they are the same frame.
    if (std::exchange(m_NewFrameRequested, false)) {
        _CullNewFrame(m_QueuedFrames.back());
    }
    if (std::exchange(m_DrawFrame, false) && HasQueuedFrames()) {
        _DrawOldestFrame(context);
    } else {
        context.m_NothingToDraw = 1;
    }
}

void vVolCS::_CullNewFrame(const ONK::vSmartPtr<vVolCullingFrame>& frame) {
    if (vVolController* const controller = vVolController::GetInstance()) {
        // The controller remembers this cache only weakly; the frame's reference keeps it alive
        // until the frame has been drawn and released.
        frame->m_DestroyedElements = controller->SetCacheOfDestroyedElements(false);
    }
    if (frame->m_MainViewpoint->Is3D()) {
        _FillCullingSizes(*frame);
    }
    // Joining clears m_FrameInFlight and the renders, so it has to come before the new frame is
    // put there.
    _JoinCullTask();
    m_FrameInFlight = frame;
    // The host may want the live viewpoint itself to be culled. Its lists must not change while an older
    // frame is drawn from them, and what the last frame left there would be drawn twice.
    const bool isLive = frame->m_MainViewpoint.Get() == m_Viewpoint;
    if (isLive) {
        m_Viewpoint->ResetFilledDisplayList();
    }
    _QueueCullingTask();
    if (m_IsSynchronous || isLive || KelRurBaseEnv::IsPipeliningSequential()) {
        _JoinCullTask();
    }
    // The host's task may still be running while the listeners cull the same frame.
    for (const auto& listener : m_Listeners) {
        listener->Cull(*frame->m_PushContext);
    }
}

void vVolCS::_FillCullingSizes(const vVolCullingFrame& frame) const {
    KelViewpoint& viewpoint = *frame.m_MainViewpoint;
    vNEViewpointRenderData& data = *frame.m_RenderData;
    const float mmInSupportUnit = m_Support->GetMMInSupportUnit();
    const float ratio = m_Support->GetRatioWH();
    float width, height;
    m_Support->GetWidthAndHeight(width, height);
    int x, y, viewportWidth, viewportHeight;
    viewpoint.GetGLViewport(x, y, viewportWidth, viewportHeight);
    // A viewpoint whose GL viewport is still empty gets one centred on the support.
    if (viewportWidth > 0 && viewportHeight > 0) {
        viewpoint.CreateViewport(width, height, mmInSupportUnit, ratio);
    } else {
        viewpoint.CreateViewportFrom(width / 2, height / 2, width / 2, height / 2, width, height,
                                     mmInSupportUnit, ratio);
    }

    double size = _ComputePixelCullingSize(width, height, m_Support->GetCullingPrecision(), &viewpoint);
    const float nearPlane = viewpoint.GetNearPlane();
    // Dividing by the near plane turns a length on that plane into one per unit of distance: 0.002
    // at a near plane of 0.1 gives 0.02. Projection type 0 keeps the length as it is.
    if (viewpoint.GetProjectionType() != 0 && nearPlane != 0) {
        size /= nearPlane;
    }
    data.m_CullingPixelSize = static_cast<float>(size);
    data.m_CullingPrecisionPerMM = m_Support->GetCullingPrecisionf() / mmInSupportUnit;
    if (ArborToPlinthConnectTool::IsTechVizCapturedSupport(m_Support)) {
        data.m_CullingAllowed = 0;
    }
}

double vVolCS::_ComputePixelCullingSize(float width, float height, double precision,
                                        const KelViewpoint* viewpoint) {
    if (!viewpoint || width == 0 || height == 0) {
        return 0;
    }
    const Kel4x4Matrix toView =
        viewpoint->ComputeProjectionMatrix(width, height, viewpoint->GetRatioWH()).GetInverse();
    // The picture spans -1 to 1, so a pixel is 2 / width wide. With a width of 1000 the two points
    // lie at 0.001 and -0.001, which is 0.002 apart.
    const double half = 1.0 / width;
    return (KelProjection::Transform(toView, {half, 0, -1}) -
            KelProjection::Transform(toView, {-half, 0, -1}))
               .Length() *
           precision;
}

void vVolCS::_DrawOldestFrame(const vPushContext& context) {
    const ONK::vSmartPtr<vVolCullingFrame> frame = m_QueuedFrames.front();
    m_QueuedFrames.pop_front();
    // A frame that was culled in an earlier request may still be on the worker; its lists and its
    // error can be read only after the join.
    if (frame == m_FrameInFlight) {
        _JoinCullTask();
    }
    // The frame has already left the queue, so a failed one is reported once and not tried again.
    if (frame->m_CullingError) {
        std::rethrow_exception(frame->m_CullingError);
    }
    m_Renderable->CreateRenders(frame.Get(), m_Materials);
    vPassThroughUnsafeContext* const passThrough =
        context.m_PassThrough ? context.m_PassThrough->GetUnsafe() : nullptr;
    if (passThrough) {
        // The viewpoint may have replaced it since the frame was made, and then only the frame holds it.
        m_PassThroughFrames.push_back({frame, context.m_PassThrough});
        passThrough->SetPushContext(frame->m_PushContext);
    }
    m_DrawnFrames.push_back(frame);
}

void vVolCS::Prepare(vPushContext& context) {
    if (context.m_PrepareVolatile != 0) {
        m_Renderable->Prepare(context);
    }
    for (const auto& listener : m_Listeners) {
        listener->Prepare(context);
    }
}

bool vVolCS::HasQueuedPasses(vNEPassFilter::EType type) const {
    return std::ranges::any_of(m_QueuedFrames, [bit = vNEPassFilter::GetFilter(type)](const auto& frame) {
        return !frame->m_RenderData->IsPassSkipped(bit);
    });
}

void vVolCS::ClearPendingLists() {
    // A task that still runs keeps its frame through m_FrameInFlight.
    m_QueuedFrames.clear();
    m_DrawnFrames.clear();
    m_Marks.Forget();
}

void vVolCS::FlushDeferredReleases() {
    _WaitAllCullTasks();
    // Erasing comes before ageing: a frame drawn in request N gets age 1 at the end of N and is
    // released at the end of N + 1.
    std::erase_if(m_PassThroughFrames, [](const PassThroughFrame& held) { return held.m_Age != 0; });
    for (PassThroughFrame& held : m_PassThroughFrames) {
        ++held.m_Age;
    }
}

void vVolCS::ResetDisplayLists(bool resetViewpoints) {
    m_Renderable->ResetDisplayLists(resetViewpoints);
    m_DrawnFrames.clear();
}

void vVolCS::SetPassSystemRuntime(vPassSystemRuntime* runtime) {
    m_Renderable->SetPassSystemRuntime(runtime);
}

void vVolCS::AddListener(vCullingSystem* system) {
    if (system != nullptr) {
        m_Listeners.emplace_back(system);
    }
}

void vVolCS::RemoveListener(vCullingSystem* system) {
    const auto found = std::ranges::find_if(m_Listeners, [=](const auto& held) { return held == system; });
    if (found != m_Listeners.end()) {
        // Taking B out of A, B, C, D leaves A, D, C. For a system that was added twice, one entry
        // goes per call.
        std::swap(*found, m_Listeners.back());
        m_Listeners.pop_back();
    }
}
