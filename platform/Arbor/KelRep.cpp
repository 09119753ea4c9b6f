/*
 * Links reps into a graph in which one rep may stand below several parents, and keeps the spheres
 * around them up to date. A link is a pair of entries, one in the parent and one in the child,
 * that hold each other's index; whatever moves an entry has to correct its partner. Bounds are
 * computed when asked for and cached in blocks of children. A change travels the other way:
 * _ReportBounds and _ForgetChildBounds call each other upwards and mark caches as unknown.
 * Observers hear of changes through the hook, if there is one.
 */
#include <Arbor/KelReps.h>
#include <Arbor/RurSGOccurrenceObserver.h>
#include <OndixKernel/vLog.h>

#include <algorithm>
#include <cmath>
#include <limits>
#include <set>
#include <utility>

namespace {

// Moves many spheres by one matrix.
class SphereMover {
public:
    // Reads the matrix and its stretch once, so that moving a sphere costs one point and one
    // product. The largest stretch keeps the sphere big enough under uneven scales: with 3 as the
    // largest, a radius of 2 becomes 6.
    explicit SphereMover(const Kel4x4Matrix& matrix) {
        matrix.GetMatrix(m_Matrix.Data());
        m_Stretch = KelGetLargestStretch(m_Matrix.Data());
    }
    Kel3DBoundingSphere operator()(const Kel3DBoundingSphere& sphere) const {
        const KelMathPoint& center = sphere.GetCenter();
        const ONK::vTVec3<double> moved = m_Matrix.TransformPoint({center.x, center.y, center.z});
        return {{moved.x, moved.y, moved.z}, static_cast<float>(sphere.GetRadius() * m_Stretch)};
    }

private:
    ONK::vTMatrix44<double> m_Matrix;
    double m_Stretch = 1;
};

// Around all spheres at once, about the middle of their box: the same in any order, and smaller than what
// many of them make when they are joined one by one. `forEach` calls a function for each of them, twice.
template <class ForEach>
Kel3DBoundingSphere Enclose(const ForEach& forEach) {
    constexpr double kFar = std::numeric_limits<double>::max();
    KelMathPoint low(kFar, kFar, kFar);
    KelMathPoint high(-kFar, -kFar, -kFar);
    float sizeMM = 0;
    Kel3DBoundingSphere endless;  // encloses what is finite
    forEach([&](const Kel3DBoundingSphere& sphere) {
        if (!sphere.IsFinite()) {
            endless += sphere;
            return;
        }
        const KelMathPoint& center = sphere.GetCenter();
        const double radius = sphere.GetRadius();
        low = {std::min(low.x, center.x - radius), std::min(low.y, center.y - radius),
               std::min(low.z, center.z - radius)};
        high = {std::max(high.x, center.x + radius), std::max(high.y, center.y + radius),
                std::max(high.z, center.z + radius)};
        sizeMM = std::max(sizeMM, sphere.GetRadiusMM());
    });
    // When no finite sphere came, low still lies above high, and there is no middle to compute.
    if (!endless.IsEmpty() || low.x > high.x) {
        return endless;
    }
    // Spheres of radius 1 at x = 0 and x = 10 span -1 to 11, so the middle is 5 and the reach
    // becomes 6.
    const KelMathPoint middle = (low + high) * 0.5;
    double reach = 0;
    forEach([&](const Kel3DBoundingSphere& sphere) {
        const KelMathPoint way = sphere.GetCenter() - middle;
        // A sphere lies inside when its centre is no farther away than reach less its radius. With
        // a reach of 10 and a radius of 2, a centre at 7 passes, as 49 is below 64; one at 9 makes
        // the reach 11. A negative rest needs its own test, since squaring loses the sign.
        const double rest = reach - sphere.GetRadius();
        if (sphere.IsFinite() && (rest < 0 || way.Dot(way) > rest * rest)) {  // most need no root
            reach = way.Length() + sphere.GetRadius();
        }
    });
    auto radius = static_cast<float>(reach);
    if (radius < reach) {  // nothing is left out for being rounded
        radius = std::nextafter(radius, std::numeric_limits<float>::max());
    }
    Kel3DBoundingSphere all(middle, radius);
    all.SetRadiusMM(sizeMM);
    return all;
}

}  // namespace

