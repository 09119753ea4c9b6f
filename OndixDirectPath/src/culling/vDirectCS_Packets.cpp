/*
 * Takes the primitives, records and packets that were queued while the display lists were filled
 * and brings them to the point where they can be pushed. Primitives are prepared first, then their
 * results go into the records, and only then are sort keys made, because a key contains the mesh
 * key. Pushing runs on one thread and collects batches of shader values, which are evaluated in
 * parallel afterwards. The parallel stages divide the queued vectors by index.
 */
#include <Kiln/vPrimitive.h>
#include <Kiln/vPushContext.h>
#include <Kiln/vSortKey.h>
#include <OndixKernel/vProfiler.h>

#include <algorithm>
#include <cstring>

#include "culling/vDirectCS.h"
#include "culling/vDirectCSImpl.h"
#include "culling/vDirectParallel.h"
#include "scene/vDirectScene.h"

namespace {

using vNameId = ONK::Profiler::vNameId;
using Batch = vSemanticHelper::AutoValuesBatched;

// A null block means the view has no buffer, and none of the callbacks run. Each callback is told
// how many bytes remain behind its offset: with a size of 64, offset 48 leaves 16. An offset
// beyond the size gives 0, as the subtraction never goes below zero.
void Evaluate(vSemanticContext& context, const Batch& batch, uint8_t* block) {
    if (block == nullptr) {
        return;
    }
    for (const Batch::Entry& entry : batch.m_Entries) {
        context.m_OutputCapacity = batch.m_Size - std::min(entry.m_Offset, batch.m_Size);
        entry.m_Callback(context, block + entry.m_Offset);
    }
}

// Writes one batch for up to two views. Values that depend on the camera are evaluated once per
// eye, all others once and then copied.
void Execute(vSemanticContext& context, const Batch& batch) {
    context.SelectBatch(batch.m_BatchIndex);
    uint8_t* blocks[2] = {};
    // A slot beyond the buffers leaves both blocks null, so nothing is evaluated or copied.
    if (batch.m_BufferSlot < context.m_Buffers.size()) {
        for (int view = 0; view < 2; ++view) {
            uint8_t* const buffer = context.m_Buffers[batch.m_BufferSlot].m_Views[view];
            // The index is widened before multiplying, so that the byte offset is computed in
            // size_t rather than in a narrower type.
            blocks[view] =
                buffer != nullptr ? buffer + size_t{batch.m_BlockIndex} * Batch::kBlockSize : nullptr;
        }
    }
    if (context.m_TwoViews != 0 && batch.m_PerCamera && context.m_SingleView == 0) {
        vCamera* const camera = context.m_Camera;
        context.m_Camera = context.GetLeftCamera();
        Evaluate(context, batch, blocks[0]);
        context.m_Camera = context.GetRightCamera();
        Evaluate(context, batch, blocks[1]);
        // The same context serves the next batches of the block, which expect the camera they
        // started with.
        context.m_Camera = camera;
        return;
    }
    Evaluate(context, batch, blocks[0]);
    // Only the bytes of the batch are copied, not the whole block. Without a left block nothing
    // has been evaluated, so there is nothing to copy.
    if (context.m_TwoViews != 0 && blocks[0] != nullptr && blocks[1] != nullptr) {
        std::memcpy(blocks[1], blocks[0], batch.m_Size);
    }
}

}  // namespace

// Begin may run on several threads because _QueuePreparation lets each primitive into
// m_PrepareRecords only once. End follows on this thread, in queue order.
void vDirectCS::_PreparePrimitives() {
    static const vNameId s_Scope = ONK::Profiler::RegisterName("// Prepare  !");
    const ONK::Profiler::vProfiler2 scope(s_Scope);

    vDirectParallelBlocks(
        static_cast<uint32_t>(m_PrepareRecords.size()), 16, [this](uint32_t begin, uint32_t end) {
            static const vNameId s_BlockScope = ONK::Profiler::RegisterName("PreparePrimitiveMT");
            const ONK::Profiler::vProfiler2 blockScope(s_BlockScope);
            for (uint32_t i = begin; i < end; ++i) {
                vDirectPrepareRecord& record = m_PrepareRecords[i];
                record.m_Primitive->BeginPrepareUnchecked(record.m_Desc, record.m_Recorder, record.m_Mesh);
            }
        });
    for (vDirectPrepareRecord& record : m_PrepareRecords) {
        record.m_Primitive->EndPrepareUnchecked(record.m_Desc, record.m_Recorder, record.m_Mesh);
    }
    // Has to wait for the loop above, since it copies the mesh, draw command and mesh key out of
    // the primitives. It also covers records whose primitive needed no preparation.
    vDirectParallelBlocks(static_cast<uint32_t>(m_PreparedRecords.size()), 32,
                          [this](uint32_t begin, uint32_t end) { _CompleteRecordsMT(begin, end); });
    // Pending packets read their records here, so those must be complete.
    vDirectParallelBlocks(static_cast<uint32_t>(m_Packets.size()), 128,
                          [this](uint32_t begin, uint32_t end) { _GenerateSortKeysMT(begin, end); });

    vDirectParallelBlocks(
        static_cast<uint32_t>(m_RTPrepareRecords.size()), 32, [this](uint32_t begin, uint32_t end) {
            static const vNameId s_BlockScope = ONK::Profiler::RegisterName("PreparePrimitiveRTMT");
            const ONK::Profiler::vProfiler2 blockScope(s_BlockScope);
            for (uint32_t i = begin; i < end; ++i) {
                vDirectRTPrepareRecord& record = m_RTPrepareRecords[i];
                if (!record.m_Primitive->BeginPrepareRT(record.m_Desc)) {
                    // Null marks the failure for the loop below, which then neither ends this
                    // preparation nor reports a structure.
                    record.m_Primitive = nullptr;
                }
            }
        });
    for (const vDirectRTPrepareRecord& record : m_RTPrepareRecords) {
        if (record.m_Primitive != nullptr) {
            m_NewStructures.push_back(record.m_Primitive->EndPrepareRT(record.m_Desc));
        }
    }
    // Reads the structure of each queued primitive, so it comes after the last EndPrepareRT.
    _CompleteStructures();
}

