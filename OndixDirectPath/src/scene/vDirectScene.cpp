/*
 * Sets up a direct scene, takes it down again, and holds its simple switches and queries. Create
 * allocates the scene and _Init connects it to the host: an observer, filtered by the rep status
 * handler, a notifier that passes its events on, and two culling systems, one of them for decals.
 * Release undoes this through _Cleanup, whose order matters, and then deletes the scene. Most of
 * the methods in between use m_SGObs or the culling systems, so they must not be called after
 * Release.
 */
#include "scene/vDirectScene.h"

#include <Arbor/KelRurBaseEnv.h>
#include <Arbor/RurSGCullingResultsService.h>
#include <Arbor/RurSGOccurrenceObserver.h>
#include <Arbor/RurSGUniqueOccurrenceIDHandler.h>
#include <Bedrock/KelFatalError.h>
#include <Kiln/vNodeBase.h>
#include <OndixKernel/vSystem.h>

#include <new>
#include <utility>

#include "culling/vDirectCS.h"
#include "culling/vDirectImplCullingServicesHandler.h"
#include "drawing/vDirectNullCS.h"
#include "frame/vVolCS.h"
#include "scene/vDirectNode.h"
#include "scene/vDirectObserverRepStatusHandler.h"
#include "scene/vDirectSceneNotifier.h"
#include "vNESettings.h"
#include "views/vNEViewpoint.h"

vDirectScene* vDirectScene::Create(vNEViewpoint& viewpoint, const uint32_t* directMode,
                                   KelViewpoint& hostViewpoint, vNEMaterialCache& materials,
                                   RurSGCullingServicesHandler* cullingServices, bool drawOrder) {
    if (*directMode == 0) {
        return nullptr;
    }
    // Running out of memory also gives null, so a null result doesn't prove that the direct mode
    // is 0.
    auto* const scene = new (std::nothrow) vDirectScene(viewpoint, drawOrder);
    if (scene != nullptr) {
        scene->_Init(hostViewpoint);
        scene->m_Materials.SetMaterialCache(&materials);
        scene->m_CullingServices = cullingServices;
        // Takes over the current appearance as the starting state that decides whether nodes are
        // shown.
        const vNEAppearance& appearance = viewpoint.GetCurrentAppearance();
        scene->m_Background3DViewMode = appearance.m_Background3DViewMode;
        scene->m_ShowSpace = appearance.m_ShowSpace;
    }
    return scene;
}

vDirectScene::vDirectScene(vNEViewpoint& viewpoint, bool drawOrder)
    : m_Viewpoint(viewpoint),
      m_NodePool(sizeof(vDirectNode), alignof(vDirectNode), 1024),
      m_DrawOrder(drawOrder),
      m_RefreshOnlyModified(!vNESettings::Equals("RurDirectNodesRefreshOnlyModified", "0")) {
    // Statistics need an explicit "1", while refreshing only modified nodes is on unless its
    // setting is "0".
    if (vNESettings::Equals("RurDirectStatsActivation", "1")) {
        m_Stats = std::make_unique<vDirectMultiFrameStats>();
    }
}

vDirectScene::~vDirectScene() = default;

void vDirectScene::Release() {
    _Cleanup();
    delete this;
}

void vDirectScene::_Init(KelViewpoint& hostViewpoint) {
    // The global switch wins over the constructor's argument, and it is applied before the
    // observer exists, so that the first reps are already judged by the final value.
    if (ONK::IsDrawOrderActivated()) {
        m_DrawOrder = 1;
    }
    // The handler gets the address of m_DrawOrder, not its value, and its clones share that
    // address. Later changes of the flag therefore reach the observer, and the scene must outlive
    // it.
    m_SGObs = RurSGOccurrenceObserver::CreateObserver(vDirectObserverRepStatusHandler(&m_DrawOrder),
                                                      ONK::IsDrawOrderActivated());
    if (m_SGObs == nullptr) {
        KelFatalError("AssertionFailed:m_SGObs");
    }
    m_SGObs->ListenToAllFeatures();
    m_ClippingCollection = m_SGObs->GetClippingPlanes()->CreateCollection(this);
    m_SGObs->AcceptUnobservableAssembly(true);
    m_Notifier.reset(_CreateNotifier(m_SGObs, *this, hostViewpoint, 0));
    m_CullingSystem = vDirectCS::Create(this, 0);
    m_DecalCullingSystem = new vDirectNullCS;
}

