/*
 * Turns the occurrences reported by the host's observer into nodes for culling and drawing. An
 * added occurrence yields one node, a block of nodes or nothing, and the word returned for it
 * comes back with later reports, which is how they find their nodes. Changes are queued and
 * invalidate the viewpoint, while removed nodes are only listed for later. Registration of the
 * root can be suspended for several reasons at once, tracked by m_SuspensionReasons together with
 * the eSuspended bit.
 */
#include <Arbor/KelReps.h>
#include <Arbor/KelViewpoint.h>
#include <Arbor/RurSGCullingResultsService.h>
#include <Arbor/RurSGOccurrenceObserver.h>
#include <Arbor/RurSGUniqueOccurrenceIDHandler.h>
#include <Arbor/vIDrawable.h>
#include <Bedrock/KelFatalError.h>
#include <OndixKernel/vSystem.h>
#include <Trowel/KelChecks.h>

#include <algorithm>
#include <cstdlib>
#include <span>
#include <tuple>

#include "culling/vDirectCS.h"
#include "culling/vDirectImplCullingServicesHandler.h"
#include "scene/vDirectMath.h"
#include "scene/vDirectNode.h"
#include "scene/vDirectScene.h"
#include "scene/vDirectSceneNotifier.h"
#include "vNESettings.h"
#include "views/vNEViewpoint.h"

namespace {

// The observer keeps one word for an occurrence. It is the node, or, with bit 0 set, the address of a block
// of nodes: of a count, which may be 0, and as many pointers.
struct vNodeBlock {
    // The pointers start directly behind the count, in the same allocation.
    std::span<vDirectNode*> GetNodes() { return {reinterpret_cast<vDirectNode**>(this + 1), m_Count}; }

    uint64_t m_Count;
};
// The count must fill exactly one pointer slot, or the array behind it would be out of place.
static_assert(sizeof(vNodeBlock) == alignof(vDirectNode*));

// One slot more than count is taken, for the count itself: three nodes need 4 slots, or 32 bytes
// with 8-byte pointers. The slots start as null. The memory comes from calloc and must go back
// through free.
vNodeBlock* AllocateBlock(uint32_t count) {
    void* const memory = std::calloc(count + size_t{1}, sizeof(vDirectNode*));
    return memory != nullptr ? new (memory) vNodeBlock{count} : nullptr;
}

// Alignment keeps bit 0 of a block's address clear, so it can serve as the mark: 0x1000 becomes
// 0x1001, and GetBlock takes the 1 off again.
void* ToUserData(vNodeBlock* block) {
    return reinterpret_cast<void*>(reinterpret_cast<uintptr_t>(block) | 1);
}

// Null for a single node.
vNodeBlock* GetBlock(void* userData) {
    const auto address = reinterpret_cast<uintptr_t>(userData);
    return (address & 1) != 0 ? reinterpret_cast<vNodeBlock*>(address - 1) : nullptr;
}

// Treats a single node as a list of one, so that callers need not tell the two forms apart. A
// block with count 0 calls the function not once. Callers rule out a null word beforehand, as it
// would end in the fatal error.
template <class Function>
void ForEachNode(void* userData, const Function& function) {
    auto* single = static_cast<vDirectNode*>(userData);
    vNodeBlock* const block = GetBlock(userData);
    for (vDirectNode* const node : block != nullptr ? block->GetNodes() : std::span(&single, 1)) {
        if (node == nullptr) {
            KelFatalError("AssertionFailed:node");
        }
        function(*node);
    }
}

bool IsLargeData(const KelRep& rep) {
    const KelMetaClass* const repClass = rep.GetMetaObject();
    return repClass->IsAKindOf(Kel3DLDHGeomRep::MetaObject()) ||
           repClass->IsAKindOf(Kel3DLDHBagRep::MetaObject());
}

}  // namespace

