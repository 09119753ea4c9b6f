#pragma once
#include <Kiln/vCullingSystem.h>
#include <OndixKernel/vSIMDArray.h>
#include <OndixKernel/vSystem.h>

#include <array>
#include <cstdint>
#include <map>
#include <memory>
#include <span>
#include <unordered_set>
#include <vector>

#include "culling/vDirectBitSet.h"
#include "culling/vDirectCullContext.h"
#include "culling/vDirectPrepare.h"
#include "vNEIndexMap.h"

class vDirectCSImpl;
class vDirectNode;
class vDirectScene;
class vGeometry;
class vNEViewpointRenderData;
class vOcclusionContextImpl;

// Culls and draws the nodes of one direct scene, which holds it together with the viewpoint's volatile
// culling system. Main thread; the workers of Cull and Prepare only touch what belongs to their blocks, and
// nothing else may be called meanwhile.
class vDirectCS : public vCullingSystem {
public:
    using Box = std::array<float, 8>;  // as the occlusion system takes it
    using ClipSlots = vDirectCullContext::ClipSlots;

    // One value per registered node, by its culling index. Without gaps: removing moves the last one.
    struct vColumns {
        ONK::vSIMDArray<double> m_X;
        ONK::vSIMDArray<double> m_Y;
        ONK::vSIMDArray<double> m_Z;
        ONK::vSIMDArray<float> m_Radius;
        ONK::vSIMDArray<uint64_t> m_FilterMask;
        ONK::vSIMDArray<uint8_t> m_Flags;   // vDirectCullFlags
        ONK::vSIMDArray<uint16_t> m_Stamp;  // of the last frame that saw the node, 0: never
        std::vector<ClipSlots> m_ClipSlots;
        ONK::vSIMDArray<vDirectNode*> m_BuildQueue;  // room for the results of the culling jobs
        std::vector<vGeometry*> m_Geometry;          // only compared
        ONK::vSIMDArray<uint32_t> m_NodeId;
        ONK::vSIMDArray<vDirectNode*> m_Node;
        std::vector<Box> m_Box;
        std::vector<uint32_t> m_Matrix;
        vDirectBitSet m_Changed;  // matrix or box, since the occlusion system read them

        // Calls body(column) for each one but m_Changed.
        template <class Body>
        void ForEach(const Body& body) {
            body(m_X);
            body(m_Y);
            body(m_Z);
            body(m_Radius);
            body(m_FilterMask);
            body(m_Flags);
            body(m_Stamp);
            body(m_ClipSlots);
            body(m_BuildQueue);
            body(m_Geometry);
            body(m_NodeId);
            body(m_Node);
            body(m_Box);
            body(m_Matrix);
        }
    };

    // visible: number of records written.
    using CullKernel = void (*)(vDirectCullContext& context, uint32_t& visible, bool& isNewBuild);

    // Null when memory runs out. The index tells the systems of one scene apart; only 0 has occlusion
    // culling.
    static vDirectCS* Create(vDirectScene* owner, uint32_t index);
    // Makes itself known to the memory manager. Without an owner it culls and draws nothing.
    explicit vDirectCS(vDirectScene* owner = nullptr, uint32_t index = 0);
    ~vDirectCS() override;

    // Forgets every node.
    void Clear() override;
    void Cull(vPushContext& context) override;
    void Prepare(vPushContext& context) override;
    uint64_t GetSizeInBytes() override;

    // The scene's end: others may hold the system longer.
    void ForgetOwner() { m_Owner = nullptr; }
    void EnableOcclusion();
    void DisableOcclusion();
    // Has everything prepared for ray tracing anew.
    void InvalidateRayTracing();

    // Nodes. Nothing happens for null.

