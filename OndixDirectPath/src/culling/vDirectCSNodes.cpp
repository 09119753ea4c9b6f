/*
 * Keeps a culling system's nodes in dense columns, with each node storing its own slot. InsertNode
 * appends, and RemoveNode fills the gap with the last node, so a slot can change while the node's
 * id stays. The other node updates have empty bodies.
 */
#include <algorithm>

#include "culling/vDirectCS.h"
#include "scene/vDirectNode.h"

std::vector<uint16_t>& vDirectCS::GetDrawStamps() {
    static std::vector<uint16_t> s_Stamps;
    return s_Stamps;
}

void vDirectCS::InsertNode(vDirectNode* node) {
    if (node == nullptr) {
        return;
    }
    node->m_CullingSystem = this;
    node->m_CullingIndex = GetNodeCount();
    m_HighestNodeId = std::max(m_HighestNodeId, node->m_Id);
    m_Columns.m_Node.PushBack(node);
    m_Columns.m_Stamp.PushBack(0);
    auto& stamps = GetDrawStamps();
    stamps.resize(std::max<size_t>(stamps.size(), m_HighestNodeId + size_t{1}));
}

void vDirectCS::RemoveNode(vDirectNode* node) {
    if (node == nullptr) {
        return;
    }
    const uint32_t slot = node->m_CullingIndex;
    const uint32_t last = GetNodeCount() - 1;
    m_Columns.m_Node[slot] = m_Columns.m_Node[last];
    m_Columns.m_Stamp[slot] = m_Columns.m_Stamp[last];
    // Has to come before the index is reset below: if the node is itself the last one, this line
    // writes its old slot back into it.
    m_Columns.m_Node[slot]->m_CullingIndex = slot;
    m_Columns.m_Node.PopBack();
    m_Columns.m_Stamp.PopBack();
    node->m_CullingSystem = nullptr;
    node->m_CullingIndex = vDirectNode::kNoIndex;
}

void vDirectCS::AddNode(vDirectNode* /*node*/, bool /*hasAuxItems*/) {}

void vDirectCS::UpdateNodeBounds(vDirectNode* /*node*/, const double* /*sphere*/, bool /*updateBox*/,
                                 uint8_t /*mode*/) {}

void vDirectCS::UpdateNodeState(vDirectNode* /*node*/) {}

void vDirectCS::SetNodeClipPlanes(vDirectNode* /*node*/, std::span<const uint32_t> /*planeIds*/) {}
