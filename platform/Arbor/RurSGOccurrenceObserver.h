#pragma once
#include <Arbor/IRurSGOccurrenceNotifier.h>
#include <Arbor/KelDecalTree.h>
#include <Arbor/RurMatrixPool.h>
#include <Arbor/RurSGClipping.h>
#include <Arbor/RurSGFeatures.h>
#include <Arbor/RurSGMaterialUpdateSubscriber.h>
#include <Arbor/RurSGObserverRepStatusHandler.h>
#include <Arbor/RurSGOccurrenceNode.h>
#include <Arbor/RurSGSceneFeatures.h>
#include <OndixKernel/vDirectStats.h>

#include <array>
#include <cstdint>
#include <initializer_list>
#include <map>
#include <memory>
#include <utility>
#include <vector>

class KelCulledPlace;

// What a rep has for its observers: the features that the host gave it, and the occurrences in which it is
// seen. The rep owns it, and says which thread may use it.
class RurSGOccurrenceHook {
public:
    // The occurrences of the rep that one observer sees.
    class NodeSet {
    public:
        explicit NodeSet(uint32_t count) : m_Count(count) {}
        bool IsEmpty() const { return m_Count == 0; }
        uint32_t InstancesCount() const { return m_Count; }

    private:
        uint32_t m_Count;
    };

    RurSGOccurrenceHook() = default;
    ~RurSGOccurrenceHook();
    RurSGOccurrenceHook(const RurSGOccurrenceHook&) = delete;
    RurSGOccurrenceHook& operator=(const RurSGOccurrenceHook&) = delete;

    // Made when it is first asked for.
    static RurSGOccurrenceHook& Of(KelRep& rep);

    // What is said about the whole scene below the rep, when that is a root: made when it is first asked for.
    // Observers take over the changes that are made before their next dispatch. Later ones need another call.
    RurSGSceneFeatures& EditScene();
    // Null when nothing was said.
    const RurSGSceneFeatures* GetScene() const { return m_Scene.get(); }

    // The feature, made when it is first asked for. The observers report it as changed; later changes need
    // another call. It also counts for the reps below that have none of their own, except a texture matrix;
    // matrices add up on the way down.
    template <class Feature>
    Feature& Edit() {
        return static_cast<Feature&>(_Edit(Feature::s_Type));
    }
    // Null: the feature is there, but has no value.
    void Set(uint32_t type, std::shared_ptr<RurSGFeature> feature);
    void Remove(uint32_t type);
    bool Has(uint32_t type) const { return m_Features.contains(type); }
    const RurSGFeature* Get(uint32_t type) const { return _Find(type).get(); }
    template <class Feature>
    const Feature* Get() const {
        return static_cast<const Feature*>(Get(Feature::s_Type));
    }
    // Where the matrix feature puts the rep in the space of what holds it; the identity without one.
    Kel4x4Matrix GetMatrix() const;
    // Puts the rep there. The matrix is in an entry of the pool that ends with the rep.
    void SetMatrix(const Kel4x4Matrix& matrix);
    // The observers report that the rep draws something else or takes other room. Those below it don't.
    void ReportGeometry() const;

    NodeSet GetOccurrencesNodesForObserver(const RurSGOccurrenceObserver* observer) const;

private:
    friend class KelRep;
    friend class RurSGOccurrenceNode;
    friend class RurSGOccurrenceObserver;
    // Not in the caller's code: observers may hold the feature longer than a plugin is loaded.
    RurSGFeature& _Edit(uint32_t type);
    const std::shared_ptr<RurSGFeature>& _Find(uint32_t type) const;
    void _ReportModified(uint32_t type) const;
    void _OnChildAdded(KelRep& child) const;
    void _OnChildRemoved(KelRep& child) const;
    // The rep is to be looked at again as if it were new, with all below it.
    void _OnRepChanged() const;

    const KelRep* m_Rep = nullptr;  // null once it is gone
    std::unique_ptr<RurSGSceneFeatures> m_Scene;
    uint32_t m_SceneVersion = 0;
    std::map<uint32_t, std::shared_ptr<RurSGFeature>> m_Features;
    std::unique_ptr<RurMatrixPool::Entry> m_Matrix;  // null until the rep is placed
    std::vector<RurSGOccurrenceNode*> m_Occurrences;
};

// Post-processes of an observer whose results are asked for.
class RurSGPostProcessFlags {
public:
    RurSGPostProcessFlags(std::initializer_list<uint32_t> types) : m_Types(types) {}
    const std::vector<uint32_t>& GetTypes() const { return m_Types; }

private:
    std::vector<uint32_t> m_Types;
};

// Watches the scene graph below one rep.
class RurSGObserver {
public:
    // Every observed occurrence below the rep, and the rep itself, is announced at the next dispatch.
    static void RegisterRep(RurSGObserver* observer, KelRep* rep);
    // The next dispatch reports the end of all occurrences.
    void UnregisterRep();
    // Null without one.
    KelRep* GetObservedRep() const { return m_ObservedRep.Get(); }

protected:
    virtual ~RurSGObserver() = default;
    virtual void _OnObservedRepChanged() = 0;

private:
    vCycleBreakerWeakRefPointer m_ObservedRep;
};