int KelRepWeakRef::AddRef() {
    return ++m_cRef;
}

int KelRepWeakRef::Release() {
    // Kept in a local, because the member can't be read after the delete.
    const int remaining = --m_cRef;
    if (remaining == 0) {
        delete this;
    }
    return remaining;
}

const KelMetaClass* KelRep::MetaObject() {
    static const KelMetaClass meta("KelRep", KelBaseUnknown::MetaObject());
    return &meta;
}

KelRep::~KelRep() {
    // Others may still hold the weak reference, so it is told that the rep is gone before the rep
    // gives up its own count.
    if (KelRepWeakRef* weak = m_WeakRef) {
        weak->m_Rep = nullptr;
        weak->Release();
    }
    // The hook is shared and may live on; it mustn't lead back here.
    if (m_ObserverHook) {
        m_ObserverHook->m_Rep = nullptr;
    }
    for (uint32_t i = 0; i < m_ChildEntries.size(); ++i) {
        if (KelRep* const child = m_ChildEntries[i].m_Rep) {
            // Unlinked before the release, which may end the child: a child that lives on would
            // otherwise keep an entry for a dead parent. Gaps stay open, so the indices of this
            // loop hold.
            _Unlink(i);
            child->Release();
        }
    }
}

KelRepWeakRef* KelRep::GetWeakRef() const {
    KelRepWeakRef* weak = m_WeakRef;
    if (!weak) {
        auto* fresh = new KelRepWeakRef(const_cast<KelRep*>(this));
        // Two threads may both get here. The loser finds the winner's object in weak and drops its
        // own, whose single count ends it. The count that the object starts with belongs to the
        // rep; the AddRef below is the caller's.
        if (m_WeakRef.compare_exchange_strong(weak, fresh)) {
            weak = fresh;
        } else {
            fresh->Release();
        }
    }
    weak->AddRef();
    return weak;
}

// --- Children ---

const list<KelRep>& KelRep::GetChildren() const {
    // A removal is what makes the list unknown; AddChild appends to a known one, so building a
    // group doesn't rebuild it.
    if (!std::exchange(m_IsChildListKnown, true)) {
        m_Children.Clear();
        ForEachChild([this](KelRep& child) { m_Children.Append(&child); });
    }
    return m_Children;
}

bool KelRep::_IsAtOrAbove(const KelRep& rep) const {
    if (&rep == this) {
        return true;
    }
    // A rep without entries can't be above another, which spares the climb when a leaf is added.
    if (m_ChildEntries.empty()) {
        return false;
    }
    // Shared reps are met once for each way that leads up from the rep.
    std::set<const KelRep*> seen;
    std::vector<const KelRep*> waiting{&rep};
    while (!waiting.empty()) {
        const KelRep* const next = waiting.back();
        waiting.pop_back();
        if (next == this) {
            return true;
        }
        next->ForEachParent([&](const KelRep& parent) {
            if (seen.insert(&parent).second) {
                waiting.push_back(&parent);
            }
        });
    }
    return false;
}

bool KelRep::AddChild(KelRep* child) {
    if (!child) {
        return false;
    }
    // A ring would send ForEachPlace and the search for bounds round without end, and its reps
    // would keep each other alive. Adding a rep to itself is refused here, too.
    if (child->_IsAtOrAbove(*this)) {
        ONK::LogDefault(4, "A %s isn't added below itself.", child->IsA());
        return false;
    }
    child->AddRef();
    // Both indices are taken before the entries go in. A child with two parents that becomes the
    // fifth entry here gets link 2, and its parent entry gets link 4. The same child may be added
    // again and then has a second pair.
    const auto index = static_cast<uint32_t>(m_ChildEntries.size());
    m_ChildEntries.push_back({child, static_cast<uint32_t>(child->m_ParentEntries.size())});
    child->m_ParentEntries.push_back({this, index});
    if (m_IsChildListKnown) {
        m_Children.Append(child);
    }
    _ForgetChildBounds(index);
    if (m_ObserverHook) {
        m_ObserverHook->_OnChildAdded(*child);
    }
    return true;
}

