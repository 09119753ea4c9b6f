/*
 * Takes the viewpoints of one support through the frame. PrepareRenderRequest matches them to the
 * host's list, refreshes them, uploads changed data and records their drawing; the caller executes
 * that, and EndRenderRequest settles what had to wait. m_Refresh, m_ShowsEarlierScene and
 * m_AreUploadsDeferred carry decisions from the first call to the second, so the two belong
 * together. Changed options and exceptions do not replace viewpoints at once but set flags for the
 * next frame. The remaining methods ask or tell the viewpoints something, or see them through a
 * stop of the engine.
 */
#include "views/vNEViewport.h"

#include <Anvil/vGraphicsCore.h>
#include <Anvil/vRasterizerManager.h>
#include <Arbor/Kel2DViewpoint.h>
#include <Arbor/KelPixelImageManager.h>
#include <Arbor/KelRurBaseEnv.h>
#include <Arbor/KelRurBeforeDrawDataManager.h>
#include <Arbor/KelRurSupportRayTracer.h>
#include <Arbor/KelSupport.h>
#include <Arbor/RurRawBufferManager.h>
#include <Arbor/l_KelSupport.h>
#include <Kiln/vBufferAlloc_v2.h>
#include <Kiln/vPassResourceManager.h>
#include <Kiln/vRenderManager.h>
#include <Kiln/vRenderRequest.h>
#include <OndixBase/vNERenderEngine.h>
#include <OndixBase/vNETextureManager.h>
#include <OndixKernel/vDirectStats.h>
#include <OndixKernel/vProfiler.h>
#include <Trowel/KelChecks.h>

#include <algorithm>
#include <utility>

#include "batching/vVolBatcher.h"
#include "views/vNEMainThread.h"
#include "views/vNERawBufferUploads.h"

vNEViewport::vNEViewport(bool hasFixedModes)
    : m_BackgroundViewpoint(KelReference<Kel2DViewpoint>::Adopt(new Kel2DViewpoint)),
      m_HasDeferredDraw(KelRurBaseEnv::GetDeferredDrawVersion() >= 2) {
    if (hasFixedModes) {
        m_ForceModes = {eHostCulling, eHostCulling};
    } else if (vRasterizerManager::IsSoftwareRasterizer() && vRasterizerManager::IsOffscreenRasterizer()) {
        // Starts with host culling like the fixed case, but only until the first EndRenderRequest,
        // which then reads the engine's modes.
        m_ForceModes = {eHostCulling, eHostCulling};
        m_ReadsForceModesLater = true;
    } else {
        _ReadForceModes();
    }
}

vNEViewport::~vNEViewport() {
    // The viewpoints draw to the buffers, so they go first.
    DropViewpoints();
    vPassResourceManager::DeleteRenderBuffer(m_FirstBuffer);
    vPassResourceManager::DeleteRenderBuffer(m_SecondBuffer);
}

void vNEViewport::_ReadForceModes() {
    // Without an engine the modes stay as they are, which for a new viewport is 0 for both.
    if (const auto* const engine = vNERenderEngine::GetInstance()) {
        m_ForceModes = {engine->GetRasterizerForceMode(1), engine->GetRasterizerForceMode(0)};
    }
}

void vNEViewport::SetOption(uint32_t option, uint32_t value) {
    switch (option) {
        case eViewpointFlag:
            if (m_ViewpointFlag != value) {
                m_IsListDirty = m_MustRebuild = true;
                m_ViewpointFlag = value != 0;
            }
            break;
        case eMainForceMode:
            _SetForceMode(m_ForceModes.m_Main, value, true);
            break;
        case eOtherForceMode:
            _SetForceMode(m_ForceModes.m_Other, value, false);
            break;
        default:
            break;
    }
}

void vNEViewport::_SetForceMode(uint32_t& mode, uint32_t value, bool isMain) {
    const auto* const engine = vNERenderEngine::GetInstance();
    // A mode that the engine's settings fix wins over the host's value, which is then dropped
    // silently. An unchanged value costs no rebuild.
    if (mode != value && (engine == nullptr || !engine->IsRasterizerForceModeSet(isMain))) {
        m_IsListDirty = m_MustRebuild = true;
        mode = value;
    }
}

