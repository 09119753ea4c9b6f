#pragma once
#include <Arbor/IRurSGOccurrenceNotifier.h>
#include <Arbor/KelDecalTree.h>
#include <Arbor/RurMatrixPool.h>
#include <Arbor/RurSGClipping.h>
#include <Arbor/RurSGFeatures.h>
#include <Arbor/RurSGMaterialUpdateSubscriber.h>
#include <Arbor/RurSGObserverRepStatusHandler.h>
#include <Arbor/RurSGOccurrenceNode.h>
#include <OndixKernel/vDirectStats.h>

#include <array>
#include <cstdint>
#include <initializer_list>
#include <map>
#include <memory>
#include <utility>
#include <vector>

// What a rep has for its observers: the features that the host gave it, and the occurrences in which it is
// seen. The rep owns it. Main thread.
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

    // Made when it is first asked for.
    static RurSGOccurrenceHook& Of(KelRep& rep);

    // The feature, made when it is first asked for. The observers report it as changed. It also counts for
    // the reps below that have none of their own.
    template <class Feature>
    Feature& Edit() {
        auto feature = std::static_pointer_cast<Feature>(_Find(Feature::s_Type));
        if (!feature) {
            feature = std::make_shared<Feature>();
        }
        Set(Feature::s_Type, feature);
        return *feature;
    }
    // Null: the feature is there, but has no value.
    void Set(uint32_t type, std::shared_ptr<RurSGFeature> feature);
    void Remove(uint32_t type);
    bool Has(uint32_t type) const { return m_Features.contains(type); }
    const RurSGFeature* Get(uint32_t type) const { return _Find(type).get(); }

    NodeSet GetOccurrencesNodesForObserver(const RurSGOccurrenceObserver* observer) const;

private:
    friend class RurSGOccurrenceNode;
    friend class RurSGOccurrenceObserver;
    std::shared_ptr<RurSGFeature> _Find(uint32_t type) const;
    void _ReportModified(uint32_t type) const;

    std::map<uint32_t, std::shared_ptr<RurSGFeature>> m_Features;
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

    // Position in the walk through the scene graph.
    uint32_t getDrawOrder(const RurSGOccurrenceNode* occurrence, bool) const {
        return occurrence->m_DrawOrder;
    }
    bool IsDrawOrderActivated() const { return m_IsDrawOrderActivated; }
    void ActivateDrawOrder(bool on) { m_IsDrawOrderActivated = on; }

    // A rep without a feature has that of the nearest rep above it.
    void GetOccurrenceFeatures(const RurSGOccurrenceNode* occurrence,
                               const RurSGOccurrenceModifiedFlags& flags, RurSGLeafFeatures& out) const;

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
    std::unique_ptr<RurSGClippingPlanes> m_ClippingPlanes = std::make_unique<RurSGClippingPlanes>();
    std::unique_ptr<RurSGClippingSpheres> m_ClippingSpheres = std::make_unique<RurSGClippingSpheres>();
    std::unique_ptr<RurSGClippingVolumes> m_ClippingVolumes = std::make_unique<RurSGClippingVolumes>();
    std::unique_ptr<RurSGClippingCurves> m_ClippingCurves = std::make_unique<RurSGClippingCurves>();
    std::unique_ptr<KelDecalTree> m_DecalTree = std::make_unique<KelDecalTree>();
    std::array<std::unique_ptr<RurSGFeatureHandler>, RurSGFeature::s_TypeCount> m_FeatureHandlers;
    vObserverStats m_Stats;
    std::map<uint32_t, vPostProcessCounter> m_PostProcessCounters;  // by post-process type

private:
    friend class RurSGMaterialUpdateSubscriber;
    friend class RurSGOccurrenceGraphBuilder;
    friend class RurSGOccurrenceHook;
    using NodePtr = std::unique_ptr<RurSGOccurrenceNode>;

    RurSGOccurrenceObserver(const RurSGObserverRepStatusHandler& handler, bool drawOrder);
    ~RurSGOccurrenceObserver() override;

    void _OnObservedRepChanged() override;
    void _AddFeatureEvent(uint32_t kind, uint32_t value) { m_FeatureEvents.emplace_back(kind, value); }
    // With all occurrences below it.
    void _MarkModified(RurSGOccurrenceNode& node, uint32_t type);

    void _UpdateGraph();
    NodePtr _CreateNode(KelRep& rep, RurSGOccurrenceNode* parent, uint32_t status);
    void _UpdateChildren(RurSGOccurrenceNode& node, uint32_t& order);
    void _UpdateNode(RurSGOccurrenceNode& node, uint32_t& order);
    void _Remove(NodePtr node);
    static void _MarkRemoved(RurSGOccurrenceNode& node);
    static void _ReportRemoved(const RurSGOccurrenceNode& node, IRurSGOccurrenceNotifier& notifier);
    void _ReportAdded(IRurSGOccurrenceNotifier& notifier);
    void _ReportChanges(IRurSGOccurrenceNotifier& notifier);

    const std::unique_ptr<RurSGObserverRepStatusHandler> m_StatusHandler;
    bool m_IsDrawOrderActivated;
    uint64_t m_GraphVersion = 0;  // of KelRep; 0: never walked
    NodePtr m_Root;
    // What waits to be reported. Removed nodes stay until then, so that the other lists may name them.
    std::vector<NodePtr> m_Removed;
    std::vector<RurSGOccurrenceNode*> m_Added;
    std::vector<RurSGOccurrenceNode*> m_Modified;
    std::vector<RurSGOccurrenceNode*> m_Reordered;
    std::vector<std::pair<uint32_t, uint32_t>> m_FeatureEvents;
};

class RurSGOccurrenceGraphBuilder {
public:
    // Turns what has changed in the scene graph into reports of the next dispatch.
    static void ExecuteDelayedOperations(RurSGOccurrenceObserver* observer) { observer->_UpdateGraph(); }
};