// Gives the caller ownership of a notifier whose root is already registered, or null if there is
// no root. Callers that want a suspension to hold must undo the registration, as FindRoot does.
vDirectSceneNotifier* vDirectScene::_CreateNotifier(RurSGOccurrenceObserver* observer, vDirectScene& scene,
                                                    KelViewpoint& hostViewpoint, uint32_t index) {
    KelRep* const root = index == 0 || hostViewpoint.Is3D() ? hostViewpoint.GetRootRep(index) : nullptr;
    if (root == nullptr) {
        return nullptr;
    }
    auto* const notifier = new vDirectSceneNotifier(*root, scene, index);
    if (observer != nullptr) {
        // Read once per process; a later change of the setting has no effect.
        static const bool s_IsSynchronous = vNESettings::Equals("RurSGObsSyncNotif", "1");
        IRurSGOccurrenceNotifier::SetObserver(notifier, observer, !s_IsSynchronous);
        RurSGObserver::RegisterRep(observer, root);
    }
    return notifier;
}

// May be called again and again until the viewpoint has a root; after that it does nothing.
void vDirectScene::FindRoot(KelViewpoint& hostViewpoint) {
    if (m_Notifier) {
        return;
    }
    m_Notifier.reset(_CreateNotifier(m_SGObs, *this, hostViewpoint, 0));
    if (!m_Notifier) {
        return;
    }
    // Creating the notifier has just registered the root. If reasons are pending, that is undone
    // and the state bit stays, so that the last reason to go registers it again.
    if (m_SuspensionReasons != 0) {
        m_SGObs->UnregisterRep();
    } else {
        // Without a root nothing could resume.
        m_State &= static_cast<uint16_t>(~eSuspended);
    }
}

// Returns the word for the observer to keep: null if there is nothing to draw, a plain node
// pointer for one instance, otherwise a marked block.
void* vDirectScene::_OnOccurrenceAdded(uint32_t index, RurSGOccurrenceObserver* observer,
                                       RurSGOccurrenceNode* occurrence,
                                       const RurSGOccurrenceModifiedFlags& flags) {
    if (m_Stats) {
        ++m_Stats->m_FrameEvents.m_OccurrencesAdded;
    }
    if (occurrence == nullptr || occurrence->GetIdentifier() == 0) {
        return nullptr;
    }
    KelRep* const rep = occurrence->GetSGNode();
    const auto drawable = rep != nullptr ? RetrieveDrawableExtension(*rep) : KelReference<vIDrawable>();
    uint32_t count = 0;
    const Kel4x4Matrix* matrices = nullptr;
    const Kel3DBoundingSphere* spheres = nullptr;
    KelBoxProvider* boxProvider = nullptr;
    if (!drawable || FAILED(drawable->GetInstances(rep, count, matrices, spheres, boxProvider))) {
        return nullptr;
    }
    // Large data that is instanced takes the ordinary path below, with a node for each instance.
    if (!occurrence->IsInstanced() && IsLargeData(*rep)) {
        return _AddLargeData(index, *observer, *occurrence, flags, boxProvider);
    }

    // A single instance with a real transform still counts as one and gets index 0; with an
    // identity matrix or none at all the index is -1.
    const bool isInstanced = count != 1 || (matrices != nullptr && !matrices[0].IsIdentity());
    const auto addInstance = [&](uint32_t i) {
        vDirectNode& node =
            _CreateNode(isInstanced ? static_cast<int32_t>(i) : -1, *observer, *occurrence, flags);
        // With a manager, _CreateNode has already fetched an id. Without one, all instances of the
        // occurrence share its identifier.
        if (m_UniqueIDMgr == nullptr) {
            node.m_UniqueOccurrenceId = occurrence->GetIdentifier();
        }
        _InsertNode(node, matrices != nullptr ? matrices[i] : Kel4x4Matrix(),
                    spheres != nullptr ? spheres[i] : Kel3DBoundingSphere(),
                    isInstanced && spheres != nullptr);
        return &node;
    };
    if (count == 1) {
        return addInstance(0);
    }
    // A count of 0 also gets a block, so the word is not null and later reports are still
    // accepted. The block is allocated before any node is made, so that a failure leaves no nodes
    // that the observer could not name.
    vNodeBlock* const nodeArray = AllocateBlock(count);
    if (nodeArray == nullptr) {
        Check_Pointer_Failed__("nodeArray");
        return nullptr;
    }
    for (uint32_t i = 0; i < count; ++i) {
        nodeArray->GetNodes()[i] = addInstance(i);
    }
    return ToUserData(nodeArray);
}

