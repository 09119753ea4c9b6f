/*
 * Holds the state of one request from culling to drawing. Begin takes over its cameras and
 * settings and makes a pass entry with a display list for each step of the program; PushPacket
 * then fills the list of the current pass, and RunComputeTasks runs the tasks. Recycle empties
 * everything but keeps lists and arrays for the next use. Begin appends to the cameras and passes,
 * so it needs a context that is new or recycled.
 */
#include "Kiln/vPushContext.h"

#include "Kiln/vConstantBuffers.h"
#include "Kiln/vPass.h"
#include "Kiln/vPassDesc.h"
#include "Kiln/vPassProgram.h"
#include "Kiln/vPassSystemRuntime.h"
#include "Kiln/vRenderRequest.h"
#include "Kiln/vTextureResource.h"

#include <Anvil/vCapabilitiesManager.h>
#include <Anvil/vRenderEngineConfig.h>
#include <Anvil/vSoftwareDevice.h>
#include <OndixKernel/vLog.h>

#include <algorithm>

namespace {

// Colours stay as the host gave them unless somebody encodes the finished picture.
bool IsGammaCorrected() {
    const auto* const manager = vRenderEngineConfigManager::GetInstance();
    const vRenderEngineConfig* const config = manager != nullptr ? manager->GetConfig() : nullptr;
    return config != nullptr && config->IsGammaCorrectionAvailable();
}

}  // namespace

vPushContext::vPushContext()
    : m_CullingOutputs(m_FrameAllocator),
      m_HighestNodeIds(m_FrameAllocator),
      m_ConstantBuffers(std::make_unique<vConstantBuffers>()),
      m_ExecutionContext{this, nullptr, {}} {}

vPushContext::~vPushContext() {
    Recycle();
}

void vPushContext::Begin(const vRenderRequest& request) {
    m_PassThrough = request.m_PassThrough;
    m_RenderData = request.m_RenderData;
    m_PointScale = request.m_PointScale;
    m_PictureScale = request.m_PictureScale;
    m_HeldCameras = request.m_Cameras;
    // m_Cameras has plain pointers; the references in m_HeldCameras keep them valid until Recycle.
    for (const ONK::vRefPtr<vCamera>& camera : m_HeldCameras) {
        m_Cameras.push_back(camera.Get());
    }
    m_CullingCameras = m_Cameras;

    m_Runtime = request.m_Runtime;
    // Without runtime or program the context gets no passes, and PushPacket then drops what it is
    // given.
    m_Program = m_Runtime ? m_Runtime->GetProgram(request.m_PassIndex) : nullptr;
    if (m_Program) {
        m_ExecutionContext.m_Resources = m_Runtime.Get();
        // Cameras and render data must be set by now, because _AddPass reads both.
        for (size_t i = 0; i < m_Program->m_Steps.size(); ++i) {
            _AddPass(i);
        }
        _AddRayTracing();
    }
}

void vPushContext::Recycle() {
    m_PassThrough.reset();
    m_RenderData = nullptr;
    m_Cameras.clear();
    m_CullingCameras.clear();
    // Before m_Passes is cleared, as its entries tell which lists were in use. The cameras are let
    // go of after that, so no list keeps a pointer to one.
    for (const vPassEntry& entry : m_Passes) {
        entry.m_DisplayList->Clear();
        entry.m_DisplayList->m_Camera = nullptr;
    }
    m_Passes.clear();
    m_HeldCameras.clear();
    ClearCurrentPass();
    m_PrepareVolatile = m_NothingToDraw = m_ProjectedDepths = 0;

    // The maps lie in the frame memory.
    m_CullingOutputs = FrameMap<void**>(m_FrameAllocator);
    m_HighestNodeIds = FrameMap<uint32_t>(m_FrameAllocator);
    // Only after both maps were replaced, since the old ones still had their nodes in this memory.
    m_FrameAllocator.Reset();
    std::ranges::fill(m_RecordOffsets, 0);
    // Only the count goes back; the records stay allocated for ReserveJobRecords.
    m_JobRecordCount = 0;
    m_MarkColors.clear();
    m_GlassMarks.clear();
    m_GlassBits = nullptr;

    m_RayTracingScenes.clear();
    m_RayTracingPasses.clear();
    m_ComputeTasks.clear();
    m_OcclusionContext = nullptr;
    m_PassParameters = 0;
    m_FrameFlags = 0;
    m_RenderBatch.Clear();
    m_ConstantBuffers->Clear();
    m_ExecutionContext.m_Materials.Clear();
    m_ExecutionContext.m_Resources = nullptr;
    m_Request = nullptr;
    m_ExecutedTaskCount = 0;
    m_Program.reset();
    // After the scenes and m_Resources, which point to what the runtime gave.
    m_Runtime = nullptr;
}

