#pragma once
#include <Anvil/vSoftwareDevice.h>
#include <Anvil/vxRenderBatch.h>
#include <Kiln/vCamera.h>
#include <Kiln/vDisplayList.h>
#include <Kiln/vExecutionContext.h>
#include <Kiln/vHighlightMap.h>
#include <Kiln/vNEComputeTask.h>
#include <Kiln/vPassThroughContext.h>
#include <Kiln/vRecyclePool.h>
#include <Kiln/vRenderDataRef.h>
#include <Kiln/vSemanticContext.h>
#include <OndixKernel/vAllocators.h>
#include <OndixKernel/vPointers.h>
#include <OndixKernel/vUInt128.h>

#include <array>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <unordered_map>
#include <vector>

class vBVH;
class vConstantBuffers;
class vCullingSystem;
class vOcclusionContextImpl;
class vPass;
class vPassSystemRuntime;
class vRenderRequest;
class vTextureResource;
struct vPassProgram;

// One pass of the context. A pass that takes no elements has both masks 0 and an empty display list.
struct vPassEntry {
    uint32_t m_Flags = 0;  // as in vRenderPassDesc
    uint64_t m_FilterMask = 0;
    uint64_t m_RequiredMask = 0;
    vDisplayList* m_DisplayList = nullptr;
    ONK::vRefPtr<vPass> m_PassObject;
    uint64_t m_Value = 0;
    bool m_IsKept = false;  // its targets still have what an earlier frame drew: it needn't run
    // Only these texels are drawn, after a clear of all: vShadowMaps has kept what the others had.
    std::optional<vSoftwareDevice::Rectangle> m_Changed = std::nullopt;
};

// Where the records of one culling job lie.
struct vCullJobRecord {
    uint32_t m_Offset = 0;
    uint32_t m_Count = 0;
};

// Everything that the culling systems and renderables of one request read and write, from its culling to its
// draws, which may come in a later frame. It comes from the render manager's pool. Main thread, except where
// a member says otherwise.
class vPushContext {
public:
    // Values by culling system, in the frame memory. Workers may read them while nobody inserts.
    template <class Value>
    using FrameMap =
        std::unordered_map<const vCullingSystem*, Value, std::hash<const vCullingSystem*>,
                           std::equal_to<const vCullingSystem*>,
                           ONK::vAlignedAllocatorWrapper<std::pair<const vCullingSystem* const, Value>, 16>>;

    struct RayTracingScene {
        uint32_t m_PassId = 0;
        vBVH* m_BVH = nullptr;
    };
    struct RayTracingPass {
        vShaderBindingTable* m_ShaderBindingTable = nullptr;
    };

    static constexpr uint32_t kNoPass = 0xFFFFFFFF;

    vPushContext();
    vPushContext(const vPushContext&) = delete;
    vPushContext& operator=(const vPushContext&) = delete;
    ~vPushContext();

    // Makes the context that of a request: its cameras, its render data, and an entry for each pass of its
    // group.
    void Begin(const vRenderRequest& request);
    // Ends all of that and keeps the memory. The pool calls it.
    void Recycle();

    // The pass that what is pushed goes to.
    void SetCurrentPass(uint32_t index) { m_CurrentPass = index; }
    void ClearCurrentPass() { m_CurrentPass = kNoPass; }
    uint32_t GetCurrentPass() const { return m_CurrentPass; }
    // Null when no pass is current.
    vDisplayList* GetCurrentList() const {
        return m_CurrentPass < m_Passes.size() ? m_Passes[m_CurrentPass].m_DisplayList : nullptr;
    }

    // Whether the render data leaves a pass out.
    bool IsSkipped(size_t pass) const;

    // Its memory lives as long as this use of the context.
    ONK::detail::vFrameAllocatorImpl& GetFrameAllocator() { return m_FrameAllocator; }

    // Room for `count` more records behind those in use; called before the jobs start.
    vCullJobRecord* ReserveJobRecords(uint32_t count);

    // Colours of marks that differ from the others, for the effects that show them. Gives the number that
    // draws name one by: its place in the list, from 1 on.
    uint8_t AddMarkColor(const std::array<float, 4>& color);
    const std::vector<std::array<float, 4>>& GetMarkColors() const { return m_MarkColors; }
    // The handle of m_GlassBits; 0 without any.
    uint32_t GetGlassBits() const;

