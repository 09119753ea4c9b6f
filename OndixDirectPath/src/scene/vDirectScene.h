#pragma once
#include <Anvil/vCmdGroupManager.h>
#include <Arbor/KelReference.h>
#include <OndixBase/vMeshCache.h>
#include <OndixKernel/vDirectStats.h>
#include <OndixKernel/vPointers.h>
#include <tsl/robin_map.h>
#include <tsl/robin_set.h>

#include <array>
#include <atomic>
#include <cstdint>
#include <memory>
#include <set>
#include <span>
#include <vector>

#include "drawing/vDirectMaterialCache.h"
#include "scene/vDirectBlockPool.h"
#include "scene/vDirectMaterialUsers.h"
#include "scene/vDirectWorldRecord.h"

class Kel3DBoundingSphere;
class Kel4x4Matrix;
class KelBoxProvider;
class KelRep;
class KelViewpoint;
class RurSGCullingResultsService;
class RurSGCullingServicesHandler;
class RurSGOccurrenceModifiedFlags;
class RurSGOccurrenceNode;
class RurSGOccurrenceObserver;
class RurSGUniqueOccurrenceIDHandler;
class vDirectCS;
class vDirectNode;
class vDirectNullCS;
class vDirectSceneNotifier;
class vNEAppearance;
class vNEClipMatrixSet;
class vNEClippingVolumeCache;
class vNEMaterialCache;
class vNEViewpoint;
class vNEViewpointRenderData;
class vNode3D;
class vVolCS;
struct vDirectBuildContext;

// The retained copy of the host's scene for one viewpoint, which owns it and drives it in every frame. It
// observes the occurrences below the viewpoint's root rep, keeps a node for each and has them culled and
// drawn by its vDirectCS; a node's geometry is built when it is first seen. Main thread.
class vDirectScene {
public:
    struct vReleaser {
        void operator()(vDirectScene* scene) const { scene->Release(); }
    };
    // Flags of DirtifyNodes.
    enum EDirty : uint8_t {
        eWorldScale = 1,  // transformations
        eAppearance = 2,  // contents
        eFullWalk = 4,
        eMaterials = 8,  // those of m_UpdatedMaterials
    };
    // Why the host's own drawing shows the scene in place of this one.
    enum EReason : uint32_t { eRenderingStyle, eGlobalClipping, e2DMode, eClippingBox };

    // Null when the direct mode is 0. The handler may be null.
    static vDirectScene* Create(vNEViewpoint& viewpoint, const uint32_t* directMode,
                                KelViewpoint& hostViewpoint, vNEMaterialCache& materials,
                                RurSGCullingServicesHandler* cullingServices, bool drawOrder);
    // The end of the scene.
    virtual void Release();

    void RegisterCullingSystems(vVolCS& volatileCS);
    void UnregisterCullingSystems(vVolCS& volatileCS);

    // Settings
    void SetGlobalClipping(bool on);
    void SetDrawOrder(bool on);
    void SetPostProcessUpdate(bool on);
    void SetStatsActivation(int32_t debugObserverMode);
    void EnableOcclusion();
    void DisableOcclusion();
    void SuspendObservation(EReason reason, bool on);
    // Observes the host's scene when the viewpoint had none at first. To be called in every frame.
    void FindRoot(KelViewpoint& hostViewpoint);
    bool IsObservationSuspended() const { return (m_State & eSuspended) != 0; }
    // Null ends the use of unique ids. True when it is another one than before: then the nodes need ids from
    // it, by PushUniqueOccurrenceIDs.
    bool SetUniqueOccurrenceIDManager(RurSGUniqueOccurrenceIDHandler* manager);
    void PushUniqueOccurrenceIDs();
    // RefreshScene comes only after this frame was culled.
    void SetRefreshDeferred(bool deferred);

    // What has changed
    void DirtifyNodes(uint8_t flags);
    void DirtifyMaterials() { m_Materials.DirtifyMaterials(); }
    void DirtifyMaterialLighting() { m_Materials.DirtifyLighting(); }
    void InvalidateRayTracing();
    bool IsDirty() const { return m_IsDirty; }

    // The scene
    bool AreThereDecals() const;
    bool IsRequiringZMap() const;
    // Whether anything is filtered, then whether the three render properties occur. False, and nothing
    // written, when the scene can't tell.
    bool GetRenderFlags(std::array<bool, 4>& flags) const;
    RurSGCullingResultsService* GetCullingResultsService() const;
    // Gives the ids of the planes, null when there are none. Three floats a point and a normal.
    const std::vector<uint32_t>* SetClippingPlanes(uint32_t count, const float* points, const float* normals);
    void GetStats(vDirectStats& stats, bool detailed) const;
    // In bytes, except for the counts: all, number of nodes, nodes and geometry, number of materials,
    // materials, command groups.
    void GetMemoryUsage(uint64_t (&sizes)[6]) const;

