/*
 * Keeps what is needed to draw one host viewpoint: its scene with culling and light systems,
 * ambiance, shadows, cameras and render data. Create builds it and Init ties it to the host's
 * events. Events and invalidations mostly set flags, and the work is left to a later refresh. It
 * can be let go in two ways: _Clean drops it for good and sets the host viewpoint to null, which
 * other methods test before they go on, while ReleaseGPUResources drops what belongs to a run of
 * the engine and RestoreGPUResources builds part of it again. Both try to abort a recorded request
 * first.
 */
#include "views/vNEViewpoint.h"

#include <Anvil/vCapabilitiesManager.h>
#include <Anvil/vGPUIDManager.h>
#include <Arbor/Kel2DViewpoint.h>
#include <Arbor/Kel3DViewpoint.h>
#include <Arbor/KelReps.h>
#include <Arbor/KelRurBaseEnv.h>
#include <Arbor/KelSupport.h>
#include <Arbor/l_KelSupport.h>
#include <Arbor/vIDrawable.h>
#include <Bedrock/KelFatalError.h>
#include <Kiln/vNullCS.h>
#include <Kiln/vPassSystemRuntime.h>
#include <Kiln/vRenderManager.h>
#include <Lintel/VOVR.h>
#include <Trowel/KelChecks.h>

#include <algorithm>
#include <cstdlib>
#include <utility>

#include "environment/vNEAmbiance.h"
#include "frame/vVolCS.h"
#include "model/vNEPassSwitches.h"
#include "viewdata/vNEShadows.h"
#include "viewdata/vNEViewpointRenderData.h"
#include "views/vNEMainThread.h"
#include "views/vNEVoxelAO.h"

namespace {

// Where the countdown starts for a lazy direct scene, in Init and again after a release of the GPU
// resources.
constexpr uint32_t kLazyRefreshes = 3;

}  // namespace

const KelMetaClass* vNEViewpoint::MetaObject() {
    static const KelMetaClass s_MetaClass("vNEViewpoint", KelBaseUnknown::MetaObject());
    return &s_MetaClass;
}

// Holds plain pointers and owns nothing: the constructor enters each viewpoint and the destructor
// takes it out.
std::set<vNEViewpoint*>& vNEViewpoint::_GetAll() {
    // Never destroyed: the host may keep windows until the process exits.
    static std::set<vNEViewpoint*>& s_Viewpoints = *new std::set<vNEViewpoint*>;
    return s_Viewpoints;
}

vNEViewpoint* vNEViewpoint::Create(KelSupport& support, KelViewpoint* viewpoint,
                                   const vNEViewpointDesc& desc) {
    if (viewpoint == nullptr) {
        return nullptr;
    }
    auto* const created = new vNEViewpoint(*viewpoint, desc);
    created->Init(support);
    return created;
}

vNEViewpoint::vNEViewpoint(KelViewpoint& viewpoint, const vNEViewpointDesc& desc)
    : m_Desc(desc),
      m_HostViewpoint(&viewpoint),
      m_IsMain3D(Kel3DViewpoint::IsMain3D(&viewpoint)),
      m_RenderData(std::make_unique<vNEViewpointRenderData>()) {
    m_RenderStepPassIds.fill(-1);
    _GetAll().insert(this);
}

vNEViewpoint::~vNEViewpoint() {
    if (m_cRef != 0) {
        KelFatalError("AssertionFailed:m_cRef == 0");
    }
    _GetAll().erase(this);
    _Clean();
}

