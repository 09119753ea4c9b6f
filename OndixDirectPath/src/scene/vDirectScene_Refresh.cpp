/*
 * Brings the scene's nodes up to date before drawing: changes become flags and lists first, and
 * geometry is built from these afterwards. RefreshCompilableReps gathers changes of settings,
 * occurrences, decals and materials, hands them to DirtifyNodes and has the world matrices
 * computed. RefreshScene builds what the last cull has seen, drops removed nodes and clears
 * m_IsDirty. The visibility stamp links culling, world records and builds, so it may only move on
 * through NextVisibilityFrame. Two material maps, kept as inverses of each other, lead from a
 * changed material to its nodes.
 */
#include <Arbor/RurSGOccurrenceObserver.h>
#include <Arbor/vDrawInformation.h>
#include <Arbor/vIVertexAssembly.h>
#include <Bedrock/KelFatalError.h>
#include <Kiln/vCommandRecorders.h>
#include <OndixKernel/vProfiler.h>

#include <stdexcept>
#include <utility>

#include "culling/vDirectCS.h"
#include "drawing/vDirectBuild.h"
#include "scene/vDirectNode.h"
#include "scene/vDirectScene.h"
#include "scene/vDirectSceneNotifier.h"
#include "viewdata/vNEViewpointRenderData.h"

namespace {

// Reaches the vertex assemblies through the node's draw infos and passes over slots without one.
// _RefreshNode uses it for geometry that is built again while the refresh is deferred.
void PreserveGeometry(const vDirectNode& node) {
    std::vector<vDrawInformation*> drawInfos;
    node.CollectDrawInfo(drawInfos);
    for (const vDrawInformation* const drawInfo : drawInfos) {
        for (uint32_t i = 0; i < drawInfo->GetNumVertexAssembly(); ++i) {
            if (vIVertexAssembly* const assembly = drawInfo->GetVertexAssembly(i)) {
                assembly->PreserveGeometry();
            }
        }
    }
}

}  // namespace

// Collects the changes as bits, so that several sources cost one flagging pass in DirtifyNodes.
// With an index of 1 or more the post-process update and the host's notifications are left out,
// while settings, decals and materials are still checked.
void vDirectScene::RefreshCompilableReps(const vNEAppearance& appearance, int32_t index) {
    static const auto s_Scope = ONK::Profiler::RegisterName("vDirectScene::RefreshCompilableReps");
    const ONK::Profiler::vProfiler2 scope(s_Scope);
    _StartStatsFrame();
    if (index < 1) {
        m_SGObs->UpdatePostProcess({2, 3, 4, 5, 6, 0});
    }
    uint8_t changes = _FollowSettings(appearance) ? eWorldScale : 0;
    if (index < 1 && m_Notifier) {
        m_SGObs->DispatchNotification(m_Notifier.get());
        // Reads and clears the mark in one step, so that one change leads to one _OnSceneChanged.
        if (std::exchange(m_SGObs->m_HasUnreportedChange, false)) {
            _OnSceneChanged();
        }
    }
    KelDecalTree* const decals = m_SGObs->GetDecalTree();
    bool haveDecalsChanged = false;
    if (decals != nullptr) {
        if (decals->MaterialsDirty()) {
            _DirtifyDecalMaterials();
            decals->ClearDirtyMaterials();
        }
        if (std::exchange(decals->m_HaveTransformsChanged, 0) != 0) {
            changes |= eWorldScale;
        }
        haveDecalsChanged = decals->RefreshTree();
        if (haveDecalsChanged) {
            changes |= eAppearance;
        }
    }
    // Must be tested before DirtifyNodes, which empties m_UpdatedMaterials and takes the outdated
    // host users when eMaterials is set.
    if (!m_UpdatedMaterials.empty() || m_HostMaterialUsers.AreOutdated()) {
        changes |= eMaterials;
        _OnSceneChanged();
    }
    // Without a bit this returns at once and leaves m_IsDirty as it is. A scene that became dirty
    // in another way still gets its transforms below.
    DirtifyNodes(changes);
    if (haveDecalsChanged) {
        _RebuildDecalNodes();
    }
    _UpdateStats();
    if (m_IsDirty) {
        _RefreshTransforms(appearance);
    }
}

