/*
 * Implements the node that stands for a rep in an observer's tree, and how features combine along
 * the way up to the root. A node enters itself in the hook of its rep, through which edits reach
 * it, and leaves it when it ends. Matrices multiply from the root down and the product is cached
 * in the node; for other types the nearest feature counts.
 */
#include <Arbor/RurSGOccurrenceNode.h>
#include <Arbor/RurSGOccurrenceObserver.h>
#include <Arbor/vDrawInformation.h>

#include <atomic>
#include <utility>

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

Kel4x4Matrix RurSGMatrixFeature::GetMatrix() const {
    const RurMatrixPool& pool = RurMatrixPool::GetInstance();
    const Kel4x4Matrix& own = pool.GetMatrix(m_MatrixId);
    // One link is followed, not a chain: the matrix of m_Linked counts without what that one may
    // be linked to.
    return IsLinked() && m_Linked != nullptr ? pool.GetMatrix(m_Linked->m_MatrixId) * own : own;
}

void RurSGAttributesFeature::InheritStates(const RurSGAttributesFeature& above) {
    m_State |= above.m_State & eHidden;
    m_FlagsForRender |= above.m_FlagsForRender & eShowFirstState;
    m_AttributesA |= above.m_AttributesA & (vGfxAttrib::eFirstState | vGfxAttrib::eSecondState);
    // eSameInAllSpaces comes down only together with eHidden; alone it stays with the look above.
    if ((above.m_AttributesA & vGfxAttrib::eHidden) != 0) {
        m_AttributesA |= above.m_AttributesA & (vGfxAttrib::eHidden | vGfxAttrib::eSameInAllSpaces);
    }
}

// Of is called for its effect: it makes the hook if the rep has none, so that the pointer copied
// after it isn't null.
RurSGOccurrenceNode::RurSGOccurrenceNode(RurSGOccurrenceObserver& observer, KelRep& rep,
                                         RurSGOccurrenceNode* parent, Kind kind)
    : m_State(kind),
      m_Observer(observer),
      m_Rep(MakeWeak(rep)),
      m_Hook((RurSGOccurrenceHook::Of(rep), rep.m_ObserverHook)),
      m_Parent(parent),
      m_Identifier(TakeIdentifier()) {
    m_HookIndex = static_cast<uint32_t>(m_Hook->m_Occurrences.size());
    m_Hook->m_Occurrences.push_back(this);
}

RurSGOccurrenceNode::~RurSGOccurrenceNode() {
    // The last one takes the free place: a shared rep may have any number of them.
    std::vector<RurSGOccurrenceNode*>& occurrences = m_Hook->m_Occurrences;
    // If this node is the last one, both lines write to itself and pop_back takes it out.
    occurrences[m_HookIndex] = occurrences.back();
    occurrences[m_HookIndex]->m_HookIndex = m_HookIndex;
    occurrences.pop_back();
}

const RurSGFeature* RurSGOccurrenceNode::GetFeature(uint32_t type) const {
    return m_Hook->Get(type);
}

RurSGOccurrenceLeaf* RurSGOccurrenceNode::NodeAsLeaf() {
    return IsLeaf() ? static_cast<RurSGOccurrenceLeaf*>(this) : nullptr;
}

const RurSGMatrixFeature* RurSGOccurrenceNode::GetMatrixFeature() const {
    const RurSGMatrixFeature* const above = m_Parent != nullptr ? m_Parent->GetMatrixFeature() : nullptr;
    const auto* const own = GetFeature<RurSGMatrixFeature>();
    if (own == nullptr) {
        return above;
    }
    if (above == nullptr || own->IsLinked()) {
        return own;
    }
    if (!m_Placement) {
        m_Placement = std::make_unique<Placement>();
    }
    // Multiplied again only after _MarkModified cleared m_IsKnown. With matrices A at the root, B
    // here and C below, this node keeps A * B and the one below (A * B) * C.
    if (!std::exchange(m_Placement->m_IsKnown, true)) {
        RurMatrixPool& pool = RurMatrixPool::GetInstance();
        const uint32_t id = m_Placement->m_Matrix.m_Id;
        pool.Set(id, pool.GetMatrix(above->m_MatrixId) * pool.GetMatrix(own->m_MatrixId));
        m_Placement->m_Feature = *above;  // with what that one is linked to
        m_Placement->m_Feature.m_MatrixId = id;
    }
    return &m_Placement->m_Feature;
}

const RurSGFeature* RurSGFeaturesContainer::GetFeatureRecurseParents(
    uint32_t type, const RurSGOccurrenceNode* occurrence) const {
    if (type == RurSGMatrixFeature::s_Type) {
        return occurrence != nullptr ? occurrence->GetMatrixFeature() : nullptr;
    }
    for (; occurrence != nullptr; occurrence = occurrence->GetParent()) {
        if (const RurSGFeature* const feature = occurrence->GetFeature(type)) {
            return feature;
        }
    }
    return nullptr;
}