    void BindMaterial(const vRuntimeMaterial& material);
    void UnbindMaterial();

    // Adds the draw and its rank to the current pass. Values that must be evaluated for it are appended to
    // `batches`, and the caller does it; without batches this is done when the pass is drawn.
    static void PushPacket(vPushContext& context, const ONK::vUInt128& key, const vPacket& packet,
                           vSemanticContext& semantics, vSemanticHelper::BatchArray* batches = nullptr);

    // What the passes work with. The request is the one that is drawn now, which may be a later one than that
    // of Begin; null between requests.
    void SetRequest(const vRenderRequest* request) { m_Request = request; }
    vPassSystemRuntime* GetRuntime() const { return m_Runtime.Get(); }
    const std::shared_ptr<const vPassProgram>& GetProgram() const { return m_Program; }
    vExecutionContext& GetExecutionContext() { return m_ExecutionContext; }
    vConstantBuffers& GetConstantBuffers() { return *m_ConstantBuffers; }
    // Runs the tasks of the request and of the context, then the commands that they recorded.
    void RunComputeTasks();
    uint32_t GetExecutedTaskCount() const { return m_ExecutedTaskCount; }

private:
    ONK::detail::vFrameAllocatorImpl m_FrameAllocator;  // before the maps that live in it

public:
    std::shared_ptr<vPassThroughContext> m_PassThrough;
    std::vector<vCamera*> m_Cameras;         // by camera index, 0 is the main one
    std::vector<vCamera*> m_CullingCameras;  // by a camera's culling index
    vRenderDataRef m_RenderData;
    float m_PointScale = 1;  // these two as in vRenderRequest
    float m_PictureScale = 1;
    std::vector<vPassEntry> m_Passes;
    // Of the transparent parts in the map of highlighted elements that was drawn last. Their bits have a
    // texture with a layer for each view.
    std::vector<vGlassMark> m_GlassMarks;
    ONK::vSmartPtr<vTextureResource> m_GlassBits;

    uint8_t m_PrepareVolatile = 0;
    uint8_t m_NothingToDraw = 0;
    uint8_t m_ProjectedDepths = 0;

    uint64_t m_RecordOffsets[2] = {};   // the record offset is their difference
    FrameMap<void**> m_CullingOutputs;  // record pointers by node id
    FrameMap<uint32_t> m_HighestNodeIds;
    uint32_t m_JobRecordCount = 0;  // in use

    std::vector<RayTracingScene> m_RayTracingScenes;  // empty unless ray tracing is supported
    std::map<uint32_t, RayTracingPass> m_RayTracingPasses;
    std::vector<std::unique_ptr<vNEComputeTask>> m_ComputeTasks;
    vOcclusionContextImpl* m_OcclusionContext = nullptr;
    uint32_t m_PassParameters = 0;
    uint32_t m_FrameFlags = 0;  // bit 0: semantics were executed

    vxRenderBatch m_RenderBatch;
    ONK::vUInt128 m_CommandNumber;  // of the last command
    vStateContext m_StateContext{*this};

private:
    void _AddPass(size_t index);
    void _AddRayTracing();
    void _RunTask(vNEComputeTask& task, vPrepareContext& prepareContext);

    uint32_t m_CurrentPass = kNoPass;
    std::vector<ONK::vRefPtr<vCamera>> m_HeldCameras;
    std::vector<std::unique_ptr<vDisplayList>>
        m_DisplayLists;  // one a pass; those beyond wait for larger groups
    std::vector<vCullJobRecord> m_JobRecords;
    std::vector<std::array<float, 4>> m_MarkColors;
    ONK::vSmartPtr<vPassSystemRuntime> m_Runtime;
    std::shared_ptr<const vPassProgram> m_Program;
    const std::unique_ptr<vConstantBuffers> m_ConstantBuffers;
    vExecutionContext m_ExecutionContext;
    const vRenderRequest* m_Request = nullptr;
    uint32_t m_ExecutedTaskCount = 0;  // since Begin
};