// Whether the settings have changed that decide which nodes are shown.
bool vDirectScene::_FollowSettings(const vNEAppearance& appearance) {
    if (appearance.m_Background3DViewMode == m_Background3DViewMode &&
        appearance.m_ShowSpace == m_ShowSpace) {
        return false;
    }
    m_Background3DViewMode = appearance.m_Background3DViewMode;
    m_ShowSpace = appearance.m_ShowSpace;
    for (vDirectNode* const node : m_Nodes) {
        _RefreshNodeVisibility(*node, m_Background3DViewMode, m_ShowSpace);
    }
    // Also true when no node has changed its visibility; the caller then flags the transforms of
    // the whole scene.
    return true;
}

// m_TransformStamp keeps the visibility stamp of the last run. If both are 7, the records computed
// then still carry 7 and would count as done, so all go back to 0xFFFF. Once the visibility stamp
// is 8, the old 7 no longer matches and no reset is needed.
void vDirectScene::_RefreshTransforms(const vNEAppearance& appearance) {
    static const auto s_Scope = ONK::Profiler::RegisterName("vDirectScene : RefreshTransform");
    const ONK::Profiler::vProfiler2 scope(s_Scope);
    // Nothing was drawn since the last refresh, whose matrices would pass for this one's.
    if (std::exchange(m_TransformStamp, m_VisibilityStamp) == m_VisibilityStamp) {
        m_WorldRecords.ResetStamps();
    }
    const RurMatrixPool& matrices = *m_SGObs->GetMatrixPool();
    const auto refresh = [&](vDirectNode& node) {
        node.RefreshTransform(matrices, m_WorldRecords, appearance, m_VisibilityStamp);
    };
    // The list is not emptied here, because RefreshSceneVisibility walks it again for the builds
    // and clears it then.
    if (_RefreshesOnlyModified()) {
        for (vDirectNode* const node : m_RefreshList) {
            refresh(*node);
        }
        return;
    }
    for (uint32_t slot = 0; slot < m_CullingSystem->GetNodeCount(); ++slot) {
        refresh(*m_CullingSystem->GetNode(slot));
    }
}

// eWorldScale, eAppearance and eFullWalk concern the whole scene and set m_RefreshesAll.
// eMaterials alone reaches just the users of the changed materials, which are queued one by one.
// Any bit makes the scene dirty.
void vDirectScene::DirtifyNodes(uint8_t flags) {
    static const auto s_Scope = ONK::Profiler::RegisterName("vDirectScene::DirtifyNodes");
    const ONK::Profiler::vProfiler2 scope(s_Scope);
    if (flags == 0) {
        return;
    }
    if ((flags & (eWorldScale | eAppearance | eFullWalk)) != 0) {
        // For eFullWalk alone this is 0: the nodes keep their flags, and only the walk over all of
        // them is requested.
        const uint32_t nodeFlags = ((flags & eWorldScale) != 0 ? vDirectNode::eTransformPending : 0u) |
                                   ((flags & eAppearance) != 0 ? vDirectNode::eContentDirty : 0u);
        for (vDirectNode* const node : m_Nodes) {
            if (node->m_Renderable) {
                node->SetFlag(nodeFlags, true);
                if ((flags & eAppearance) != 0) {
                    node->ForgetCulledPlanes();  // another view mode may show what they don't cut
                }
            }
        }
        m_RefreshesAll = true;
    }
    // Adds to the earlier value, so that a call without eWorldScale can't cancel a move noted
    // before it.
    m_HaveDecalsMoved = m_HaveDecalsMoved || (flags & eWorldScale) != 0;
    if ((flags & eAppearance) != 0) {
        _DirtifyDecalMaterials();
    }
    if ((flags & eMaterials) != 0) {
        _DirtifyMaterialUsers();
    }
    m_IsDirty = true;
    // Stays behind _DirtifyMaterialUsers, which reads this list.
    m_UpdatedMaterials.clear();
}