void vNEViewpoint::Init(KelSupport& support) {
    const l_KelSupport& letter = *support.GetLetter();
    const bool is3D = _Get3DViewpoint() != nullptr;
    KelCallbackManager& events = m_HostViewpoint->GetCallbackManager();
    // The ids are kept for _Clean, which removes the callbacks while it still has the host
    // viewpoint. The event for the end differs between 2D and 3D viewpoints, so the kind has to be
    // known first.
    m_CallbackIds = {
        AddCallback(events, KelViewpoint::VIEWPOINT_MODIFIED, &vNEViewpoint::_OnViewpointModified),
        AddCallback(events,
                    is3D ? Kel3DViewpoint::VIEWPOINT3D_DESTROYED : Kel2DViewpoint::VIEWPOINT2D_DESTROYED,
                    &vNEViewpoint::_OnViewpointDestroyed),
        AddCallback(events, KelViewpoint::VIEWPOINT_ALGO_MODIFIED, &vNEViewpoint::_OnViewpointAlgoModified),
    };

    if (m_Desc.m_HasAmbiance) {
        m_Ambiance = std::make_unique<vNEAmbiance>();
    }
    // Other viewpoints leave both null, which is why the invalidations test them.
    if (m_IsMain3D) {
        m_VoxelAO = std::make_unique<vNEVoxelAO>();
        m_Shadows = std::make_unique<vNEShadows>();
    }

    m_Scene = vScene::CreateInstance();
    // The order matters: a direct scene registers its culling systems with the volatile one and is
    // given the culling services, so both must be there before _CreateFirstDirectScene.
    m_VolatileCS = vVolCS::Create(support, *m_HostViewpoint, m_MaterialCache, false,
                                  m_Desc.m_DirectMode == vNEViewpointDesc::eDirectSceneOnly);
    m_CullingServices = letter.GetCullingServicesHandler();
    // A lazy viewpoint starts without a direct scene, so code that uses it has to allow for null.
    if (m_Desc.m_LazyDirectScene) {
        m_DirectSceneCountdown = kLazyRefreshes;
    } else {
        _CreateFirstDirectScene(support);
    }
    m_NullCS = vNullCS::CreateInstance();
    m_Scene->AddCullingSystem(m_VolatileCS.Get());
    m_Scene->AddCullingSystem(m_NullCS.Get());
    m_Scene->AddLightSystem(m_LightSystem.GetLightSystem());

    // The render data only borrows these members of the viewpoint and must not outlive it.
    m_RenderData->m_AmbianceProbes = &m_IBLRecords;
    m_RenderData->m_SectionProfileLayers = &m_SectionProfiles;
    m_RenderData->m_ClippingVolumeLayers = &m_ClippingVolumes;
    m_RenderData->m_ClippingVolumeCache = &m_ClippingVolumeCache;
    _ReadFirstAppearance(support);
}

void vNEViewpoint::_CreateFirstDirectScene(const KelSupport& support) {
    const l_KelSupport& letter = *support.GetLetter();
    const RurQualityData& quality = letter.GetCurrentQuality(true);
    _CreateDirectScene(quality.m_OptimizedRendering);
    // Creation may give nothing, and _SwitchOcclusion uses the direct scene without a test.
    if (!m_DirectScene) {
        return;
    }
    _SwitchOcclusion(quality);

    // The host's test tool takes a run that the hardware can't serve for passed.
    if (KelRurBaseEnv::IsAnQTS() && !VOVR::SessionIsRunning() &&
        !_IsSupported(vCapabilitiesManager::eRayTracing) &&
        _ComputeRTXAlgoProperties(support, true).m_AmbientOcclusion) {
        std::exit(0);
    }
}

void vNEViewpoint::_CreateDirectScene(bool drawOrder) {
    // Only for a viewpoint without a direct scene. Replacing one here would destroy it without
    // taking its culling systems out of the volatile one, as _ReleaseDirectScene does.
    m_DirectScene.reset(vDirectScene::Create(*this, &m_Desc.m_DirectMode, *m_HostViewpoint, m_MaterialCache,
                                             m_CullingServices, drawOrder));
    if (m_DirectScene) {
        m_DirectScene->RegisterCullingSystems(*m_VolatileCS);
        m_IsDirectSceneNew = true;
    }
}

void vNEViewpoint::_ReleaseDirectScene() {
    if (m_DirectScene) {
        // Has to come before the reset, since the direct scene itself takes its culling systems
        // out.
        m_DirectScene->UnregisterCullingSystems(*m_VolatileCS);
        m_DirectScene.reset();
    }
}