    // The steps of a frame, in this order
    void RefreshCompilableReps(const vNEAppearance& appearance, int32_t index);
    void CollectClippingPlanes(vNEViewpointRenderData& renderData);
    void CollectClippingSpheres(vNEViewpointRenderData& renderData);
    void PurgeClippingVolumes(vNEClippingVolumeCache& cache);
    void CollectClippingVolumes(vNEClipMatrixSet& matrices);
    void CollectClippingCurves(vNEViewpointRenderData& renderData);
    void RefreshScene(const vNEAppearance& appearance, vNEViewpointRenderData& renderData);
    void NextVisibilityFrame();

    // For the culling system

    // Builds the nodes that came into view and releases what isn't seen. index: of the culling system, -1 for
    // the scene's own refresh.
    void RefreshSceneVisibility(vNEViewpointRenderData& renderData, int32_t index);
    uint16_t GetVisibilityStamp() const { return m_VisibilityStamp; }
    bool IsRefreshDeferred() const { return (m_State & eRefreshDeferred) != 0; }
    // For the next refresh. Ignored while that looks at every node anyway.
    void QueueNodes(std::span<vDirectNode* const> nodes) {
        if (!m_RefreshesAll) {
            m_RefreshList.insert(m_RefreshList.end(), nodes.begin(), nodes.end());
        }
    }
    void RequestBuild(uint32_t cullingSystemIndex) {
        m_State |= static_cast<uint16_t>(eBuildRequested << cullingSystemIndex);
    }
    bool IsDrawOrderActivated() const { return m_DrawOrder != 0; }

    // For the notifier. The result and userData stand for the nodes of the occurrence.
    void* _OnOccurrenceAdded(uint32_t index, RurSGOccurrenceObserver* observer,
                             RurSGOccurrenceNode* occurrence, const RurSGOccurrenceModifiedFlags& flags);
    void _OnOccurrenceRemoved(uint32_t index, void* userData);
    void _OnOccurrenceModified(uint32_t index, RurSGOccurrenceObserver* observer,
                               RurSGOccurrenceNode* occurrence, const RurSGOccurrenceModifiedFlags& flags,
                               void* userData);
    void _OnDrawOrderChanged(RurSGOccurrenceNode* occurrence, void* userData);
    void _OnFeatureEvent(uint32_t index, uint32_t kind, uint32_t value);

    // What the scene is made of
    RurSGOccurrenceObserver* GetObserver() const { return m_SGObs; }
    vDirectCS* GetCullingSystem() const { return m_CullingSystem.Get(); }
    vDirectNullCS* GetDecalCullingSystem() const { return m_DecalCullingSystem.Get(); }
    const std::vector<vDirectNode*>& GetNodes() const { return m_Nodes; }
    vDirectMaterialCache& GetMaterials() { return m_Materials; }
    const vDirectMultiFrameStats* GetMultiFrameStats() const { return m_Stats.get(); }

protected:
    vDirectScene(vNEViewpoint& viewpoint, bool drawOrder);
    virtual ~vDirectScene();

private:
    // Bits of m_State
    enum EState : uint16_t {
        eSuspended = 1,       // the host's own drawing shows the scene
        eBuildRequested = 2,  // by the culling system of index 0; the next bit by that of index 1
        eBuildRequested1 = 4,
        eRefreshDeferred = 8,
    };

    // vDirectScene.cpp
    void _Init(KelViewpoint& hostViewpoint);
    void _Cleanup();
    // Null when memory runs out.
    vDirectNode* _AllocateNode(int32_t instanceIndex);
    void _DestroyNode(vDirectNode* node);

    // vDirectScene_Refresh.cpp
    bool _IsRefreshNeeded() const {
        return m_IsDirty || (IsRefreshDeferred() && (m_State & (eBuildRequested | eBuildRequested1)) != 0);
    }
    bool _RefreshesOnlyModified() const { return !m_RefreshesAll && m_RefreshOnlyModified; }
    bool _FollowSettings(const vNEAppearance& appearance);
    void _RefreshTransforms(const vNEAppearance& appearance);
    void _DirtifyMaterialUsers();
    void _QueueNode(vDirectNode& node) {
        if (_RefreshesOnlyModified()) {
            m_RefreshList.push_back(&node);
        }
    }
    // Builds the node's geometry or releases it, if anything has changed.
    void _RefreshNode(vDirectNode& node, vDirectBuildContext& context, const vNEAppearance& appearance,
                      vNEViewpointRenderData& renderData);
    void _RefreshNodeVisibility(vDirectNode& node, uint32_t background3DViewMode, uint32_t showSpace);
    void RegisterNodeMaterialIds(vDirectNode* node);
    void UnregisterNodeMaterialIds(vDirectNode* node);
    void _ForgetMaterialUser(vDirectNode* node, const tsl::robin_set<uint32_t>& ids);
    void _CompactNodes();