void KelRep::RemoveChild(KelRep* child) {
    if (!child) {
        return;
    }
    // The first of its places here, searched for on the side where there are fewer to look at.
    auto index = static_cast<uint32_t>(m_ChildEntries.size());
    if (child->m_ParentEntries.size() <= m_ChildEntries.size()) {
        for (const ParentEntry& entry : child->m_ParentEntries) {
            // The smallest link is the first place. The child's entries are in no fixed order, as
            // _Unlink moves the last one, so all of them are looked at.
            index = entry.m_Rep == this ? std::min(index, entry.m_Link) : index;
        }
    } else {
        const auto found = std::ranges::find(m_ChildEntries, child, &ChildEntry::m_Rep);
        index = static_cast<uint32_t>(found - m_ChildEntries.begin());
    }
    // Still at the end: the rep isn't a child of this one.
    if (index == m_ChildEntries.size()) {
        return;
    }
    _Unlink(index);
    m_IsChildListKnown = false;
    // Has to come before _CloseGaps, which shifts the indices and drops the blocks. It leaves the
    // children's bounds marked as unknown, so that the dropped blocks are made anew.
    _ForgetChildBounds(index);
    _CloseGaps();
    if (m_ObserverHook) {
        m_ObserverHook->_OnChildRemoved(*child);
    }
    // Comes last, since this may end the child and the observer still needs it.
    child->Release();
}

void KelRep::_Unlink(uint32_t index) {
    ChildEntry& entry = m_ChildEntries[index];
    std::vector<ParentEntry>& parents = entry.m_Rep->m_ParentEntries;
    // The last parent takes the free place.
    parents[entry.m_Link] = parents.back();
    parents[entry.m_Link].m_Rep->m_ChildEntries[parents[entry.m_Link].m_Link].m_Link = entry.m_Link;
    parents.pop_back();
    entry.m_Rep = nullptr;
    ++m_GapCount;
}

// Once most entries are gaps, so that a removal costs no more than itself.
void KelRep::_CloseGaps() {
    // Of ten entries, five gaps may stay; the sixth closes them all.
    if (m_GapCount * 2 <= m_ChildEntries.size()) {
        return;
    }
    std::erase_if(m_ChildEntries, [](const ChildEntry& entry) { return entry.m_Rep == nullptr; });
    for (uint32_t i = 0; i < m_ChildEntries.size(); ++i) {
        // The children kept their order but moved forward, so their parent entries need the new
        // index.
        m_ChildEntries[i].m_Rep->m_ParentEntries[m_ChildEntries[i].m_Link].m_Link = i;
    }
    m_GapCount = 0;
    // Blocks go by index, and their children are no longer the same.
    m_ChildBounds.m_Blocks.clear();
}

// --- What observers follow ---

void KelRep::SetObservable(int observable) {
    // Setting the same value again doesn't disturb the observers.
    if (std::exchange(m_Observable, observable) != observable) {
        _ObserveAnew();
    }
}

void KelRep::SetInstances(Instances instances) {
    m_Instances = std::move(instances);
    // Instances count in the placed sphere, which the reps above have cached.
    _ReportBounds();
    _ObserveAnew();
}

void KelRep::_ObserveAnew() {
    if (m_ObserverHook) {
        m_ObserverHook->_OnRepChanged();
    }
}

// --- Bounds ---

void KelRep::SetBoundingSphere(const Kel3DBoundingSphere& sphere) {
    // Without one, the bounds may have changed all the same.
    const bool isDropped = std::exchange(m_IsDropped, false);
    // An empty sphere gets past this test even when nothing changed, as does any sphere after a
    // drop.
    if (sphere == m_BoundingSphere && !sphere.IsEmpty() && !isDropped) {
        return;
    }
    m_BoundingSphere = sphere;
    _ReportBounds();
    if (m_ObserverHook) {
        m_ObserverHook->ReportGeometry();
    }
}

Kel3DBoundingSphere KelRep::GetBoundingSphere() const {
    const Kel3DBoundingSphere& own = GetOwnBoundingSphere();
    return own.IsEmpty() ? _GetChildrenSphere() : own;
}

