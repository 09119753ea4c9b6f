/*
 * Keeps one dirty bit for each node, at the node's index in the base class, so both must grow,
 * shrink and move together.
 */
#include "drawing/vDirectNullCS.h"

void vDirectNullCS::Clear() {
    vNullCS::Clear();
    m_Dirty.Resize(0);
    m_HasRenderables = false;
}

void vDirectNullCS::AddNode3D(vNode3D* node) {
    vNullCS::AddNode3D(node);
    m_Dirty.Resize(GetNumberOfNodes());
    if (node != nullptr) {
        m_Dirty.Set(GetNumberOfNodes() - 1);
    }
}

void vDirectNullCS::RemoveNode3D(vNode3D* node) {
    if (node == nullptr || node->m_CullingSystem != this) {
        return;
    }
    // The last node takes the place, with its bit.
    const uint32_t last = GetNumberOfNodes() - 1;
    // Must come before the resize, which drops the last bit, and before the base class removes the
    // node. Removing node 1 of 4 copies bit 3 to bit 1.
    m_Dirty.Set(node->m_CullingIndex, m_Dirty.Test(last));
    m_Dirty.Resize(last);
    vNullCS::RemoveNode3D(node);
}