// Tells a notifier which occurrences there are and what changes in them. Reports wait until they are asked
// for. Made by whoever draws the scene, ended with Destroy. Main thread.
class RurSGOccurrenceObserver final : public RurSGObserver {
public:
    // Keeps a clone of the handler. The caller owns the observer.
    static RurSGOccurrenceObserver* CreateObserver(const RurSGObserverRepStatusHandler& handler,
                                                   bool drawOrder);

    // The end of an observer: first this, which forgets what waits to be reported, then Destroy.
    virtual void EndNotificationCycle();
    virtual void Destroy() { delete this; }

    // Delivers, on the calling thread: ends, new occurrences, changes, changes of the draw order, events.
    void DispatchNotification(IRurSGOccurrenceNotifier* notifier);

    // Grows along the walk through the scene graph; without gaps while the draw order is activated, else
    // below twice the number of occurrences.
    uint32_t getDrawOrder(const RurSGOccurrenceNode* occurrence, bool) const {
        return occurrence->m_DrawOrder;
    }
    bool IsDrawOrderActivated() const { return m_IsDrawOrderActivated; }
    void ActivateDrawOrder(bool on) {
        m_IsDrawOrderActivated = on;
        m_IsOrderKnown = false;
    }

    // A rep without a feature has that of the nearest rep above it. Good until the next call.
    void GetOccurrenceFeatures(const RurSGOccurrenceNode* occurrence,
                               const RurSGOccurrenceModifiedFlags& flags, RurSGLeafFeatures& out) const;

    // Where the reps stand that the host draws anew in each frame, each without its children: those that
    // aren't observed, with all below them, those for whose occurrence the notifier gave no user data, and
    // those that describe nothing that could be retained.
    std::vector<std::shared_ptr<const KelCulledPlace>> GetPlacesLeftToHost() const;

    // Accepted; nothing hangs on them here.
    void ListenToAllFeatures() {}
    void AcceptUnobservableAssembly(bool) {}
    void UpdatePostProcess(const RurSGPostProcessFlags&) {}
    void ForcePPUpdate(uint32_t /*postProcess*/) {}

    vObserverStats GetObserverStats(int /*mode*/) const { return m_Stats; }
    void ActivatePPCounters(bool) {}
    void ResetPPCounters() { m_PostProcessCounters.clear(); }
    void GetPPCounters(std::map<uint32_t, vPostProcessCounter>& out) const { out = m_PostProcessCounters; }

    // Each may be null.
    RurSGClippingPlanes* GetClippingPlanes() const { return m_ClippingPlanes.get(); }
    RurSGClippingSpheres* GetClippingSpheres() const { return m_ClippingSpheres.get(); }
    RurSGClippingVolumes* GetClippingVolumes() const { return m_ClippingVolumes.get(); }
    RurSGClippingCurves* GetClippingCurves() const { return m_ClippingCurves.get(); }
    KelDecalTree* GetDecalTree() const { return m_DecalTree.get(); }
    RurMatrixPool* GetMatrixPool() const { return &RurMatrixPool::GetInstance(); }
    RurSGMaterialUpdateSubscriber* GetMaterialSubscriber() const {
        return &RurSGMaterialUpdateSubscriber::GetInstance();
    }
    // Types 0, 6 and 8 have a handler of the class that belongs to them.
    RurSGFeatureHandler* GetFeatureHandler(uint32_t featureType) const {
        return featureType < m_FeatureHandlers.size() ? m_FeatureHandlers[featureType].get() : nullptr;
    }

    // Set by the host, which may also take things away.
    std::unique_ptr<RurSGClippingPlanes> m_ClippingPlanes =
        std::make_unique<RurSGClippingPlanes>(RurSGClippingPlanes::s_FirstOwnId);
    std::unique_ptr<RurSGClippingSpheres> m_ClippingSpheres =
        std::make_unique<RurSGClippingSpheres>(RurSGClippingSpheres::s_FirstOwnId);
    std::unique_ptr<RurSGClippingVolumes> m_ClippingVolumes = std::make_unique<RurSGClippingVolumes>();
    std::unique_ptr<RurSGClippingCurves> m_ClippingCurves =
        std::make_unique<RurSGClippingCurves>(RurSGClippingCurves::s_FirstOwnId);
    std::unique_ptr<KelDecalTree> m_DecalTree = std::make_unique<KelDecalTree>();
    std::array<std::unique_ptr<RurSGFeatureHandler>, RurSGFeature::s_TypeCount> m_FeatureHandlers;
    vObserverStats m_Stats;
    std::map<uint32_t, vPostProcessCounter> m_PostProcessCounters;  // by post-process type
    // The scene looks different for another reason than those that are reported. Cleared by the reader.
    bool m_HasUnreportedChange = false;

private:
    friend class RurSGMaterialUpdateSubscriber;
    friend class RurSGOccurrenceGraphBuilder;
    friend class RurSGOccurrenceHook;
    using NodePtr = std::unique_ptr<RurSGOccurrenceNode>;

