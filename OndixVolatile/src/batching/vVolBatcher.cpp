/*
 * Gathers small draws into shared vertex and index batches and turns them into sorted packets. A
 * request goes through _SelectEntry, which finds the entry of equal state and decides whether a
 * new sequence starts; _ChooseBatch gives room when the entry's batch can't go on, and ranges in
 * the entry record what to draw. Generate makes packets and sort keys of the ranges and releases
 * the batches for the next pass. NotifyNewGPUFrame drops the entries and old batches, so ranges
 * that Generate hasn't drawn by then are lost.
 */
#include "batching/vVolBatcher.h"

#include <Anvil/vGraphicsCore.h>
#include <Kiln/vPrimitive.h>
#include <Kiln/vPrimitiveTable.h>
#include <Kiln/vPushContext.h>
#include <Kiln/vSortKey.h>
#include <Kiln/vStaticStreams.h>
#include <OndixKernel/vProfiler.h>

#include <algorithm>
#include <new>
#include <tuple>

#include "viewdata/vNEViewpointRenderData.h"

namespace {

// Has to be a power of two, because _GetBucket masks the hash with the bucket count minus one: 8
// buckets give the mask 7. Doubling keeps it so.
constexpr size_t kFirstBucketCount = 4;
constexpr uint32_t kFramesUnused = 51;  // then a batch is given back
// With so many batches, grouped draws fill up those that are almost empty.
constexpr size_t kCrowdedPool = 51;
// For a batch of the default size this means fewer than 2000 of 10000 used.
constexpr float kAlmostEmpty = 0.2f;

vVolBatcher* s_Instance = nullptr;

// Each strip is a draw of its own.
bool IsStrip(uint32_t topology) {
    return topology == vGeometryTopology::LineStrip || topology == vGeometryTopology::TriangleStrip;
}

// Orders that go by depth.
bool IsDepthSort(uint8_t mode) {
    // True for modes 0 and 1. In eStateSort (2) and eAsCalled (3) depth neither starts a sequence
    // nor gets into a range.
    return mode < vVolSortState::eStateSort;
}

}  // namespace

bool vVolBatchKey::HasSameState(const vVolBatchKey& other) const {
    // Count, depth, draw layer and step are left out: they may differ between requests that share
    // an entry. A new field that changes how a draw is rendered belongs here and in _GetBucket.
    const auto getState = [](const vVolBatchKey& key) {
        return std::tie(key.m_Material, key.m_Matrix, key.m_Topology, key.m_Layout, key.m_State,
                        key.m_ScissorKey, key.m_DecalKey, key.m_BranchId, key.m_Action);
    };
    return getState(*this) == getState(other);
}

ONK::vUInt128 vVolSortState::MakeKey(uint32_t scissorKey, uint32_t decalKey, uint8_t sortOrder,
                                     const vMaterial* material, uint32_t matrix, float depth,
                                     uint16_t drawLayer, uint32_t branchId) const {
    // Uses the same sequence word as the batched draws, so both kinds sort among each other. A
    // branch id of 0 falls back to the current one, as in _SelectEntry.
    return vSortKey::Generate(scissorKey, decalKey, sortOrder, material, matrix, depth, GetWord(), m_Layer, 0,
                              false, m_IsHighlight, drawLayer, branchId ? branchId : m_BranchId);
}

bool vVolUsesPickIds(const vPushContext& context) {
    return context.m_RenderData && context.m_RenderData->m_GPUPickingActive;
}

vPacket vVolMakePacket(const vPrimitive& primitive, vMaterial* material, uint32_t matrix, vRstAction action,
                       const vStateGroup* state) {
    vPacket packet;
    packet.m_Material = material;
    packet.m_Matrix = matrix;
    packet.m_Action = action;
    packet.m_StateGroup = state ? state->GetId() : 0;
    packet.m_Mesh = primitive.m_Mesh;
    packet.m_MeshKey = primitive.m_MeshKey;
    packet.m_DrawCommand = primitive.m_DrawCommand;
    return packet;
}

void vVolPushPacket(vPushContext& context, const ONK::vUInt128& key, vPacket& packet) {
    if (vVolUsesPickIds(context)) {
        PushConstants(packet, static_cast<uint32_t>(-1));
    }
    const auto semantics = vSemanticContext::CreateFromPushContext(&context);
    vPushContext::PushPacket(context, key, packet, *semantics);
}

