/*
 * Turns geometry into packets and sort keys of the current display list. The setters only note the
 * caller's arrays, while finished primitives and vertex streams live in numbered slots, where
 * number 0 stands for none. Update looks up a slot's primitives for the current m_TextureSets,
 * makes a packet of each and adds one sort key that covers them all. GetPrimitive and
 * CreateCommands serve draws whose streams the caller already has. Everything hangs on a single
 * instance, without which Clean and Invalidate do nothing.
 */
#include <Anvil/vGraphicsCore.h>
#include <Arbor/KelDrawRender.h>
#include <Arbor/KelStorageID.h>
#include <Kiln/vPrimitive.h>
#include <Kiln/vPrimitiveTable.h>
#include <Kiln/vPushContext.h>
#include <OndixBase/vMeshCache.h>
#include <OndixBase/vNERenderEngine.h>
#include <OndixBase/vOptimizedIndexStream.h>
#include <OndixBase/vVolPacketGenerator.h>

#include <algorithm>
#include <new>

#include "batching/vVolBatcher.h"
#include "geometry/vTexCoordBinding.h"
#include "render/vVolStateTracker.h"

namespace {

vVolPacketGenerator* s_Instance = nullptr;

// A negative count becomes 0 instead of a huge unsigned number.
uint32_t ToCount(int count) {
    return static_cast<uint32_t>(std::max(count, 0));
}

// The smallest free number. Without one the table grows.
template <class Slot>
uint32_t TakeFreeSlot(std::vector<Slot>& slots, std::set<uint32_t>& freeSlots) {
    // Slot 0 is never put among the free ones. An empty table grows to 2 slots and gives out 1;
    // the next call finds none free, grows it to 6, frees 2 to 5 and gives out 2. Growing may move
    // the slots, so don't hold a reference to one across this call.
    if (freeSlots.empty()) {
        const auto count = static_cast<uint32_t>(slots.size());
        slots.resize(2 * size_t{count} + 2);
        for (uint32_t i = std::max(count, 1u); i < slots.size(); ++i) {
            // The numbers rise, so each belongs at the end and the hint saves the search.
            freeSlots.insert(freeSlots.end(), i);
        }
    }
    return freeSlots.extract(freeSlots.begin()).value();
}

}  // namespace

vVolPacketGenerator::vVolPacketGenerator() = default;
vVolPacketGenerator::~vVolPacketGenerator() = default;

int32_t vVolPacketGenerator::CreateInstance() {
    if (!s_Instance) {
        s_Instance = new (std::nothrow) vVolPacketGenerator;
    }
    return s_Instance ? 0 : 1;
}

void vVolPacketGenerator::DestroyInstance() {
    delete s_Instance;
    s_Instance = nullptr;
}

vVolPacketGenerator* vVolPacketGenerator::GetInstance() {
    return s_Instance;
}

int32_t vVolPacketGenerator::Clean() {
    if (!s_Instance) {
        return 1;
    }
    // Reset forgets the arrays of the draw, ResetData drops the slots together with their numbers.
    // Numbers handed out before must not be used afterwards, as they will be given out anew.
    s_Instance->Reset();
    s_Instance->ResetData();
    s_Instance->m_Material = nullptr;
    s_Instance->m_Matrix = 0;
    return 0;
}

void vVolPacketGenerator::Invalidate() {
    if (!s_Instance) {
        return;
    }
    // Unlike ResetData this keeps the slots and their numbers, so their owners can fill them
    // again. A slot without m_IsFree fails IsPrimitiveIndexValid from now on, whereas
    // IsVertexBufferIndexValid still accepts its numbers, because it tests nothing but the range.
    for (PrimitiveSlot& slot : s_Instance->m_PrimitiveSlots) {
        slot.m_Primitives.clear();
    }
    std::ranges::fill(s_Instance->m_VertexSlots, nullptr);
}

// The arrays belong to the caller and are only forgotten here. Material and matrix stay set; Clean
// clears those itself.
void vVolPacketGenerator::Reset() {
    m_Vertices = m_Normals = m_Coordinates = nullptr;
    m_VertexCount = m_NormalCount = m_CoordinateCount = 0;
    m_List = m_Strips = m_Fans = nullptr;
    m_StripLengths = m_FanLengths = nullptr;
    m_IndexCount = m_StripCount = m_FanCount = 0;
    m_IndexSize = sizeof(uint16_t);
    m_TextureSets = 0;
    m_VertexStream = nullptr;
}

