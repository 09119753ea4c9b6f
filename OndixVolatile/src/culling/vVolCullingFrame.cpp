/*
 * Makes culling frames that each own their render data, numbers them from 0 in order of creation
 * and counts how many are alive.
 */
#include "culling/vVolCullingFrame.h"

#include <new>
#include <utility>

#include "views/vNEViewpointRenderData.h"

uint64_t vVolCullingFrame::s_NextId = 0;
uint64_t vVolCullingFrame::s_LiveCount = 0;

ONK::vSmartPtr<vVolCullingFrame> vVolCullingFrame::Create(bool compiledReps) {
    return new (std::nothrow) vVolCullingFrame(compiledReps);
}

vVolCullingFrame::vVolCullingFrame(bool compiledReps)
    : m_RenderData(std::make_unique<vNEViewpointRenderData>()),
      m_CompiledReps(compiledReps),
      m_Id(s_NextId++) {
    ++s_LiveCount;
}

vVolCullingFrame::~vVolCullingFrame() {
    --s_LiveCount;
}

void vVolCullingFrame::Fill(vRecyclePoolRef<vPushContext> context, KelSupport*, KelViewpoint* viewpoint,
                            const vNode3D*) {
    // Without a viewpoint the frame keeps the push context it had, and the one passed in is let
    // go.
    if (viewpoint) {
        m_PushContext = std::move(context);
    }
}
