/*
 * Draws the bounding volume of one decal so that only pixels carrying its stencil value are
 * painted. The constructor prepares what stays the same for every frame, a states override and a
 * memory barrier, and Push joins both with the volume's mesh, the material and the node's matrix
 * in one packet. The destructor returns the host material's reference that came in with the
 * description.
 */
#include "drawing/vDirectDecalRenderable.h"

#include <Anvil/vRenderStates.h>
#include <Arbor/RurSGMaterialUpdateSubscriber.h>
#include <Kiln/vCommandRecorders.h>
#include <Kiln/vMaterial.h>
#include <Kiln/vNodeBase.h>
#include <Kiln/vPrimitive.h>
#include <Kiln/vPushContext.h>
#include <Kiln/vSortKey.h>

#include <new>
#include <utility>

namespace {

// Blends the picture over what carries the decal's mark, seen from either side of the volume.
uint32_t CreateStates(uint8_t stencilValue) {
    vRasterizerState::Override rasterizer;
    rasterizer.m_Mask = vRasterizerState::Override::eCull | vRasterizerState::Override::eByte21;
    rasterizer.m_Byte21 = 1;

    constexpr vDepthStencilState::Face kFace = {.m_Comparison = vComparison::Equal};
    vDepthStencilState::Override depthStencil;
    depthStencil.m_Front = depthStencil.m_Back = kFace;
    // The depth comparison lets everything pass, so the stencil alone decides where the picture
    // appears.
    depthStencil.m_Comparison = vComparison::Always;
    // All eight bits take part, as the reference is a whole uint8_t.
    depthStencil.m_StencilMask = 255;
    depthStencil.m_StencilReference = stencilValue;
    depthStencil.m_Mask = vDepthStencilState::Override::eStencil | vDepthStencilState::Override::eDepthTest;
    depthStencil.m_DepthTest = 1;
    depthStencil.m_Stencil = 1;

    vBlendState::Override blend;
    vBlendState::Target& color = blend.m_Targets[0];
    color.m_WriteMask = 15;
    color.m_Blend = 1;
    // The colour becomes source * a + target * (1 - a), while alpha adds up: a source alpha of
    // 0.25 over 0.5 gives 0.25 + 0.5 * 0.75 = 0.625.
    color.m_SrcColor = vBlendFactor::SourceAlpha;
    color.m_SrcAlpha = vBlendFactor::One;
    color.m_DstColor = color.m_DstAlpha = vBlendFactor::InverseSourceAlpha;
    blend.m_Targets[1].m_Blend = 1;  // writes nothing
    blend.m_Mask = 3;
    return vStatesOverride::Create(rasterizer, depthStencil, blend);
}

}  // namespace

vDirectDecalRenderable* vDirectDecalRenderable::Create(vDesc desc) {
    return new (std::nothrow) vDirectDecalRenderable(std::move(desc));
}

// The states read the stencil value from m_Desc, not from the parameter that was moved from. This
// relies on m_Desc being declared before m_StatesOverride.
vDirectDecalRenderable::vDirectDecalRenderable(vDesc desc)
    : m_Desc(std::move(desc)), m_StatesOverride(CreateStates(m_Desc.m_StencilValue)) {
    constexpr uint32_t kBarrierFlags = 0x6018;  // the marks must be there
    vActionRecorder barrier;
    barrier.MemBarrier(kBarrierFlags);
    m_BarrierAction = vCmdGroupManager::CreateActionCommand(barrier);
}

vDirectDecalRenderable::~vDirectDecalRenderable() {
    // Pairs with the AddRefMat whose result is m_MaterialId. Without both pointers there is
    // nothing to give back.
    if (m_Desc.m_Subscriber != nullptr && m_Desc.m_Observer != nullptr) {
        m_Desc.m_Subscriber->ReleaseMat(m_Desc.m_Observer, m_Desc.m_MaterialId);
    }
    vCmdGroupManager::Delete(m_BarrierAction);
}

void vDirectDecalRenderable::Push(vPushContext& context, vNode3D* node) {
    // The key below needs the list's sort order, so without a current list nothing is queued.
    const vDisplayList* const list = context.GetCurrentList();
    if (list == nullptr) {
        return;
    }
    vPacket packet;
    packet.m_Material = m_Desc.m_Material.Get();
    packet.m_Matrix = node->m_WorldMatrix;
    packet.m_StatesOverride = m_StatesOverride;
    packet.m_Action = m_BarrierAction;
    packet.m_Mesh = m_Desc.m_BoundingPrimitive->m_Mesh;
    packet.m_DrawCommand = m_Desc.m_BoundingPrimitive->m_DrawCommand;
    // Decal index 3 gives 3 * 4 + 1 = 13, and the clear that ends the decals counts in the same
    // steps. Decals of equal index still differ by their primitive number.
    const ONK::vUInt128 key = vSortKey::Generate(vSortKey::kAfterAllScissors, m_Desc.m_DecalIndex * 4 + 1,
                                                 list->m_SortOrder, packet.m_Material, packet.m_Matrix, 0.0f,
                                                 m_Desc.m_PrimitiveNumber, 0, 0, false, false, 1, 0);
    const auto semantics = vSemanticContext::CreateFromPushContext(&context);
    vPushContext::PushPacket(context, key, packet, *semantics);
}
