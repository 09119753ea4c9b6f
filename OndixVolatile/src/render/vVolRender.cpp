/*
 * Gives the render its starting state and packs its current state into the values that draws are
 * batched by. The constructor links the shared services, puts presets into the state tracker,
 * records two commands and reads the support's quality. Batch keys are snapshots of the members
 * and the tracker, so material, matrix and states have to be set before a key is made. The pass
 * helpers go through m_PushContext and answer null or false without one. m_VIDSequence ties batch
 * keys and the host's direct renderer to one drawing order.
 */
#include "render/vVolRender.h"

#include <Arbor/KelGraphicMaterial.h>
#include <Arbor/KelRurBaseEnv.h>
#include <Arbor/KelSupport.h>
#include <Arbor/l_KelSupport.h>
#include <Kiln/vCommandRecorders.h>
#include <Kiln/vPushContext.h>
#include <Kiln/vRenderMatrix.h>

#include <limits>

#include "cameras/vNECameraSet.h"
#include "engine/vNEDefaultResources.h"
#include "render/vVolRenderGuards.h"
#include "vid/vVidDirectRenderer.h"
#include "viewdata/vNEViewpointRenderData.h"

const KelMetaClass* vVolRender::MetaObject() {
    static const KelMetaClass meta("vVolRender", KelDrawRender::MetaObject());
    return &meta;
}

vVolRender::vVolRender(KelSupport* support, vPassSystemRuntime* runtime, vNEMaterialCache* materials)
    : KelDrawRender(support),
      m_MaterialCache(materials),
      m_Runtime(runtime),
      m_Generator(vVolPacketGenerator::GetInstance()),
      m_MaterialPool(vVolMaterialPool::GetInstance()),
      m_Tracker(vVolStateTracker::GetInstance()),
      m_IsNotAnQTS(KelRurBaseEnv::IsNotAnQTS()) {
    // _HasUVTransform takes a last element that is not finite to mean that no transform is set.
    m_UVTransform[15] = std::numeric_limits<float>::infinity();
    m_UVSets.fill(vTexCoordBinding_DefaultSetKey());
    m_UVSetsHash = vTexCoordBinding_Hash(m_UVSets);
    if (const vNEDefaultResources* const resources = vNEDefaultResources::GetInstance()) {
        m_DefaultEffect = resources->GetEffect(vNEDefaultResources::Effect::BaseShaded);
        if (m_MaterialPool) {
            m_ClearStencilMaterial =
                m_MaterialPool->GetMaterial(resources->GetEffect(vNEDefaultResources::Effect::Scissor));
        }
    }
    // Virtual calls in a constructor run this class's versions, so a derived render's overrides
    // take no part here.
    UpdateModelViewMatrix();
    UpdateTextureMatrix();
    if (m_Tracker) {
        m_Tracker->ApplyDepthStencilPreset(vVolStateTracker::eNoDepth);
        m_Tracker->ApplyRasterizerPreset();
        m_Tracker->ApplyBlendPreset(vVolStateTracker::eOpaque);
    }
    _CreateActions();
    // Without a support the capping and offset permissions keep their default, false.
    if (support) {
        _ReadSupport(*support->GetLetter());
    }
}

vVolRender::~vVolRender() {
    if (m_Generator) {
        m_Generator->EmptyPrimitivePool();
    }
}

// Packets hold them until the frame has run, and no render lives longer.
void vVolRender::_CreateActions() {
    constexpr uint32_t kStencil = 8;
    vActionRecorder clear;
    clear.ClearFramebuffer({.m_Mask = kStencil});
    m_ClearStencilAction = vCmdGroupManager::CreateActionCommand(clear, vCmdGroupManager::kFrameOnly);
    vActionRecorder barrier;
    barrier.MemBarrier();
    m_BarrierAction = vCmdGroupManager::CreateActionCommand(barrier, vCmdGroupManager::kFrameOnly);
}

void vVolRender::_ReadSupport(const l_KelSupport& support) {
    if (support.IsSubSupport()) {
        SetSubSupportData(support.GetSubSupportData());
    }
    const RurQualityData& quality = support.GetCurrentQuality(!support.IsDynamicMode());
    m_MayCapInColors = quality.m_MulticolorCapping == 1;
    m_OffsetVeto = quality.m_ZFightRemoval;
    // Each of the three depth techniques alone forbids offsets. A m_ZFightRemoval of 2, say, gives
    // false here and stays readable as 2 in m_OffsetVeto.
    m_MayOffsetPolygons =
        quality.m_LogDepth != 1 && quality.m_FragmentDepthOffset != 1 && quality.m_ZFightRemoval == 0;
}

