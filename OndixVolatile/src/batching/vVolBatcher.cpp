#include "batching/vVolBatcher.h"

#include <Kiln/vPushContext.h>
#include <Kiln/vSortKey.h>
#include <Kiln/vStaticStreams.h>

#include <new>

#include "views/vNEViewpointRenderData.h"

namespace {
vVolBatcher* s_Instance = nullptr;
}

uint32_t vVolVertexLayout::GetStreamCount(uint32_t layout) {
    constexpr std::array<uint32_t, Count> kCounts = {1, 1, 1, 1, 3, 5, 4};
    return layout < Count ? kCounts[layout] : 0;
}

ONK::vUInt128 vVolSortState::MakeKey(uint16_t scissorKey, uint32_t decalKey, uint8_t sortOrder,
                                     const vMaterial* material, uint32_t matrix, float depth,
                                     uint16_t drawLayer, uint32_t branchId) const {
    return vSortKey::Generate(scissorKey, decalKey, sortOrder, material, matrix, depth, GetWord(), m_Layer, 0,
                              false, m_IsHighlight, drawLayer, branchId ? branchId : m_BranchId);
}

bool vVolUsesPickIds(const vPushContext& context) {
    return context.m_RenderData && context.m_RenderData->m_GPUPickingActive;
}

void vVolPushPacket(vPushContext& context, const ONK::vUInt128& key, vPacket& packet) {
    if (vVolUsesPickIds(context)) {
        PushConstants(packet, static_cast<uint32_t>(-1));
    }
    const auto semantics = vSemanticContext::CreateFromPushContext(&context);
    vPushContext::PushPacket(context, key, packet, *semantics);
}

vVolVertexBatch::vVolVertexBatch(uint32_t layout, uint32_t capacity)
    : m_Layout(layout), m_Capacity(capacity) {}

vVolVertexBatch::~vVolVertexBatch() = default;

void* vVolVertexBatch::Lock(uint32_t, uint32_t) {
    return nullptr;
}

void vVolVertexBatch::Unlock(uint32_t) {}

vVolIndexBatch::vVolIndexBatch(vIndexFormat::Type format, uint32_t capacity)
    : m_Format(format), m_Capacity(capacity) {}

vVolIndexBatch::~vVolIndexBatch() = default;

void* vVolIndexBatch::Lock(uint32_t) {
    return nullptr;
}

void vVolIndexBatch::Unlock() {}

int32_t vVolBatcher::CreateInstance() {
    if (!s_Instance) {
        s_Instance = new (std::nothrow) vVolBatcher;
    }
    return s_Instance ? 0 : 1;
}

void vVolBatcher::DestroyInstance() {
    delete s_Instance;
    s_Instance = nullptr;
}

vVolBatcher* vVolBatcher::GetInstance() {
    return s_Instance;
}

int32_t vVolBatcher::Clean() {
    return s_Instance ? 0 : 1;
}

vVolVertexBatch* vVolBatcher::GetVertexBatch(uint32_t, const vVolBatchKey&) {
    return nullptr;
}

vVolIndexBatch* vVolBatcher::GetIndexBatch(vIndexFormat::Type, uint32_t, uint32_t, const vVolVertexBatch&,
                                           const vVolBatchKey&) {
    return nullptr;
}

vVolVertexBatch* vVolBatcher::AllocateVertexBatch(uint32_t, uint32_t, uint32_t&) {
    return nullptr;
}

void vVolBatcher::Generate(vPushContext*) {}

void vVolBatcher::NotifyNewGPUFrame() {}
