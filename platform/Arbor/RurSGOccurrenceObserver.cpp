/*
 * Keeps a tree of occurrence nodes in step with the scene below an observed rep and tells a
 * notifier what changed. Edits of a rep go through its hook to the nodes that stand for it, and
 * their observers mostly just queue them. DispatchNotification then brings the tree, draw order
 * and scene data up to date and reports removals, additions and changes, in this order. Removed
 * nodes are kept in m_Removed until the lists that may name them were read. A failure while
 * updating, or while reporting additions and changes, leads to _StartAnew, which has the tree
 * built again.
 */
#include <Arbor/KelCulledPlace.h>
#include <Arbor/KelReps.h>
#include <Arbor/RurSGOccurrenceObserver.h>

#include <algorithm>
#include <atomic>
#include <functional>
#include <mutex>
#include <unordered_map>
#include <unordered_set>

namespace {

// The hooks with a filter feature, so that nobody searches a whole scene for them. Also those of reps that
// other threads still make.
struct ClippedHooks {
    std::mutex m_Mutex;  // of m_Hooks
    std::unordered_set<const RurSGOccurrenceHook*> m_Hooks;
    std::atomic<uint32_t> m_Version = 1;  // changes with every filter feature that is edited
};

// Never destroyed: reps may end during exit.
ClippedHooks& GetClippedHooks() {
    static auto& s_Hooks = *new ClippedHooks;
    return s_Hooks;
}

// Who draws an occurrence keeps what it isn't told otherwise: the end of a feature is told as one that asks
// for nothing. Null for annotations and filters, whose absence is enough.
const RurSGFeature* GetNeutralFeature(uint32_t type) {
    static const RurSGMatrixFeature s_Matrix;
    static const RurSGMaterialFeature s_Material;
    static const RurSGAttributesFeature s_Attributes;
    static const RurSGGeometryFeature s_Geometry{{}, RurSGGeometryFeature::eGeometryFlag, {}};
    static const RurSGRenderPropBitfield s_RenderProperties{{}, 0, -1, nullptr, {}, {}, true};
    static const RurSGLayerPriorityFeature s_LayerPriority;
    switch (type) {
        case RurSGMatrixFeature::s_Type:
            return &s_Matrix;
        case RurSGMaterialFeature::s_Type:
            return &s_Material;
        case RurSGAttributesFeature::s_Type:
            return &s_Attributes;
        case RurSGGeometryFeature::s_Type:
            return &s_Geometry;
        case RurSGRenderPropBitfield::s_Type:
            return &s_RenderProperties;
        case RurSGLayerPriorityFeature::s_Type:
            return &s_LayerPriority;
        default:
            return nullptr;
    }
}

template <class... Features>
std::shared_ptr<RurSGFeature> MakeFeature(uint32_t type) {
    static_assert(sizeof...(Features) == RurSGFeature::s_TypeCount);
    // The fold stops at the first feature whose s_Type matches, as the new pointer tests true; a
    // type that none of them has gives null.
    std::shared_ptr<RurSGFeature> feature;
    (void)((Features::s_Type == type && (feature = std::make_shared<Features>())) || ...);
    return feature;
}

}  // namespace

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

RurSGOccurrenceHook::~RurSGOccurrenceHook() {
    // Without this the set would keep the address of a hook that is gone, and _CopyScene and
    // _UpdateFlags would follow it.
    if (Has(RurSGFilterFeature::s_Type)) {
        ClippedHooks& clipped = GetClippedHooks();
        const std::lock_guard lock(clipped.m_Mutex);
        clipped.m_Hooks.erase(this);
    }
}

RurSGOccurrenceHook& RurSGOccurrenceHook::Of(KelRep& rep) {
    if (!rep.m_ObserverHook) {
        rep.m_ObserverHook = std::make_shared<RurSGOccurrenceHook>();
        rep.m_ObserverHook->m_Rep = &rep;
    }
    return *rep.m_ObserverHook;
}

