/*
 * Keeps a culling system's columns in step with its nodes. A node's m_CullingIndex is its slot in
 * every column, so insertion appends to all of them and removal moves the last slot into the gap
 * in all of them. Bounds, state and clipping planes are then written straight into the slot, which
 * requires that the node has been inserted. Spheres are stored in world space, so that culling
 * needs no matrices.
 */
#include <Arbor/KelAnnotationState.h>
#include <Bedrock/KelFatalError.h>
#include <Kiln/vGeometry.h>
#include <Kiln/vNEComputeTask.h>
#include <Kiln/vOcclusionSystem.h>
#include <Kiln/vRenderMatrix.h>

#include <algorithm>

#include "culling/vDirectCS.h"
#include "culling/vDirectCSImpl.h"
#include "scene/vDirectMath.h"
#include "scene/vDirectNode.h"

namespace {

constexpr uint32_t s_NoMatrix = 0xFFFFFFFF;

// By the node's own matrix, into the world.
void TransformByNode(double sphere[4], const vDirectNode& node, bool isFixedSize) {
    // Both 0 and s_NoMatrix leave the sphere as it is.
    if (node.m_WorldMatrix != 0 && node.m_WorldMatrix != s_NoMatrix) {
        TransformSphere(sphere, vRenderMatrix::Get(node.m_WorldMatrix), isFixedSize);
    }
}

template <class T>
void MoveLastTo(uint32_t slot, ONK::vSIMDArray<T>& column) {
    // If the slot is the last one, it is copied onto itself and then dropped. The column mustn't
    // be empty.
    column[slot] = column[column.Size() - 1];
    column.PopBack();
}
template <class T>
void MoveLastTo(uint32_t slot, std::vector<T>& column) {
    column[slot] = column.back();
    column.pop_back();
}

}  // namespace

std::vector<uint16_t>& vDirectCS::GetDrawStamps() {
    // One table for all culling systems, indexed by node id. Growing it can move the entries, so
    // don't hold pointers to them across an insertion.
    static std::vector<uint16_t> s_Stamps;
    return s_Stamps;
}

uint8_t vDirectCS::_ComputeCullFlags(const vDirectNode& node) {
    uint8_t flags = vDirectCullFlags::BuildOnVisible;
    if (node.HasFlag(vDirectNode::eRemoved)) {
        flags |= vDirectCullFlags::NoBuildRequest;
    }
    if (node.HasFlag(vDirectNode::eFixedSize)) {
        flags |= vDirectCullFlags::RadiusInMillimetres;
    }
    const auto* const annotation = node.m_Properties.Get<vDirectAnnotation>();
    if (annotation != nullptr && KelAnnotationState::IsUncut(annotation->m_Value)) {
        flags |= vDirectCullFlags::Uncut;
    }
    return flags;
}

void vDirectCS::InsertNode(vDirectNode* node) {
    if (node == nullptr) {
        return;
    }
    m_HighestNodeId = std::max(m_HighestNodeId, node->m_Id);
    if (m_impl != nullptr && node->m_Id >= m_impl->m_ChainHeads.size()) {
        auto& heads = m_impl->m_ChainHeads;
        // Grows by at least half, so that rising ids don't reallocate each time: with 1000 heads,
        // id 1000 gives max(1001, 1500) = 1500.
        heads.resize(std::max(node->m_Id + size_t{1}, heads.size() * 3 / 2), vDirectCSImpl::kNoChain);
    }
    auto& drawStamps = GetDrawStamps();
    drawStamps.resize(std::max(drawStamps.size(), m_HighestNodeId + size_t{1}));

    // Taken before the columns grow, as the push to m_Node below changes the node count.
    const uint32_t slot = GetNodeCount();
    node->m_CullingSystem = this;
    node->m_CullingIndex = slot;
    double sphere[4];
    std::copy_n(node->m_BoundingSphere, 4, sphere);
    TransformByNode(sphere, *node, node->HasFlag(vDirectNode::eFixedSize));

    m_Columns.m_X.PushBack(sphere[0]);
    m_Columns.m_Y.PushBack(sphere[1]);
    m_Columns.m_Z.PushBack(sphere[2]);
    m_Columns.m_Radius.PushBack(static_cast<float>(sphere[3]));
    m_Columns.m_FilterMask.PushBack(node->m_FilterMask);
    m_Columns.m_Flags.PushBack(_ComputeCullFlags(*node));
    m_Columns.m_Stamp.PushBack(0);
    // The mark in the first entry means that the node has no clipping planes of its own.
    m_Columns.m_ClipSlots.push_back({vDirectCullContext::kNoClipSlot});
    m_Columns.m_BuildQueue.PushBack(nullptr);
    // Stays null until UpdateNodeState copies the node's renderable.
    m_Columns.m_Geometry.push_back(nullptr);
    m_Columns.m_NodeId.PushBack(node->m_Id);
    m_Columns.m_Box.push_back({});
    m_Columns.m_Matrix.push_back(node->m_WorldMatrix);
    m_Columns.m_Node.PushBack(node);  // last: it makes the node count
    m_Columns.m_Changed.Resize(slot + 1);
    m_Columns.m_Changed.Set(slot);
    vOcclusionSystem::SetAABB(m_OcclusionContext, slot, m_Columns.m_Box[slot].data(), node->m_Id);
    m_IsRayTracingDirty = true;
}

