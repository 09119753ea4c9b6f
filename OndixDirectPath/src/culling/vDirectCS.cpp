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
    stamps.resize(std::max<size_t>(stamps.size(), node->m_Id + size_t{1}));
}

std::vector<uint16_t>& vDirectCS::GetDrawStamps() {
    static std::vector<uint16_t> s_Stamps;
    return s_Stamps;
}