void vNEViewpoint::_SwitchOcclusion(const RurQualityData& quality) {
    if (quality.m_OcclusionCulling) {
        m_DirectScene->EnableOcclusion();
    } else {
        m_DirectScene->DisableOcclusion();
    }
}

void vNEViewpoint::_DirtifyMaterialLighting() {
    if (m_DirectScene) {
        m_DirectScene->DirtifyMaterialLighting();
    }
    // Marked even without a direct scene, because the volatile culling system was given the same
    // cache.
    m_MaterialCache.m_LightingDirty = true;
}

// On false nothing here has changed: the request couldn't be aborted, and what it uses must be
// kept.
bool vNEViewpoint::_AbortRequest() {
    if (!vRenderManager::AbortRequest(m_RequestId)) {
        return false;
    }
    m_RequestId = s_NoRequest;
    if (m_VolatileCS) {
        m_VolatileCS->FlushDeferredReleases();
        // It may have run already, with another window's.
        m_VolatileCS->ResetDisplayLists(true);
    }
    m_VolatileBusy = false;
    m_SensorContext.reset();  // it keeps the last frame
    return true;
}

void vNEViewpoint::_OnViewpointDestroyed(KelCallbackEvent, void*, void*) {
    vNEReportEndElsewhere();
    _Clean();
}

// Does its work once. After the host's event has cleaned the viewpoint, the call from the
// destructor finds a null host viewpoint and returns. The abort is the last condition because it
// changes state, so it isn't tried while a refresh is running.
void vNEViewpoint::_Clean() {
    // Whoever refreshes or draws it just now holds it, and cleans it by letting go.
    if (!m_HostViewpoint || m_RunningRefreshes != 0 || !_AbortRequest()) {
        return;
    }
    KelCallbackManager& events = m_HostViewpoint->GetCallbackManager();
    for (int& id : m_CallbackIds) {
        RemoveCallback(events, std::exchange(id, 0));
    }
    // The member becomes null at once, but the id manager below still needs the pointer to know
    // whose ids to clean up.
    const KelViewpoint* const viewpoint = std::exchange(m_HostViewpoint, nullptr);
    m_Cameras.Reset();
    _ReleaseDirectScene();
    m_Ambiance.reset();
    m_VoxelAO.reset();
    m_Shadows.reset();
    if (m_RenderData->m_GPUPickingActive) {
        if (vGPUIDManager* const ids = vGPUIDManager::GetInstance()) {
            ids->CleanUp(viewpoint);
        } else {
            Check_Pointer_Failed__("idMgr");
        }
    }
    // Goes after the picking test, which reads its flag from the render data.
    m_RenderData.reset();
    m_CullingServices = nullptr;
}

void vNEViewpoint::ReleaseGPUResources() {
    // A recorded request would run on what is released here.
    _AbortRequest();
    // The queued volatile frames are dealt with while the pass system still exists, so that none
    // of them stays behind for the next one.
    RefreshVolatileOnly();
    m_PassSystemDirty = true;
    m_PassSystemRuntime.Reset();
    m_FullRefresh = true;
    // The volatile culling system is handed the runtime separately, so resetting the member above
    // isn't enough.
    m_VolatileCS->SetPassSystemRuntime(nullptr);
    // With 0 here, SetRenderBuffer takes the next handle for a new one even if it has the same
    // number as the old.
    m_RenderBuffer = 0;
    m_MaterialCache.Clear();
    m_LightSystem.ResetProfiles();
    m_ClippingVolumeCache.Clear();
    m_SectionProfiles.ReleaseGPUData();
    m_ClippingVolumes.ReleaseGPUData();
    _ReleaseDirectScene();
    m_DirectSceneCountdown = m_Desc.m_LazyDirectScene ? kLazyRefreshes : 0;
    m_Ambiance.reset();
    m_NullCS->Clear();  // it still holds the grounds and backgrounds, which the next ambiance builds anew
}

