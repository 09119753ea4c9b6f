#include "render/vVolRender.h"

#include <Arbor/KelGraphicMaterial.h>
#include <Kiln/vPushContext.h>

#include <limits>

#include "render/vVolRenderGuards.h"
#include "vid/vVidDirectRender.h"
#include "views/vNEViewpointRenderData.h"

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
      m_Tracker(vVolStateTracker::GetInstance()) {
    m_UVTransform[15] = std::numeric_limits<float>::infinity();
    m_UVSets.fill(vTexCoordBinding_DefaultSetKey());
    m_UVSetsHash = vTexCoordBinding_Hash(m_UVSets);
}

vVolRender::~vVolRender() {
    if (m_Generator) {
        m_Generator->EmptyPrimitivePool();
    }
}

vDisplayList* vVolRender::_GetPass() const {
    return m_PushContext ? m_PushContext->GetCurrentList() : nullptr;
}

vNEViewpointRenderData* vVolRender::_GetRenderData() const {
    return m_PushContext ? m_PushContext->m_RenderData.Get() : nullptr;
}

void vVolRender::_AdvanceVIDSequence() {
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
    m_Tracker->SetStencilReplace(static_cast<uint8_t>(m_DecalStencilId));
    vVolBatchKey key = _MakeBatchKey(kind, topology, count);
    key.m_DecalKey = 4 * m_DecalDrawCount;
    return key;
}

void vVolRender::BeginDraw(KelViewpoint* viewpoint) {
    KelDrawRender::BeginDraw(viewpoint);
}

void vVolRender::EndDraw(KelViewpoint* viewpoint) {
    KelDrawRender::EndDraw(viewpoint);
}

void vVolRender::BeginDrawDL(uint32_t elementType) {
    KelDrawRender::BeginDrawDL(elementType);
}

void vVolRender::EndDrawDL(uint32_t elementType) {
    KelDrawRender::EndDrawDL(elementType);
}

l_KelVisuVIDDirectRenderer* vVolRender::GetVIDDirectRenderer(l_KelVisuVIDDirectRendererShader*) {
    return nullptr;
}
