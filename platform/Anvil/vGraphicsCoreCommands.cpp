/*
 * Turns read-backs, mip generation and barriers into numbered commands at the end of a batch, and
 * counts frames. Nothing is carried out at the time of the call. Resource batches and the sets of
 * materials have no state here, so their functions are empty.
 */
#include <Anvil/vGraphicsCore.h>
#include <Anvil/vxRenderBatch.h>

#include <atomic>

namespace {

// Initialized at compile time, so it can be used before any dynamic initialization.
constinit std::atomic<uint32_t> s_FrameIndex = 0;

}  // namespace

vResourceBatch* vGraphicsCore::AcquireResourceBatch() {
    static vResourceBatch s_Batch;
    return &s_Batch;
}

void vGraphicsCore::ReleaseResourceBatch(vResourceBatch*) {}

void vGraphicsCore::DeleteDescriptorSet(uint32_t) {}

void vGraphicsCore::DeleteSamplerSet(uint32_t) {}

void vGraphicsCore::ReadBack(vxRenderBatch& batch, ONK::vUInt128& number, const vBuffer::Region& region,
                             const vReadBackCallback& callback) {
    ReadBackSLI(batch, number, region, callback, {});
}

void vGraphicsCore::ReadBackSLI(vxRenderBatch& batch, ONK::vUInt128& number, const vBuffer::Region& region,
                                const vReadBackCallback& first, const vReadBackCallback& second) {
    // The number advances before its use: a caller's 7 becomes 8, and the command gets 8. Both
    // callbacks share this one command.
    batch.Append({++number, vReadBackCommand{region, {first, second}}});
}

void vGraphicsCore::GenerateMips(vxRenderBatch& batch, const ONK::vUInt128& number, uint32_t texture) {
    batch.Append({number, vGenerateMipsCommand{texture}});
}

void vGraphicsCore::__faststorefence(vxRenderBatch& batch, const ONK::vUInt128& number,
                                     uint32_t barrierFlags) {
    batch.Append({number, vMemoryBarrierCommand{barrierFlags}});
}

uint32_t vGraphicsCore::GetCurrentFrameIndex() {
    return s_FrameIndex;
}

void vGraphicsCore::AdvanceFrame() {
    ++s_FrameIndex;
}