int32_t vVolBatcher::CreateInstance() {
    if (!s_Instance) {
        // Without memory the pointer stays null and the result is 1. An existing instance is kept
        // as it is.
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
    if (!s_Instance) {
        return 1;
    }
    // Entries hold plain pointers to batches, so they go before the pools that own these. The
    // emptied bucket table is set up again by the next _FindOrAddEntry.
    s_Instance->_ClearEntries();
    s_Instance->m_Buckets.clear();
    for (auto& pool : s_Instance->m_VertexPools) {
        pool.clear();
    }
    for (auto& pool : s_Instance->m_IndexPools) {
        pool.clear();
    }
    s_Instance->m_Sort.m_Sequence = 0;
    s_Instance->m_Sort.m_BranchId = 1;
    return 0;
}

// Needs a table that isn't empty, since the mask is its size minus one. The reference is good only
// until the table grows.
uint32_t& vVolBatcher::_GetBucket(const vVolBatchKey& key, bool isIndexed) {
    // Fields hashed here are those that HasSameState compares, plus isIndexed; equal keys must
    // land in the same chain.
    uint64_t hash = isIndexed;
    for (const uint64_t value :
         {reinterpret_cast<uint64_t>(key.m_Material), reinterpret_cast<uint64_t>(key.m_State.Get()),
          uint64_t{key.m_Matrix}, uint64_t{key.m_Topology}, uint64_t{key.m_Layout},
          uint64_t{key.m_ScissorKey}, uint64_t{key.m_DecalKey}, uint64_t{key.m_BranchId},
          uint64_t{key.m_Action}}) {
        hash = (hash ^ value) * 0x9E3779B97F4A7C15u;
    }
    // Multiplication carries the mixing upwards, so the bucket is taken from the upper half of the
    // hash.
    return m_Buckets[(hash >> 32) & (m_Buckets.size() - 1)];
}

uint32_t vVolBatcher::_FindOrAddEntry(const vVolBatchKey& key, bool isIndexed) {
    if (!m_Buckets.empty()) {
        for (uint32_t i = _GetBucket(key, isIndexed); i != kNone; i = m_Entries[i].m_Next) {
            if (m_Entries[i].m_IsIndexed == isIndexed && m_Entries[i].m_Key.HasSameState(key)) {
                return i;
            }
        }
    }
    // Puts the entry at the head of its chain.
    const auto link = [this](uint32_t i) {
        uint32_t& bucket = _GetBucket(m_Entries[i].m_Key, m_Entries[i].m_IsIndexed);
        m_Entries[i].m_Next = bucket;
        bucket = i;
    };
    const auto index = static_cast<uint32_t>(m_Entries.size());
    // The table doubles when there are as many entries as buckets: 0 becomes 4, 4 becomes 8. A new
    // size changes the mask, so the entries before the new one are all linked again.
    if (index == m_Buckets.size()) {
        m_Buckets.assign(std::max(kFirstBucketCount, 2 * m_Buckets.size()), kNone);
        for (uint32_t i = 0; i < index; ++i) {
            link(i);
        }
    }
    // May move the entries, which ends references to them. That is why chains, owners and
    // m_CurrentEntry hold indices.
    m_Entries.emplace_back();
    m_Entries[index].m_Key = key;
    m_Entries[index].m_IsIndexed = isIndexed;
    link(index);
    return index;
}

void vVolBatcher::_ClearEntries() {
    m_Entries.clear();
    std::ranges::fill(m_Buckets, kNone);
    m_CurrentEntry = kNone;
}

vVolBatcher::Entry& vVolBatcher::_SelectEntry(const vVolBatchKey& request, uint32_t layout, bool isIndexed) {
    vVolBatchKey key = request;
    key.m_Layout = layout;
    // Filled in before the comparison, so that a request with 0 and one that names the same branch
    // share an entry.
    if (key.m_BranchId == 0) {
        key.m_BranchId = m_Sort.m_BranchId;
    }
    // Repeated requests of one state skip the hash lookup.
    const bool isCurrent = m_CurrentEntry != kNone && m_Entries[m_CurrentEntry].m_IsIndexed == isIndexed &&
                           m_Entries[m_CurrentEntry].m_Key.HasSameState(key);
    const uint32_t index = isCurrent ? m_CurrentEntry : _FindOrAddEntry(key, isIndexed);
    const bool isDepthSort = IsDepthSort(m_Sort.m_Mode);
    // A change of draw layer counts in any mode, one of depth only where the pass sorts by depth.
    const bool hasNewPlace =
        key.m_DrawLayer != m_LastDrawLayer || (isDepthSort && key.m_Depth != m_LastDepth);
    // While grouping, only the first draw advances. Otherwise a change of state or place does, and
    // so does the first draw after a group. From sequence 0, the states A A B A at one place get 1
    // 1 2 3, but 1 1 1 1 when grouped.
    if (m_Sort.m_IsGrouping ? !m_WasGrouping : m_WasGrouping || !isCurrent || hasNewPlace) {
        m_Sort.Advance();
    }
    m_WasGrouping = m_Sort.m_IsGrouping;
    m_CurrentEntry = index;
    m_LastDrawLayer = key.m_DrawLayer;
    if (isDepthSort) {
        m_LastDepth = key.m_Depth;
    }
    return m_Entries[index];
}

// Takes the first batch with room that may be used, else adds a new one. The caller has to stamp
// the frame, and take the batch if its draw shall go on there.
template <class Batch, class Kind>
Batch* vVolBatcher::_ChooseBatch(Pool<Batch>& pool, Kind kind, uint32_t count, uint32_t& index) {
    const auto choose = [&](auto fits) {
        const auto found = std::ranges::find_if(
            pool, [&](const auto& batch) { return batch->GetFree() >= count && fits(*batch); });
        index = static_cast<uint32_t>(found - pool.begin());
        return found != pool.end();
    };
    if (count <= kDefaultSize) {
        // One that a draw of this sequence holds is kept, so that it can go on there.
        if (choose([this](const Batch& batch) {
                return batch.m_Owner == Batch::kNoOwner || batch.m_SequenceStamp != m_Sort.GetWord();
            })) {
            return pool[index].get();
        }
        // Grouped draws keep one sequence, so batches held by other entries stay barred and the
        // pool would grow with each state. Here an almost empty one is taken from its holder,
        // whose next request then opens a new range.
        if (m_Sort.m_IsGrouping && pool.size() >= kCrowdedPool &&
            choose([](const Batch& batch) { return batch.GetFillRatio() < kAlmostEmpty; })) {
            pool[index]->m_Owner = Batch::kNoOwner;
            return pool[index].get();
        }
    }
    // A larger request gets a batch of exactly its size, which _Recycle gives back at the next new
    // frame.
    auto batch = std::make_unique<Batch>(kind, std::max(count, kDefaultSize));
    // Checked before the batch joins the pool, so pooled batches have a stream.
    if (!batch->GetStream()) {
        return nullptr;
    }
    index = static_cast<uint32_t>(pool.size());
    return pool.emplace_back(std::move(batch)).get();
}

bool vVolBatcher::_IsCurrent(const vVolBatch& batch) const {
    // Both must match: another entry may have taken the batch since, or the sequence or priority
    // may have changed, which needs a range with a sort key of its own.
    return batch.m_Owner == m_CurrentEntry && batch.m_SequenceStamp == m_Sort.GetWord();
}

void vVolBatcher::_Take(vVolBatch& batch) const {
    batch.m_SequenceStamp = m_Sort.GetWord();
    batch.m_Owner = m_CurrentEntry;
}

vVolBatcher::Range& vVolBatcher::_AddRange(Entry& entry, const vVolBatchKey& key, uint32_t vertexBatch,
                                           uint32_t firstVertex) const {
    // Copies what the sort key needs, because the entry's key keeps the values of the request that
    // created it.
    Range& range = entry.m_Ranges.emplace_back();
    range.m_VertexBatch = vertexBatch;
    range.m_FirstVertex = firstVertex;
    range.m_SequenceWord = m_Sort.GetWord();
    range.m_Depth = IsDepthSort(m_Sort.m_Mode) ? key.m_Depth : 0;
    range.m_DrawLayer = key.m_DrawLayer;
    range.m_Layer = m_Sort.m_Layer;
    range.m_Step = key.m_Step;
    return range;
}

vVolVertexBatch* vVolBatcher::GetVertexBatch(uint32_t layout, const vVolBatchKey& key) {
    if (layout >= vVolVertexLayout::Count) {
        return nullptr;
    }
    Entry& entry = _SelectEntry(key, layout, false);
    vVolVertexBatch* batch = entry.m_VertexBatch;
    // A batch that is still current got its range after the last Generate, which releases owners
    // when it clears ranges. So m_Ranges.back() exists wherever this test is passed.
    if (!batch || !_IsCurrent(*batch) || batch->GetFree() < key.m_Count) {
        uint32_t index = 0;
        batch = _ChooseBatch(m_VertexPools[layout], layout, key.m_Count, index);
        if (!batch) {
            return nullptr;
        }
        // The range starts at the fill level before this request is written, so a request has to
        // be locked and unlocked before the next one is made.
        _AddRange(entry, key, index, batch->m_Used);
    } else if (IsStrip(key.m_Topology)) {
        // Joined strips would be connected by stray primitives, so each gets a range, though the
        // batch stays the same.
        _AddRange(entry, key, entry.m_Ranges.back().m_VertexBatch, batch->m_Used);
    }
    batch->m_FrameStamp = m_LastFrame;
    _Take(*batch);
    entry.m_VertexBatch = batch;
    entry.m_Ranges.back().m_Count += key.m_Count;
    return batch;
}

vVolIndexBatch* vVolBatcher::GetIndexBatch(vIndexFormat::Type format, uint32_t vertexBatchIndex,
                                           uint32_t firstVertex, const vVolVertexBatch& vertexBatch,
                                           const vVolBatchKey& key) {
    Entry& entry = _SelectEntry(key, vertexBatch.GetLayout(), true);
    vVolIndexBatch* batch = entry.m_IndexBatch;
    // A range has one index stream and one format, so a change of either ends it.
    const bool continues =
        batch && _IsCurrent(*batch) && batch->m_Format == format && batch->GetFree() > key.m_Count;
    uint32_t index = 0;
    if (continues) {
        index = entry.m_Ranges.back().m_IndexBatch;
    } else {
        batch = _ChooseBatch(m_IndexPools[format], format, key.m_Count, index);
        if (!batch) {
            return nullptr;
        }
    }
    // A range reaches vertices behind its first one only.
    if (!continues || entry.m_Ranges.back().m_VertexBatch != vertexBatchIndex ||
        firstVertex < entry.m_Ranges.back().m_FirstVertex) {
        // An earlier vertex would make the unsigned offset below wrap around, and another vertex
        // batch needs another stream.
        Range& range = _AddRange(entry, key, vertexBatchIndex, firstVertex);
        range.m_IndexBatch = index;
        range.m_IndexFormat = format;
        range.m_FirstIndex = batch->m_Used;
    }
    Range& range = entry.m_Ranges.back();
    // The draw already starts at the range's first vertex, so indices count from there: with a
    // range from vertex 100 and a request whose vertices start at 140, 40 is added.
    batch->m_IndexOffset = firstVertex - range.m_FirstVertex;
    batch->m_FrameStamp = m_LastFrame;
    // A strip's batch isn't kept as the current one, so the next strip can't continue it and opens
    // its own range.
    if (!IsStrip(key.m_Topology)) {
        _Take(*batch);
        entry.m_IndexBatch = batch;
    }
    range.m_Count += key.m_Count;
    return batch;
}

vVolVertexBatch* vVolBatcher::AllocateVertexBatch(uint32_t layout, uint32_t count, uint32_t& index) {
    if (layout >= vVolVertexLayout::Count) {
        return nullptr;
    }
    // Adds no range and takes no ownership. The index can be handed to GetIndexBatch as
    // vertexBatchIndex, but only until the next new frame, when erased batches shift the places in
    // the pool.
    vVolVertexBatch* const batch = _ChooseBatch(m_VertexPools[layout], layout, count, index);
    if (batch) {
        batch->m_FrameStamp = m_LastFrame;
    }
    return batch;
}

void vVolBatcher::Generate(vPushContext* context) {
    static const auto s_Scope = ONK::Profiler::RegisterName("vVolBatcher::Generate");
    const ONK::Profiler::vProfiler2 scope(s_Scope);
    if (!context) {
        return;
    }
    for (Entry& entry : m_Entries) {
        // Without a material, a matrix or a current list the ranges are dropped undrawn.
        if (entry.m_Key.m_Material && entry.m_Key.m_Matrix != kNone && context->GetCurrentList()) {
            const std::vector<Range>& ranges = entry.m_Ranges;
            for (size_t first = 0, end = 0; first < ranges.size(); first = end) {
                // Finds the end of the ranges with the same sequence word: the words 1 1 2 give
                // the runs [0, 2) and [2, 3).
                while (end < ranges.size() && ranges[end].m_SequenceWord == ranges[first].m_SequenceWord) {
                    ++end;
                }
                _GenerateRun(*context, entry, first, end);
            }
        }
        // Entries outlive the pass and are found again by their state; only their draws are
        // finished.
        entry.m_Ranges.clear();
    }
    // The sequence restarts below, so old stamps could match new ones. Without an owner no entry
    // takes its former batch for current and reaches for a range that was just cleared.
    const auto release = [](auto& pools) {
        for (auto& pool : pools) {
            for (auto& batch : pool) {
                batch->m_Owner = vVolBatch::kNoOwner;
            }
        }
    };
    release(m_VertexPools);
    release(m_IndexPools);
    m_Sort.m_Sequence = 0;
    m_CurrentEntry = kNone;
}

// Ranges of one sequence stand together in the pass.
void vVolBatcher::_GenerateRun(vPushContext& context, const Entry& entry, size_t first, size_t end) const {
    vDisplayList& list = *context.GetCurrentList();
    const vVolBatchKey& key = entry.m_Key;
    // Packets are appended from here on, and one sort key covers them all.
    const uint32_t firstPacket = list.GetPacketCount();
    const Range* firstDrawn = nullptr;
    for (size_t i = first; i < end; ++i) {
        const Range& range = entry.m_Ranges[i];
        vPrimitive* const primitive =
            range.m_Count != 0 ? vPrimitiveTable::GetInstance()->CreateVolatilePrimitive() : nullptr;
        // Empty ranges, and those that get no primitive, are skipped; the rest of the run is still
        // drawn.
        if (!primitive) {
            continue;
        }
        primitive->SetVertexStream(m_VertexPools[key.m_Layout][range.m_VertexBatch]->GetStream());
        // Ranges from GetVertexBatch have no index batch and are drawn without an index stream.
        if (range.m_IndexBatch != kNone) {
            primitive->SetIndexStream(m_IndexPools[range.m_IndexFormat][range.m_IndexBatch]->GetStream());
        }
        primitive->m_FirstIndex = range.m_FirstIndex;
        primitive->m_FirstVertex = range.m_FirstVertex;
        primitive->m_Count = range.m_Count;
        primitive->m_Type = static_cast<vGeometryTopology::Type>(key.m_Topology);
        primitive->Prepare(false);
        list.AddPacket(
            vVolMakePacket(*primitive, key.m_Material, key.m_Matrix, key.m_Action, key.m_State.Get()));
        firstDrawn = firstDrawn ? firstDrawn : &range;
    }
    if (firstDrawn) {
        // Depth, layer, step and draw layer come from the first range that gave a packet; mode and
        // highlight are those set when Generate runs.
        const ONK::vUInt128 sortKey = vSortKey::Generate(
            key.m_ScissorKey, key.m_DecalKey, m_Sort.m_Mode, key.m_Material, key.m_Matrix,
            firstDrawn->m_Depth, firstDrawn->m_SequenceWord, firstDrawn->m_Layer, firstDrawn->m_Step, false,
            m_Sort.m_IsHighlight, firstDrawn->m_DrawLayer, key.m_BranchId);
        // The key names its packets by first place and count: if the list held 7 and two were
        // added, these are 7 and 2. A run without packets adds no key.
        list.AddSortKey({sortKey, firstPacket, list.GetPacketCount() - firstPacket}, context.GetCurrentPass(),
                        context.m_RenderBatch);
    }
}

void vVolBatcher::NotifyNewGPUFrame() {
    const uint32_t frame = vGraphicsCore::GetCurrentFrameIndex();
    if (frame == m_LastFrame) {
        return;
    }
    // m_LastFrame still holds the frame that ended, so batches used in it have age 0 in _Recycle.
    for (auto& pool : m_VertexPools) {
        _Recycle(pool);
    }
    for (auto& pool : m_IndexPools) {
        _Recycle(pool);
    }
    // Has to follow before any new request, as entries may point to batches that were just erased.
    _ClearEntries();
    m_LastFrame = frame;
}

template <class Batch>
void vVolBatcher::_Recycle(Pool<Batch>& pool) const {
    std::erase_if(pool, [this](const auto& batch) {
        // With m_LastFrame at 60, a batch last used in frame 9 is 51 frames old and goes, one from
        // frame 10 stays.
        return m_LastFrame - batch->m_FrameStamp >= kFramesUnused || batch->m_Capacity > kDefaultSize;
    });
    for (const auto& batch : pool) {
        // Owners are indices of entries that are dropped next; released, a batch can be chosen
        // whatever its sequence stamp says.
        batch->m_Owner = vVolBatch::kNoOwner;
        batch->_Recycle();
    }
}
