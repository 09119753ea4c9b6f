#include <Arbor/RurSGOccurrenceNode.h>
#include <Arbor/RurSGOccurrenceObserver.h>

#include <atomic>

namespace {

vCycleBreakerWeakRefPointer MakeWeak(const KelRep& rep) {
    vCycleBreakerWeakRefPointer pointer;
    pointer.Set(&rep);
    return pointer;
}

uint32_t TakeIdentifier() {
    static std::atomic<uint32_t> s_Last{0};
    return ++s_Last;
}

}  // namespace

RurSGOccurrenceNode::RurSGOccurrenceNode(RurSGOccurrenceObserver& observer, KelRep& rep,
                                         RurSGOccurrenceNode* parent, Kind kind)
    : m_State(kind),
      m_Observer(observer),
      m_Rep(MakeWeak(rep)),
      m_Hook((RurSGOccurrenceHook::Of(rep), rep.m_ObserverHook)),
      m_Parent(parent),
      m_Identifier(TakeIdentifier()) {
    m_Hook->m_Occurrences.push_back(this);
}

RurSGOccurrenceNode::~RurSGOccurrenceNode() {
    std::erase(m_Hook->m_Occurrences, this);
}

const RurSGFeature* RurSGOccurrenceNode::GetFeature(uint32_t type) const {
    return m_Hook->Get(type);
}

RurSGOccurrenceLeaf* RurSGOccurrenceNode::NodeAsLeaf() {
    return IsLeaf() ? static_cast<RurSGOccurrenceLeaf*>(this) : nullptr;
}

const RurSGMatrixFeature* LeafFeaturesCache::GetMatrixFeature() const {
    return static_cast<const RurSGMatrixFeature*>(
        RurSGFeaturesContainer().GetFeatureRecurseParents(RurSGMatrixFeature::s_Type, &m_Node));
}

const RurSGFeature* RurSGFeaturesContainer::GetFeatureRecurseParents(
    uint32_t type, const RurSGOccurrenceNode* occurrence) const {
    for (; occurrence != nullptr; occurrence = occurrence->GetParent()) {
        if (const RurSGFeature* const feature = occurrence->GetFeature(type)) {
            return feature;
        }
    }
    return nullptr;
}