// Such data has one node, whatever its parts; the host is told how much of it is seen.
void* vDirectScene::_AddLargeData(uint32_t index, RurSGOccurrenceObserver& observer,
                                  RurSGOccurrenceNode& occurrence, const RurSGOccurrenceModifiedFlags& flags,
                                  KelBoxProvider* boxProvider) {
    // In the main 3D viewpoint such data depends on the culling services and is left out without
    // them. Other viewpoints do not need them.
    if (m_Viewpoint.IsMain3D()) {
        if (m_CullingServices == nullptr) {
            return nullptr;
        }
        if (index == 0) {
            _ProvideCullingResults();
        }
    }
    KelAABox box;
    if (boxProvider != nullptr) {
        boxProvider->GetBox(box);
    }
    vDirectNode& node = _CreateNode(-1, observer, occurrence, flags);
    if (occurrence.GetSGNode()->GetMetaObject()->IsAKindOf(Kel3DLDHBagRep::MetaObject())) {
        // The flag must be set first, as _InvalidateCullingResults skips nodes without it.
        node.SetFlag(vDirectNode::eLargeDataBag, true);
        _InvalidateCullingResults(node);
    }
    _InsertNode(node, Kel4x4Matrix(), GetSphereAround(box), false);
    return &node;
}

// The support's service may be left from an earlier scene.
void vDirectScene::_ProvideCullingResults() {
    RurSGCullingResultsService* const service = GetCullingResultsService();
    if (service == nullptr) {
        // Three cases: without a service a new one is made for this culling system, one of our own
        // that has lost its system gets this one, and any other is left as it is.
        m_CullingServices->SetCullingResultsService(
            new vDirectImplCullingServicesHandler(m_CullingSystem.Get()));
    } else if (auto* const own = dynamic_cast<vDirectImplCullingServicesHandler*>(service);
               own != nullptr && own->GetCullingSystem() == nullptr) {
        own->SetCullingSystem(m_CullingSystem.Get());
    }
}

void vDirectScene::_InvalidateCullingResults(const vDirectNode& node) {
    RurSGCullingResultsService* const service = GetCullingResultsService();
    if (service != nullptr && node.HasFlag(vDirectNode::eLargeDataBag)) {
        service->SetState(1);
    }
}

// Makes and fills the node but does not yet enter it in the scene; _InsertNode must follow. Never
// returns without a node, as a failed allocation is fatal.
vDirectNode& vDirectScene::_CreateNode(int32_t instanceIndex, RurSGOccurrenceObserver& observer,
                                       RurSGOccurrenceNode& occurrence,
                                       const RurSGOccurrenceModifiedFlags& flags) {
    vDirectNode* const node = _AllocateNode(instanceIndex);
    if (node == nullptr) {
        KelFatalError("AssertionFailed:node");
    }
    node->Init(observer, &occurrence, flags);
    node->m_Occurrence = &occurrence;
    node->m_DrawOrder = observer.getDrawOrder(&occurrence, false);
    if (m_UniqueIDMgr != nullptr) {
        node->m_UniqueOccurrenceId = m_UniqueIDMgr->Push(&observer, &occurrence);
    }
    // A new node counts as outdated in content and transform, so that it gets built when the queue
    // is worked off.
    node->SetFlag(vDirectNode::eContentDirty | vDirectNode::eTransformPending, true);
    RegisterNodeMaterialIds(node);
    return *node;
}

void vDirectScene::_InsertNode(vDirectNode& node, const Kel4x4Matrix& matrix,
                               const Kel3DBoundingSphere& sphere, bool useSphere) {
    double values[16];
    matrix.GetMatrix(values);
    node.SetInstanceMatrix(values);
    const bool isVisible = node.ComputeVisibility(m_Background3DViewMode, m_ShowSpace);
    node.SetFlag(vDirectNode::eVisible, isVisible);
    // A hidden node stays out of the culling system if only modified nodes are refreshed, but it
    // is still listed and queued. Index -1 is passed on as 0.
    if (isVisible || !m_RefreshOnlyModified) {
        node.AddToCullingSystem(*m_CullingSystem, std::max(node.m_InstanceIndex, 0), values, sphere,
                                useSphere);
    }
    // Taken before the push, so that it equals the node's place: with five nodes listed the new
    // one gets 5.
    node.m_SceneIndex = static_cast<uint32_t>(m_Nodes.size());
    m_Nodes.push_back(&node);
    _QueueNode(node);
    _OnSceneChanged();
}

