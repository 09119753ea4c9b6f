#include "culling/vDirectCS.h"

#include <Kiln/vOcclusionSystem.h>

#include <new>

#include "culling/vDirectCSImpl.h"
#include "engine/vNEMemoryManager.h"
#include "scene/vDirectNode.h"

vDirectCS* vDirectCS::Create(vDirectScene* owner, uint32_t index) {
    return new (std::nothrow) vDirectCS(owner, index);
}

vDirectCS::vDirectCS(vDirectScene* owner, uint32_t index)
    : m_Owner(owner), m_Index(index), m_impl(new (std::nothrow) vDirectCSImpl) {
    if (auto* memory = vNEMemoryManager::GetInstance()) {
        memory->RegisterCullingSystem(this);
    }
}

vDirectCS::~vDirectCS() {
    vOcclusionSystem::DeleteContext(m_OcclusionContext);
}

void vDirectCS::Clear() {
    for (uint32_t slot = 0; slot < GetNodeCount(); ++slot) {
        GetNode(slot)->m_CullingSystem = nullptr;
        GetNode(slot)->m_CullingIndex = vDirectNode::kNoIndex;
    }
    m_Columns = {};
}

uint64_t vDirectCS::GetSizeInBytes() {
    return GetNodeCount() * uint64_t{58} + 832;
}

void vDirectCS::EnableOcclusion() {}

void vDirectCS::DisableOcclusion() {}

uint16_t vDirectCS::GetVisibilityStamp(const vDirectNode& node) const {
    return m_Columns.m_Stamp[node.m_CullingIndex];
}

void vDirectCS::ClearVisibilityStamps() {}