// Needs a program. The flag is one higher than the number that the render data knows, with 0 for a
// pass that can't be left out: flag 3 asks for number 2. Without render data no pass is skipped.
bool vPushContext::IsSkipped(size_t pass) const {
    const uint32_t flag = m_Program->m_Steps[pass].m_SkipFlag;
    const vRenderDataReader* const renderData = m_RenderData.GetReader();
    return flag != 0 && renderData != nullptr && renderData->IsPassSkipped(flag - 1);
}

vCullJobRecord* vPushContext::ReserveJobRecords(uint32_t count) {
    // Grows but never shrinks. With 100 records, 60 of them in use, a call for 30 keeps the size
    // and one for 50 makes it 110; both return record 60. Growing may move the array, so pointers
    // from earlier calls end here. The count in use is left to the caller, and reused records
    // still have their old values.
    m_JobRecords.resize(std::max<size_t>(m_JobRecords.size(), size_t{m_JobRecordCount} + count));
    return m_JobRecords.data() + m_JobRecordCount;
}

uint8_t vPushContext::AddMarkColor(const std::array<float, 4>& color) {
    const auto found = std::ranges::find(m_MarkColors, color);
    // Taken before push_back, which makes `found` invalid. For a new colour `found` is the end, so
    // with two in the list it gets 3, while the second one again gets 2.
    const auto number = static_cast<uint8_t>(found - m_MarkColors.begin() + 1);
    if (found == m_MarkColors.end()) {
        m_MarkColors.push_back(color);
    }
    return number;
}

uint32_t vPushContext::GetGlassBits() const {
    return m_GlassBits ? m_GlassBits->GetHandle() : 0;
}

void vPushContext::BindMaterial(const vRuntimeMaterial& material) {
    m_RenderBatch.Append(
        {++m_CommandNumber,
         vBindMaterialCommand{material.m_CommandGroup, material.m_DescriptorSet, material.m_SamplerSet}});
}

void vPushContext::UnbindMaterial() {
    BindMaterial({});
}

void vPushContext::PushPacket(vPushContext& context, const ONK::vUInt128& key, const vPacket& packet,
                              vSemanticContext& semantics, vSemanticHelper::BatchArray* batches) {
    vDisplayList* const list = context.GetCurrentList();
    // Without a current pass, or when the list doesn't take the packet, no sort key may be added,
    // as it would name another packet.
    if (list != nullptr && list->AddPacket(packet)) {
        // The packet was added just now, so its index is the count less one: 4 for the fifth.
        list->AddSortKey({key, list->GetPacketCount() - 1, 1}, context.m_CurrentPass, context.m_RenderBatch);
        // Little of what lamps see is drawn: its values wait for that.
        const bool isOfLamp = list->m_Camera && list->m_Camera->m_IsOfLamp;
        // In this case packet.m_Material must be set.
        if (batches != nullptr && vSoftwareDevice::IsDrawing() && !isOfLamp) {
            context.m_ConstantBuffers->Add(context, *packet.m_Material, semantics, batches);
        }
    }
}