vDisplayList* vVolRender::_GetPass() const {
    return m_PushContext ? m_PushContext->GetCurrentList() : nullptr;
}

vNEViewpointRenderData* vVolRender::_GetRenderData() const {
    return m_PushContext ? m_PushContext->m_RenderData.Get() : nullptr;
}

bool vVolRender::_PassRequires(vNEFilter::EType filter) const {
    const vDisplayList* const pass = _GetPass();
    // One common bit is enough: a required mask of 0110 meets a filter of 0100.
    return pass && (pass->m_RequiredMask & vNEFilter::GetFilter(filter).to_ullong()) != 0;
}

uint32_t vVolRender::_GetViewportProjection() {
    // The bool picks the entry, 0 without and 1 with a range of depths. A handle once made is
    // reused until its entry is kNoMatrix again.
    vRenderMatrixHandle& projection = m_ViewportProjections[_Has2DDepth()];
    if (projection == kNoMatrix) {
        const KelViewportRectangle area = _GetVisibleArea();
        const bool isTile = m_State.m_TiledMode == 1;
        // A tile is projected from its own origin: one 512 wide at x 1024 spans 0 to 512, not 1024
        // to 1536.
        const double left = isTile ? 0 : area.m_X;
        const double bottom = isTile ? 0 : area.m_Y;
        vMatrix matrix;
        // An empty area has no extent to project, so the matrix stays as constructed, yet it still
        // gets a handle.
        if (area.m_Width > 0 && area.m_Height > 0) {
            vNECameraSet::ComputeOrthographicProjection(matrix, left, left + area.m_Width, bottom,
                                                        bottom + area.m_Height, _Has2DDepth() ? -20 : 0,
                                                        _Has2DDepth() ? 20 : 1);
        }
        projection = vRenderMatrix::CreateVolatile(matrix.Data());
    }
    return projection;
}

void vVolRender::_AdvanceVIDSequence() {
    // The number becomes the scissor key of later batch keys, so draws before and after the step
    // differ in their keys. The direct renderer has its own copy, which must follow.
    ++m_VIDSequence;
    if (m_VIDDirectRenderer) {
        m_VIDDirectRenderer->SetDrawOrder(m_VIDSequence);
    }
}

vVolBatchKey vVolRender::_MakeBatchKey(vVolStateKind kind, vGeometryTopology::Type topology,
                                       uint32_t count) const {
    vVolBatchKey key;
    key.m_Material = m_CurrentMaterial;
    key.m_Matrix = m_ModelViewMatrix;
    key.m_Topology = topology;
    key.m_State = m_Tracker ? m_Tracker->GetStateResource(kind) : nullptr;
    key.m_ScissorKey = m_VIDSequence;
    key.m_BranchId = m_DrawGeomIndex;
    key.m_Count = count;
    key.m_Depth = m_CurrentDepth;
    key.m_DrawLayer = m_DrawLayer;
    return key;
}

vVolBatchKey vVolRender::_MakeDecalBatchKey(vVolStateKind kind, vGeometryTopology::Type topology,
                                            uint32_t count) const {
    if (m_DecalStack.empty() || !m_Tracker) {
        return _MakeBatchKey(kind, topology, count);
    }
    const vVolStateGuard state(*m_Tracker);
    // This must precede _MakeBatchKey, which reads the state resource from the tracker. The cast
    // drops kDecalIdIsUsed: 0x80000005 becomes 5.
    m_Tracker->SetStencilReplace(static_cast<uint8_t>(m_DecalStencilId));
    vVolBatchKey key = _MakeBatchKey(kind, topology, count);
    // Successive counts lie four apart: 1 gives 4, 2 gives 8.
    key.m_DecalKey = 4 * m_DecalDrawCount;
    return key;
}

l_KelVisuVIDDirectRenderer* vVolRender::GetVIDDirectRenderer(l_KelVisuVIDDirectRendererShader* shader) {
    // Only the call that creates the renderer uses the shader. Context and order are handed over
    // on each call, as both may have changed since. The render keeps ownership of what it returns.
    if (!m_VIDDirectRenderer) {
        m_VIDDirectRenderer = std::make_unique<vVidDirectRenderer>(this, shader);
    }
    m_VIDDirectRenderer->SetPushContext(m_PushContext);
    m_VIDDirectRenderer->SetDrawOrder(m_VIDSequence);
    return m_VIDDirectRenderer.get();
}
