/*
 * Fills textures or a buffer with the values that a pass gives. vPass_Clear builds one
 * vTargetClear and applies it to the named depth targets, then to the colour targets;
 * vPass_ClearBuffer fills a whole buffer or a single word. Both report MissingResource when a
 * clear does not succeed.
 */
#include "Kiln/vPassDesc.h"
#include "Kiln/vPasses.h"
#include "Kiln/vPushContext.h"
#include "Kiln/vTargetClear.h"

#include <Anvil/vGraphicsCore.h>
#include <Anvil/vTextureOperations.h>

vPass::Outcome vPass_Clear::Execute(vPushContext& context, const vPassDesc& desc) {
    using Use = vPassSystemRuntime::Use;

    vPassSystemRuntime* const runtime = context.GetRuntime();
    const vTargetClear clear(desc);
    const uint32_t layer = desc.GetWord(vPassKey::Slice);
    bool isComplete = true;
    // The writer's key tells which parts are cleared; the values that come with it tell the same.
    for (const vPassKey key :
         {vPassKey::DepthStencilTargets, vPassKey::DepthTargets, vPassKey::StencilTargets}) {
        for (uint32_t i = 0; i < desc.GetCount(key); ++i) {
            const vTexturePart target = runtime->FindTarget(desc.GetText(key, i), Use::Depth);
            // The old isComplete stands last, so one failure does not keep later targets from
            // being cleared. The texture is tested first, so nothing is cleared without one.
            isComplete = target.m_Texture != 0 && clear.ClearDepthStencil(target, layer) && isComplete;
        }
    }
    for (uint32_t i = 0; i < desc.GetCount(vPassKey::RenderTargets); ++i) {
        const vTexturePart target = runtime->FindTarget(desc.GetText(vPassKey::RenderTargets, i), Use::Color);
        isComplete = target.m_Texture != 0 && clear.ClearColor(target, 0, layer) && isComplete;
    }
    return isComplete ? Outcome::Run : Outcome::MissingResource;
}

vPass::Outcome vPass_ClearBuffer::Execute(vPushContext& context, const vPassDesc& desc) {
    constexpr uint32_t kWholeBuffer = 0xFFFFFFFF;

    const uint32_t buffer = context.GetRuntime()->GetBuffer(desc.GetText(vPassKey::Buffer));
    const uint32_t value = desc.GetWord(vPassKey::Value);
    const uint32_t offset = desc.GetWord(vPassKey::Offset);
    // An offset with all bits set asks for the whole buffer. Otherwise only the four bytes of one
    // value are written, starting at the offset.
    const bool isDone =
        offset == kWholeBuffer
            ? vTextureOperations::ClearBuffer(buffer, 0, vGraphicsCore::GetBufferSize(buffer), value)
            : vTextureOperations::ClearBuffer(buffer, offset, sizeof(value), value);
    return isDone ? Outcome::Run : Outcome::MissingResource;
}