    void InsertNode(vDirectNode* node);
    // Makes the node's draw records from its geometry; hasAuxItems: and takes over its compute work.
    void AddNode(vDirectNode* node, bool hasAuxItems);
    void RemoveNode(vDirectNode* node);
    enum EBoundsMode : uint8_t { eInWorldSpace = 0, eUseNodeMatrix = 1, eRadiusInMillimetres = 2 };
    // sphere: centre and radius
    void UpdateNodeBounds(vDirectNode* node, const double sphere[4], bool updateBox, uint8_t mode);
    // Takes over filter mask, flags and geometry.
    void UpdateNodeState(vDirectNode* node);
    // At most six.
    void SetNodeClipPlanes(vDirectNode* node, std::span<const uint32_t> planeIds);
    void SetNodeMatrix(vDirectNode* node, uint32_t renderMatrix);
    void SetNodeDrawOrder(vDirectNode* node, uint32_t drawOrder);
    // Takes over the node's place in the order of the host's scene.
    void UpdateNodePlace(const vDirectNode& node);
    // What the push constants carry for GPU picking.
    void SetNodeUniqueId(vDirectNode* node, uint32_t uniqueId);
    // The primitives of the node, or of all nodes for null, are prepared again before they are next drawn:
    // their data left the GPU or lie elsewhere now.
    virtual void PurgeDrawInfos(vDirectNode* node);

    uint32_t GetNodeCount() const { return m_Columns.m_Node.Size(); }
    vDirectNode* GetNode(uint32_t slot) const { return m_Columns.m_Node[slot]; }
    uint32_t GetHighestNodeId() const { return m_HighestNodeId; }
    uint16_t GetVisibilityStamp(const vDirectNode& node) const;
    void ClearVisibilityStamps();
    // What Cull left in the context; nothing when it never ran for it.
    vDirectCullOutputs FindCullOutputs(const vPushContext& context) const;
    const vColumns& GetColumns() const { return m_Columns; }
    const vDirectCSImpl* GetImpl() const { return m_impl.get(); }
    bool IsOcclusionEnabled() const { return m_OcclusionContext != nullptr; }

    // The memory manager's frame counter when a node was last drawn, by node id; for all culling systems.
    static std::vector<uint16_t>& GetDrawStamps();

    // By vDirectCullMode; the wide ones know no clipping.
    static CullKernel GetScalarKernel(uint32_t mode);
    static CullKernel GetWideKernel(uint32_t mode);

    // Writes the values that the batches ask for into their buffers, for each view. On workers.
    static void _ExecuteSemanticsMT(const vSemanticContext& semantics,
                                    std::span<const vSemanticHelper::AutoValuesBatched> batches);

private:
    // vDirectCS.cpp
    // Gives the node's box to the occlusion system, too.
    void _UpdateBox(const vDirectNode& node);

    // vDirectCS_Nodes.cpp
    static uint8_t _ComputeCullFlags(const vDirectNode& node);

    // vDirectCS_Cull.cpp
    // False when a camera is missing.
    static bool _ReadCameras(const vPushContext& context, vDirectCullContext& cull);
    void _ResolveClipPlanes(const vNEViewpointRenderData& renderData);
    void _RunCullJobs(vPushContext& context, vDirectCullContext& cull);
    void _RefreshVisibleNodes(const vDirectCullContext& cull, vNEViewpointRenderData& renderData);
    void _AllocateCullBuffers(vPushContext& context, vDirectCullContext& cull);
    void _PadColumns();
    template <class T>
    static void _PadColumn(ONK::vSIMDArray<T>& column);
    // vDirectCS_CullJob.cpp: one block of slots
    static void _CullJob(vDirectCullContext& shared, uint32_t begin, uint32_t end);

    // vDirectCS_KernelsScalar.cpp and vDirectCS_KernelsWide.cpp
    struct vScalarTest;
    struct vWideTest;
    template <uint32_t Mode>
    static void _CullKernelScalar(vDirectCullContext& context, uint32_t& visible, bool& isNewBuild);
    template <uint32_t Mode>
    static void _TestClippedScalar(const vDirectCullContext& context, vScalarTest& test);
    template <uint32_t Mode>
    [[gnu::target("avx")]] static void _CullKernelWide(vDirectCullContext& context, uint32_t& visible,
                                                       bool& isNewBuild);
    template <uint32_t Mode>
    [[gnu::target("avx")]] static void _TestGroupWide(const vDirectCullContext& context, vWideTest& test);

