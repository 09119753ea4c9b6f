/*
 * Turns the host's index arrays into index streams, primitives and draw packets. Generate makes
 * sure that there is a vertex stream, finds a slot for the caller's id and hands the slot's
 * primitives for the current texture sets to one of three generators, chosen by topology. Each
 * generator describes with a callback how its indices are written; _BuildIndices chooses the index
 * width and runs the callback, and _AddPrimitive stores the result. Lines and triangles then go
 * through vVolPushPacket, while points enter the display list directly.
 */
#include <Anvil/vCapabilitiesManager.h>
#include <Kiln/vPrimitive.h>
#include <Kiln/vPushContext.h>
#include <Kiln/vStaticStreams.h>
#include <OndixBase/vVolPacketGenerator.h>

#include <cstring>

#include "batching/vVolBatcher.h"
#include "render/vVolTriangulate.h"

namespace {

// Without a capabilities instance short indices count as allowed.
bool AreShortIndicesAllowed() {
    const vCapabilitiesManager* const capabilities = vCapabilitiesManager::GetInstance();
    return !capabilities || capabilities->IsFeatureSupported(vCapabilitiesManager::eShortIndices);
}

// Null when the stream can't be created or locked, so callers have to check before they draw.
template <class Index>
ONK::vRefPtr<vIndexStream> BuildStream(const Index* indices, uint32_t count) {
    const ONK::vRefPtr<vIndexStream> stream = new vDisposableIndexStream;
    const auto format = sizeof(Index) == sizeof(uint16_t) ? vIndexFormat::UInt16 : vIndexFormat::UInt32;
    void* const target = stream->Create(count, format) ? stream->Lock(0, count) : nullptr;
    if (!target) {
        return nullptr;
    }
    std::memcpy(target, indices, count * sizeof(Index));
    stream->Unlock();
    return stream;
}

// With a count of 0 the lengths aren't read and may be null.
size_t CountTriangleIndices(const uint32_t* lengths, uint32_t count) {
    size_t indexCount = 0;
    for (uint32_t i = 0; i < count; ++i) {
        indexCount += vVolGetTriangleIndexCount(lengths[i]);
    }
    return indexCount;
}

}  // namespace

// The callback gets a value whose type is the width of the host's indices, and a target with room
// for maxCount of them. It writes without a bounds check, so maxCount must be an upper limit, and
// it returns the end of what it wrote. Only that part gets into the stream; null when it is empty.
template <class Append>
ONK::vRefPtr<vIndexStream> vVolPacketGenerator::_BuildIndices(size_t maxCount, bool mayWiden,
                                                              Append append) const {
    const auto build = [&]<class Source, class Target>(Source source, Target) -> ONK::vRefPtr<vIndexStream> {
        std::vector<Target> indices(maxCount);
        const Target* const end = append(source, indices.data());
        const auto count = static_cast<uint32_t>(end - indices.data());
        return count != 0 ? BuildStream(indices.data(), count) : nullptr;
    };
    // Any index size other than four bytes is read as 16 bits.
    if (m_IndexSize == sizeof(uint32_t)) {
        return build(uint32_t{}, uint32_t{});
    }
    // Widening changes only the target type: the callback still reads 16-bit values and writes
    // each into a 32-bit element.
    return mayWiden && !AreShortIndicesAllowed() ? build(uint16_t{}, uint32_t{})
                                                 : build(uint16_t{}, uint16_t{});
}

// The primitive belongs to kept, so the reference lasts until Generate clears that entry for the
// same slot and texture sets.
const vPrimitive& vVolPacketGenerator::_AddPrimitive(Primitives& kept, vVertexStream* vertices,
                                                     vIndexStream* indices,
                                                     vGeometryTopology::Type topology) const {
    auto& primitive = kept.emplace_back(
        std::make_unique<vPrimitive>(vertices, indices, 0, indices->GetIndexCount(), topology));
    primitive->m_InstanceCount = m_InstanceCount;
    primitive->m_DrawCount = m_DrawCount;
    primitive->m_IndirectBuffer = m_IndirectBuffer;
    primitive->Prepare(true);
    return *primitive;
}

// An id of 0 or one beyond the slots asks for a new slot, and the caller gets its number back in
// id. Without a context or vertices id becomes 0xFFFFFFFF. True means that the slot is up to date,
// even if there was nothing to draw.
bool vVolPacketGenerator::Generate(vPushContext* context, uint32_t& id) {
    // Only when SetVertexBuffer has left no stream do the plain arrays serve.
    if (context && !m_VertexStream) {
        m_VertexStream = _BuildArrayStream();
    }
    if (!context || !m_VertexStream) {
        id = 0xFFFFFFFF;
        return false;
    }
    // Returns before a slot is touched, so id keeps the caller's value.
    if (m_Topology == vVolTopology::None) {
        return false;
    }
    // The slot may be listed as free; taking it off that list keeps it from being handed out a
    // second time.
    if (id != 0 && id < m_PrimitiveSlots.size()) {
        m_FreePrimitiveSlots.erase(id);
    } else {
        id = _GetFreeIndexPrimitive();
    }
    m_PrimitiveSlots[id].m_IsFree = false;
    // Also known when it stays empty: else each frame would build it again.
    Primitives& kept = m_PrimitiveSlots[id].m_Primitives[m_TextureSets];
    // Drops only the primitives for these texture sets; those that the slot holds for other sets
    // stay.
    kept.clear();
    switch (m_Topology) {
        case vVolTopology::Points:
            _GeneratePointPackets(*context, kept, m_VertexStream.Get());
            break;
        case vVolTopology::Lines:
            _GenerateLinePackets(*context, kept, m_VertexStream.Get());
            break;
        default:
            _GenerateTrianglePackets(*context, kept, m_VertexStream.Get());
    }
    return true;
}