uint32_t vNEViewport::GetOption(uint32_t option) const {
    switch (option) {
        case eViewpointFlag:
            return m_ViewpointFlag;
        case eMainForceMode:
            return m_ForceModes.m_Main;
        case eOtherForceMode:
            return m_ForceModes.m_Other;
        default:
            return UINT32_MAX;
    }
}

// --- A frame

void vNEViewport::PrepareRenderRequest(KelSupport& support, uint32_t device, vTextureResource* target,
                                       uint32_t frameIndex) try {
    static const auto s_Scope = ONK::Profiler::RegisterName("vNEViewport::PrepareRenderRequest");
    const ONK::Profiler::vProfiler2 scope(s_Scope);
    l_KelSupport& letter = *support.GetLetter();
    // Comes first, since the steps below walk m_Viewpoints.
    _SynchronizeViewpoints(support);

    // The flag is reset only after each viewpoint has been told. A scene that is created later
    // gets the value from _RefreshDirectScene instead.
    if (letter.HaveGlobalClippingPlanesChanged()) {
        for (const auto& viewpoint : m_Viewpoints) {
            viewpoint->SetGlobalClippingPlanesActivation(letter.GetGlobalClippingPlanesActivationFlag());
        }
        letter.SetGlobalClippingPlanesChanged(0);
    }
    letter.CheckSprites(!letter.GetUpToDateFlag(l_KelSupport::eSprites) &&
                        letter.GetHighlightRendering(0).m_Mode == 1);
    if (KelRurSupportRayTracer* const rayTracer = letter.GiveSupportRayTracer()) {
        rayTracer->UpdateVpList(&support);
        // The order of the test matters: outside dynamic mode the exchange is not reached, so the
        // reset stays pending until a dynamic frame comes.
        if (letter.IsDynamicMode() && std::exchange(m_IsRayTracerResetPending, false)) {
            rayTracer->Reset();
        }
    }
    {
        static const auto s_Introspection =
            ONK::Profiler::RegisterName("vNEViewport::UpdateIntrospectionData");
        const ONK::Profiler::vProfiler2 introspection(s_Introspection);
        letter.UpdateIntrospectionData();
    }
    // Before the refresh, which drops what waits when it makes the passes anew.
    m_ShowsEarlierScene = !letter.IsCullingRenderEnabled() || letter.IsGPGPUOnlyDrawActivated() ||
                          (!IsRefreshRequested() && HasQueuedVolatileFrames());
    _RefreshViewpoints(support, target, frameIndex);

    // Asked of the refreshed viewpoints. While a cull is needed, its threads may read what the
    // host changed, so the upload moves to EndRenderRequest.
    m_AreUploadsDeferred = NeedsVolatileCull();
    if (!m_AreUploadsDeferred) {
        _Upload();
    }
    for (const unsigned consumer : {l_KelSupport::eScene, l_KelSupport::eLights, l_KelSupport::eViewpoints}) {
        letter.SetUpToDateFlag(consumer);
    }
    for (const auto& viewpoint : m_Viewpoints) {
        viewpoint->Draw(support, device, m_ShowsEarlierScene);
    }
    if (auto* const manager = KelRurBeforeDrawDataManager::GetManager()) {
        manager->Run();
    }
    // Cleared only now: when something above throws, the flag survives and the next frame
    // invalidates the main passes again.
    support.SetUpdatePassAlgoFlag(0);
    // From here on, a new RequestRefresh sets the state back to requested. EndRenderRequest then
    // finds it no longer prepared and leaves it for the next frame.
    if (m_Refresh == ERefresh::eRequested) {
        m_Refresh = ERefresh::ePrepared;
    }
} catch (...) {
    RebuildViewpoints();
    throw;
}

