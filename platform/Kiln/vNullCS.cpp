/*
 * Keeps a list of nodes and, for each pass of a push context, pushes the renderables whose filter
 * mask the pass's display list accepts. A node's culling index is its position in the list and its
 * system pointer names the list's owner. Adding, removing and clearing keep both in step, so that
 * a node is taken out without a search.
 */
#include "Kiln/vNullCS.h"

#include "Kiln/vPushContext.h"

namespace {

void Forget(vNode3D& node) {
    node.m_CullingSystem = nullptr;
    node.m_CullingIndex = vNode3D::kNoIndex;
}

}  // namespace

vNullCS::~vNullCS() {
    for (const auto& node : m_Nodes) {
        Forget(*node);
    }
}

void vNullCS::Clear() {
    for (const auto& node : m_Nodes) {
        Forget(*node);
    }
    m_Nodes.clear();
}

void vNullCS::Prepare(vPushContext& context) {
    for (uint32_t pass = 0; pass < context.m_Passes.size(); ++pass) {
        const vDisplayList& list = *context.m_Passes[pass].m_DisplayList;
        context.SetCurrentPass(pass);
        for (const auto& node : m_Nodes) {
            if (node->m_Renderable && list.Accepts(node->m_FilterMask)) {
                node->m_Renderable->Push(context, node.Get());
            }
        }
    }
    context.ClearCurrentPass();
}

void vNullCS::AddNode3D(vNode3D* node) {
    if (node == nullptr) {
        return;
    }
    node->m_CullingSystem = this;
    node->m_CullingIndex = GetNumberOfNodes();
    m_Nodes.emplace_back(node);
}

void vNullCS::RemoveNode3D(vNode3D* node) {
    if (node == nullptr || node->m_CullingSystem != this) {
        return;
    }
    const uint32_t index = node->m_CullingIndex;
    Forget(*node);
    // With nodes A, B, C and A removed, C gets index 0 and moves there. When the node is itself
    // the last one, it must keep the kNoIndex that Forget has just written.
    m_Nodes.back()->m_CullingIndex = index == GetNumberOfNodes() - 1 ? vNode3D::kNoIndex : index;
    std::swap(m_Nodes[index], m_Nodes.back());
    m_Nodes.pop_back();
}

void vNullCS::DisableRT() {
    for (const auto& node : m_Nodes) {
        if (node->m_Renderable) {
            node->m_Renderable->UnPrepareRT();
        }
    }
}