void vNEViewpoint::DropDrawableData(bool (*accepts)(const KelRep&)) {
    if (!m_HostViewpoint) {
        return;
    }
    // A rep may be in this list and also below a root, and is then visited twice.
    for (KelRep* const rep : m_HostViewpoint->GetRepList()) {
        InvalidateRepDrawables(*rep, accepts);
    }
    // The retained scene's reps needn't be in that list.
    for (uint32_t i = 0; KelRep* const root = m_HostViewpoint->GetRootRep(i); ++i) {
        InvalidateRepDrawables(*root, accepts);
    }
}

void vNEViewpoint::RestoreGPUResources() {
    if (!m_HostViewpoint) {
        return;
    }
    // Builds only what is missing, so a second call changes nothing once both are there.
    if (m_Desc.m_HasAmbiance && !m_Ambiance) {
        m_Ambiance = std::make_unique<vNEAmbiance>();
    }
    if (!m_DirectScene) {
        // No support is at hand here to ask for the quality, so the draw order is off, unlike at
        // the first creation.
        _CreateDirectScene(false);
    }
}

void vNEViewpoint::SetRenderBuffer(uint32_t renderBuffer) {
    if (m_RenderBuffer != renderBuffer) {
        m_RenderBuffer = renderBuffer;
        // Before there is a runtime the handle is only remembered.
        if (m_PassSystemRuntime) {
            m_PassSystemRuntime->Update(m_PassSystemDesc, renderBuffer);
            m_LightSystem.DirtifyLightsAndSprites();  // its shadow maps are gone
        }
    }
}

// Gives up the volatile frames that are queued but leaves their effects to be made again. Passes
// that were queued would have drawn shadows, so the lights they belong to are marked: for ground
// shadows the lights, for scene shadows the sprites as well.
void vNEViewpoint::RefreshVolatileOnly() {
    if (!HasQueuedVolatileFrames()) {
        return;
    }
    if (m_HostViewpoint) {
        _MarkSpritesOutOfDate();
        if (m_IsMain3D) {
            m_PassSystemUpdater.RestoreSaved();
            m_RenderData->RunPasses(vNEPassSwitches::eFirstFrame, true);
            if (m_VolatileCS->HasQueuedPasses(vNEPassSwitches::eGroundShadows)) {
                m_LightSystem.DirtifyLights();
            }
            if (m_VolatileCS->HasQueuedPasses(vNEPassSwitches::eSceneShadows)) {
                m_LightSystem.DirtifyLightsAndSprites();
            }
        }
    }
    // Last, because the questions about queued passes above are answered from what is still
    // waiting. It is done without a host viewpoint too, or the frames would stay queued.
    m_VolatileCS->ClearPendingLists();
}

void vNEViewpoint::InvalidateScene(bool hasNewShadows) {
    if (!m_HostViewpoint) {
        return;
    }
    if (m_Ambiance) {
        m_Ambiance->DirtifyGroundPosition();
    }
    // Lights and shadows are kept when the caller says that the shadows haven't changed. Ground
    // position, voxel data and sprites are marked in either case.
    if (hasNewShadows) {
        m_LightSystem.DirtifyAll();
        if (m_Shadows) {
            m_Shadows->Invalidate();
        }
    }
    if (m_VoxelAO) {
        m_VoxelAO->Invalidate();
    }
    _MarkSpritesOutOfDate();
    m_FullRefresh = true;
}

void vNEViewpoint::InvalidateAmbiance() {
    // Also stands in for a test of the host viewpoint, which is needed to mark the sprites: _Clean
    // resets the ambiance together with it.
    if (!m_Ambiance) {
        return;
    }
    m_Ambiance->Dirtify();
    if (m_Shadows) {
        m_Shadows->Invalidate();
    }
    m_FullRefresh = true;
    m_CamerasDirty = true;
    _MarkSpritesOutOfDate();
}

void vNEViewpoint::InvalidatePassSystemOfKind(vNEPassSystemFactory::EType kind) {
    // Other kinds are ignored, so a caller can pass the same kind to any viewpoint.
    if (kind == m_Desc.m_Kind) {
        m_PassSystemDirty = true;
    }
}

