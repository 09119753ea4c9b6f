/*
 * Culls one block of slots with a private copy of the context, whose column pointers are moved to
 * the block's first slot. Blocks don't overlap, so jobs write records and queue entries without
 * locking, and add their totals to the shared context at the end.
 */
#include "culling/vDirectCS.h"

void vDirectCS::_CullJob(vDirectCullContext& shared, uint32_t begin, uint32_t end) {
    const uint32_t job = begin / shared.grain;
    const uint32_t recordSize = vDirectCullRecord::GetSize(shared.cameraCount);

    vDirectCullContext context = shared;
    context.x += begin;
    context.y += begin;
    context.z += begin;
    context.radius += begin;
    context.node += begin;
    context.flags += begin;
    context.stamp += begin;
    context.buildQueue += begin;
    context.id += begin;
    context.clipSlots += begin;
    context.records += size_t{begin} * recordSize;
    // Neighbouring jobs' counts share a cache line, so the kernel gets its own.
    uint32_t queued = 0;
    context.jobCount = &queued;
    // Ends the block, padding included, while xEnd isn't moved and still marks the end of all real
    // nodes.
    context.idEnd = context.id + (end - begin);

    const uint32_t mode = (context.screenSizeThreshold[0] > 0 ? vDirectCullMode::ScreenSize : 0u) |
                          (context.frustumCulling ? vDirectCullMode::Frustum : 0u) |
                          (context.statistics ? vDirectCullMode::Statistics : 0u) |
                          (context.clipping ? vDirectCullMode::Clipping : 0u);
    // The wide kernels have no clipping test, so clipping takes the scalar ones even where the
    // processor has 256-bit vectors.
    const CullKernel kernel =
        context.wideVectors && !context.clipping ? GetWideKernel(mode) : GetScalarKernel(mode);
    uint32_t visible = 0;
    bool isNewBuild = false;
    kernel(context, visible, isNewBuild);

    shared.jobCounts[job] = queued;
    shared.jobRecords[job] = {shared.recordBase + recordSize * begin, visible};
    shared.frustumRejections.AddShared(context.frustumRejections);
    shared.screenSizeRejections.AddShared(context.screenSizeRejections);
    shared.clippingRejections.AddShared(context.clippingRejections);
    shared.jobsWithNewBuilds.AddShared(isNewBuild ? 1 : 0);
    shared.jobsRun.AddShared(1);
}
