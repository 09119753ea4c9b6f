#include <Arbor/KelReps.h>
#include <Arbor/RurSGOccurrenceObserver.h>

#include <algorithm>
#include <unordered_map>

uint32_t RurSGObserverDefaultRepStatusHandler::IsObservable(KelRep* rep, uint8_t& flag) const {
    flag = 0;
    if (rep->IsObservable() == 0) {
        return eNotObserved;
    }
    return IsBagObservable(rep) ? eOnlyChildren : eOccurrence;
}

bool RurSGObserverDefaultRepStatusHandler::IsBagObservable(KelRep* rep) const {
    return rep->GetMetaObject()->IsAKindOf(Kel3DBagRep::MetaObject()) != 0;
}

RurSGOccurrenceHook& RurSGOccurrenceHook::Of(KelRep& rep) {
    if (!rep.m_ObserverHook) {
        rep.m_ObserverHook = std::make_shared<RurSGOccurrenceHook>();
    }
    return *rep.m_ObserverHook;
}

void RurSGOccurrenceHook::Set(uint32_t type, std::shared_ptr<RurSGFeature> feature) {
    m_Features[type] = std::move(feature);
    _ReportModified(type);
}

void RurSGOccurrenceHook::Remove(uint32_t type) {
    if (m_Features.erase(type) != 0) {
        _ReportModified(type);
    }
}

std::shared_ptr<RurSGFeature> RurSGOccurrenceHook::_Find(uint32_t type) const {
    const auto found = m_Features.find(type);
    return found != m_Features.end() ? found->second : nullptr;
}

void RurSGOccurrenceHook::_ReportModified(uint32_t type) const {
    for (RurSGOccurrenceNode* const occurrence : m_Occurrences) {
        occurrence->m_Observer._MarkModified(*occurrence, type);
    }
}

RurSGOccurrenceHook::NodeSet RurSGOccurrenceHook::GetOccurrencesNodesForObserver(
    const RurSGOccurrenceObserver* observer) const {
    return NodeSet(static_cast<uint32_t>(std::ranges::count_if(
        m_Occurrences, [observer](const auto* node) { return &node->m_Observer == observer; })));
}

void RurSGObserver::RegisterRep(RurSGObserver* observer, KelRep* rep) {
    observer->m_ObservedRep.Set(rep);
    observer->_OnObservedRepChanged();
}

void RurSGObserver::UnregisterRep() {
    m_ObservedRep.Set(nullptr);
    _OnObservedRepChanged();
}

RurSGOccurrenceObserver* RurSGOccurrenceObserver::CreateObserver(const RurSGObserverRepStatusHandler& handler,
                                                                 bool drawOrder) {
    return new RurSGOccurrenceObserver(handler, drawOrder);
}

RurSGOccurrenceObserver::RurSGOccurrenceObserver(const RurSGObserverRepStatusHandler& handler, bool drawOrder)
    : m_StatusHandler(handler.Clone()), m_IsDrawOrderActivated(drawOrder) {
    m_FeatureHandlers[RurSGMatrixFeature::s_Type] = std::make_unique<RurSGFeaturesContainer>();
    m_FeatureHandlers[RurSGRenderPropBitfield::s_Type] = std::make_unique<RurSGRenderPropHandler>();
    m_FeatureHandlers[RurSGFilterFeature::s_Type] = std::make_unique<RurSGFilterHandler>();
    GetMaterialSubscriber()->m_Observers.push_back(this);
}

RurSGOccurrenceObserver::~RurSGOccurrenceObserver() {
    std::erase(GetMaterialSubscriber()->m_Observers, this);
}

void RurSGOccurrenceObserver::EndNotificationCycle() {
    m_Added.clear();
    m_Modified.clear();
    m_Reordered.clear();
    m_FeatureEvents.clear();
    m_Removed.clear();
}

void RurSGOccurrenceObserver::_OnObservedRepChanged() {
    _Remove(std::move(m_Root));
    m_GraphVersion = 0;
}

void RurSGOccurrenceObserver::_MarkModified(RurSGOccurrenceNode& node, uint32_t type) {
    if (node.IsLeaf() && node.m_IsReported) {
        if (node.m_ModifiedTypes == 0) {
            m_Modified.push_back(&node);
        }
        node.m_ModifiedTypes |= static_cast<uint16_t>(1 << type);
    }
    for (const NodePtr& child : node.m_Children) {
        _MarkModified(*child, type);
    }
}

void RurSGOccurrenceObserver::_UpdateGraph() {
    KelRep* const rep = GetObservedRep();
    const uint64_t version = KelRep::GetGraphVersion();
    if (rep == nullptr) {
        _Remove(std::move(m_Root));
        return;
    }
    if (version == m_GraphVersion) {
        return;
    }
    m_GraphVersion = version;
    if (!m_Root) {
        uint8_t flag = 0;
        m_Root = _CreateNode(*rep, nullptr, m_StatusHandler->IsObservable(rep, flag));
    }
    uint32_t order = 0;
    _UpdateNode(*m_Root, order);
}