// The argument tells the viewpoint whether shadows are affected too; the scene becomes dirty
// either way.
void vDirectScene::_OnSceneChanged(bool hasNewShadows) {
    m_Viewpoint.InvalidateScene(hasNewShadows);
    m_IsDirty = true;
}

// Nodes are marked and put on the list of removed ones, not destroyed here. Until then they can
// still be found in m_Nodes, so code that walks it has to test eRemoved.
void vDirectScene::_OnOccurrenceRemoved(uint32_t /*index*/, void* userData) {
    if (userData == nullptr) {
        Check_Pointer_Failed__("iUserData");
        return;
    }
    if (m_Stats) {
        ++m_Stats->m_FrameEvents.m_OccurrencesRemoved;
    }
    ForEachNode(userData, [this](vDirectNode& node) {
        _OnSceneChanged();
        _InvalidateCullingResults(node);
        UnregisterNodeMaterialIds(&node);
        node.MarkRemoved();
        m_RemovedNodes.push_back(&node);
        if (m_UniqueIDMgr != nullptr) {
            m_UniqueIDMgr->Remove(node.m_UniqueOccurrenceId);
        }
    });
    // Only after the loop, which reads the pointers from the block. For a single node GetBlock
    // gives null, and free ignores that.
    std::free(GetBlock(userData));
}

void vDirectScene::_OnOccurrenceModified(uint32_t /*index*/, RurSGOccurrenceObserver* observer,
                                         RurSGOccurrenceNode* occurrence,
                                         const RurSGOccurrenceModifiedFlags& flags, void* userData) {
    // No error here, unlike on removal: _OnOccurrenceAdded returns null for occurrences that draw
    // nothing.
    if (userData == nullptr) {
        return;
    }
    if (m_Stats) {
        ++m_Stats->m_FrameEvents.m_OccurrencesModified;
    }
    ForEachNode(userData, [&](vDirectNode& node) {
        if (flags.HasMatrixUpdate()) {
            _InvalidateCullingResults(node);
        }
        // Collects what must stay equal for a change to count as colour only. Of m_AttributesB
        // just the low byte matters: 0x112233FF and 0x445566FF compare equal, 0x112233FF and
        // 0x11223380 do not.
        const auto getShape = [&node] {
            constexpr uint32_t kAlpha = 0xFF;
            return std::tuple(node.m_AttributesA, node.m_AttributesB & kAlpha, node.m_RenderFlags,
                              node.m_RepViewMode, node.HasFlag(vDirectNode::eHidden),
                              node.HasFlag(vDirectNode::eHasZModeFilter),
                              node.HasFlag(vDirectNode::eZModeZero));
        };
        // Must be taken before Update overwrites the values.
        const auto shape = getShape();
        node.Update(observer, occurrence, flags);
        constexpr uint32_t kAttributes = 1u << RurSGAttributesFeature::s_Type;
        // The types must be the attributes bit and nothing else; a matrix update alongside makes
        // this false. A pure colour change then spares the shadows.
        const bool hasOnlyNewColor = flags.GetTypes() == kAttributes && getShape() == shape;
        _QueueNode(node);
        if (flags.HasMaterialUpdate() || flags.HasAnnotationValueUpdate() || flags.HasGeometryUpdate()) {
            RegisterNodeMaterialIds(&node);
        }
        if (flags.HasAttributesUpdate() || flags.HasAnnotationFilterUpdate() ||
            flags.HasAnnotationValueUpdate()) {
            _RefreshNodeVisibility(node, m_Background3DViewMode, m_ShowSpace);
        }
        node.m_DrawOrder = m_SGObs->getDrawOrder(occurrence, false);
        if (node.HasFlag(vDirectNode::eTransformPending | vDirectNode::eContentDirty |
                         vDirectNode::eRebuildRequest)) {
            _OnSceneChanged(!hasOnlyNewColor);
        }
    });
}

// Not a reason to refresh: the order counts from the next refresh on that something else asks for.
void vDirectScene::_OnDrawOrderChanged(RurSGOccurrenceNode* occurrence, void* userData) {
    // Without active draw order a null word is simply skipped; with it, it is reported as a failed
    // check.
    const bool isActivated = m_SGObs->IsDrawOrderActivated();
    if (occurrence == nullptr || (userData == nullptr && !isActivated)) {
        return;
    }
    if (userData == nullptr) {
        Check_Pointer_Failed__("iUserData");
        return;
    }
    ForEachNode(userData, [&](vDirectNode& node) {
        node.m_DrawOrder = m_SGObs->getDrawOrder(occurrence, false);
        // The place in the culling system follows at once, but the node is queued only if draw
        // order is active.
        m_CullingSystem->UpdateNodePlace(node);
        if (isActivated) {
            node.SetFlag(vDirectNode::eDrawOrderChanged, true);
            _QueueNode(node);
        }
    });
}

