#include "culling/vDirectCS.h"

#include <algorithm>

#include "engine/vNEMemoryManager.h"
#include "scene/vDirectNode.h"

vDirectCS::vDirectCS() {
    if (auto* memory = vNEMemoryManager::GetInstance()) {
        memory->RegisterCullingSystem(this);
    }
}

void vDirectCS::InsertNode(vDirectNode* node) {
    if (node == nullptr) {
        return;
    }
    node->m_CullingIndex = GetNodeCount();
    m_Nodes.push_back(node);
    auto& stamps = GetDrawStamps();
    stamps.resize(std::max<std::size_t>(stamps.size(), node->m_Id + std::size_t{1}));
}

std::vector<std::uint16_t>& vDirectCS::GetDrawStamps() {
    static std::vector<std::uint16_t> s_Stamps;
    return s_Stamps;
}