RurSGOccurrenceObserver::NodePtr RurSGOccurrenceObserver::_CreateNode(KelRep& rep,
                                                                      RurSGOccurrenceNode* parent,
                                                                      uint32_t status) {
    if (status != RurSGObserverRepStatusHandler::eOccurrence) {
        return std::make_unique<RurSGOccurrenceNode>(*this, rep, parent, RurSGOccurrenceNode::eBag);
    }
    auto leaf = std::make_unique<RurSGOccurrenceLeaf>(*this, rep, parent);
    m_Added.push_back(leaf.get());
    return leaf;
}

void RurSGOccurrenceObserver::_UpdateNode(RurSGOccurrenceNode& node, uint32_t& order) {
    if (node.m_DrawOrder != order && node.m_IsReported && m_IsDrawOrderActivated) {
        m_Reordered.push_back(&node);
    }
    node.m_DrawOrder = order++;
    _UpdateChildren(node, order);
}

// Children that are still there keep their nodes, also at another place.
void RurSGOccurrenceObserver::_UpdateChildren(RurSGOccurrenceNode& node, uint32_t& order) {
    std::unordered_multimap<KelRep*, NodePtr> known;
    for (NodePtr& child : node.m_Children) {
        known.emplace(child->GetSGNode(), std::move(child));
    }
    node.m_Children.clear();
    for (KelRep* const rep : node.GetSGNode()->GetChildren()) {
        uint8_t flag = 0;
        const uint32_t status = m_StatusHandler->IsObservable(rep, flag);
        if (status == RurSGObserverRepStatusHandler::eNotObserved) {
            continue;
        }
        const auto found = known.find(rep);
        const bool isLeaf = status == RurSGObserverRepStatusHandler::eOccurrence;
        if (found != known.end() && found->second->IsLeaf() == isLeaf) {
            node.m_Children.push_back(std::move(found->second));
            known.erase(found);
        } else {
            node.m_Children.push_back(_CreateNode(*rep, &node, status));
        }
        _UpdateNode(*node.m_Children.back(), order);
    }
    for (auto& [rep, child] : known) {
        _Remove(std::move(child));
    }
}

void RurSGOccurrenceObserver::_Remove(NodePtr node) {
    if (node) {
        _MarkRemoved(*node);
        m_Removed.push_back(std::move(node));
    }
}

void RurSGOccurrenceObserver::_MarkRemoved(RurSGOccurrenceNode& node) {
    node.m_IsRemoved = true;
    for (const NodePtr& child : node.m_Children) {
        _MarkRemoved(*child);
    }
}

void RurSGOccurrenceObserver::DispatchNotification(IRurSGOccurrenceNotifier* notifier) {
    _UpdateGraph();
    for (const NodePtr& node : m_Removed) {
        _ReportRemoved(*node, *notifier);
    }
    _ReportAdded(*notifier);
    _ReportChanges(*notifier);
    m_Removed.clear();
}

void RurSGOccurrenceObserver::_ReportRemoved(const RurSGOccurrenceNode& node,
                                             IRurSGOccurrenceNotifier& notifier) {
    if (node.m_IsReported) {
        notifier.OnOccurrenceRemoved(nullptr, node.m_UserData);
    }
    for (const NodePtr& child : node.m_Children) {
        _ReportRemoved(*child, notifier);
    }
}

void RurSGOccurrenceObserver::_ReportAdded(IRurSGOccurrenceNotifier& notifier) {
    for (RurSGOccurrenceNode* const node : std::exchange(m_Added, {})) {
        if (!node->m_IsRemoved) {
            RurSGLeafFeatures features;
            GetOccurrenceFeatures(node, {}, features);
            node->m_IsReported = true;
            node->m_UserData =
                notifier.OnOccurrenceAdded(this, node, RurSGOccurrenceModifiedFlags(features.presence));
        }
    }
}

void RurSGOccurrenceObserver::_ReportChanges(IRurSGOccurrenceNotifier& notifier) {
    for (RurSGOccurrenceNode* const node : std::exchange(m_Modified, {})) {
        const RurSGOccurrenceModifiedFlags flags(std::exchange(node->m_ModifiedTypes, uint16_t{0}));
        if (!node->m_IsRemoved) {
            notifier.OnOccurrenceModified(this, node, flags, node->m_UserData);
        }
    }
    for (RurSGOccurrenceNode* const node : std::exchange(m_Reordered, {})) {
        if (!node->m_IsRemoved) {
            notifier.OnDrawOrderChanged(node, node->m_UserData);
        }
    }
    for (const auto& [kind, value] : std::exchange(m_FeatureEvents, {})) {
        notifier.OnFeatureEvent(nullptr, kind, value);
    }
}

void RurSGOccurrenceObserver::GetOccurrenceFeatures(const RurSGOccurrenceNode* occurrence,
                                                    const RurSGOccurrenceModifiedFlags& /*flags*/,
                                                    RurSGLeafFeatures& out) const {
    out = {};
    for (; occurrence != nullptr; occurrence = occurrence->GetParent()) {
        for (const auto& [type, feature] : occurrence->m_Hook->m_Features) {
            if ((out.presence >> type & 1) == 0) {
                out.presence |= static_cast<uint16_t>(1 << type);
                out.features[type] = feature.get();
            }
        }
    }
}
