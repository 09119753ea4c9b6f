#pragma once
#include <Anvil/vCmdGroupManager.h>
#include <Anvil/vRstMesh.h>
#include <Anvil/vStateGroup.h>
#include <Kiln/vIndexStream.h>
#include <OndixKernel/vPointers.h>
#include <OndixKernel/vUInt128.h>

#include <array>
#include <cstdint>
#include <memory>
#include <vector>

class vMaterial;
class vPrimitive;
class vPushContext;
class vStaticIndexStream;
class vStaticVertexStream;
struct vPacket;

// How the vertices of a batch lie in its streams.
struct vVolVertexLayout {
    enum Type : uint32_t {
        Position2D = 0,
        Position = 1,
        PositionColor = 2,            // one stream of 16 bytes
        PositionUInt2 = 3,            // 2D position; one stream of 16 bytes
        PositionNormalTexCoord = 4,   // three streams
        PositionNormalTangent = 5,    // the same, then tangent and binormal
        PositionNormalTexAnchor = 6,  // the same three, then an anchor position
        PositionTexCoord = 7,         // the same three, but effects see no normals
        Count = 8,
        None = 0xFFFFFFFF,
    };

    static uint32_t GetStreamCount(uint32_t layout);
};

// What is drawn together, and what one request adds to it. Equal states share batches.
struct vVolBatchKey {
    vMaterial* m_Material = nullptr;  // lives for the frame
    uint32_t m_Matrix = 0xFFFFFFFF;
    uint32_t m_Topology = vGeometryTopology::TriangleList;
    uint32_t m_Layout = vVolVertexLayout::None;  // set by the batcher
    ONK::vRefPtr<vStateGroup> m_State;
    uint32_t m_ScissorKey = 0;
    uint32_t m_DecalKey = 0;
    uint32_t m_BranchId = 0;  // 0: the batcher's own
    vRstAction m_Action = 0;

    // Of the request alone
    uint32_t m_Count = 0;  // vertices, or indices
    float m_Depth = 0;
    uint16_t m_DrawLayer = 0;
    uint8_t m_Step = 0;  // within a sequence: letters, whose edges mix with what lies below, come last

    bool HasSameState(const vVolBatchKey& other) const;
};

// Where the volatile draws stand among each other. Feeds every sort key of the volatile path.
struct vVolSortState {
    enum Mode : uint8_t { eStateSort = 2, eAsCalled = 3 };

    uint32_t m_Sequence = 0;
    uint32_t m_BranchId = 1;
    uint8_t m_Mode = 0;         // the pass's vSortOrder
    uint16_t m_Priority = 0;    // counts in mode eAsCalled only
    bool m_IsGrouping = false;  // draws of different state keep one sequence
    uint8_t m_Layer = 0;
    bool m_IsHighlight = false;

    // A draw of its own, behind all before it.
    void Advance() { ++m_Sequence; }
    uint64_t GetWord() const {
        return m_Mode == eAsCalled ? uint64_t{m_Priority} << 32 | m_Sequence : m_Sequence;
    }

    // Key of a draw that doesn't go through batches.
    ONK::vUInt128 MakeKey(uint32_t scissorKey, uint32_t decalKey, uint8_t sortOrder,
                          const vMaterial* material, uint32_t matrix, float depth, uint16_t drawLayer,
                          uint32_t branchId) const;
};

// The packet of a prepared primitive. It carries no constants: picking finds nothing there.
vPacket vVolMakePacket(const vPrimitive& primitive, vMaterial* material, uint32_t matrix, vRstAction action,
                       const vStateGroup* state);
// Adds a packet to the pass with that key; where the pass picks, the packet carries that it has no pick id.
void vVolPushPacket(vPushContext& context, const ONK::vUInt128& key, vPacket& packet);
// Whether the push constants of the pass are taken by pick ids.
bool vVolUsesPickIds(const vPushContext& context);

// Room that many draws share, filled from its start on. Belongs to the batcher.
class vVolBatch {
public:
    vVolBatch(const vVolBatch&) = delete;
    vVolBatch& operator=(const vVolBatch&) = delete;

    uint32_t GetCapacity() const { return m_Capacity; }
    uint32_t GetUsed() const { return m_Used; }
    uint32_t GetFree() const { return m_Capacity - m_Used; }
    float GetFillRatio() const { return static_cast<float>(m_Used) / static_cast<float>(m_Capacity); }

protected:
    static constexpr uint32_t kNoOwner = 0xFFFFFFFF;

    explicit vVolBatch(uint32_t capacity) : m_Capacity(capacity) {}
    ~vVolBatch() = default;

    uint32_t m_Capacity;
    uint32_t m_Used = 0;
    uint32_t m_Locked = 0;

private:
    friend class vVolBatcher;

    uint64_t m_SequenceStamp = 0;
    uint32_t m_FrameStamp = 0;
    uint32_t m_Owner = kNoOwner;  // index of the entry that took it last
};

class vVolVertexBatch : public vVolBatch {
public:
    vVolVertexBatch(uint32_t layout, uint32_t capacity);
    ~vVolVertexBatch();

    // Memory for the next vertices in one of the streams; null when there is none.
    void* Lock(uint32_t count, uint32_t stream);
    // That of stream 0 makes the vertices count.
    void Unlock(uint32_t stream);

