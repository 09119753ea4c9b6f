/*
 * Queues an action-only packet that clears the stencil, at a place among the decals set by the
 * order it is given. The constructor records the clear once as an action command, each Push sends
 * it again under a new sort key, and the destructor gives it back.
 */
#include "drawing/vDirectClearRenderable.h"

#include <Kiln/vCommandRecorders.h>
#include <Kiln/vMaterial.h>
#include <Kiln/vNodeBase.h>
#include <Kiln/vPushContext.h>
#include <Kiln/vSortKey.h>

#include <new>

vDirectClearRenderable* vDirectClearRenderable::Create(uint32_t order, vMaterial* material) {
    // Null when the memory runs out.
    return new (std::nothrow) vDirectClearRenderable(order, material);
}

vDirectClearRenderable::vDirectClearRenderable(uint32_t order, vMaterial* material)
    : m_Order(order), m_Material(material) {
    constexpr uint32_t kStencil = 8;
    vActionRecorder clear;
    clear.ClearFramebuffer({.m_Mask = kStencil});  // the depth still hides what is drawn later
    m_ClearAction = vCmdGroupManager::CreateActionCommand(clear);
}

vDirectClearRenderable::~vDirectClearRenderable() {
    vCmdGroupManager::Delete(m_ClearAction);
}

void vDirectClearRenderable::Push(vPushContext& context, vNode3D* node) {
    vPacket packet;
    packet.m_Material = m_Material.Get();
    packet.m_Matrix = node->m_WorldMatrix;
    packet.m_Action = m_ClearAction;
    // The formula is the decals' own, so the order must be above their highest index: after decal
    // 4 with 4 * 4 + 1 = 17, an order of 5 gives 21.
    const ONK::vUInt128 key =
        vSortKey::Generate(vSortKey::kAfterAllScissors, m_Order * 4 + 1, vSortOrder::None, nullptr, 0, 0.0f,
                           0, 0, 0, false, false, 1, 0);
    const auto semantics = vSemanticContext::CreateFromPushContext(&context);
    vPushContext::PushPacket(context, key, packet, *semantics);
}
