#pragma once
#include <Anvil/vCmdGroupManager.h>
#include <Anvil/vRstMesh.h>
#include <Kiln/vVertexStream.h>
#include <OndixBase/Export.h>
#include <OndixKernel/vPointers.h>
#include <OndixKernel/vUInt128.h>

#include <cstdint>
#include <map>
#include <memory>
#include <set>
#include <vector>

class KelRurTextureCoordinateSet;
class KelVizVertexBuffer;
class vIndexStream;
class vMaterial;
class vPrimitive;
class vPushContext;
struct KelDrawRange;
struct vPacket;

// What the packet generator makes of its indices.
struct vVolTopology {
    enum Type : int32_t { None = -1, Points = 0, Lines = 1, Triangles = 2 };
};

// Turns the host's immediate geometry into draw packets and keeps what may be drawn again in numbered slots,
// whose numbers the host's objects remember as storage ids. One instance; main thread.
//
// A draw sets its place and its geometry, calls Generate, or Update for an id that is still valid, and ends
// with Reset. Nothing that is handed in is owned; arrays are read by the next Generate.
class ONDIXBASE_API vVolPacketGenerator {
public:
    static constexpr uint32_t s_InvalidStorageID = 0x7FFFFFFF;

    // 0 when the generator exists afterwards, else 1.
    static int32_t CreateInstance();
    static void DestroyInstance();
    static vVolPacketGenerator* GetInstance();
    // Forgets all slots. 1 without an instance, else 0. Not while the host keeps storage ids.
    static int32_t Clean();
    // At an engine stop: drops what lies on the GPU; the slots keep their numbers.
    static void Invalidate();

    vVolPacketGenerator(const vVolPacketGenerator&) = delete;
    vVolPacketGenerator& operator=(const vVolPacketGenerator&) = delete;

    // Place of the draws to come. It persists.
    void SetScissorSortKey(uint32_t key) { m_ScissorKey = key; }
    void SetDecalSortKey(uint32_t key) { m_DecalKey = key; }
    void SetDecalStencilId(uint32_t id) { m_DecalStencilId = id; }
    void SetCurrentDepth(float depth) { m_Depth = depth; }
    void SetDrawLayer(uint16_t layer) { m_DrawLayer = layer; }
    void SetBranchId(uint32_t id) { m_BranchId = id; }  // 0: the batcher's
    void SetAction(vRstAction action) { m_Action = action; }
    void SetMaterial(vMaterial* material) { m_Material = material; }
    void SetMatrix(uint32_t renderMatrix) { m_Matrix = renderMatrix; }
    void ResetMatrices() {}
    void SetInstanceCount(uint32_t count) { m_InstanceCount = count; }
    void SetDrawCount(uint32_t count) { m_DrawCount = count; }
    void SetDrawIndirectBuffer(uint32_t storageId) { m_IndirectBuffer = storageId; }
    void SetTopology(vVolTopology::Type topology) { m_Topology = topology; }
    // Indices are offsets into arrays of three floats a vertex.
    void ShouldDivide(bool divide) { m_Divides = divide; }

    // Which sets of texture coordinates the material reads, until Reset: a primitive is kept for each choice,
    // named by its vTexCoordBinding_Hash. 0 for vertices without sets.
    void SetTextureSets(uint32_t hash) { m_TextureSets = hash; }

    // Geometry of one draw, until Reset. Three floats an element, whatever the dimension.
    void SetVertices(const float* vertices, int count);
    void SetNormals(const float* normals, int count);
    void SetTextureCoordinates(const float* coordinates, int count, int dimension);
    // The vertices of a buffer, which are kept for all its draws. binding: the hash keys of the sets of
    // texture coordinates by texture slot. A constant normal (or null) replaces the buffer's.
    void SetVertexBuffer(KelVizVertexBuffer* buffer, const uint32_t* binding, const float* constantNormal);
    // Strips and fans lie back to back. Line strip and strips, line loop and fans share their place.
    void SetList(const void* indices, int count);
    void SetLineStrip(const void* indices, int count);
    void SetLineLoop(const void* indices, int count);
    void SetStrips(const void* indices, int count, const uint32_t* lengths);
    void SetFans(const void* indices, int count, const uint32_t* lengths);
    // 0 or 1: 16 bits, else 32.
    void SetIndiceType(uint32_t type);

    vMaterial* GetCurrentMaterial() const { return m_Material; }
    uint32_t GetNumVertices() const { return m_VertexCount; }
    // For the keys of shared primitives.
    uint64_t GetInstanceKeyForPrimitive() const {
        return m_DrawCount == 0 ? m_InstanceCount : uint64_t{m_DrawCount} << 32 | m_IndirectBuffer;
    }
    // Whether the id names a slot that can be drawn as it is.
    bool IsPrimitiveIndexValid(uint32_t id) const;
    // Whether Update draws all that Generate would.
    bool IsKept(uint32_t id) const;
    bool IsVertexBufferIndexValid(uint32_t id) const;
    // Whether everything that draws may ask of the buffer is kept, so that the host's copy isn't needed.
    bool KeepsAllOf(const KelVizVertexBuffer& buffer) const;