    // vDirectCS_Records.cpp
    void _BuildNodeRecords(vDirectNode& node, vGeometry& geometry);

    // vDirectCS_Prepare.cpp
    using vDLEntries = std::vector<vDirectDLEntry>;
    static void _TouchDisplayLists(const vPushContext& context, vDLEntries& entries);
    // By node id, empty without occlusion culling.
    std::vector<uint8_t> _ReadOcclusion(const vPushContext& context) const;
    // Gives the flow id to wait with.
    uint64_t _StartOcclusionQuery(vPushContext& context, const vDirectCullOutputs& outputs);
    void _OcclusionQueryNode(vPushContext& context, const vDirectCullOutputs& outputs);
    void _FillDisplayLists(vPushContext& context, const vDLEntries& entries,
                           const vDirectCullOutputs& outputs, std::vector<uint8_t>& occlusion);
    // Draws the level of detail that the distance asks for.
    void _DrawChain(uint32_t chain, const vDirectCullRecord& record, const vDirectDLEntry& entry);
    void _PushPickId(vPacket& packet, uint32_t nodeId) const;
    void _QueuePreparation(uint32_t record);
    void _PushComputeTasks(vPushContext& context, const vDLEntries& entries,
                           const vDirectCullOutputs& outputs) const;
    void _EndPrepare();

    // vDirectCS_Packets.cpp
    void _PreparePrimitives();
    void _CompleteRecordsMT(uint32_t begin, uint32_t end);
    void _GenerateSortKeysMT(uint32_t begin, uint32_t end);
    void _PushPackets(vPushContext& context);

    // vDirectCS_RayTracing.cpp
    void _FollowSharedStructures();
    void _CompleteStructures();
    void _AddRayTracingInstance(uint32_t chain, uint32_t entryIndex, uint32_t passId);
    void _UpdateAccelerationStructures(vPushContext& context);

    vDirectScene* m_Owner;
    const uint32_t m_Index;
    uint32_t m_HighestNodeId = 0;  // ever registered
    vColumns m_Columns;
    std::vector<uint32_t> m_JobCounts;  // of the last cull: nodes in the build queue, by job

    vNEIndexMap<uint32_t> m_ClipPlaneSlots;      // by plane id; never shrinks
    std::vector<vDirectPlane> m_NodeClipPlanes;  // by plane slot, as of the last cull
    std::vector<vDirectPlane> m_GlobalClipPlanes;

    std::unique_ptr<vDirectCSImpl> m_impl;
    vOcclusionContextImpl* m_OcclusionContext = nullptr;  // null while occlusion culling is off
    bool m_IsRayTracingDirty = true;                      // the instances may have changed

    // Of the running Prepare
    std::vector<vDirectPacketRecord> m_Packets;
    std::vector<vDirectPrepareRecord> m_PrepareRecords;
    std::vector<vDirectRTPrepareRecord> m_RTPrepareRecords;
    std::vector<uint32_t> m_PreparedRecords;  // draw records whose primitive becomes ready
    // Nodes share primitives; each may be prepared only once.
    std::unordered_set<vPrimitive*> m_QueuedPrimitives;
    std::unordered_set<vPrimitive*> m_QueuedRTPrimitives;
    std::map<uint32_t, std::vector<vDirectRTInstance>> m_RTInstances;  // by ray-tracing pass id
    std::vector<uint32_t> m_RTPreparedRecords;                         // as m_PreparedRecords
    std::vector<uint32_t> m_NewStructures;                             // vBLAS

    // Culling systems share primitives, and with them their bottom-level structures. Counts how often some of
    // them were replaced or dropped; beside it, up to where this system knows of it.
    inline static uint32_t s_StructureStamp = 0;
    uint32_t m_StructureStamp = 0;
    uint32_t m_UnloadCount = 0;  // up to where this system knows of vSharedBuffers::s_UnloadCount
};