// Draws m_List alone; strips and fans play no part for points.
void vVolPacketGenerator::_GeneratePointPackets(vPushContext& context, Primitives& kept,
                                                vVertexStream* vertices) {
    if (!m_List || m_IndexCount == 0) {
        return;
    }
    const vVolIndexRule rule{m_Divides};
    const auto indices = _BuildIndices(m_IndexCount, false, [&]<class Source>(Source, auto* target) {
        return vVolCopyIndices(static_cast<const Source*>(m_List), m_IndexCount, rule, target);
    });
    if (!indices) {
        return;
    }
    const vPrimitive& primitive = _AddPrimitive(kept, vertices, indices.Get(), vGeometryTopology::Points);
    vDisplayList* const list = context.GetCurrentList();
    // The sort key refers to the packet by its position, so it must come right after the adding:
    // with 7 packets in the list the new one is number 6.
    if (list && list->AddPacket(_MakePacket(primitive))) {
        // Points come after everything else.
        list->AddSortKey({{~uint64_t{0}, m_ScissorKey}, list->GetPacketCount() - 1, 1},
                         context.GetCurrentPass(), context.m_RenderBatch);
    }
    vVolBatcher::GetInstance()->m_Sort.Advance();
}

// Makes up to three primitives and packets, one for each array that is set. Each array is read as
// a single run of m_IndexCount indices.
void vVolPacketGenerator::_GenerateLinePackets(vPushContext& context, Primitives& kept,
                                               vVertexStream* vertices) {
    const ONK::vUInt128 key = _MakeKey(context);
    const vVolIndexRule rule{m_Divides};
    const auto add = [&](const void* source, bool isClosed, vGeometryTopology::Type topology) {
        if (!source || m_IndexCount == 0) {
            return;
        }
        // isClosed adds 0 or 1 to the room, for the index that closes a loop.
        const auto indices =
            _BuildIndices(size_t{m_IndexCount} + isClosed, true, [&]<class Source>(Source, auto* target) {
                const auto* const values = static_cast<const Source*>(source);
                auto* const end = vVolCopyIndices(values, m_IndexCount, rule, target);
                // Copies the first index once more when closed, otherwise none. If the rule leaves
                // the values alone, 5, 6, 7 becomes 5, 6, 7, 5, which a line strip draws as three
                // segments.
                return vVolCopyIndices(values, isClosed, rule, end);
            });
        if (indices) {
            vPacket packet = _MakePacket(_AddPrimitive(kept, vertices, indices.Get(), topology));
            vVolPushPacket(context, key, packet);
        }
    };
    add(m_List, false, vGeometryTopology::LineList);
    add(m_Strips, false, vGeometryTopology::LineStrip);
    add(m_Fans, true, vGeometryTopology::LineStrip);
}

// Merges list, strips and fans, in this order, into one triangle list, so that a single packet
// draws them all.
void vVolPacketGenerator::_GenerateTrianglePackets(vPushContext& context, Primitives& kept,
                                                   vVertexStream* vertices) {
    const ONK::vUInt128 key = _MakeKey(context);
    const vVolIndexRule rule{m_Divides};
    // A missing array gets the count 0, so that neither the counting nor the callback reads
    // through a null pointer.
    const uint32_t listCount = m_List ? m_IndexCount : 0;
    const uint32_t stripCount = m_Strips && m_StripLengths ? m_StripCount : 0;
    const uint32_t fanCount = m_Fans && m_FanLengths ? m_FanCount : 0;
    const size_t maxCount = listCount + CountTriangleIndices(m_StripLengths, stripCount) +
                            CountTriangleIndices(m_FanLengths, fanCount);
    const auto indices = _BuildIndices(maxCount, true, [&]<class Source>(Source, auto* target) {
        target = vVolCopyIndices(static_cast<const Source*>(m_List), listCount, rule, target);
        const auto* source = static_cast<const Source*>(m_Strips);
        // The strips lie one behind the other. The step adds the length of the strip just done
        // before i moves on: with lengths 4 and 3 the second strip starts at element 4.
        for (uint32_t i = 0; i < stripCount; source += m_StripLengths[i++]) {
            target = vVolTriangulateStrip(source, m_StripLengths[i], rule, target, true);
        }
        source = static_cast<const Source*>(m_Fans);
        for (uint32_t i = 0; i < fanCount; source += m_FanLengths[i++]) {
            target = vVolTriangulateFan(source, m_FanLengths[i], rule, target);
        }
        return target;
    });
    if (indices) {
        vPacket packet =
            _MakePacket(_AddPrimitive(kept, vertices, indices.Get(), vGeometryTopology::TriangleList));
        vVolPushPacket(context, key, packet);
    }
}