void vDirectScene::_Cleanup() {
    // Comes first because unregistering from the manager needs m_SGObs, which is destroyed further
    // down.
    SetUniqueOccurrenceIDManager(nullptr);
    _DumpStats();
    if (RurSGClippingPlanes* const planes = m_SGObs->GetClippingPlanes()) {
        planes->RemoveCollection(m_ClippingCollection);
    }
    // Its end reports that of every occurrence, which makes all nodes removed ones.
    m_Notifier.reset();
    for (vDirectNode* const node : std::exchange(m_RemovedNodes, {})) {
        _DestroyNode(node);
    }
    // Others may hold the culling systems longer.
    if (m_CullingSystem) {
        // Counts down from the last node, with three nodes 2, 1, 0, so that a removal can't move
        // one that is still to be visited.
        for (uint32_t i = m_CullingSystem->GetNodeCount(); i-- > 0;) {
            m_CullingSystem->RemoveNode(m_CullingSystem->GetNode(i));
        }
        // The culling system was created with a pointer to this scene, which a longer-lived holder
        // must not follow any more.
        m_CullingSystem->ForgetOwner();
    }
    m_MaterialUsers.clear();
    m_DecalCullingSystem->Clear();
    m_OldDecalNodes.clear();
    auto* const service = dynamic_cast<vDirectImplCullingServicesHandler*>(GetCullingResultsService());
    // Withdraws the culling system only if the service still names this one; another may have
    // taken its place. The comparison needs the pointer, so it precedes the Reset.
    if (service != nullptr && service->GetCullingSystem() == m_CullingSystem.Get()) {
        service->SetCullingSystem(nullptr);
    }
    m_CullingSystem.Reset();
    m_SGObs->EndNotificationCycle();
    std::exchange(m_SGObs, nullptr)->Destroy();
    // Only after the nodes are gone, since _DestroyNode releases their records one by one by key.
    m_WorldRecords.Clear();
    if (m_BarrierAction != 0) {
        vCmdGroupManager::Delete(std::exchange(m_BarrierAction, 0));
    }
    // Cleared late because GetCullingResultsService above reads it.
    m_CullingServices = nullptr;
}

vDirectNode* vDirectScene::_AllocateNode(int32_t instanceIndex) {
    // _DestroyNode asks the same question to choose between delete and the pool, so the answer
    // must not change while nodes exist.
    if (!KelRurBaseEnv::UseRurPoolAllocator()) {
        return new (std::nothrow) vDirectNode(&m_PrimitiveCounter, instanceIndex);
    }
    void* const memory = m_NodePool.Allocate();
    return memory != nullptr ? new (memory) vDirectNode(&m_PrimitiveCounter, instanceIndex) : nullptr;
}

void vDirectScene::_DestroyNode(vDirectNode* node) {
    // The record is given back while the node still holds its key; the node's pointer and matrix
    // are then reset so that nothing refers to the record.
    if (node->m_WorldRecord != nullptr) {
        m_WorldRecords.Release(node->m_WorldKey);
        node->m_WorldRecord = nullptr;
        node->SetWorldMatrix(0);
    }
    if (!KelRurBaseEnv::UseRurPoolAllocator()) {
        delete node;
        return;
    }
    // Pool memory was filled by placement new, so the destructor is called by hand before the
    // block goes back.
    node->~vDirectNode();
    m_NodePool.Free(node);
}

void vDirectScene::RegisterCullingSystems(vVolCS& volatileCS) {
    volatileCS.AddListener(m_CullingSystem.Get());
    // The observer is known there by its address as a number. UnregisterCullingSystems has to pass
    // the same one, so it must run before Release.
    volatileCS.AddCompiledRepObserver(reinterpret_cast<uintptr_t>(m_SGObs));
    volatileCS.AddListener(m_DecalCullingSystem.Get());
}

void vDirectScene::UnregisterCullingSystems(vVolCS& volatileCS) {
    volatileCS.RemoveListener(m_CullingSystem.Get());
    volatileCS.RemoveCompiledRepObserver(reinterpret_cast<uintptr_t>(m_SGObs));
    volatileCS.RemoveListener(m_DecalCullingSystem.Get());
}