    // Draws the geometry into the current pass and keeps it under the id, which is chosen here when it names
    // no slot. False, with nothing drawn, without vertices.
    bool Generate(vPushContext* context, uint32_t& id);
    // Draws what is kept under the id. prepare: its streams have changed.
    void Update(vPushContext* context, uint32_t id, bool prepare);
    // Only takes the place of the draws; the caller adds their packets.
    void StartUpdate(uint32_t id, vPushContext* context);
    // Two words: a storage id and its KelStorageID::Kind.
    void Delete(const uint32_t* storage);
    void Reset();
    void ResetData();
    void EmptyPrimitivePool();

    // Fills and prepares a primitive for a range of streams; without one given, one that lives until the pool
    // is emptied. Null without vertices.
    vPrimitive* GetPrimitive(vPrimitive* primitive, const KelDrawRange& range, vVertexStream* vertices,
                             vIndexStream* indices, bool, vGeometryTopology::Type topology);
    // Adds streams of texture coordinates to the vertices: extraCount of the three of a binding, others are
    // null.
    vPrimitive* GetPrimitive(vPrimitive* primitive, const KelDrawRange& range, vVertexStream* vertices,
                             vVertexStream* const* extraStreams, uint32_t extraCount, vIndexStream* indices,
                             bool, vGeometryTopology::Type topology);
    // Gives the packet mesh and draw command of streams that lie in the engine's shared buffers.
    void CreateCommands(vPacket& packet, vGeometryTopology::Type topology, vVertexStream* vertices,
                        vIndexStream* indices, uint32_t first, uint32_t count);

private:
    using Primitives = std::vector<std::unique_ptr<vPrimitive>>;
    // One that is neither free nor keeps anything lost it with the engine's stop.
    struct PrimitiveSlot {
        std::map<uint32_t, Primitives> m_Primitives;  // by the choice of texture sets; none may be needed
        bool m_IsFree = true;
    };

    vVolPacketGenerator();
    ~vVolPacketGenerator();

    // Of the next draw: it comes behind all former ones, where the pass keeps an order.
    ONK::vUInt128 _MakeKey(const vPushContext& context) const;
    vPacket _MakePacket(const vPrimitive& primitive) const;
    // What the slot keeps for the current texture sets; null when that was never generated.
    const Primitives* _FindPrimitives(uint32_t id) const;
    void _GeneratePointPackets(vPushContext& context, Primitives& kept, vVertexStream* vertices);
    void _GenerateLinePackets(vPushContext& context, Primitives& kept, vVertexStream* vertices);
    void _GenerateTrianglePackets(vPushContext& context, Primitives& kept, vVertexStream* vertices);
    const vPrimitive& _AddPrimitive(Primitives& kept, vVertexStream* vertices, vIndexStream* indices,
                                    vGeometryTopology::Type topology) const;
    // append(T(), target) writes indices of type T to the target and gives the place behind them; maxCount is
    // the most that it writes. Null when there are none.
    template <class Append>
    ONK::vRefPtr<vIndexStream> _BuildIndices(size_t maxCount, bool mayWiden, Append append) const;

    ONK::vRefPtr<vVertexStream> _BuildArrayStream() const;
    // The vertices without further sets of coordinates. Null when the host has no copy of them any more.
    ONK::vRefPtr<vVertexStream> _GetMainStream(KelVizVertexBuffer& buffer, bool hasLegacyCoordinates,
                                               const float* constantNormal);
    ONK::vRefPtr<vVertexStream> _GetCoordinateStream(KelRurTextureCoordinateSet& set, uint32_t vertexCount,
                                                     bool keeps);
    // Keeps a stream under the storage id of its host object.
    template <class HostObject>
    void _KeepStream(HostObject& object, vVertexStream* stream);
    vVertexStream* _FindStream(uint32_t id) const;
    uint32_t _GetFreeIndexPrimitive();
    uint32_t _GetFreeIndexVertexStream();

    uint32_t m_ScissorKey = 0;
    uint32_t m_DecalKey = 0;
    uint32_t m_DecalStencilId = 0;
    float m_Depth = 0;
    uint16_t m_DrawLayer = 0;
    uint32_t m_BranchId = 0;
    vRstAction m_Action = 0;
    vMaterial* m_Material = nullptr;  // lives for the frame
    uint32_t m_Matrix = 0;
    uint32_t m_InstanceCount = 0;
    uint32_t m_DrawCount = 0;
    uint32_t m_IndirectBuffer = 0;
    vVolTopology::Type m_Topology = vVolTopology::None;
    bool m_Divides = false;

    const float* m_Vertices = nullptr;
    uint32_t m_VertexCount = 0;
    const float* m_Normals = nullptr;
    uint32_t m_NormalCount = 0;
    const float* m_Coordinates = nullptr;
    uint32_t m_CoordinateCount = 0;
    const void* m_List = nullptr;
    uint32_t m_IndexCount = 0;  // of the list, the line strip and the line loop
    const void* m_Strips = nullptr;
    uint32_t m_StripCount = 0;
    const uint32_t* m_StripLengths = nullptr;
    const void* m_Fans = nullptr;
    uint32_t m_FanCount = 0;
    const uint32_t* m_FanLengths = nullptr;
    uint32_t m_IndexSize = 2;  // bytes
    uint32_t m_TextureSets = 0;
    ONK::vRefPtr<vVertexStream> m_VertexStream;

    // Slot 0 of both tables is never given out. The smallest free number is taken first.
    std::vector<PrimitiveSlot> m_PrimitiveSlots;
    std::set<uint32_t> m_FreePrimitiveSlots;
    std::vector<ONK::vRefPtr<vVertexStream>> m_VertexSlots;
    std::set<uint32_t> m_FreeVertexSlots;
};