Kel3DBoundingSphere KelRep::GetPlacedBoundingSphere() const {
    const Kel3DBoundingSphere& own = GetOwnBoundingSphere();
    Kel3DBoundingSphere sphere = own;
    // The spheres of the instances replace the rep's own.
    if (!m_Instances.m_Matrices.empty()) {
        sphere = Enclose([this](const auto& add) {
            for (size_t i = 0; i < m_Instances.m_Matrices.size(); ++i) {
                add(_GetInstanceSphere(i));
            }
        });
    }
    // A group's own sphere stands for its children as well. They are added when there is none, or
    // when it belongs to geometry and says nothing about them.
    if (own.IsEmpty() || _HasGeometry()) {
        sphere += _GetChildrenSphere();
    }
    // The hook's matrix comes last, because instances and children are both given in the rep's own
    // space.
    return m_ObserverHook ? sphere.GetMoved(m_ObserverHook->GetMatrix()) : sphere;
}

Kel3DBoundingSphere KelRep::GetSceneBoundingSphere() const {
    const Kel3DBoundingSphere placed = GetPlacedBoundingSphere();
    Kel3DBoundingSphere all;
    ForEachPlace([&](const Kel4x4Matrix& matrix) { all += placed.GetMoved(matrix); });
    return all;
}

void KelRep::ForEachPlace(const std::function<void(const Kel4x4Matrix&)>& function) const {
    // A rep without parents stands in one place, with the identity. Below, the calls multiply: two
    // parents with three places each give six.
    if (m_ParentEntries.empty()) {
        function({});
    }
    ForEachParent([&](const KelRep& parent) {
        parent.ForEachPlace([&](const Kel4x4Matrix& above) { function(above * parent._GetMatrix()); });
    });
}

void KelRep::VisitBounds(const Kel4x4Matrix& toOutside, const BoundsVisitor& visit) const {
    const Kel3DBoundingSphere whole = GetPlacedBoundingSphere();
    // A visitor that returns false cuts off everything from here down.
    if (whole.IsEmpty() || !visit(whole.GetMoved(toOutside), nullptr, toOutside)) {
        return;
    }
    const Kel4x4Matrix matrix = toOutside * _GetMatrix();
    // A group that draws nothing itself isn't reported as a part, unless it has no child entries.
    if (!GetOwnBoundingSphere().IsEmpty() && (_MayDrawItself() || m_ChildEntries.empty())) {
        for (size_t i = 0; i < m_Instances.m_Matrices.size(); ++i) {
            visit(_GetInstanceSphere(i).GetMoved(matrix), this, matrix * m_Instances.m_Matrices[i]);
        }
        if (m_Instances.m_Matrices.empty()) {
            visit(GetOwnBoundingSphere().GetMoved(matrix), this, matrix);
        }
    }
    const SphereMover move(matrix);
    // Needed although the placed sphere was asked for above: for a group with a sphere of its own,
    // that doesn't touch the children.
    _GetChildrenSphere();  // makes the blocks known
    for (size_t i = 0; i < m_ChildBounds.m_Blocks.size(); ++i) {
        const ChildBounds::Block& block = m_ChildBounds.m_Blocks[i];
        if (block.m_Sphere.IsEmpty() || !visit(move(block.m_Sphere), nullptr, matrix)) {
            continue;
        }
        // Most of a crowd needs no closer look.
        auto sphere = block.m_ChildSpheres.begin();
        _ForEachChildOfBlock(i, [&](const KelRep& child) {
            // The child's VisitBounds asks about this same sphere once more, so a visitor can't
            // count reps by its calls.
            if (!sphere->IsEmpty() && visit(move(*sphere), nullptr, matrix)) {
                child.VisitBounds(matrix, visit);
            }
            // Moves on for skipped children as well, or the spheres would no longer match the
            // children. Both leave out the gaps.
            ++sphere;
        });
    }
}

Kel4x4Matrix KelRep::_GetMatrix() const {
    return m_ObserverHook ? m_ObserverHook->GetMatrix() : Kel4x4Matrix();
}

Kel3DBoundingSphere KelRep::_GetInstanceSphere(size_t i) const {
    const Kel3DBoundingSphere& sphere =
        i < m_Instances.m_Spheres.size() ? m_Instances.m_Spheres[i] : GetOwnBoundingSphere();
    return sphere.GetMoved(m_Instances.m_Matrices[i]);
}