void vDirectCS::AddNode(vDirectNode* node, bool hasAuxItems) {
    if (node == nullptr || m_impl == nullptr || !node->m_Renderable) {
        return;
    }
    vGeometry& geometry = *node->m_Renderable;
    _BuildNodeRecords(*node, geometry);
    if (hasAuxItems) {
        for (const vNEComputeTask* const task : geometry.m_ComputeTasks) {
            // The clone belongs to the item. The filter mask is a copy too, and UpdateNodeState
            // refreshes only the one in the column.
            m_impl->m_AuxItems.push_back(
                {std::unique_ptr<vNEComputeTask>(task->Clone()), node->m_Id, node->m_FilterMask});
        }
    }
}

void vDirectCS::RemoveNode(vDirectNode* node) {
    if (node == nullptr) {
        return;
    }
    if (node->m_CullingSystem != this) {
        KelFatalError("AssertionFailed:iNode->GetCullingSystem() == this");
    }
    if (m_impl != nullptr) {
        m_impl->ReleaseNodeRecords(*node);
    }
    const uint32_t slot = node->m_CullingIndex;
    const uint32_t last = GetNodeCount() - 1;
    m_Columns.ForEach([slot](auto& column) { MoveLastTo(slot, column); });
    // If the removed node was last, its slot no longer exists and must not be touched. Otherwise
    // the moved node needs its new index and its box registered under the new slot: of 5 nodes,
    // removing slot 1 turns slot 4 into slot 1.
    if (slot != last) {
        m_Columns.m_Node[slot]->m_CullingIndex = slot;
        vOcclusionSystem::SetAABB(m_OcclusionContext, slot, m_Columns.m_Box[slot].data(),
                                  m_Columns.m_NodeId[slot]);
        m_Columns.m_Changed.Set(slot);
    }
    m_Columns.m_Changed.Resize(last);
    node->m_CullingSystem = nullptr;
    node->m_CullingIndex = vDirectNode::kNoIndex;
    m_IsRayTracingDirty = true;
}

void vDirectCS::UpdateNodeBounds(vDirectNode* node, const double sphere[4], bool updateBox, uint8_t mode) {
    if (node == nullptr) {
        return;
    }
    const uint32_t slot = node->m_CullingIndex;
    const bool isFixedSize = (mode & eRadiusInMillimetres) != 0;
    double world[4];
    std::copy_n(sphere, 4, world);
    // Without this bit the sphere is taken to be in world space already.
    if ((mode & eUseNodeMatrix) != 0) {
        TransformByNode(world, *node, isFixedSize);
    }
    m_Columns.m_X[slot] = world[0];
    m_Columns.m_Y[slot] = world[1];
    m_Columns.m_Z[slot] = world[2];
    m_Columns.m_Radius[slot] = static_cast<float>(world[3]);
    // Changes only the unit of the radius and keeps the other flags. It has to follow the radius,
    // since the kernels choose the size limit by it.
    const uint8_t otherFlags = m_Columns.m_Flags[slot] & ~vDirectCullFlags::RadiusInMillimetres;
    m_Columns.m_Flags[slot] = otherFlags | (isFixedSize ? vDirectCullFlags::RadiusInMillimetres : 0);
    if (updateBox && m_OcclusionContext != nullptr) {
        _UpdateBox(*node);
    }
}

void vDirectCS::UpdateNodeState(vDirectNode* node) {
    if (node == nullptr) {
        return;
    }
    const uint32_t slot = node->m_CullingIndex;
    m_Columns.m_FilterMask[slot] = node->m_FilterMask;
    // Replaces all flags, so the unit of the radius follows the node's eFixedSize again, whatever
    // UpdateNodeBounds was told.
    m_Columns.m_Flags[slot] = _ComputeCullFlags(*node);
    m_Columns.m_Geometry[slot] = node->m_Renderable.Get();
}

void vDirectCS::SetNodeClipPlanes(vDirectNode* node, std::span<const uint32_t> planeIds) {
    if (node == nullptr) {
        return;
    }
    ClipSlots& slots = m_Columns.m_ClipSlots[node->m_CullingIndex];
    // Ids beyond the array's capacity are ignored.
    const size_t count = std::min(planeIds.size(), slots.size());
    for (size_t i = 0; i < count; ++i) {
        const auto nextSlot = static_cast<uint32_t>(m_ClipPlaneSlots.size());
        // An id that is already known keeps its slot, so nodes share planes. If 70 and 90 are the
        // first ids, they get 0 and 1, and a later node with 90 gets 1 again.
        slots[i] = m_ClipPlaneSlots.Insert(planeIds[i], nextSlot).first->m_Value;
    }
    // A full list needs no mark. An empty one gets it in the first entry, which removes the node's
    // planes.
    if (count < slots.size()) {
        slots[count] = vDirectCullContext::kNoClipSlot;
    }
}