    RurSGOccurrenceObserver(const RurSGObserverRepStatusHandler& handler, bool drawOrder);
    ~RurSGOccurrenceObserver() override;

    void _OnObservedRepChanged() override;
    void _OnMaterialChanged(uint32_t id);
    void _MarkModified(RurSGOccurrenceNode& node, uint32_t type);
    void _MarkAllModified(RurSGOccurrenceNode& node, uint32_t type);  // with those below it

    void _UpdateGraph();
    void _FollowGraph();
    void _StartAnew();
    // With all below it.
    NodePtr _CreateNode(KelRep& rep, RurSGOccurrenceNode* parent);
    void _AddNode(KelRep& rep, RurSGOccurrenceNode& parent);
    void _OnChildAdded(RurSGOccurrenceNode& node, KelRep& child);
    void _OnChildRemoved(RurSGOccurrenceNode& node, KelRep& child);
    // Their places stay what they are in the order of the scene.
    void _ReplaceOutdated();
    // Adds the children that came and stayed.
    void _AddNewChildren();
    static RurSGOccurrenceNode* _FindChild(const RurSGOccurrenceNode& node, const KelRep& child);
    static void _CloseGaps(RurSGOccurrenceNode& node);
    static bool _IsAtEnd(const RurSGOccurrenceNode& node);
    void _UpdateOrder(RurSGOccurrenceNode& node);
    void _LeaveToHost(RurSGOccurrenceNode& node);
    void _Remove(NodePtr node);
    void _MarkRemoved(RurSGOccurrenceNode& node);
    // What the host says about the whole scene
    void _UpdateScene();
    void _CopyScene(const RurSGSceneFeatures& scene);
    void _UpdateFlags(const RurSGSceneFeatures& scene);
    void _UpdateDecals(const RurSGSceneFeatures& scene, bool isNew);
    void _RemoveDecals();
    static void _ReportRemoved(const RurSGOccurrenceNode& node, IRurSGOccurrenceNotifier& notifier);
    void _ReportAdded(IRurSGOccurrenceNotifier& notifier);
    void _ReportChanges(IRurSGOccurrenceNotifier& notifier);

    const std::unique_ptr<RurSGObserverRepStatusHandler> m_StatusHandler;
    bool m_IsDrawOrderActivated;
    bool m_IsOrderKnown = false;
    uint32_t m_NextDrawOrder = 0;
    uint32_t m_DrawOrderGapCount = 0;                  // numbers of removed nodes
    const RurSGOccurrenceHook* m_SceneHook = nullptr;  // whose scene features were copied last
    uint32_t m_SceneVersion = 0;
    uint32_t m_FilterVersion = 0;
    // Since the last dispatch
    bool m_AreOccurrencesSame = false;
    bool m_AreClippedSame = false;  // those with a filter of their own
    bool m_ArePlacesSame = false;
    // The observed place of one of the host's decals, as the decal tree names it.
    struct Decal {
        ~Decal() { RurSGMaterialUpdateSubscriber::GetInstance().ReleaseMat(nullptr, m_MaterialId); }

        const KelDecalItem* m_Item;  // the host's
        KelDecalMaterialFeature m_Feature;
        KelDecalTree::Node* m_Node = nullptr;
        uint32_t m_MaterialId = 0;  // holds a reference
    };
    std::vector<std::unique_ptr<Decal>> m_Decals;
    NodePtr m_Root;
    bool m_MustStartAnew = false;
    std::vector<RurSGOccurrenceNode*> m_LeftToHost;  // in the order of the scene after a dispatch
    std::vector<RurSGOccurrenceNode*> m_Outdated;    // whose reps are to be looked at again
    // What happened to children without occurrence since the last dispatch, in order.
    struct ChildEvent {
        RurSGOccurrenceNode* m_Parent;
        KelRep* m_Child;  // may be dead when it has gone again
        bool m_IsGone;
    };
    std::vector<ChildEvent> m_ChildEvents;
    // What waits to be reported. Removed nodes stay until then, so that the other lists may name them.
    std::vector<NodePtr> m_Removed;
    std::vector<RurSGOccurrenceNode*> m_Added;
    std::vector<RurSGOccurrenceNode*> m_Modified;
    std::vector<RurSGOccurrenceNode*> m_Reordered;
    std::vector<std::pair<uint32_t, uint32_t>> m_FeatureEvents;
    mutable RurSGAttributesFeature m_Look;  // of the occurrence that was asked for last
};

class RurSGOccurrenceGraphBuilder {
public:
    // Turns what has changed in the scene graph into reports of the next dispatch.
    static void ExecuteDelayedOperations(RurSGOccurrenceObserver* observer) { observer->_UpdateGraph(); }
};
