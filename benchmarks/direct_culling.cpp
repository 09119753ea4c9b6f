// Culling of the retained scene. The kernels alone should be bound by memory; the whole cull should follow
// them, divided by the number of threads, since little around the jobs grows with the scene.
#include <Arbor/Kel3DViewpoint.h>
#include <Arbor/KelReference.h>
#include <Arbor/KelSupport.h>
#include <Kiln/vCamera.h>
#include <Kiln/vPushContext.h>
#include <OndixBase/Driver.h>
#include <benchmark/benchmark.h>
#include <oneapi/tbb/global_control.h>

#include <deque>
#include <memory>
#include <vector>

#include "culling/vDirectCS.h"
#include "materials/vNEMaterialCache.h"
#include "scene/vDirectNode.h"
#include "scene/vDirectScene.h"
#include "viewdata/vNEViewpointRenderData.h"
#include "views/vNEViewpoint.h"

namespace {

// In the order and form that ExtractFrustumPlanes gives, with normals pointing inside: a box with
// x and y from -100 to 100 and z from -500 to 500.
constexpr double s_Planes[6][4] = {{0, 0, -1, 500}, {0, 0, 1, 500}, {1, 0, 0, 100},
                                   {-1, 0, 0, 100}, {0, 1, 0, 100}, {0, -1, 0, 100}};

// Inside the frustum for the given share of all slots, else far to one side or the other. Neighbours lie
// together, as those of one assembly do.
double GetX(uint32_t slot, int64_t visiblePercent) {
    // Gives each group of 64 slots a number from 0 to 99. 37 has no factor in common with 100, so
    // a hundred groups take each number once and the share is exact over 6400 slots. Slots 64 to
    // 127 get 37: at 10 percent they are outside, and at x = -1000 because 37 is odd.
    const uint32_t place = slot / 64 * 37 % 100;
    return place < visiblePercent ? slot % 100 : place % 2 == 0 ? 1000 : -1000;
}

// The kernel's arguments: slots, visible percent, cameras, mode, and whether it is the wide form, which modes
// with clipping don't have.
void CullKernel(benchmark::State& state) {
    const auto count = static_cast<uint32_t>(state.range(0));
    const auto mode = static_cast<uint32_t>(state.range(3));
    const auto context = std::make_unique<vDirectCullContext>();
    context->cameraCount = static_cast<uint32_t>(state.range(2));
    // One array per property, with the slot as the common index. y and z share the array of zeros,
    // so slots differ in x alone.
    std::vector<double> x(count);
    std::vector<double> zeros(count);
    std::vector<float> radius(count, 1);
    std::vector<uint8_t> flags(count, vDirectCullFlags::BuildOnVisible);
    std::vector<uint16_t> stamps(count);
    std::vector<uint32_t> ids(count);
    std::vector<vDirectCullContext::ClipSlots> clipSlots(count, {vDirectCullContext::kNoClipSlot});
    std::vector<vDirectNode*> nodes(count);
    std::vector<vDirectNode*> buildQueue(count);
    std::vector<vDirectCullRecord*> recordOf(count);
    // Raw bytes, since a record's size depends on the number of cameras.
    std::vector<uint8_t> records(size_t{count} * vDirectCullRecord::GetSize(context->cameraCount));
    // Every slot has z = 0 and so lies 500 on the positive side. The plane stands for both the
    // global planes and those of the slots.
    const std::vector<vDirectPlane> clipPlanes = {{0, 0, 1, 500}};
    for (uint32_t i = 0; i < count; ++i) {
        x[i] = GetX(i, state.range(1));
        ids[i] = i;
    }
    for (uint32_t i = 0; i < context->cameraCount; ++i) {
        for (int p = 0; p < 6; ++p) {
            // All cameras get the same frustum, so the visible share doesn't change with their
            // number.
            context->frustum[i][p] = {s_Planes[p][0], s_Planes[p][1], s_Planes[p][2], s_Planes[p][3]};
        }
        context->eyeOffset[i] = -500;
        context->perspective[i] = 1;
    }
    context->screenSizeThreshold.fill(1 / 1000.);
    context->globalPlanes = &clipPlanes;
    context->slotPlanes = &clipPlanes;
    context->recordOf = recordOf.data();

    const auto kernel =
        state.range(4) != 0 ? vDirectCS::GetWideKernel(mode) : vDirectCS::GetScalarKernel(mode);
    uint32_t visible = 0;
    for (auto _ : state) {
        // Zero in each round, as jobCount points here: the queue has room for `count` nodes, one
        // round's worth.
        uint32_t queued = 0;
        bool isNewBuild = false;
        // Each round begins at the starts of the arrays again, whatever the kernel has left in the
        // context, which it gets by reference.
        context->x = x.data();
        context->y = context->z = zeros.data();
        context->radius = radius.data();
        context->node = nodes.data();
        context->flags = flags.data();
        context->stamp = stamps.data();
        context->buildQueue = buildQueue.data();
        context->id = ids.data();
        context->clipSlots = clipSlots.data();
        context->jobCount = &queued;
        context->idEnd = ids.data() + count;
        context->xEnd = x.data() + count;
        context->records = records.data();
        // Runs from 1 to 65534 and then back to 1: 65534 % 65534 + 1 = 1. It thus fits 16 bits,
        // differs from the stamp of the round before, and never equals the 0 with which the stamps
        // start.
        context->visibilityStamp = context->visibilityStamp % 65534 + 1;
        kernel(*context, visible, isNewBuild);
    }
    state.counters["visible"] = visible;
    state.SetItemsProcessed(state.iterations() * count);
}
// The first product runs mode 3 with both kernels, the second mode 11 with the scalar one alone.
BENCHMARK(CullKernel)
    ->ArgNames({"slots", "visible", "cameras", "mode", "wide"})
    ->ArgsProduct({{100'000, 1'000'000, 5'000'000}, {0, 10, 100}, {1, 4}, {3}, {0, 1}})
    ->ArgsProduct({{100'000, 1'000'000, 5'000'000}, {0, 10, 100}, {1, 4}, {11}, {0}})
    ->Unit(benchmark::kMicrosecond);

// A direct scene of nodes without geometry.
class Scene {
public:
    Scene(uint32_t nodeCount, int64_t visiblePercent) {
        constexpr uint32_t directMode = 1;
        m_Scene.reset(
            vDirectScene::Create(*m_Viewpoint, &directMode, *m_HostViewpoint, m_Materials, nullptr, false));
        m_Scene->SetRefreshDeferred(true);  // there is nothing to build
        for (uint32_t i = 0; i < nodeCount; ++i) {
            vDirectNode& node = m_Nodes.emplace_back();
            // The same places as in CullKernel, with the radius 1 in the fourth element, so both
            // benchmarks can be compared at equal shares.
            node.m_BoundingSphere[0] = static_cast<float>(GetX(i, visiblePercent));
            node.m_BoundingSphere[3] = 1;
            m_Scene->GetCullingSystem()->InsertNode(&node);
        }
        m_Camera->SetFrustumForCulling(s_Planes);
    }
    // m_Nodes is declared last and so destroyed first, while m_Scene still exists. Clearing the
    // culling system before that keeps it from holding pointers to destroyed nodes.
    ~Scene() { m_Scene->GetCullingSystem()->Clear(); }

    // One frame: the scene moves to its next visibility frame before the cull, and the context is
    // recycled after it, ready for the next.
    void Cull() {
        m_Scene->NextVisibilityFrame();
        m_Context.m_RenderData = m_Viewpoint->GetRenderData();
        m_Context.m_Cameras = {m_Camera.Get()};
        m_Scene->GetCullingSystem()->Cull(m_Context);
        m_Context.Recycle();
    }

private:
    // The order of the members matters. The viewpoint is made from the support and the host's
    // viewpoint, the materials from the clipping volumes, and m_Scene refers to these, so it comes
    // after them and goes before them.
    KelSupport m_Support{100, 100, nullptr};
    const KelReference<Kel3DViewpoint> m_HostViewpoint =
        KelReference<Kel3DViewpoint>::Adopt(new Kel3DViewpoint);
    const KelReference<vNEViewpoint> m_Viewpoint =
        KelReference<vNEViewpoint>::Adopt(vNEViewpoint::Create(m_Support, m_HostViewpoint.Get(), {}));
    vNEClippingVolumeCache m_ClippingVolumes;
    vNEMaterialCache m_Materials{m_ClippingVolumes};
    std::unique_ptr<vDirectScene, vDirectScene::vReleaser> m_Scene;
    const ONK::vRefPtr<vCamera> m_Camera = vCamera::CreateInstance();
    vPushContext m_Context;
    // A deque, because the culling system is given the address of each node: emplace_back leaves
    // the elements of a deque where they are, while a vector would move them.
    std::deque<vDirectNode> m_Nodes;
};

void CullScene(benchmark::State& state) {
    Driver_InitializeRenderEngine();
    const tbb::global_control threads(tbb::global_control::max_allowed_parallelism, state.range(2));
    Scene scene(static_cast<uint32_t>(state.range(0)), state.range(1));
    // The first cull after the nodes are inserted is left out of the measurement.
    scene.Cull();
    for (auto _ : state) {
        scene.Cull();
    }
    state.SetItemsProcessed(state.iterations() * state.range(0));
}
BENCHMARK(CullScene)
    ->ArgNames({"nodes", "visible", "threads"})
    ->ArgsProduct({{100'000, 1'000'000}, {0, 10, 100}, {1, 8}})
    ->UseRealTime()
    ->Unit(benchmark::kMicrosecond);

}  // namespace