    // Null when there was no memory for it.
    vStaticVertexStream* GetStream() const { return m_Stream.Get(); }
    uint32_t GetLayout() const { return m_Layout; }

private:
    friend class vVolBatcher;
    void _Recycle();

    uint32_t m_Layout;
    ONK::vRefPtr<vStaticVertexStream> m_Stream;
};

class vVolIndexBatch : public vVolBatch {
public:
    vVolIndexBatch(vIndexFormat::Type format, uint32_t capacity);
    ~vVolIndexBatch();

    void* Lock(uint32_t count);
    void Unlock();

    // Null when there was no memory for it.
    vStaticIndexStream* GetStream() const { return m_Stream.Get(); }
    vIndexFormat::Type GetFormat() const { return m_Format; }
    // To be added to the indices that are written now.
    uint32_t GetIndexOffset() const { return m_IndexOffset; }

private:
    friend class vVolBatcher;
    void _Recycle();

    vIndexFormat::Type m_Format;
    uint32_t m_IndexOffset = 0;
    ONK::vRefPtr<vStaticIndexStream> m_Stream;
};

// Collects the many small draws of the host's immediate drawing into few large streams, and keeps the place
// of all volatile draws among each other. One instance; main thread.
class vVolBatcher {
public:
    static constexpr uint32_t kDefaultSize = 10000;  // vertices or indices

    // 0 when the batcher exists afterwards, else 1.
    static int32_t CreateInstance();
    static void DestroyInstance();
    static vVolBatcher* GetInstance();
    // At an engine stop. 1 without an instance, else 0.
    static int32_t Clean();

    // Room for the key's vertices, which are drawn in their own order. Null when there is none: the caller
    // leaves out its draw.
    vVolVertexBatch* GetVertexBatch(uint32_t layout, const vVolBatchKey& key);
    // Room for the key's indices of vertices that lie in the batch from firstVertex on.
    vVolIndexBatch* GetIndexBatch(vIndexFormat::Type format, uint32_t vertexBatchIndex, uint32_t firstVertex,
                                  const vVolVertexBatch& vertexBatch, const vVolBatchKey& key);
    // Room for vertices that nothing draws yet. index: the batch's place among those of its layout.
    vVolVertexBatch* AllocateVertexBatch(uint32_t layout, uint32_t count, uint32_t& index);

    // Draws what was collected into the current pass.
    void Generate(vPushContext* context);
    // At the end of every render request; only the first one of a frame counts.
    void NotifyNewGPUFrame();

    vVolSortState m_Sort;

private:
    static constexpr uint32_t kNone = 0xFFFFFFFF;

    template <class Batch>
    using Pool = std::vector<std::unique_ptr<Batch>>;

    // One draw, made of the requests that follow each other in the same batches.
    struct Range {
        uint32_t m_VertexBatch = 0;  // in the pool of the entry's layout
        uint32_t m_IndexBatch = kNone;
        vIndexFormat::Type m_IndexFormat = vIndexFormat::UInt16;
        uint32_t m_Count = 0;
        uint32_t m_FirstVertex = 0;
        uint32_t m_FirstIndex = 0;
        uint64_t m_SequenceWord = 0;
        float m_Depth = 0;
        uint16_t m_DrawLayer = 0;
        uint8_t m_Layer = 0;
        uint8_t m_Step = 0;
    };
    // Found by its key; others know it by its index, because entries move when there are more.
    struct Entry {
        vVolBatchKey m_Key;
        bool m_IsIndexed = false;
        vVolVertexBatch* m_VertexBatch = nullptr;  // the current ones
        vVolIndexBatch* m_IndexBatch = nullptr;
        uint32_t m_Next = kNone;  // in the bucket's chain
        std::vector<Range> m_Ranges;
    };

    vVolBatcher() = default;
    ~vVolBatcher() = default;

    // Makes the entry of that state the current one and begins a new sequence where the draw needs it.
    Entry& _SelectEntry(const vVolBatchKey& key, uint32_t layout, bool isIndexed);
    uint32_t _FindOrAddEntry(const vVolBatchKey& key, bool isIndexed);
    uint32_t& _GetBucket(const vVolBatchKey& key, bool isIndexed);
    void _ClearEntries();

    // index: the batch's place in the pool. Null when there is no memory.
    template <class Batch, class Kind>
    Batch* _ChooseBatch(Pool<Batch>& pool, Kind kind, uint32_t count, uint32_t& index);
    bool _IsCurrent(const vVolBatch& batch) const;
    void _Take(vVolBatch& batch) const;
    template <class Batch>
    void _Recycle(Pool<Batch>& pool) const;

    Range& _AddRange(Entry& entry, const vVolBatchKey& key, uint32_t vertexBatch, uint32_t firstVertex) const;
    void _GenerateRun(vPushContext& context, const Entry& entry, size_t first, size_t end) const;

    std::vector<Entry> m_Entries;     // never more than buckets
    std::vector<uint32_t> m_Buckets;  // first entry of each chain; a power of two
    std::array<Pool<vVolVertexBatch>, vVolVertexLayout::Count> m_VertexPools;
    std::array<Pool<vVolIndexBatch>, 2> m_IndexPools;
    uint32_t m_CurrentEntry = kNone;
    uint32_t m_LastFrame = 0;
    float m_LastDepth = 0;
    uint16_t m_LastDrawLayer = 1;
    bool m_WasGrouping = false;
};