void vVolPacketGenerator::ResetData() {
    m_PrimitiveSlots.clear();
    m_FreePrimitiveSlots.clear();
    m_VertexSlots.clear();
    m_FreeVertexSlots.clear();
}

void vVolPacketGenerator::SetVertices(const float* vertices, int count) {
    // Nothing is copied, so the array has to outlive its use; the same goes for the other setters
    // that take arrays.
    m_Vertices = vertices;
    m_VertexCount = ToCount(count);
}

void vVolPacketGenerator::SetNormals(const float* normals, int count) {
    m_Normals = normals;
    m_NormalCount = ToCount(count);
}

void vVolPacketGenerator::SetTextureCoordinates(const float* coordinates, int count, int /*dimension*/) {
    m_Coordinates = coordinates;
    m_CoordinateCount = ToCount(count);
}

void vVolPacketGenerator::SetList(const void* indices, int count) {
    m_List = indices;
    m_IndexCount = ToCount(count);
}

void vVolPacketGenerator::SetLineStrip(const void* indices, int count) {
    // Shares m_Strips with SetStrips, and m_IndexCount with SetList and SetLineLoop: the later
    // call wins. Call Reset between draws, or lengths and counts of an earlier one remain.
    m_Strips = indices;
    m_IndexCount = ToCount(count);
}

void vVolPacketGenerator::SetLineLoop(const void* indices, int count) {
    m_Fans = indices;
    m_IndexCount = ToCount(count);
}

void vVolPacketGenerator::SetStrips(const void* indices, int count, const uint32_t* lengths) {
    m_Strips = indices;
    // The count is one of strips, not of indices, and therefore leaves m_IndexCount alone.
    m_StripCount = ToCount(count);
    m_StripLengths = lengths;
}

void vVolPacketGenerator::SetFans(const void* indices, int count, const uint32_t* lengths) {
    m_Fans = indices;
    m_FanCount = ToCount(count);
    m_FanLengths = lengths;
}

void vVolPacketGenerator::SetIndiceType(uint32_t type) {
    // Types 0 and 1 are read as 16-bit indices, all higher ones as 32-bit.
    m_IndexSize = type <= 1 ? sizeof(uint16_t) : sizeof(uint32_t);
}

bool vVolPacketGenerator::IsPrimitiveIndexValid(uint32_t id) const {
    // A slot with m_IsFree set passes even while it holds no primitives.
    return id != 0 && id < m_PrimitiveSlots.size() &&
           (m_PrimitiveSlots[id].m_IsFree || !m_PrimitiveSlots[id].m_Primitives.empty());
}

bool vVolPacketGenerator::IsKept(uint32_t id) const {
    // Stricter than IsPrimitiveIndexValid: a slot filled only for texture sets 1 is valid, but not
    // kept while m_TextureSets is 2. The first test must stay in front, since _FindPrimitives
    // takes the number unchecked.
    return IsPrimitiveIndexValid(id) && (m_PrimitiveSlots[id].m_IsFree || _FindPrimitives(id));
}

const vVolPacketGenerator::Primitives* vVolPacketGenerator::_FindPrimitives(uint32_t id) const {
    const auto& primitives = m_PrimitiveSlots[id].m_Primitives;
    const auto found = primitives.find(m_TextureSets);
    return found != primitives.end() ? &found->second : nullptr;
}

bool vVolPacketGenerator::IsVertexBufferIndexValid(uint32_t id) const {
    return id != 0 && id < m_VertexSlots.size();
}

uint32_t vVolPacketGenerator::_GetFreeIndexPrimitive() {
    return TakeFreeSlot(m_PrimitiveSlots, m_FreePrimitiveSlots);
}

uint32_t vVolPacketGenerator::_GetFreeIndexVertexStream() {
    return TakeFreeSlot(m_VertexSlots, m_FreeVertexSlots);
}

