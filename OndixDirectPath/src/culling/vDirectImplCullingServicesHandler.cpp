/*
 * Gives the host one result per culling slot: the node's rep and the share of the main view that
 * it fills. Fill lends the push context to fillResultArray, which looks up what the culling left
 * there and writes the results in parallel blocks. GetResults hands out the array itself, so a
 * later fill that resizes it can invalidate the pointer.
 */
#include "culling/vDirectImplCullingServicesHandler.h"

#include <Kiln/vPushContext.h>
#include <OndixKernel/vProfiler.h>

#include <algorithm>

#include "culling/vDirectCS.h"
#include "culling/vDirectParallel.h"
#include "scene/vDirectNode.h"
#include "vNESettings.h"

namespace {

constexpr uint32_t kBlockSize = 2048;

// Over how many frames the results of a large scene are spread.
uint32_t GetUpdateFrames() {
    // Read once per process, so a later change of the setting has no effect; values below 1 count
    // as 1.
    static const int s_Frames = std::max(vNESettings::GetInt("RurLDHCullingUpdateFrames", 1), 1);
    return static_cast<uint32_t>(s_Frames);
}

// How much of the main view the node fills.
float ComputeSize(const vDirectCullRecord* record, const uint8_t* occlusion) {
    constexpr uint8_t occluded = 0;
    constexpr uint8_t notTested = 0xFF;
    if (record == nullptr || (record->m_Cameras & 1) == 0) {
        return 0;
    }
    if (occlusion != nullptr &&
        (occlusion[record->m_NodeId] == occluded || occlusion[record->m_NodeId] == notTested)) {
        return 0;
    }
    // Radius 2 at depth 6 gives 2 / 8 = 0.25; at depth 0 the result is 1.
    const float sum = record->m_Radius + record->GetDepths()[0];
    return sum != 0 ? record->m_Radius / sum : 0;
}

}  // namespace

HRESULT vDirectImplCullingServicesHandler::GetResults(CullingResult*& results) {
    results = m_Results.data();
    return S_OK;
}

HRESULT vDirectImplCullingServicesHandler::SetState(uint8_t state) {
    m_State = state;
    return S_OK;
}

void vDirectImplCullingServicesHandler::Fill(const vDirectCS& system, const vPushContext& context,
                                             const uint8_t* occlusion) {
    if (&system != m_System) {
        return;
    }
    m_Context = &context;
    fillResultArray(occlusion);
    m_Context = nullptr;
}

HRESULT vDirectImplCullingServicesHandler::fillResultArray(const uint8_t* occlusion) {
    static const auto s_Scope =
        ONK::Profiler::RegisterName("vDirectImplCullingServicesHandler::fillResultArray");
    const ONK::Profiler::vProfiler2 scope(s_Scope);
    if (m_Context == nullptr || m_System == nullptr) {
        return E_FAIL;
    }
    const vDirectCullOutputs outputs = m_System->FindCullOutputs(*m_Context);
    if (outputs.m_Records == nullptr) {
        return E_FAIL;
    }
    const uint32_t count = m_System->GetNodeCount();
    m_Results.resize(count);
    uint32_t begin = 0;
    uint32_t end = count;
    if (const uint32_t frames = GetUpdateFrames(); frames > 1 && count > kBlockSize) {
        // Rounded up so that the slices cover all slots: 10000 slots over 3 frames give a length
        // of 3334, and the last slice has 3332.
        const uint32_t length = (count - 1) / frames + 1;
        const uint32_t slice = m_Slice < frames ? m_Slice : 0;
        // With more frames than slots the later slices would begin past the end; they are clamped
        // to count and stay empty.
        begin = static_cast<uint32_t>(std::min<uint64_t>(count, uint64_t{slice} * length));
        end = std::min(count - begin, length) + begin;
        m_Slice = slice + 1;
    }
    // Blocks count from 0, hence the added begin. Each slot has a result of its own, so the jobs
    // need no lock.
    vDirectParallelBlocks(end - begin, kBlockSize, [&](uint32_t blockBegin, uint32_t blockEnd) {
        for (uint32_t slot = begin + blockBegin; slot < begin + blockEnd; ++slot) {
            const vDirectNode& node = *m_System->GetNode(slot);
            CullingResult& result = m_Results[slot];
            if (node.GetRep() == nullptr) {
                result.SetRepWeakRef(nullptr);
                continue;
            }
            if (node.m_Id > outputs.m_HighestId) {
                return;  // came after the culling, like those behind it
            }
            result.SetRepWeakRef(node.GetRepWeakRef());
            result.m_Size = ComputeSize(outputs.Find(node.m_Id), occlusion);
        }
    });
    return S_OK;
}