void vNEViewport::_RefreshViewpoints(KelSupport& support, vTextureResource* target, uint32_t frameIndex) {
    static const auto s_Scope = ONK::Profiler::RegisterName("vNEViewport::RefreshViewpoint");
    const ONK::Profiler::vProfiler2 scope(s_Scope);
    const bool hasNewAlgorithm = support.GetUpdatePassAlgoFlag() != 0;
    if (hasNewAlgorithm) {
        support.GetLetter()->ClearDebugTexture();
    }
    bool hasOutdatedFrames = false;
    // Held, because callbacks of the host may drop them.
    const vViewpoints viewpoints = m_Viewpoints;
    for (const auto& viewpoint : viewpoints) {
        if (hasNewAlgorithm) {
            viewpoint->InvalidatePassSystemOfKind(EKind::eMain);
        }
        if (IsRefreshRequested()) {
            viewpoint->InvalidateVolatile();
        }
        if (m_IsUploadRequested) {
            viewpoint->DrawVolatileInSameFrame();
        }
        viewpoint->Refresh(support, GetRenderBuffer(), target, frameIndex);
        // Gathered over the whole loop, because a single viewpoint with outdated frames makes all
        // of them refresh.
        hasOutdatedFrames |= viewpoint->IsVolatileBusyAfterGeneration();
    }
    if (hasOutdatedFrames) {
        RefreshVolatileOnly();
    }
}

void vNEViewport::_Upload() {
    vNETextureManager::BeginPipelinedUpdates();
    if (KelPixelImageManager* const images = KelPixelImageManager::GetInstance()) {
        images->Update();
    }
    if (RurRawBufferManager* const rawBufferManager = RurRawBufferManager::GetInstance()) {
        // Creation precedes the update, so that a buffer which is both new and changed exists when
        // its contents are updated.
        _CreatePendingRawBuffers(*rawBufferManager);
        _UpdatePendingRawBuffers(*rawBufferManager);
    } else {
        Check_Pointer_Failed__("rawBufferManager");
    }
    vNETextureManager::EndPipelinedUpdates();
}

void vNEViewport::EndRenderRequest(KelSupport& support) {
    static const auto s_Scope = ONK::Profiler::RegisterName("vNEViewport::EndRenderRequest");
    const ONK::Profiler::vProfiler2 scope(s_Scope);
    if (vVolBatcher* const batcher = vVolBatcher::GetInstance()) {
        batcher->NotifyNewGPUFrame();
    }
    for (const auto& viewpoint : m_Viewpoints) {
        viewpoint->EndRenderRequest(support);
    }
    if (m_Refresh == ERefresh::ePrepared) {
        m_Refresh = ERefresh::eNone;
    }
    // When the frame showed an earlier scene, the last sprite changes are not in it yet, so the
    // viewpoints are not told that their sprites are current.
    if (!m_ShowsEarlierScene) {
        for (const auto& viewpoint : m_Viewpoints) {
            viewpoint->SetSpritesUpToDate();
        }
    }
    support.GetLetter()->SetUpToDateFlag(l_KelSupport::eFrame);
    support.GetLetter()->SetUpToDateFlag(l_KelSupport::eSprites);
    support.SetUpdateSpritesMapsFlag(0);
    // Comes after the viewpoints have ended their request, because the cull that held the upload
    // back has to be over.
    if (m_AreUploadsDeferred) {
        _Upload();
    }
    if (std::exchange(m_ReadsForceModesLater, false)) {
        _ReadForceModes();
    }
}

void vNEViewport::Capture(uint32_t device, vCaptureDescription& capture) const {
    vRenderRequest request = vRenderManager::CreateRequest();
    request.m_FrameBuffer = vPassResourceManager::GetFramebuffer(GetRenderBuffer());
    request.m_Device = device;
    vRenderManager::Render(std::move(request));
    vRenderManager::ExecuteRequests(&capture, nullptr);
}

void vNEViewport::RequestRefresh() {
    m_Refresh = ERefresh::eRequested;
    m_IsRayTracerResetPending = true;
}

void vNEViewport::RequestUpload() {
    m_IsUploadRequested = true;
    m_IsRayTracerResetPending = true;
}

// --- All viewpoints at once

void vNEViewport::RefreshVolatileOnly() {
    for (const auto& viewpoint : m_Viewpoints) {
        viewpoint->RefreshVolatileOnly();
    }
}

void vNEViewport::InvalidateAmbiance() {
    for (const auto& viewpoint : m_Viewpoints) {
        viewpoint->InvalidateAmbiance();
    }
}

bool vNEViewport::IsAnyPassSystemDirty() const {
    return std::ranges::any_of(m_Viewpoints, [](const auto& each) { return each->IsPassSystemDirty(); });
}

bool vNEViewport::NeedsVolatileCull() const {
    return std::ranges::any_of(m_Viewpoints, [](const auto& each) { return each->NeedsVolatileCull(); });
}