ONK::vUInt128 vVolPacketGenerator::_MakeKey(const vPushContext& context) const {
    const vDisplayList* const list = context.GetCurrentList();
    vVolSortState& sort = vVolBatcher::GetInstance()->m_Sort;
    // Every key advances the sort state that the batcher shares, so making one isn't free of
    // effects despite the const: ask once for each sort entry.
    sort.Advance();
    return sort.MakeKey(m_ScissorKey, m_DecalKey, list ? list->m_SortOrder : vSortOrder::None, m_Material,
                        m_Matrix, m_Depth, m_DrawLayer, m_BranchId);
}

vPacket vVolPacketGenerator::_MakePacket(const vPrimitive& primitive) const {
    vVolStateTracker& tracker = *vVolStateTracker::GetInstance();
    const vVolStateKind kind = vVolStateTracker::GetStateKind(primitive.m_Type);
    // The surfaces below a decal mark where it may be drawn.
    const bool isMarking = m_DecalKey != 0 && kind == vVolStateKind::Triangles;
    // The pushed state has to be in force while GetStateResource runs in the call below, and is
    // popped right after, so that later packets don't write the stencil. Only the low eight bits
    // of the decal's number get there.
    if (isMarking) {
        tracker.PushState(vVolStateTracker::eAllStates);
        tracker.SetStencilReplace(static_cast<uint8_t>(m_DecalStencilId));
    }
    const vPacket packet =
        vVolMakePacket(primitive, m_Material, m_Matrix, m_Action, tracker.GetStateResource(kind));
    if (isMarking) {
        tracker.PopState(vVolStateTracker::eAllStates);
    }
    return packet;
}

void vVolPacketGenerator::Update(vPushContext* context, uint32_t id, bool prepare) {
    vDisplayList* const list = context ? context->GetCurrentList() : nullptr;
    if (!list || id >= m_PrimitiveSlots.size()) {
        return;
    }
    const ONK::vUInt128 key = _MakeKey(*context);
    // Noted before packets are added, so that the sort key can name their range: with 10 packets
    // in the list and 3 primitives it covers 3 packets from 10 on. If the slot has nothing for the
    // current texture sets, the key is added with a count of 0.
    const uint32_t firstPacket = list->GetPacketCount();
    if (const Primitives* const primitives = _FindPrimitives(id)) {
        for (const auto& primitive : *primitives) {
            if (prepare) {
                primitive->Prepare(true);
            }
            list->AddPacket(_MakePacket(*primitive));
        }
    }
    list->AddSortKey({key, firstPacket, list->GetPacketCount() - firstPacket}, context->GetCurrentPass(),
                     context->m_RenderBatch);
}

void vVolPacketGenerator::StartUpdate(uint32_t id, vPushContext* context) {
    vDisplayList* const list = context ? context->GetCurrentList() : nullptr;
    if (list && id < m_PrimitiveSlots.size()) {
        const Primitives* const primitives = _FindPrimitives(id);
        const auto count = static_cast<uint32_t>(primitives ? primitives->size() : 0);
        // The key claims packets that aren't in the list yet. The caller has to add exactly this
        // many next, before anything else, or the key covers the wrong ones.
        list->AddSortKey({_MakeKey(*context), list->GetPacketCount(), count}, context->GetCurrentPass(),
                         context->m_RenderBatch);
    }
}

void vVolPacketGenerator::Delete(const uint32_t* storage) {
    // The first value is the number, the second tells what kind of thing it belongs to; other
    // kinds are ignored. Deleting a slot twice does no harm as long as its number hasn't been
    // given out again, because the free numbers form a set.
    const uint32_t id = storage[0];
    switch (storage[1]) {
        case KelStorageID::eVertices:
            if (IsVertexBufferIndexValid(id)) {
                m_VertexSlots[id] = nullptr;
                m_FreeVertexSlots.insert(id);
            }
            break;
        case KelStorageID::ePrimitive:
            // IsPrimitiveIndexValid won't do here: it refuses slots that Invalidate has emptied,
            // and their numbers would never become free.
            if (id != 0 && id < m_PrimitiveSlots.size()) {
                m_PrimitiveSlots[id] = {};
                m_FreePrimitiveSlots.insert(id);
            }
            break;
        case KelStorageID::eBuffer:
            vGraphicsCore::DeleteBuffer(nullptr, id);
            break;
    }
}