    // vDirectScene_Observation.cpp
    static vDirectSceneNotifier* _CreateNotifier(RurSGOccurrenceObserver* observer, vDirectScene& scene,
                                                 KelViewpoint& hostViewpoint, uint32_t index);
    void _StopObservation();
    void _ResumeObservation();
    vDirectNode& _CreateNode(int32_t instanceIndex, RurSGOccurrenceObserver& observer,
                             RurSGOccurrenceNode& occurrence, const RurSGOccurrenceModifiedFlags& flags);
    void _InsertNode(vDirectNode& node, const Kel4x4Matrix& matrix, const Kel3DBoundingSphere& sphere,
                     bool useSphere);
    void* _AddLargeData(uint32_t index, RurSGOccurrenceObserver& observer, RurSGOccurrenceNode& occurrence,
                        const RurSGOccurrenceModifiedFlags& flags, KelBoxProvider* boxProvider);
    void _ProvideCullingResults();
    // For a bag of large data, whose parts the host loads by them.
    void _InvalidateCullingResults(const vDirectNode& node);
    void _OnSceneChanged(bool hasNewShadows = true);

    // vDirectScene_Decals.cpp
    void _RebuildDecalNodes();
    void _DirtifyDecalMaterials();
    void _HideDecals();
    void _RefreshDecalPass(const vNEAppearance& appearance, vNEViewpointRenderData& renderData);

    // vDirectScene_Stats.cpp
    void _StartStatsFrame();
    // The nodes that a frame's cull builds come after its refresh, so that its events are complete only now.
    void _PublishFrameEvents();
    void _DumpStats();
    void _UpdateStats();
    void _FollowProfiler(const vNEViewpointRenderData& renderData);

    vNEViewpoint& m_Viewpoint;
    ONK::vSmartPtr<vDirectCS> m_CullingSystem;
    ONK::vSmartPtr<vDirectNullCS> m_DecalCullingSystem;
    RurSGOccurrenceObserver* m_SGObs = nullptr;  // owned
    std::unique_ptr<vDirectSceneNotifier> m_Notifier;
    std::unique_ptr<vDirectMultiFrameStats> m_Stats;           // only while somebody wants them
    RurSGCullingServicesHandler* m_CullingServices = nullptr;  // these two are the support's
    RurSGUniqueOccurrenceIDHandler* m_UniqueIDMgr = nullptr;
    vMeshCache m_MeshCache;
    vDirectMaterialCache m_Materials;

    // Nodes
    vDirectBlockPool m_NodePool;
    std::vector<vDirectNode*> m_Nodes;                   // by scene index
    std::vector<vDirectNode*> m_RemovedNodes;            // still among m_Nodes, until the end of the refresh
    std::vector<vDirectNode*> m_RefreshList;             // changed, or come into view
    std::vector<vDirectNode*> m_HiddenList;              // must leave the culling system
    std::vector<KelReference<KelRep>> m_WaitingReps;     // built, but their streams are filled when drawn
    std::vector<ONK::vRefPtr<vNode3D>> m_OldDecalNodes;  // released at the end of the refresh
    vDirectWorldRecords m_WorldRecords;

    // Which nodes use which materials, by the ids of the observer
    tsl::robin_map<uint32_t, tsl::robin_set<vDirectNode*>> m_MaterialUsers;
    tsl::robin_map<vDirectNode*, tsl::robin_set<uint32_t>> m_NodeMaterials;
    std::set<uint32_t> m_UpdatedMaterials;
    vDirectMaterialUsers m_HostMaterialUsers;

    std::atomic<uint32_t> m_PrimitiveCounter{0};
    uint16_t m_VisibilityStamp = 0;      // 1 to 65534 in use; 0: never seen
    uint16_t m_TransformStamp = 0xFFFF;  // visibility stamp of the last refresh of the matrices
    uint16_t m_State = 0;
    uint32_t m_SuspensionReasons = 0;     // bit r: EReason r
    uint32_t m_Background3DViewMode = 0;  // as of the appearance; both decide whether a node is shown
    uint32_t m_ShowSpace = 0;
    uint32_t m_ClippingCollection = 0;    // of the observer's planes
    std::vector<float> m_ClippingPlanes;  // points, then normals
    vRstAction m_BarrierAction = 0;
    uint8_t m_DrawOrder;  // read by the observer's status handler, too
    bool m_RefreshesAll = true;
    bool m_RefreshOnlyModified;
    bool m_IsOcclusionOn = false;
    bool m_IsPostProcessUpdated = false;
    bool m_IsDecalPassNeeded = false;
    bool m_HaveDecalsMoved = false;  // since the last decal pass
    bool m_HaveClippingPlanesChanged = false;
    bool m_IsDirty = true;
};