// Looks the nodes up by material instead of walking the scene. A material without users is
// skipped, and a node that uses several changed materials is asked once for each.
void vDirectScene::_DirtifyMaterialUsers() {
    for (const uint32_t material : m_UpdatedMaterials) {
        const auto users = m_MaterialUsers.find(material);
        if (users == m_MaterialUsers.end()) {
            continue;
        }
        for (vDirectNode* const node : users->second) {
            if (node->DirtifyIfUsesMaterial(material)) {
                _QueueNode(*node);
            }
        }
    }
    // Such a pointer may belong to a node that has gone in the meantime. It is just a key for the
    // lookup until m_NodeMaterials confirms it, since UnregisterNodeMaterialIds takes nodes out of
    // that map.
    for (vDirectNode* const node : m_HostMaterialUsers.TakeOutdated()) {
        if (m_NodeMaterials.contains(node)) {  // all that aren't removed
            node->SetFlag(vDirectNode::eContentDirty, true);
            _QueueNode(*node);
        }
    }
}

// The order counts: m_Materials learns of m_IsDirty before it is cleared, and removed nodes, old
// decal nodes and pending world records go after the build. Reps queued by this build enter the
// emptied m_WaitingReps and so last until the next call.
void vDirectScene::RefreshScene(const vNEAppearance& appearance, vNEViewpointRenderData& renderData) {
    static const auto s_Scope = ONK::Profiler::RegisterName("vDirectScene::RefreshScene");
    const ONK::Profiler::vProfiler2 scope(s_Scope);
    // They have been drawn. Those that the host has let go of end last.
    const auto drawnReps = std::exchange(m_WaitingReps, {});
    m_Materials.BeginRefresh(m_IsDirty);
    if (_IsRefreshNeeded()) {
        // -1 is below 1, so that a pending build request is honoured even if the scene isn't
        // dirty.
        RefreshSceneVisibility(renderData, -1);
        _RefreshDecalPass(appearance, renderData);
    }
    m_Materials.Refresh(appearance, renderData);
    _CompactNodes();
    m_OldDecalNodes.clear();
    m_WorldRecords.ReleasePending();
    m_IsDirty = false;
    _FollowProfiler(renderData);
}

// The lists of nodes are empty by now: a removal makes the scene dirty.
void vDirectScene::_CompactNodes() {
    for (vDirectNode* const node : std::exchange(m_RemovedNodes, {})) {
        // The last node fills the gap, so no other index shifts. With [A, B, C] and A removed, C
        // moves to slot 0, its m_SceneIndex becomes 0, and [C, B] remains. If the removed node is
        // the last one, it replaces itself and is popped.
        vDirectNode* const swapNode = m_Nodes.back();
        if (swapNode == nullptr) {
            KelFatalError("AssertionFailed:swapNode");
        }
        m_Nodes[node->m_SceneIndex] = swapNode;
        swapNode->m_SceneIndex = node->m_SceneIndex;
        m_Nodes.pop_back();
        _DestroyNode(node);
    }
}