void vDirectScene::_OnFeatureEvent(uint32_t /*index*/, uint32_t kind, uint32_t value) {
    constexpr uint32_t materialChanged = 1;
    if (m_Stats) {
        ++m_Stats->m_FrameEvents.m_FeatureEvents;
    }
    // The value is the id of the changed material. The set keeps it once, however often it is
    // reported; other kinds are just counted.
    if (kind == materialChanged) {
        m_UpdatedMaterials.insert(value);
    }
}

// Gives ids to nodes that exist already, so the manager must be set before the call.
void vDirectScene::PushUniqueOccurrenceIDs() {
    if (m_UniqueIDMgr == nullptr) {
        Check_Pointer_Failed__("m_UniqueIDMgr");
        return;
    }
    for (vDirectNode* const node : m_Nodes) {
        // The removal of these has been reported already, so nobody would take a new id back.
        if (node->HasFlag(vDirectNode::eRemoved)) {
            continue;
        }
        node->m_UniqueOccurrenceId = m_UniqueIDMgr->Push(m_SGObs, node->m_Occurrence);
        // The culling system has to be told as well. Nodes that were hidden when inserted may not
        // be in one.
        if (node->m_CullingSystem != nullptr) {
            node->m_CullingSystem->SetNodeUniqueId(node, node->m_UniqueOccurrenceId);
        }
    }
}

void vDirectScene::SuspendObservation(EReason reason, bool on) {
    const uint32_t bit = 1u << reason;
    if (on) {
        // Must come before the bit is set, since _StopObservation returns at once if there is
        // already a reason.
        _StopObservation();
        m_SuspensionReasons |= bit;
        return;
    }
    m_SuspensionReasons &= ~bit;
    // With reasons 1 and 3 the mask is 10; clearing 1 leaves 8 and the observer stays off until 3
    // is cleared too.
    if (m_SuspensionReasons == 0) {
        _ResumeObservation();
    }
}

void vDirectScene::_StopObservation() {
    // Already stopped, so the rep must not be unregistered a second time.
    if (m_SuspensionReasons != 0 || IsObservationSuspended()) {
        return;
    }
    if (m_SGObs->GetObservedRep() != nullptr) {
        m_SGObs->UnregisterRep();
    }
    m_State |= eSuspended;
}

void vDirectScene::_ResumeObservation() {
    KelRep* const root = m_Notifier ? m_Notifier->GetRootRep() : nullptr;
    // If the root is not there yet, the state bit stays and FindRoot clears it once it has
    // registered one.
    if (IsObservationSuspended() && root != nullptr) {
        RurSGObserver::RegisterRep(m_SGObs, root);
        m_State &= static_cast<uint16_t>(~eSuspended);
    }
}

// The flag decides which reps are observed, so that all must be looked at again.
void vDirectScene::SetDrawOrder(bool on) {
    // Draw order that is active for the whole kernel takes precedence, and setting the same value
    // again costs no new registration.
    if (ONK::IsDrawOrderActivated() || IsDrawOrderActivated() == on) {
        return;
    }
    _StopObservation();
    m_DrawOrder = on;
    m_SGObs->ActivateDrawOrder(ONK::IsDrawOrderActivated());
    // If a reason is pending, the rep stays unregistered, and the last SuspendObservation to clear
    // a reason registers it.
    if (m_SuspensionReasons == 0) {
        _ResumeObservation();
    }
}

// Depending on a setting read once, either the observation pauses for as long as global clipping
// is on, or a build is requested, both when it is turned on and when it is turned off.
void vDirectScene::SetGlobalClipping(bool on) {
    static const bool s_IsDrawnByHost = vNESettings::IsPresent("GLOBAL_CLIP_FORCE_VOLATILE");
    if (s_IsDrawnByHost) {
        SuspendObservation(eGlobalClipping, on);
    } else {
        m_State |= eBuildRequested;
    }
}