// Several records may share a primitive, which is only read here. The records themselves are
// distinct: queuing moves a record out of eToPrepare, so it isn't queued twice.
void vDirectCS::_CompleteRecordsMT(uint32_t begin, uint32_t end) {
    static const vNameId s_Scope = ONK::Profiler::RegisterName("vDirectCS::_CompleteRecordsMT");
    const ONK::Profiler::vProfiler2 scope(s_Scope);
    for (uint32_t i = begin; i < end; ++i) {
        vDirectPrimitiveRecord& record = m_impl->m_Records[m_PreparedRecords[i]];
        record.m_Preparation = vDirectPrimitiveRecord::eReady;
        record.m_Mesh = record.m_Primitive->m_Mesh;
        record.m_DrawCommand = record.m_Primitive->m_DrawCommand;
        record.m_MeshKey = record.m_Primitive->m_MeshKey;
    }
}

// Completes the packets and makes their keys. A pending packet was copied by MakePacket before its
// record was ready, so its mesh, draw command and mesh key are fetched again; the other packets
// already carry them.
void vDirectCS::_GenerateSortKeysMT(uint32_t begin, uint32_t end) {
    static const vNameId s_Scope = ONK::Profiler::RegisterName("vDirectCS::_GenerateSortKeysMT");
    const ONK::Profiler::vProfiler2 scope(s_Scope);
    const bool isDrawOrderActivated = m_Owner->IsDrawOrderActivated();
    for (uint32_t i = begin; i < end; ++i) {
        vDirectPacketRecord& item = m_Packets[i];
        vPacket& packet = item.m_Packet;
        if (item.m_IsPending) {
            const vDirectPrimitiveRecord& record = m_impl->m_Records[item.m_Record];
            packet.m_Mesh = record.m_Mesh;
            packet.m_DrawCommand = record.m_DrawCommand;
            packet.m_MeshKey = record.m_MeshKey;
        }
        if (isDrawOrderActivated) {
            vSortKey::GenerateUnifiedVolDirect(
                item.m_Key, 0, packet.m_GeometryIndex, item.m_SortOrder, packet.m_Material, packet.m_Matrix,
                item.m_Depth, 0, item.m_Priority, packet.m_MeshKey, true, false, packet.m_GeometryIndexHigh,
                packet.m_OrderKey, true, item.m_Place);
        } else {
            vSortKey::GenerateDirect(item.m_Key, packet.m_GeometryIndex, item.m_SortOrder, packet.m_Material,
                                     packet.m_Matrix, item.m_Depth, packet.m_OrderKey, item.m_Priority,
                                     packet.m_MeshKey, packet.m_GeometryIndexHigh, item.m_Place);
        }
    }
}

// Packets are pushed one by one in the order they were queued, because each sets the current pass
// of the shared context first. The values they need are gathered as batches and written after the
// last push.
void vDirectCS::_PushPackets(vPushContext& context) {
    static const vNameId s_Scope = ONK::Profiler::RegisterName("PushPacket");
    static const vNameId s_SemanticScope = ONK::Profiler::RegisterName("Execute Semantics");
    const ONK::Profiler::vProfiler2 scope(s_Scope);
    if (m_Packets.empty()) {
        return;
    }
    const ONK::vRefPtr<vSemanticContext> semantics = vSemanticContext::CreateFromPushContext(&context);
    vSemanticHelper::BatchArray batches(context.GetFrameAllocator());
    // Makes room for one batch per packet at once, so the array needn't grow in steps while
    // pushing.
    batches.reserve(m_Packets.size());
    for (const vDirectPacketRecord& item : m_Packets) {
        context.SetCurrentPass(item.m_Entry->m_PassIndex);
        vPushContext::PushPacket(context, item.m_Key, item.m_Packet, *semantics, &batches);
    }
    if (!batches.empty()) {
        const ONK::Profiler::vProfiler2 semanticScope(s_SemanticScope);
        context.m_FrameFlags |= 1;
        // The blocks point into the batches and refer to local variables, so the array must not
        // change any more and the call has to last until every block is done.
        vDirectParallelBlocks(static_cast<uint32_t>(batches.size()), 128,
                              [&semantics, &batches](uint32_t begin, uint32_t end) {
                                  _ExecuteSemanticsMT(*semantics, {&batches[begin], end - begin});
                              });
    }
}

void vDirectCS::_ExecuteSemanticsMT(const vSemanticContext& semantics, std::span<const Batch> batches) {
    static const vNameId s_Scope = ONK::Profiler::RegisterName("Execute Semantics MT");
    const ONK::Profiler::vProfiler2 scope(s_Scope);
    // Execute changes the selected batch, the camera and the output capacity, so threads can't
    // share one context. One copy per block is enough, as its batches run one after another.
    vSemanticContext context(semantics);
    for (const Batch& batch : batches) {
        Execute(context, batch);
    }
}