// When it returns early, the hidden list, the refresh list and the build request stay as they are
// and wait for a later call.
void vDirectScene::RefreshSceneVisibility(vNEViewpointRenderData& renderData, int32_t index) {
    static const auto s_Scope = ONK::Profiler::RegisterName("vDirectScene::RefreshSceneVisibility");
    const ONK::Profiler::vProfiler2 scope(s_Scope);
    const bool isBuildRequested = index < 1 && (m_State & eBuildRequested) != 0;
    if ((!m_IsDirty && !isBuildRequested) || m_Nodes.empty()) {
        return;
    }
    // Created at the first build and reused by all later ones; 0 means that there is none yet.
    if (m_BarrierAction == 0) {
        constexpr uint32_t kBarrierFlags = 16;
        vActionRecorder recorder;
        recorder.MemBarrier(kBarrierFlags);
        m_BarrierAction = vCmdGroupManager::CreateActionCommand(recorder);
    }
    vNEAppearance appearance = renderData.m_Appearance;
    appearance.UpdateRenderMatrix();
    vDirectBuildContext context;
    context.m_MeshCache = &m_MeshCache;
    context.m_Materials = &m_Materials;
    context.m_MaterialSubscriber = m_SGObs->GetMaterialSubscriber();
    context.m_MaterialUsers = &m_HostMaterialUsers;
    context.m_BarrierAction = m_BarrierAction;

    // Done before the walks, so that they don't meet nodes hidden since the last refresh. One that
    // is visible again by now keeps its registration.
    for (vDirectNode* const node : std::exchange(m_HiddenList, {})) {
        if (node->m_CullingSystem != nullptr && !node->HasFlag(vDirectNode::eVisible)) {
            node->m_CullingSystem->RemoveNode(node);
        }
    }
    if (_RefreshesOnlyModified()) {
        for (vDirectNode* const node : m_RefreshList) {
            if (node->m_CullingSystem != nullptr && node->HasFlag(vDirectNode::eVisible)) {
                _RefreshNode(*node, context, appearance, renderData);
            }
        }
    } else {
        for (uint32_t slot = 0; slot < m_CullingSystem->GetNodeCount(); ++slot) {
            vDirectNode& node = *m_CullingSystem->GetNode(slot);
            // Without m_RefreshOnlyModified hidden nodes are registered too. They are let through
            // here, and _RefreshNode decides with ComputeVisibility.
            if (node.HasFlag(vDirectNode::eVisible) || !m_RefreshOnlyModified) {
                _RefreshNode(node, context, appearance, renderData);
            }
        }
        // One full walk is enough for a scene that otherwise follows modified nodes; any other
        // scene keeps the mark and walks everything each time.
        m_RefreshesAll = !m_RefreshOnlyModified;
    }
    m_RefreshList.clear();
    m_State &= static_cast<uint16_t>(~eBuildRequested);
}

// Goes from cheap to costly work: matrix, draw order, then geometry. A node that has merely moved
// returns before the build.
void vDirectScene::_RefreshNode(vDirectNode& node, vDirectBuildContext& context,
                                const vNEAppearance& appearance, vNEViewpointRenderData& renderData) {
    // The occurrence of a removed node is gone, so that nothing may be built from it.
    if (!node.m_Renderable || node.HasFlag(vDirectNode::eRemoved)) {
        return;
    }
    if (m_Stats) {
        ++m_Stats->m_FrameEvents.m_NodesRefreshed;
    }
    node.UploadWorldMatrix();
    if (node.HasFlag(vDirectNode::eDrawOrderChanged)) {
        m_CullingSystem->SetNodeDrawOrder(&node, node.m_DrawOrder);
        node.ApplyDrawOrder();
    }
    if (!node.HasFlag(vDirectNode::eContentDirty | vDirectNode::eRebuildRequest)) {
        return;
    }
    // What the last cull didn't see waits until one does. Stamp 0 was never seen, also before the first one.
    const uint16_t stamp = m_CullingSystem->GetVisibilityStamp(node);
    // With m_VisibilityStamp at 9, a node stamped 9 was seen and one stamped 8 was not.
    const bool isSeen = stamp != 0 && stamp >= m_VisibilityStamp;
    if (!isSeen || (!m_RefreshOnlyModified &&
                    !node.ComputeVisibility(appearance.m_Background3DViewMode, appearance.m_ShowSpace))) {
        node.ReleaseGeometry();
        return;
    }
    if (m_Stats) {
        ++m_Stats->m_FrameEvents.m_NodesBuilt;
    }
    // All nodes of a walk share the context, so the arena starts over for each build and nothing
    // in it may be needed beyond that.
    context.m_Arena.Reset();
    // Read before the build, so that it tells of geometry from an earlier one.
    const bool isRebuilt = node.HasFlag(vDirectNode::eBuilt);
    node.BuildGeometry(context, appearance, renderData);
    if (IsRefreshDeferred()) {
        // The host may let go of the rep, or change its mesh once more, before the frame is drawn.
        m_WaitingReps.emplace_back(node.GetRep());
        if (isRebuilt) {
            PreserveGeometry(node);
        }
    }
}