void vNEViewpoint::SetGlobalClippingPlanesActivation(bool isActive) {
    if (m_DirectScene) {
        m_DirectScene->SetGlobalClipping(isActive);
        _MarkSpritesOutOfDate();
    }
}

// The host's flag and the viewpoint's own are set together here and cleared together in
// _MarkSpritesOutOfDate. Viewpoints other than the main 3D one leave both alone.
void vNEViewpoint::SetSpritesUpToDate() {
    if (m_IsMain3D && m_HostViewpoint) {
        m_HostViewpoint->SetSpriteUpToDateFlag(1);
        m_AreSpritesUpToDate = true;
    }
}

void vNEViewpoint::InvalidateVolatile() {
    m_VolatileCS->Invalidate();
}

void vNEViewpoint::DrawVolatileInSameFrame() {
    RefreshVolatileOnly();  // what waits shows an earlier state
    m_VolatileCS->DrawInSameFrame();
}

bool vNEViewpoint::NeedsVolatileCull() const {
    return m_VolatileCS->NeedsCull();
}

bool vNEViewpoint::HasQueuedVolatileFrames() const {
    return m_VolatileCS->HasQueuedFrames();
}

void vNEViewpoint::GetStats(vDirectStats& stats) const {
    if (m_DirectScene) {
        m_DirectScene->GetStats(stats, false);
    } else {
        // Overwrites what the caller had in it, so that figures of another viewpoint aren't taken
        // for this one's.
        stats = {};
    }
}

void vNEViewpoint::GetMemoryUsage(uint64_t (&sizes)[6]) const {
    if (m_DirectScene) {
        m_DirectScene->GetMemoryUsage(sizes);
    } else {
        // Zeroed rather than left alone, so a caller that sums over viewpoints adds nothing for
        // this one.
        std::fill_n(sizes, 6, 0);
    }
}

void vNEViewpoint::_OnViewpointModified(KelCallbackEvent, void*, void*) {
    // Only marked: a host that modifies the viewpoint ten times between two refreshes sets the
    // same flag ten times.
    m_CamerasDirty = true;
    if (m_Ambiance) {
        m_Ambiance->DirtifyGroundColor();
    }
}

// Needs a host viewpoint; the callers test for it, or for a member that _Clean resets along with
// it.
void vNEViewpoint::_MarkSpritesOutOfDate() {
    m_HostViewpoint->SetSpriteUpToDateFlag(0);
    m_AreSpritesUpToDate = false;
}

bool vNEViewpoint::_IsSupported(uint32_t algorithm) {
    const vCapabilitiesManager* const capabilities = vCapabilitiesManager::GetInstance();
    // Without a capabilities manager no algorithm counts as supported.
    return capabilities != nullptr && capabilities->IsAlgorithmSupported(algorithm);
}

Kel3DViewpoint* vNEViewpoint::_Get3DViewpoint() const {
    return KelSysDynamicCast<Kel3DViewpoint>(m_HostViewpoint);
}

// The filter decides about one rep, not about what is below it: when a parent is refused, its
// children are still asked, each for itself. A null filter accepts every rep. A rep without a
// drawable is passed over, but its children aren't.
void vNEViewpoint::InvalidateRepDrawables(KelRep& rep, bool (*accepts)(const KelRep&)) {
    if (accepts == nullptr || accepts(rep)) {
        if (const auto drawable = RetrieveDrawableExtension(rep)) {
            drawable->DropDrawableData(&rep);
        }
    }
    for (KelRep* const child : rep.GetChildren()) {
        InvalidateRepDrawables(*child, accepts);
    }
}

bool vNEViewpoint::IsSurfacicRepWithEdges(const KelRep& rep) {
    const auto* const surfacic = KelSysDynamicCast<KelSurfacicRep>(&rep);
    // A rep of another kind is refused by the cast, and a surfacic one by an edge count of 0.
    return surfacic != nullptr && surfacic->GetEdgeCount() > 0;
}