void vDirectScene::EnableOcclusion() {
    // The exchange returns the previous state, so repeated calls reach the culling system only
    // once per change.
    if (!std::exchange(m_IsOcclusionOn, true)) {
        m_CullingSystem->EnableOcclusion();
    }
}

void vDirectScene::DisableOcclusion() {
    if (std::exchange(m_IsOcclusionOn, false)) {
        m_CullingSystem->DisableOcclusion();
    }
}

void vDirectScene::InvalidateRayTracing() {
    m_CullingSystem->InvalidateRayTracing();
}

void vDirectScene::SetPostProcessUpdate(bool on) {
    // Acts only on the change from on to off: the calls true, true, false, false force one update,
    // at the first false.
    if (std::exchange(m_IsPostProcessUpdated, on) && !on) {
        m_SGObs->ForcePPUpdate(0);
    }
}

bool vDirectScene::SetUniqueOccurrenceIDManager(RurSGUniqueOccurrenceIDHandler* manager) {
    if (manager == m_UniqueIDMgr) {
        return false;
    }
    // The old manager lets go of the observer before the new one gets it, so it is never
    // registered with both.
    if (m_UniqueIDMgr != nullptr) {
        m_UniqueIDMgr->UnregisterObserverForCompiledRep(m_SGObs);
    }
    m_UniqueIDMgr = manager;
    // With null the nodes keep their numbers; only a new manager resets them.
    if (manager != nullptr) {
        manager->RegisterObserverForCompiledRep(m_SGObs);
        // Until PushUniqueOccurrenceIDs: numbers from elsewhere may be those of other occurrences.
        for (vDirectNode* const node : m_Nodes) {
            node->m_UniqueOccurrenceId = 0;
        }
    }
    return true;
}

void vDirectScene::SetRefreshDeferred(bool deferred) {
    // Touches only its own bit, 8: a suspended scene goes from state 1 to 9 and back to 1.
    m_State = static_cast<uint16_t>(deferred ? m_State | eRefreshDeferred : m_State & ~eRefreshDeferred);
}

bool vDirectScene::GetRenderFlags(std::array<bool, 4>& flags) const {
    if (IsObservationSuspended()) {
        return false;
    }
    uint8_t filtered = 0;
    // Starts from the caller's values, so an entry whose feature handler is absent keeps what came
    // in. The handlers fill bytes, which become bools again when copied back.
    uint8_t values[4] = {flags[0], flags[1], flags[2], flags[3]};
    if (const auto* const filters =
            static_cast<RurSGFilterHandler*>(m_SGObs->GetFeatureHandler(RurSGFilterFeature::s_Type))) {
        filters->GetFilterFlags(filtered, values[0]);
    }
    if (const auto* const properties = static_cast<RurSGRenderPropHandler*>(
            m_SGObs->GetFeatureHandler(RurSGRenderPropBitfield::s_Type))) {
        properties->GetFlags(values[1], values[2], values[3]);
    }
    std::copy_n(values, flags.size(), flags.begin());
    return filtered == 0;
}

bool vDirectScene::AreThereDecals() const {
    // This is asked before the frame's changes are dispatched.
    RurSGOccurrenceGraphBuilder::ExecuteDelayedOperations(m_SGObs);
    const auto* const properties =
        static_cast<RurSGRenderPropHandler*>(m_SGObs->GetFeatureHandler(RurSGRenderPropBitfield::s_Type));
    // A suspended scene, or one without the render property handler, reports no decals.
    return !IsObservationSuspended() && properties != nullptr && properties->AreThereDecals();
}

bool vDirectScene::IsRequiringZMap() const {
    const auto* const properties =
        static_cast<RurSGRenderPropHandler*>(m_SGObs->GetFeatureHandler(RurSGRenderPropBitfield::s_Type));
    return !IsObservationSuspended() && properties != nullptr && properties->IsRequiringZMap();
}

RurSGCullingResultsService* vDirectScene::GetCullingResultsService() const {
    // Null when the scene was created without a handler, so callers must check.
    return m_CullingServices != nullptr ? m_CullingServices->GetCullingResultsService() : nullptr;
}
