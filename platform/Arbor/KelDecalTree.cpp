/*
 * Keeps decals in the order they were added, each in its own allocation, so the node pointer that
 * Add gives stays good while others come and go, until Remove destroys it.
 */
#include <Arbor/KelDecalTree.h>

#include <utility>

bool KelDecalTree::RefreshTree() {
    return std::exchange(m_HasChanged, false);
}

void KelDecalTree::Visit(Visitor& visitor) const {
    for (const std::unique_ptr<Node>& node : m_Nodes) {
        visitor.Visit(node.get());
    }
}

KelDecalTree::Node* KelDecalTree::Add(const KelDecalItem& item) {
    m_HasChanged = true;
    return m_Nodes.emplace_back(std::make_unique<Node>(item)).get();
}

void KelDecalTree::Remove(const Node* node) {
    if (std::erase_if(m_Nodes, [node](const auto& entry) { return entry.get() == node; }) != 0) {
        m_HasChanged = true;
    }
}