void vPushContext::RunComputeTasks() {
    vPrepareContext prepareContext;
    prepareContext.m_ExecutionContext = &m_ExecutionContext;
    if (m_Request != nullptr) {
        for (const auto& task : m_Request->m_ComputeTasks) {
            _RunTask(*task, prepareContext);
        }
    }
    // These stay in the list until Recycle, so a second call would run and count them again.
    for (const auto& task : m_ComputeTasks) {
        _RunTask(*task, prepareContext);
    }
    m_RenderBatch.Execute();
}

void vPushContext::_RunTask(vNEComputeTask& task, vPrepareContext& prepareContext) {
    task.Prepare(&prepareContext, nullptr);
    task.Execute(&m_ExecutionContext, nullptr, &prepareContext);
    ++m_ExecutedTaskCount;
}

void vPushContext::_AddPass(size_t index) {
    const vPassProgram::Step& step = m_Program->m_Steps[index];
    // Indices come in rising order from 0, so at most one list is missing. After a group of five
    // passes, one of three uses the first three lists and leaves the others alone. Entries keep
    // plain pointers to the lists, which stay valid because the vector holds them by pointer.
    if (index == m_DisplayLists.size()) {
        m_DisplayLists.push_back(std::make_unique<vDisplayList>());
    }
    vDisplayList& list = *m_DisplayLists[index];
    const bool hasCamera = step.m_CameraIndex < m_Cameras.size();
    // A pass with filter mask 0 takes no elements anyway, so it can do without a camera and isn't
    // reported.
    if (!hasCamera && step.m_FilterMask != 0) {
        ONK::LogOnce(4, "Pass \"%s\" draws nothing: the request has no camera %u",
                     step.m_Desc->GetName().data(), step.m_CameraIndex);
    }
    list.m_Camera = hasCamera ? m_Cameras[step.m_CameraIndex] : nullptr;
    list.m_CameraIndex = hasCamera ? step.m_CameraIndex : 0xFFFFFFFF;
    // Lamps see most of the scene, and few frames draw their maps.
    const bool takesElements = hasCamera && !(list.m_Camera->m_IsOfLamp && IsSkipped(index));
    list.m_FilterMask = takesElements ? step.m_FilterMask : 0;
    list.m_RequiredMask = takesElements ? step.m_RequiredMask : 0;
    list.m_Width = step.m_Width;
    list.m_Height = step.m_Height;
    list.m_SortOrder = step.m_SortOrder;
    list.m_GammaToLinear = step.m_IsLinear && IsGammaCorrected() ? 1 : 0;
    list.m_RasterizerOverride = step.m_Rasterizer;
    list.m_DepthStencilOverride = step.m_DepthStencil;
    list.m_BlendOverride = step.m_Blend;
    list.m_PassDesc = step.m_PassDesc;
    list.m_RayTracingPassId = step.m_RayTracingPassId;
    // Takes the masks from the list and not from the step, so that entry and list agree when the
    // pass takes no elements.
    m_Passes.push_back(
        {step.m_PassDesc.m_Flags, list.m_FilterMask, list.m_RequiredMask, &list, step.m_Pass, 0});
}

void vPushContext::_AddRayTracing() {
    const vCapabilitiesManager* const capabilities = vCapabilitiesManager::GetInstance();
    if (capabilities == nullptr || !capabilities->IsAlgorithmSupported(vCapabilitiesManager::eRayTracing)) {
        return;
    }
    for (const vPassProgram::Step& step : m_Program->m_Steps) {
        const std::string_view name = step.m_Desc->GetText(vPassKey::AS);
        const uint32_t id = step.m_RayTracingPassId;
        vBVH* const structure = m_Runtime->GetBVH(name);
        // The order matters: an id is entered only if there is a structure, and then only the
        // first time. Steps that share an id thus give one scene, and a step without structure
        // doesn't use up the id for a later one.
        if (structure != nullptr && m_RayTracingPasses.try_emplace(id).second) {
            m_RayTracingPasses[id].m_ShaderBindingTable = m_Runtime->GetShaderBindingTable(name);
            m_RayTracingScenes.push_back({id, structure});
        }
    }
}
