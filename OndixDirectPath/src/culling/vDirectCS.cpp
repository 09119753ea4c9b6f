/*
 * Sets up, empties and tears down a culling system, and switches its occlusion culling. A node's
 * m_CullingIndex is its slot in all columns, and the same slot names its box in the occlusion
 * context. EnableOcclusion creates that context and hands it the boxes of the nodes registered so
 * far; _UpdateBox then passes on single boxes and relies on the context being there.
 */
#include "culling/vDirectCS.h"

#include <Kiln/vOcclusionSystem.h>
#include <OndixMath/vTConstants.h>

#include <algorithm>
#include <cmath>
#include <new>

#include "culling/vDirectCSImpl.h"
#include "engine/vNEMemoryManager.h"
#include "scene/vDirectNode.h"

namespace {

// They keep their memory.
template <class T>
void Empty(ONK::vSIMDArray<T>& column) {
    column.Clear();
}
template <class T>
void Empty(std::vector<T>& column) {
    column.clear();
}

}  // namespace

vDirectCS* vDirectCS::Create(vDirectScene* owner, uint32_t index) {
    return new (std::nothrow) vDirectCS(owner, index);
}

vDirectCS::vDirectCS(vDirectScene* owner, uint32_t index)
    : m_Owner(owner), m_Index(index), m_impl(new (std::nothrow) vDirectCSImpl) {
    if (auto* memory = vNEMemoryManager::GetInstance()) {
        memory->RegisterCullingSystem(this);
    }
    m_Packets.reserve(1024);
    m_PrepareRecords.reserve(1024);
}

vDirectCS::~vDirectCS() {
    vOcclusionSystem::DeleteContext(m_OcclusionContext);
}

void vDirectCS::Clear() {
    // The nodes are reached through the columns, so those are emptied only after each node has
    // given back its records and forgotten its slot.
    for (uint32_t slot = 0; slot < GetNodeCount(); ++slot) {
        vDirectNode& node = *GetNode(slot);
        // Null when the constructor's nothrow allocation failed; no node has records then.
        if (m_impl != nullptr) {
            m_impl->ReleaseNodeRecords(node);
        }
        node.m_CullingSystem = nullptr;
        node.m_CullingIndex = vDirectNode::kNoIndex;
    }
    m_Columns.ForEach([](auto& column) { Empty(column); });
    // ForEach leaves out m_Changed, which would otherwise keep bits for slots that are gone.
    m_Columns.m_Changed.Resize(0);
    m_JobCounts.clear();
    m_NodeClipPlanes.clear();
    m_Packets.clear();
    m_PrepareRecords.clear();
    m_RTPrepareRecords.clear();
    m_PreparedRecords.clear();
    m_IsRayTracingDirty = true;
}

uint64_t vDirectCS::GetSizeInBytes() {
    // The 64-bit factor keeps the product from wrapping at 32 bits; 1000 nodes give 58832.
    return GetNodeCount() * uint64_t{58} + 832;
}

void vDirectCS::EnableOcclusion() {
    if (m_OcclusionContext != nullptr || m_Index != 0) {
        return;
    }
    m_OcclusionContext = vOcclusionSystem::CreateContext();
    // A new context holds no boxes yet. It must be created before this loop, since _UpdateBox
    // writes into it.
    for (uint32_t slot = 0; slot < GetNodeCount(); ++slot) {
        _UpdateBox(*GetNode(slot));
    }
    m_Columns.m_Changed.SetAll();
}

void vDirectCS::DisableOcclusion() {
    if (m_OcclusionContext != nullptr) {
        vOcclusionSystem::DeleteContext(m_OcclusionContext);
        m_OcclusionContext = nullptr;
    }
}

void vDirectCS::_UpdateBox(const vDirectNode& node) {
    ONK::vBoxVolume volume;
    node.GetOSBB(volume);
    const ONK::vTVec3<float>& center = volume.GetCenter();
    const ONK::vTVec3<float>& halfSize = volume.GetHalfSize();
    // The occlusion system can't test a box without extent.
    const auto inflate = [](float size) {
        constexpr float tolerance = ONK::vTConstants<float>::kZeroTolerance;
        return std::abs(size) <= tolerance ? size + tolerance : size;
    };
    const uint32_t slot = node.m_CullingIndex;
    Box& box = m_Columns.m_Box[slot];
    box = {center.x, center.y, center.z, 0, inflate(halfSize.x), inflate(halfSize.y), inflate(halfSize.z), 0};
    vOcclusionSystem::SetAABB(m_OcclusionContext, slot, box.data(), node.m_Id);
}

uint16_t vDirectCS::GetVisibilityStamp(const vDirectNode& node) const {
    return m_Columns.m_Stamp[node.m_CullingIndex];
}

void vDirectCS::ClearVisibilityStamps() {
    // Stamp 0 means never seen. Only the slots of registered nodes are reset, and the job counts
    // keep their length.
    std::fill_n(m_Columns.m_Stamp.Data(), GetNodeCount(), uint16_t{0});
    std::fill_n(m_Columns.m_BuildQueue.Data(), GetNodeCount(), nullptr);
    std::ranges::fill(m_JobCounts, 0);
}