bool vNEViewport::HasQueuedVolatileFrames() const {
    return std::ranges::any_of(m_Viewpoints,
                               [](const auto& each) { return each->HasQueuedVolatileFrames(); });
}

vNEViewpoint* vNEViewport::FindViewpoint(const KelViewpoint* viewpoint) const {
    // A null viewpoint matches none, so callers need not check for it before.
    const auto found = std::ranges::find_if(
        m_Viewpoints, [=](const auto& each) { return viewpoint && each->IsForViewpoint(viewpoint); });
    return found != m_Viewpoints.end() ? found->Get() : nullptr;
}

void vNEViewport::GetMemoryStatistics(const KelViewpoint* viewpoint, uint64_t sizes[6],
                                      float fragmentation[2]) const {
    const vNEViewpoint* const found = FindViewpoint(viewpoint);
    if (!found) {
        return;
    }
    // All six values of the scene are copied first, but with an engine the last five are
    // overwritten. Without one they stay as the scene gave them.
    uint64_t sceneSizes[6];
    found->GetMemoryUsage(sceneSizes);
    std::ranges::copy(sceneSizes, sizes);
    const auto* const engine = vNERenderEngine::GetInstance();
    if (!engine) {
        return;
    }
    // Without shared buffers there is nothing to tell of them.
    const vBufferAlloc_v2* const allocators[] = {engine->GetBufferAllocVBO(), engine->GetBufferAllocIBO()};
    for (int i = 0; i < 2; ++i) {
        const vBufferAlloc_v2* const allocator = allocators[i];
        // Vertices fill entries 1 and 2, indices 3 and 4. Without an allocator they are set to 0
        // rather than left at the scene's values.
        sizes[2 * i + 1] = allocator ? allocator->GetUsedSize() : 0;
        sizes[2 * i + 2] = allocator ? allocator->GetAllocatedSize() : 0;
        fragmentation[i] = allocator ? allocator->GetFragmentation() : 0;
    }
    sizes[5] = allocators[0] ? allocators[0]->GetNumLayouts() : 0;
}

void vNEViewport::GetObserverStats(const KelViewpoint* viewpoint, vDirectStats& stats) const {
    if (const vNEViewpoint* const found = FindViewpoint(viewpoint)) {
        found->GetStats(stats);
    } else {
        // Reset, so that the caller does not go on reading the figures of an earlier query.
        stats = {};
    }
}

// --- The life of the engine

void vNEViewport::ReleaseGPUResources() {
    // The viewpoints let go before the buffers that they draw to are deleted. Both handles become
    // 0, so GetRenderBuffer then reports that there is none, and the dirty list has the next frame
    // go through the host's viewpoints again.
    for (const auto& viewpoint : m_Viewpoints) {
        viewpoint->ReleaseGPUResources();
    }
    m_IsListDirty = true;
    for (uint32_t* const buffer : {&m_FirstBuffer, &m_SecondBuffer}) {
        vPassResourceManager::DeleteRenderBuffer(std::exchange(*buffer, 0));
    }
    m_UsesSecondBuffer = false;
}

void vNEViewport::DropDrawableData() {
    for (const auto& viewpoint : m_Viewpoints) {
        viewpoint->DropDrawableData();
    }
}

void vNEViewport::RestoreGPUResources() {
    for (const auto& viewpoint : m_Viewpoints) {
        viewpoint->RestoreGPUResources();
    }
}

void vNEViewport::DropViewpoints() {
    vNEReportEndElsewhere();
    vGraphicsCore::EnsureCommitEnd();
    // The member is empty before the first viewpoint is cleaned, so whatever looks at the list
    // meanwhile finds none. The two flags then have the next frame create the viewpoints anew.
    _Release(std::exchange(m_Viewpoints, {}));
    m_IsListDirty = m_MustRebuild = true;
}

void vNEViewport::_Release(vViewpoints&& viewpoints) {
    for (KelReference<vNEViewpoint>& viewpoint : viewpoints) {
        // Others may still hold it, but the host's viewpoint is drawn by its successor.
        viewpoint->_Clean();
        // Gives up this reference right after the clean-up, so a viewpoint that nobody else holds
        // is gone before the next one is cleaned.
        viewpoint = {};
    }
}