const Kel3DBoundingSphere& KelRep::_GetChildrenSphere() const {
    // Marked as known before the work is done; the reference leads to the cached sphere, which a
    // later change overwrites.
    if (std::exchange(m_AreChildBoundsKnown, true)) {
        return m_ChildBounds.m_Sphere;
    }
    // Rounds up: 256 entries make one block, 257 make two. New blocks start as unknown.
    m_ChildBounds.m_Blocks.resize((m_ChildEntries.size() + ChildBounds::kBlockSize - 1) /
                                  ChildBounds::kBlockSize);
    for (size_t i = 0; i < m_ChildBounds.m_Blocks.size(); ++i) {
        ChildBounds::Block& block = m_ChildBounds.m_Blocks[i];
        // Blocks that nobody marked keep their spheres, so one moved child costs the placed
        // spheres of at most 256.
        if (!std::exchange(block.m_IsKnown, true)) {
            block.m_Sphere = {};
            block.m_ChildSpheres.clear();
            block.m_IsComplete = true;
            _ForEachChildOfBlock(i, [&](const KelRep& child) {
                block.m_ChildSpheres.push_back(child.GetPlacedBoundingSphere());
                block.m_Sphere += block.m_ChildSpheres.back();
                block.m_IsComplete = block.m_IsComplete && child.AreBoundsKnown();
            });
        }
    }
    // Goes over the children's spheres, not those of the blocks, which were joined one by one and
    // may be larger.
    m_ChildBounds.m_Sphere = Enclose([this](const auto& add) {
        for (const ChildBounds::Block& block : m_ChildBounds.m_Blocks) {
            std::ranges::for_each(block.m_ChildSpheres, add);
        }
    });
    return m_ChildBounds.m_Sphere;
}

bool KelRep::AreBoundsKnown() const {
    const Kel3DBoundingSphere& children = _GetChildrenSphere();  // makes the blocks known
    const Kel3DBoundingSphere& own = GetOwnBoundingSphere();
    // The host's sphere counts for the children, too, though one may have left it.
    Kel3DBoundingSphere all = own;
    all += children;
    // If the children make a group's own sphere grow, at least one of them reaches outside it.
    const bool isTooSmall = !own.IsEmpty() && !_HasGeometry() && all != own;
    // An alternate may take other room, and a rep that may draw itself but has neither sphere nor
    // geometry gives no hint of where.
    const bool isAnywhere = m_HasAlternate || (own.IsEmpty() && !_HasGeometry() && _MayDrawItself());
    const bool hasSizeOnSupport = own.IsFinite() && own.GetRadius() == 0;
    const auto* const place = m_ObserverHook ? m_ObserverHook->Get<RurSGMatrixFeature>() : nullptr;
    return !isAnywhere && !isTooSmall && !hasSizeOnSupport && !(place != nullptr && place->IsLinked()) &&
           std::ranges::all_of(m_ChildBounds.m_Blocks, &ChildBounds::Block::m_IsComplete);
}

void KelRep::_ForgetChildBounds(uint32_t child) const {
    // Child 300 lies in block 1. A block that doesn't exist yet needs no mark.
    if (child / ChildBounds::kBlockSize < m_ChildBounds.m_Blocks.size()) {
        m_ChildBounds.m_Blocks[child / ChildBounds::kBlockSize].m_IsKnown = false;
    }
    // Who doesn't know them has told those above already.
    if (std::exchange(m_AreChildBoundsKnown, false)) {
        _ReportBounds();
        // Large data is an occurrence as a whole, as large as what it holds.
        if (m_ObserverHook && GetMetaObject()->IsAKindOf(Kel3DLDHBagRep::MetaObject())) {
            m_ObserverHook->ReportGeometry();
        }
    }
}

void KelRep::_ReportBounds() const {
    for (const ParentEntry& entry : m_ParentEntries) {
        // The link is this rep's index in the parent, which finds the block without a search. A
        // rep that stands twice in one parent reports both places.
        entry.m_Rep->_ForgetChildBounds(entry.m_Link);
    }
}