void vVolPacketGenerator::EmptyPrimitivePool() {
    vPrimitiveTable::GetInstance()->EmptyVolatilePool();
}

vPrimitive* vVolPacketGenerator::GetPrimitive(vPrimitive* primitive, const KelDrawRange& range,
                                              vVertexStream* vertices, vIndexStream* indices, bool,
                                              vGeometryTopology::Type topology) {
    // Tested in this order so that no primitive is taken from the pool when there are no vertices
    // to draw.
    if (vertices && !primitive) {
        primitive = vPrimitiveTable::GetInstance()->CreateVolatilePrimitive();
    }
    if (!vertices || !primitive) {
        return nullptr;
    }
    primitive->SetVertexStream(vertices);
    primitive->SetIndexStream(indices);
    // The range counts indices if there are any, else vertices: a first of 30 becomes m_FirstIndex
    // 30 and m_FirstVertex 0 with an index stream, and the reverse without one.
    primitive->m_FirstIndex = indices ? range.m_First : 0;
    primitive->m_FirstVertex = indices ? 0 : range.m_First;
    primitive->m_Count = range.m_Count;
    primitive->m_InstanceCount = m_InstanceCount;
    primitive->m_DrawCount = m_DrawCount;
    primitive->m_IndirectBuffer = m_IndirectBuffer;
    primitive->m_Type = topology;
    // Comes last, when all fields are set; a primitive passed in has had its old ones overwritten.
    primitive->Prepare(true);
    return primitive;
}

vPrimitive* vVolPacketGenerator::GetPrimitive(vPrimitive* primitive, const KelDrawRange& range,
                                              vVertexStream* vertices, vVertexStream* const* extraStreams,
                                              uint32_t extraCount, vIndexStream* indices, bool unused,
                                              vGeometryTopology::Type topology) {
    ONK::vRefPtr<vVertexStream> allVertices = vertices;
    if (vertices && extraStreams && extraCount != 0) {
        vTexCoordStreams streams;
        // Copies as many pointers as vTexCoordStreams holds, whatever extraCount says, so the
        // caller's array must be at least that long.
        std::copy_n(extraStreams, streams.size(), streams.begin());
        allVertices = vTexCoordBinding_BuildCompositeStream(vertices, streams, extraCount);
    }
    return GetPrimitive(primitive, range, allVertices.Get(), indices, unused, topology);
}

void vVolPacketGenerator::CreateCommands(vPacket& packet, vGeometryTopology::Type topology,
                                         vVertexStream* vertices, vIndexStream* indices, uint32_t first,
                                         uint32_t count) {
    const vNERenderEngine* const engine = vNERenderEngine::GetInstance();
    auto* const sharedVertices = dynamic_cast<vOptimizedVertexStream*>(vertices);
    auto* const sharedIndices = dynamic_cast<vOptimizedIndexStream*>(indices);
    // The packet stays as it was unless the streams lie in shared buffers. Missing indices are
    // fine, but indices of another kind of stream are not, which is why the cast result is
    // compared with the argument.
    if (!engine || !engine->GetBufferAllocVBO() || !sharedVertices || (indices && !sharedIndices)) {
        return;
    }
    packet.m_Mesh =
        vNERenderEngine::GetGlobalMeshCache()->GetAssemblyHandle(topology, sharedVertices, sharedIndices);
    const uint32_t baseVertex = sharedVertices->GetBaseVertex();
    vDrawRecorder recorder;
    if (sharedIndices) {
        // Positions in the stream become positions in the shared buffer. With start index 600,
        // first 30, base vertex 1000 and 24 vertices, the draw begins at index 630, adds 1000 to
        // each index and gets 1024, one past the last vertex, as its limit.
        recorder.DrawIndexed(count, sharedIndices->GetStartIndex() + first, static_cast<int32_t>(baseVertex),
                             baseVertex + sharedVertices->GetVertexCount());
    } else {
        // Without indices the base goes straight into the first vertex: 5 becomes 1005 for a base
        // of 1000.
        recorder.Draw(count, first + baseVertex);
    }
    packet.m_DrawCommand = vCmdGroupManager::CreateDrawCommand(recorder, vCmdGroupManager::kFrameOnly);
}