// Stamps in use run from 1 to 0xFFFE, since 0 means never seen to the culling system and 0xFFFF
// never computed to the world records. After 65534 everything is reset and counting restarts at 1.
// Without the reset, a node last seen at 65000 would pass the test against 1 and count as seen.
void vDirectScene::NextVisibilityFrame() {
    constexpr uint16_t neverCurrent = 0xFFFF;
    if (++m_VisibilityStamp == neverCurrent) {
        static const auto s_Scope = ONK::Profiler::RegisterName("Set not visible");
        const ONK::Profiler::vProfiler2 scope(s_Scope);
        m_CullingSystem->ClearVisibilityStamps();
        m_WorldRecords.ResetStamps();
        m_VisibilityStamp = 1;
    }
}

// Acts only when the answer differs from eVisible, so that one change registers or queues the node
// once. A hidden node stays in the culling system until RefreshSceneVisibility works through
// m_HiddenList.
void vDirectScene::_RefreshNodeVisibility(vDirectNode& node, uint32_t background3DViewMode,
                                          uint32_t showSpace) {
    const bool isVisible = node.ComputeVisibility(background3DViewMode, showSpace);
    if (isVisible == node.HasFlag(vDirectNode::eVisible)) {
        return;
    }
    node.SetFlag(vDirectNode::eVisible, isVisible);
    if (!m_RefreshOnlyModified) {
        return;  // the culling system has every node
    }
    if (!isVisible) {
        m_HiddenList.push_back(&node);
        return;
    }
    // Its registration starts with nothing but the instance matrix, which the node has kept.
    node.SetFlag(vDirectNode::eTransformPending | vDirectNode::eContentDirty, true);
    Kel3DBoundingSphere sphere = node.GetRep()->GetBoundingSphere();
    node.FindBoundingSphere(*node.GetRep(), sphere);  // or stays so, if the rep can't be drawn now
    node._RegisterInCullingSystem(*m_CullingSystem, node.m_InstanceMatrix, sphere);
    // Without this, a refresh of the modified nodes alone would pass over the new registration.
    _QueueNode(node);
}

// May be called again whenever the node's materials change: the old links go first. If the ids
// were {3, 5} and are now {5, 8}, the node leaves the users of 3, is entered anew for 5 and joins
// those of 8.
void vDirectScene::RegisterNodeMaterialIds(vDirectNode* node) {
    if (node == nullptr) {
        return;
    }
    auto& ids = m_NodeMaterials[node];
    _ForgetMaterialUser(node, ids);
    ids.clear();
    const auto add = [&](uint32_t id) {
        if (id != 0) {  // no material, which never changes
            ids.insert(id);
            m_MaterialUsers[id].insert(node);
        }
    };
    // An annotation material replaces the node's own material here; the ids of the geometry are
    // added in either case.
    add(node->m_AnnotationMaterialId != 0 ? node->m_AnnotationMaterialId : node->m_MaterialId);
    if (const auto* const geometry = node->m_Properties.Get<vDirectGeometryIds>()) {
        for (const uint32_t id : geometry->m_Ids) {
            add(id);
        }
    }
}

// Throws for a node that isn't registered, which includes a second call for the same node. A
// registered node without materials has an empty entry and is accepted.
void vDirectScene::UnregisterNodeMaterialIds(vDirectNode* node) {
    if (node == nullptr) {
        return;
    }
    const auto found = m_NodeMaterials.find(node);
    if (found == m_NodeMaterials.end()) {
        throw std::out_of_range("key not found");
    }
    // Comes before the erase, which would destroy the ids that it reads.
    _ForgetMaterialUser(node, found->second);
    m_NodeMaterials.erase(found);
}

// Removes a material together with its last user, so that m_MaterialUsers keeps no empty sets. The
// ids themselves are left to the caller.
void vDirectScene::_ForgetMaterialUser(vDirectNode* node, const tsl::robin_set<uint32_t>& ids) {
    for (const uint32_t id : ids) {
        auto& users = m_MaterialUsers[id];
        users.erase(node);
        if (users.empty()) {
            m_MaterialUsers.erase(id);
        }
    }
}