RurSGFeature& RurSGOccurrenceHook::_Edit(uint32_t type) {
    std::shared_ptr<RurSGFeature> feature = _Find(type);
    if (!feature) {
        feature = MakeFeature<RurSGMatrixFeature, RurSGMaterialFeature, RurSGAttributesFeature,
                              RurSGAnnotationFilterFeature, RurSGGeometryFeature, RurSGAnnotationValueFeature,
                              RurSGRenderPropBitfield, RurSGTextureMatrixFeature, RurSGFilterFeature,
                              RurSGLayerPriorityFeature>(type);
    }
    // Set again even for a feature that was there, because this is what reports the edit. The
    // caller writes through the reference after the report, which is early enough for the nodes:
    // the report queues them, and the values are read at the next dispatch.
    Set(type, feature);
    return *feature;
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

const std::shared_ptr<RurSGFeature>& RurSGOccurrenceHook::_Find(uint32_t type) const {
    static const std::shared_ptr<RurSGFeature> s_None;
    const auto found = m_Features.find(type);
    return found != m_Features.end() ? found->second : s_None;
}

Kel4x4Matrix RurSGOccurrenceHook::GetMatrix() const {
    const auto* const feature = Get<RurSGMatrixFeature>();
    return feature != nullptr ? feature->GetMatrix() : Kel4x4Matrix();
}

void RurSGOccurrenceHook::SetMatrix(const Kel4x4Matrix& matrix) {
    if (!m_Matrix) {
        m_Matrix = std::make_unique<RurMatrixPool::Entry>();
    }
    RurMatrixPool::GetInstance().Set(m_Matrix->m_Id, matrix);
    Edit<RurSGMatrixFeature>().m_MatrixId = m_Matrix->m_Id;
}

RurSGSceneFeatures& RurSGOccurrenceHook::EditScene() {
    if (!m_Scene) {
        m_Scene = std::make_unique<RurSGSceneFeatures>();
    }
    // Counts each call as an edit, whatever the caller then writes; _UpdateScene copies the scene
    // again when the number differs.
    ++m_SceneVersion;
    return *m_Scene;
}

void RurSGOccurrenceHook::_OnChildAdded(KelRep& child) const {
    for (RurSGOccurrenceNode* const occurrence : m_Occurrences) {
        occurrence->m_Observer._OnChildAdded(*occurrence, child);
    }
}

void RurSGOccurrenceHook::_OnChildRemoved(KelRep& child) const {
    for (RurSGOccurrenceNode* const occurrence : m_Occurrences) {
        occurrence->m_Observer._OnChildRemoved(*occurrence, child);
    }
}

void RurSGOccurrenceHook::_OnRepChanged() const {
    for (RurSGOccurrenceNode* const occurrence : m_Occurrences) {
        // Once, however often the rep changes while nobody draws it.
        if (!occurrence->m_IsRemoved && !std::exchange(occurrence->m_IsOutdated, true)) {
            occurrence->m_Observer.m_Outdated.push_back(occurrence);
        }
    }
}

void RurSGOccurrenceHook::_ReportModified(uint32_t type) const {
    if (type == RurSGMatrixFeature::s_Type && m_Rep != nullptr) {
        m_Rep->_ReportBounds();
    }
    if (type == RurSGFilterFeature::s_Type) {
        ClippedHooks& clipped = GetClippedHooks();
        const std::lock_guard lock(clipped.m_Mutex);
        ++clipped.m_Version;
        // Set and Remove have changed m_Features by now, so Has tells how it stands after the
        // edit.
        if (Has(type)) {
            clipped.m_Hooks.insert(this);
        } else {
            clipped.m_Hooks.erase(this);
        }
    }
    for (RurSGOccurrenceNode* const occurrence : m_Occurrences) {
        occurrence->m_Observer._MarkAllModified(*occurrence, type);
    }
}

void RurSGOccurrenceHook::ReportGeometry() const {
    if (m_Rep != nullptr) {
        m_Rep->_ReportBounds();
    }
    for (RurSGOccurrenceNode* const occurrence : m_Occurrences) {
        occurrence->m_Observer._MarkModified(*occurrence, RurSGGeometryFeature::s_Type);
    }
}

RurSGOccurrenceHook::NodeSet RurSGOccurrenceHook::GetOccurrencesNodesForObserver(
    const RurSGOccurrenceObserver* observer) const {
    return NodeSet(static_cast<uint32_t>(std::ranges::count_if(m_Occurrences, [observer](const auto* node) {
        return &node->m_Observer == observer && !node->IsUnobserved();
    })));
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

// The handler is cloned, so the caller's may end before the observer. Being in the subscriber's
// list is what brings _OnMaterialChanged here, and the destructor has to undo it.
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
    m_Outdated.clear();
    m_ChildEvents.clear();
    m_Added.clear();
    m_Modified.clear();
    m_Reordered.clear();
    m_FeatureEvents.clear();
    m_LeftToHost.clear();
    // Last, as the lists above may name nodes that are owned here.
    m_Removed.clear();
}

void RurSGOccurrenceObserver::_OnObservedRepChanged() {
    if (m_SceneHook != nullptr) {
        m_SceneVersion = UINT32_MAX;  // another one may come to its address
    }
    // Moving empties m_Root, and the next _FollowGraph builds a tree for the rep observed by then,
    // even if it is the same one.
    _Remove(std::move(m_Root));
}

void RurSGOccurrenceObserver::_MarkModified(RurSGOccurrenceNode& node, uint32_t type) {
    if (node.m_IsRemoved) {
        return;
    }
    if (type == RurSGMatrixFeature::s_Type) {
        m_ArePlacesSame = false;
        // The cached product of this node is out of date. _MarkAllModified comes here for the
        // nodes below as well, whose products contain the same matrix.
        if (node.m_Placement) {
            node.m_Placement->m_IsKnown = false;
        }
    }
    m_HasUnreportedChange |= node.m_IsLeftToHost;
    // A leaf that wasn't reported yet needs no entry: _ReportAdded reads its features as they are
    // then.
    if (node.IsLeaf() && node.m_IsReported) {
        // The first type puts the node into the list, later ones just add bits: a matrix edit
        // gives 1, a material edit after it 3, with one entry for both.
        if (node.m_ModifiedTypes == 0) {
            m_Modified.push_back(&node);
        }
        node.m_ModifiedTypes |= static_cast<uint16_t>(1 << type);
    }
}

void RurSGOccurrenceObserver::_MarkAllModified(RurSGOccurrenceNode& node, uint32_t type) {
    _MarkModified(node, type);
    for (const NodePtr& child : node.m_Children) {
        if (child) {
            _MarkAllModified(*child, type);
        }
    }
}

void RurSGOccurrenceObserver::_UpdateGraph() {
    try {
        _FollowGraph();
    } catch (...) {
        _StartAnew();
        throw;
    }
}

// Without memory what is to be reported is incomplete and names nodes that are gone. The next dispatch
// reports the end of what the notifier knows, and the whole scene as new.
void RurSGOccurrenceObserver::_StartAnew() {
    // m_Removed isn't cleared, as its nodes have yet to be reported as gone.
    m_Outdated.clear();
    m_ChildEvents.clear();
    m_Added.clear();
    m_Modified.clear();
    m_Reordered.clear();
    m_LeftToHost.clear();
    m_MustStartAnew = true;
}

// Only what has changed is looked at.
void RurSGOccurrenceObserver::_FollowGraph() {
    if (std::exchange(m_MustStartAnew, false)) {
        _Remove(std::move(m_Root));
    }
    KelRep* const rep = GetObservedRep();
    if (rep == nullptr) {
        _Remove(std::move(m_Root));
    } else if (!m_Root) {
        m_Root = _CreateNode(*rep, nullptr);
    }
    // The order matters: a replaced node reads its children afresh, and the old one is marked
    // removed, so _AddNewChildren skips events that name it. The other way round, new children
    // would be made and then thrown away with their parent.
    _ReplaceOutdated();
    _AddNewChildren();
    // Once most numbers are gaps, a scene that comes and goes would use them up.
    m_IsOrderKnown = m_IsOrderKnown && m_DrawOrderGapCount * uint64_t{2} < m_NextDrawOrder;
    // With 100 numbers given out, 49 gaps leave the order as it is, and 50 have the walk number it
    // anew from 0. Without a root the flag keeps its value until there is one.
    if (m_Root && !std::exchange(m_IsOrderKnown, true)) {
        m_NextDrawOrder = m_DrawOrderGapCount = 0;
        _UpdateOrder(*m_Root);
    }
    _UpdateScene();
}

RurSGOccurrenceObserver::NodePtr RurSGOccurrenceObserver::_CreateNode(KelRep& rep,
                                                                      RurSGOccurrenceNode* parent) {
    uint8_t flag = 0;
    // Below an unobserved node the handler isn't asked any more: everything there is unobserved,
    // too.
    const uint32_t status = parent != nullptr && parent->IsUnobserved()
                                ? RurSGObserverRepStatusHandler::eNotObserved
                                : m_StatusHandler->IsObservable(&rep, flag);
    NodePtr node;
    if (status == RurSGObserverRepStatusHandler::eOccurrence) {
        node = std::make_unique<RurSGOccurrenceLeaf>(*this, rep, parent);
        m_Added.push_back(node.get());
    } else {
        // What lies below the root is looked at in any case.
        const bool isBag = status == RurSGObserverRepStatusHandler::eOnlyChildren || parent == nullptr;
        node = std::make_unique<RurSGOccurrenceNode>(
            *this, rep, parent, isBag ? RurSGOccurrenceNode::eBag : RurSGOccurrenceNode::eUnobserved);
    }
    if (status == RurSGObserverRepStatusHandler::eNotObserved) {
        _LeaveToHost(*node);
    }
    // A node gets its number before its children do, so numbers rise along the same walk that
    // _UpdateOrder takes.
    node->m_DrawOrder = m_NextDrawOrder++;
    m_AreOccurrencesSame = false;
    m_AreClippedSame = m_AreClippedSame && !node->m_Hook->Has(RurSGFilterFeature::s_Type);
    // Children of leaves and unobserved reps get nodes as well, so that the tree follows the scene
    // graph all the way down.
    rep.ForEachChild([&](KelRep& child) { _AddNode(child, *node); });
    return node;
}

void RurSGOccurrenceObserver::_AddNode(KelRep& rep, RurSGOccurrenceNode& parent) {
    NodePtr node = _CreateNode(rep, &parent);
    node->m_ParentIndex = static_cast<uint32_t>(parent.m_Children.size());
    parent.m_Children.push_back(std::move(node));
}

void RurSGOccurrenceObserver::_LeaveToHost(RurSGOccurrenceNode& node) {
    node.m_IsLeftToHost = m_HasUnreportedChange = true;
    m_LeftToHost.push_back(&node);
}

std::vector<std::shared_ptr<const KelCulledPlace>> RurSGOccurrenceObserver::GetPlacesLeftToHost() const {
    using Place = std::shared_ptr<const KelCulledPlace>;
    std::vector<Place> places;
    if (GetObservedRep() == nullptr) {
        return places;  // the reps may be gone
    }
    // The null entry ends the recursion at the root. Places are shared: for two nodes with one
    // parent, the parent's place is made once.
    std::unordered_map<const RurSGOccurrenceNode*, Place> known = {{nullptr, nullptr}};
    const std::function<Place(const RurSGOccurrenceNode*)> getPlace = [&](const RurSGOccurrenceNode* node) {
        if (const auto found = known.find(node); found != known.end()) {
            return found->second;
        }
        return known[node] =
                   std::make_shared<KelCulledPlace>(*node->GetSGNode(), getPlace(node->m_Parent), false);
    };
    for (const RurSGOccurrenceNode* const node : m_LeftToHost) {
        if (!node->m_IsRemoved && !(node->m_IsReported && node->GetSGNode()->IsDescribed())) {
            places.push_back(getPlace(node));
        }
    }
    return places;
}

void RurSGOccurrenceObserver::_ReplaceOutdated() {
    for (RurSGOccurrenceNode* const node : std::exchange(m_Outdated, {})) {
        // If parent and child are both outdated and the parent comes first, the child was removed
        // and made anew with it. If the child comes first, it is made twice, the second time with
        // its parent.
        if (node->m_IsRemoved) {
            continue;
        }
        // The reference stays good across _CreateNode, which adds to the children of the new node
        // and not to those of this parent. The new node takes over the old index.
        NodePtr& place = node->m_Parent != nullptr ? node->m_Parent->m_Children[node->m_ParentIndex] : m_Root;
        _Remove(std::move(place));
        place = _CreateNode(*node->GetSGNode(), node->m_Parent);
        place->m_ParentIndex = node->m_ParentIndex;
        // The new nodes have numbers from the end though they stand where the old ones did, so the
        // walk has to number them again.
        m_IsOrderKnown = false;
    }
}

void RurSGOccurrenceObserver::_AddNewChildren() {
    const std::vector<ChildEvent> events = std::exchange(m_ChildEvents, {});
    std::vector<bool> isOver(events.size());
    if (std::ranges::any_of(events, &ChildEvent::m_IsGone)) {
        std::map<std::pair<const RurSGOccurrenceNode*, const KelRep*>, std::vector<size_t>> waiting;
        for (size_t i = 0; i < events.size(); ++i) {
            std::vector<size_t>& same = waiting[{events[i].m_Parent, events[i].m_Child}];
            if (!events[i].m_IsGone) {
                same.push_back(i);
                continue;
            }
            // The child had no node when it was removed, so its latest waiting addition is
            // cancelled along with this event. Added, removed and added again gives events 0, 1
            // and 2: 0 and 1 are over, and 2 makes the node. A cancelled child isn't read any
            // more, as it may be gone.
            isOver[i] = isOver[same.back()] = true;
            same.pop_back();
        }
    }
    for (size_t i = 0; i < events.size(); ++i) {
        if (!isOver[i] && !events[i].m_Parent->m_IsRemoved) {
            // Asked before the child is added. At the end of the walk its number fits as it is;
            // anywhere else, nodes that come later would have lower ones.
            m_IsOrderKnown = m_IsOrderKnown && _IsAtEnd(*events[i].m_Parent);
            _AddNode(*events[i].m_Child, *events[i].m_Parent);
        }
    }
}

void RurSGOccurrenceObserver::_OnChildAdded(RurSGOccurrenceNode& node, KelRep& child) {
    if (!node.m_IsRemoved) {
        m_ChildEvents.push_back({&node, &child, false});
    }
}

void RurSGOccurrenceObserver::_OnChildRemoved(RurSGOccurrenceNode& node, KelRep& child) {
    if (node.m_IsRemoved) {
        return;
    }
    if (RurSGOccurrenceNode* const gone = _FindChild(node, child)) {
        // Leaves a null in the list, so the indices of the other children still fit.
        _Remove(std::move(node.m_Children[gone->m_ParentIndex]));
        ++node.m_GapCount;
        _CloseGaps(node);
    } else {
        // Without a node the child is one whose addition still waits; _AddNewChildren matches the
        // two.
        m_ChildEvents.push_back({&node, &child, true});
    }
}

// The first one, as the scene graph takes that away. Searched for on the side where there are fewer to look
// at.
RurSGOccurrenceNode* RurSGOccurrenceObserver::_FindChild(const RurSGOccurrenceNode& node,
                                                         const KelRep& child) {
    // No node can stand for a rep without a hook, since a node's constructor makes one.
    if (!child.m_ObserverHook) {
        return nullptr;
    }
    const std::vector<RurSGOccurrenceNode*>& occurrences = child.m_ObserverHook->m_Occurrences;
    // A rep with 1000 occurrences is looked for among the children if the node has three of them;
    // a rep with one occurrence below a node with 1000 children is found by that one.
    if (occurrences.size() <= node.m_Children.size()) {
        RurSGOccurrenceNode* first = nullptr;
        for (RurSGOccurrenceNode* const occurrence : occurrences) {
            // The same child may hang below the node twice, and the hook's list isn't in order
            // since ended nodes give their place to the last one, so the lowest index decides.
            if (occurrence->m_Parent == &node && !occurrence->m_IsRemoved &&
                (first == nullptr || occurrence->m_ParentIndex < first->m_ParentIndex)) {
                first = occurrence;
            }
        }
        return first;
    }
    const auto found = std::ranges::find_if(node.m_Children, [&](const NodePtr& candidate) {
        return candidate && candidate->m_Hook == child.m_ObserverHook;
    });
    return found != node.m_Children.end() ? found->get() : nullptr;
}

// Once most entries are gaps, so that a removal costs no more than itself.
void RurSGOccurrenceObserver::_CloseGaps(RurSGOccurrenceNode& node) {
    // Of 4 entries, 2 gaps are kept (4 <= 4) and 3 are closed (6 > 4).
    if (node.m_GapCount * 2 <= node.m_Children.size()) {
        return;
    }
    std::erase(node.m_Children, nullptr);
    // _OnChildRemoved and _ReplaceOutdated reach the pointer that owns a child by this index, so
    // it has to follow the move.
    for (uint32_t i = 0; i < node.m_Children.size(); ++i) {
        node.m_Children[i]->m_ParentIndex = i;
    }
    node.m_GapCount = 0;
}

// Whether the walk ends below the node, so that a new child comes after all others.
bool RurSGOccurrenceObserver::_IsAtEnd(const RurSGOccurrenceNode& node) {
    // A gap at the end of the list counts as a child here and gives false, which at worst has the
    // order numbered again.
    const RurSGOccurrenceNode* const parent = node.m_Parent;
    return parent == nullptr ||
           (node.m_ParentIndex + size_t{1} == parent->m_Children.size() && _IsAtEnd(*parent));
}

void RurSGOccurrenceObserver::_UpdateOrder(RurSGOccurrenceNode& node) {
    // Compared before the new number is set. Numbers 0, 1 and 4 become 0, 1 and 2, and just the
    // last node is reported as moved, if the notifier knows it.
    if (node.m_DrawOrder != m_NextDrawOrder && node.m_IsReported) {
        m_Reordered.push_back(&node);
    }
    node.m_DrawOrder = m_NextDrawOrder++;
    for (const NodePtr& child : node.m_Children) {
        if (child) {
            _UpdateOrder(*child);
        }
    }
}

// --- What the host says about the whole scene ---

void RurSGOccurrenceObserver::_UpdateScene() {
    static const RurSGSceneFeatures& s_None = *new RurSGSceneFeatures;
    const RurSGOccurrenceHook* const hook =
        m_Root && m_Root->m_Hook->m_Scene ? m_Root->m_Hook.get() : nullptr;
    const RurSGSceneFeatures& scene = hook != nullptr ? *hook->m_Scene : s_None;
    const uint32_t version = hook != nullptr ? hook->m_SceneVersion : 0;
    const bool isNew = hook != m_SceneHook || version != m_SceneVersion;
    if (isNew) {
        m_SceneHook = hook;
        m_SceneVersion = version;
        _CopyScene(scene);
    }
    // Read before _UpdateFlags takes the lock. An edit by another thread in between makes the
    // numbers differ next time, so it isn't missed; read afterwards, it could be.
    const uint32_t filterVersion = GetClippedHooks().m_Version;
    if (isNew || !m_AreClippedSame || filterVersion != m_FilterVersion) {
        m_FilterVersion = filterVersion;
        _UpdateFlags(scene);
    }
    if (isNew || !m_AreOccurrencesSame || !m_ArePlacesSame) {
        _UpdateDecals(scene, isNew);
    }
    m_AreOccurrencesSame = m_AreClippedSame = m_ArePlacesSame = true;
}

void RurSGOccurrenceObserver::_CopyScene(const RurSGSceneFeatures& scene) {
    // Who draws an occurrence keeps the identifiers of what clips it, but all that its volume has.
    bool haveOccurrencesChanged = false;
    if (m_ClippingPlanes) {
        // With |= the copy is made whatever the flag says already, which a short-circuit ||
        // wouldn't do.
        haveOccurrencesChanged |= m_ClippingPlanes->CopyHostCollections(scene.m_ClippingPlanes);
    }
    if (m_ClippingSpheres) {
        haveOccurrencesChanged |= m_ClippingSpheres->CopyHostCollections(scene.m_ClippingSpheres);
    }
    if (m_ClippingVolumes) {
        // Asked before the copy, while the old volumes are still there. Volumes on either side
        // count as a change; they aren't compared.
        haveOccurrencesChanged |= !m_ClippingVolumes->IsEmpty() || !scene.m_ClippingVolumes.IsEmpty();
        m_ClippingVolumes->CopyHostVolumes(scene.m_ClippingVolumes);
    }
    if (m_ClippingCurves) {
        haveOccurrencesChanged |= m_ClippingCurves->CopyHostCollections(scene.m_ClippingCurves);
        m_ClippingCurves->m_HasChanged = 1;
    }
    m_HasUnreportedChange = true;
    if (!haveOccurrencesChanged) {
        return;
    }
    ClippedHooks& clipped = GetClippedHooks();
    const std::lock_guard lock(clipped.m_Mutex);
    for (const RurSGOccurrenceHook* const hook : clipped.m_Hooks) {
        for (RurSGOccurrenceNode* const node : hook->m_Occurrences) {
            if (&node->m_Observer == this) {
                _MarkAllModified(*node, RurSGFilterFeature::s_Type);
            }
        }
    }
}

void RurSGOccurrenceObserver::_UpdateFlags(const RurSGSceneFeatures& scene) {
    bool isFiltered = false;
    bool isCapped = false;
    bool hasVolumes = scene.m_HasDrawnVolumes;
    bool hasCurves = scene.m_HasDrawnCurves;
    // A collection that is missing or empty has nothing to cut with and doesn't count.
    const auto holds = [](const auto& shapes, const RurSGFilterFeature::Collection& collection) {
        const auto* const ids = shapes ? shapes->GetCollectionIdentifiers(collection.m_Id) : nullptr;
        return ids != nullptr && !ids->empty();
    };
    ClippedHooks& clipped = GetClippedHooks();
    const std::lock_guard lock(clipped.m_Mutex);
    for (const RurSGOccurrenceHook* const hook : clipped.m_Hooks) {
        if (isFiltered && isCapped && hasVolumes && hasCurves) {
            break;
        }
        // The set is shared by the whole process, so hooks without a living node of this observer
        // are passed over.
        if (std::ranges::none_of(hook->m_Occurrences, [this](const RurSGOccurrenceNode* node) {
                return &node->m_Observer == this && !node->m_IsRemoved;
            })) {
            continue;
        }
        for (const auto* filter = hook->Get<RurSGFilterFeature>(); filter != nullptr;
             filter = filter->m_Next) {
            isFiltered = true;
            // m_Any asks for caps, but they count only with planes behind the collection's id,
            // whereas isFiltered is set by any filter.
            isCapped = isCapped || (filter->m_Any != 0 && holds(m_ClippingPlanes, filter->m_Planes));
            hasVolumes = hasVolumes || (m_ClippingVolumes &&
                                        m_ClippingVolumes->GetCollection(filter->m_Volumes.m_Id) != nullptr);
            hasCurves = hasCurves || holds(m_ClippingCurves, filter->m_Curves);
        }
    }
    if (auto* const filters =
            static_cast<RurSGFilterHandler*>(GetFeatureHandler(RurSGFilterFeature::s_Type))) {
        filters->m_Observed = {isFiltered, isCapped};
    }
    if (auto* const properties =
            static_cast<RurSGRenderPropHandler*>(GetFeatureHandler(RurSGRenderPropBitfield::s_Type))) {
        properties->m_Observed.m_Flags = {scene.m_HasDrawnSections, hasVolumes, hasCurves};
    }
}

// Each decal is there once for each place of its rep, and for each instance in it.
void RurSGOccurrenceObserver::_UpdateDecals(const RurSGSceneFeatures& scene, bool isNew) {
    struct Place {
        const KelDecalItem* m_Item;
        RurSGOccurrenceNode* m_Occurrence;
        const Kel4x4Matrix* m_Instance;
    };
    // A list of what should be there is made first and compared with m_Decals, entry by entry. A
    // rep with two occurrences and three instance places gives six entries for one decal.
    std::vector<Place> places;
    // The places name the host's own items, so none may be a copy.
    for (const auto& decal : scene.m_Decals) {
        const KelRep* const rep = decal.m_Rep.Get();
        if (rep == nullptr || !rep->m_ObserverHook) {
            continue;
        }
        for (RurSGOccurrenceNode* const node : rep->m_ObserverHook->m_Occurrences) {
            if (&node->m_Observer == this && !node->m_IsRemoved && !node->IsUnobserved()) {
                for (const Kel4x4Matrix& instance : rep->GetInstances().GetPlaces()) {
                    places.push_back({&decal.m_Item, node, &instance});
                }
            }
        }
    }
    // After an edit of the scene an item may have the same address and other contents, so isNew
    // rules out keeping the decals. The instance isn't compared: it is dealt with as a transform
    // below.
    const bool isSame =
        !isNew && std::ranges::equal(places, m_Decals, [](const auto& place, const auto& decal) {
            return place.m_Item == decal->m_Item && place.m_Occurrence == decal->m_Feature.m_Occurrence;
        });
    if (!isSame) {
        _RemoveDecals();
    }
    // Without a tree no decal is made. With isSame, entry i of places belongs to m_Decals[i], as
    // the comparison has shown; otherwise m_Decals grows by one in each round and the index fits,
    // too.
    for (size_t i = 0; m_DecalTree && i < places.size(); ++i) {
        const auto& [item, occurrence, instance] = places[i];
        if (!isSame) {
            Decal& decal = *m_Decals.emplace_back(new Decal{item, {occurrence}});
            decal.m_Node = m_DecalTree->Add(*item);
            // The tree's item points into the Decal, which is allocated by itself so that its
            // address holds when m_Decals grows.
            decal.m_Node->GetItem().m_MaterialFeature = &decal.m_Feature;
            decal.m_Node->GetItem().material = item->material != nullptr ? item->material : item->rurMaterial;
            decal.m_MaterialId = GetMaterialSubscriber()->AddRefMat(this, item->rurMaterial);
        }
        const RurSGMatrixFeature* const feature = occurrence->GetMatrixFeature();
        const Kel4x4Matrix matrix = feature != nullptr ? feature->GetMatrix() : Kel4x4Matrix();
        KelDecalTree::Node* const node = m_Decals[i]->m_Node;
        if (node->GetItem().m_Matrix != matrix || node->GetItem().m_Instance != *instance) {
            m_DecalTree->UpdateTransform(node, matrix);
            node->GetItem().m_Instance = *instance;
            // Set for moved decals that were there before; new ones leave it as it is.
            m_DecalTree->m_HaveTransformsChanged |= isSame;
        }
    }
    if (auto* const properties =
            static_cast<RurSGRenderPropHandler*>(GetFeatureHandler(RurSGRenderPropBitfield::s_Type))) {
        properties->m_Observed.m_HasDecals = !m_Decals.empty();
    }
}

void RurSGOccurrenceObserver::_OnMaterialChanged(uint32_t id) {
    constexpr uint32_t kMaterialChanged = 1;
    m_FeatureEvents.emplace_back(kMaterialChanged, id);
    for (const auto& decal : m_Decals) {
        if (m_DecalTree && decal->m_MaterialId == id) {
            // Gives null when the application has ended, so that the item doesn't keep its
            // address.
            decal->m_Node->GetItem().rurMaterial = GetMaterialSubscriber()->GetMaterialApplication(id);
            m_DecalTree->DirtifyMaterials();
        }
    }
}

void RurSGOccurrenceObserver::_RemoveDecals() {
    // The Decals end after the loop, when their nodes have left the tree, since an item in the
    // tree points to the m_Feature of its Decal.
    for (const auto& decal : std::exchange(m_Decals, {})) {
        if (m_DecalTree) {
            m_DecalTree->Remove(decal->m_Node);
        }
    }
}

void RurSGOccurrenceObserver::_Remove(NodePtr node) {
    if (node) {
        // Gaps leave the numbers rising, so a removal forces a new numbering just when the draw
        // order is activated.
        m_IsOrderKnown = m_IsOrderKnown && !m_IsDrawOrderActivated;
        m_AreOccurrencesSame = false;
        // The whole subtree is marked, because lists may name nodes deep in it; m_Removed owns the
        // topmost one and the rest through it.
        _MarkRemoved(*node);
        m_Removed.push_back(std::move(node));
    }
}

void RurSGOccurrenceObserver::_MarkRemoved(RurSGOccurrenceNode& node) {
    node.m_IsRemoved = true;
    ++m_DrawOrderGapCount;
    m_HasUnreportedChange |= node.m_IsLeftToHost;
    m_AreClippedSame = m_AreClippedSame && !node.m_Hook->Has(RurSGFilterFeature::s_Type);
    for (const NodePtr& child : node.m_Children) {
        if (child) {
            _MarkRemoved(*child);
        }
    }
}

void RurSGOccurrenceObserver::DispatchNotification(IRurSGOccurrenceNotifier* notifier) {
    _UpdateGraph();
    // They live until the other lists were read, which may name them. What the notifier has the host take
    // away meanwhile is reported next time.
    const std::vector<NodePtr> removed = std::exchange(m_Removed, {});
    // m_LeftToHost lasts from one dispatch to the next and would otherwise name nodes that end
    // with this list.
    if (!removed.empty()) {
        std::erase_if(m_LeftToHost, [](const RurSGOccurrenceNode* node) { return node->m_IsRemoved; });
    }
    for (const NodePtr& node : removed) {
        _ReportRemoved(*node, *notifier);
    }
    try {
        _ReportAdded(*notifier);
        _ReportChanges(*notifier);
    } catch (...) {
        _StartAnew();
        throw;
    }
    // Added nodes and a new numbering can put the list out of order; when neither did, the check
    // spares the sort.
    if (!std::ranges::is_sorted(m_LeftToHost, {}, &RurSGOccurrenceNode::m_DrawOrder)) {
        std::ranges::sort(m_LeftToHost, {}, &RurSGOccurrenceNode::m_DrawOrder);
    }
}

void RurSGOccurrenceObserver::_ReportRemoved(const RurSGOccurrenceNode& node,
                                             IRurSGOccurrenceNotifier& notifier) {
    // User data is there only if the notifier took the occurrence, so bags and refused leaves pass
    // in silence, but their children are visited.
    if (node.m_UserData != nullptr) {
        notifier.OnOccurrenceRemoved(nullptr, node.m_UserData);
    }
    for (const NodePtr& child : node.m_Children) {
        if (child) {
            _ReportRemoved(*child, notifier);
        }
    }
}

void RurSGOccurrenceObserver::_ReportAdded(IRurSGOccurrenceNotifier& notifier) {
    for (RurSGOccurrenceNode* const node : std::exchange(m_Added, {})) {
        if (!node->m_IsRemoved) {
            RurSGLeafFeatures features;
            GetOccurrenceFeatures(node, {}, features);
            // Set before the call, so that an edit the notifier makes during it is queued by
            // _MarkModified. A null in return means that it doesn't take the occurrence, and the
            // flag goes back.
            node->m_IsReported = true;
            node->m_UserData =
                notifier.OnOccurrenceAdded(this, node, RurSGOccurrenceModifiedFlags(features.presence));
            node->m_IsReported = node->m_UserData != nullptr;
            if (!node->m_IsReported || !node->GetSGNode()->IsDescribed()) {
                _LeaveToHost(*node);
            }
        }
    }
}

void RurSGOccurrenceObserver::_ReportChanges(IRurSGOccurrenceNotifier& notifier) {
    for (RurSGOccurrenceNode* const node : std::exchange(m_Modified, {})) {
        // Cleared before the call and even for removed nodes: an edit during the call then finds 0
        // and puts the node into m_Modified for the next dispatch.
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
                                                    const RurSGOccurrenceModifiedFlags& flags,
                                                    RurSGLeafFeatures& out) const {
    out = {};
    const auto set = [&out](uint32_t type, const RurSGFeature* feature) {
        out.presence |= static_cast<uint16_t>(1 << type);
        out.features[type] = feature;
    };
    // Goes from the occurrence to the root, so the first feature of a type is the nearest and
    // later ones are passed over, except that looks above add their states. The look in out is
    // m_Look, a copy that the next call overwrites; the shared feature stays as it was.
    for (const auto* node = occurrence; node != nullptr; node = node->GetParent()) {
        for (const auto& [type, feature] : node->m_Hook->m_Features) {
            const auto* const look = type == RurSGAttributesFeature::s_Type
                                         ? static_cast<const RurSGAttributesFeature*>(feature.get())
                                         : nullptr;
            if ((out.presence >> type & 1) == 0) {
                set(type, look != nullptr ? &(m_Look = *look) : feature.get());
            } else if (look != nullptr) {
                m_Look.InheritStates(*look);
            }
        }
    }
    if (const RurSGMatrixFeature* const matrix = occurrence->GetMatrixFeature()) {
        set(RurSGMatrixFeature::s_Type, matrix);
    }
    // What changed but isn't there has ended. Types 1 and 2 changed (6) with only type 1 present
    // (2) leaves 4, so type 2 gets the neutral look. Types without a neutral feature stay absent.
    const uint32_t ended = flags.GetTypes() & ~out.presence;
    for (uint32_t type = 0; type < RurSGFeature::s_TypeCount; ++type) {
        const RurSGFeature* const neutral = (ended >> type & 1) != 0 ? GetNeutralFeature(type) : nullptr;
        if (neutral != nullptr) {
            set(type, neutral);
        }
    }
}
