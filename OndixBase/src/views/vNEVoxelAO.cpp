/*
 * Fits a cube around the scene for voxel ambient occlusion and marks the map invalid when that
 * cube changes. Apply hands the mark to the passes and clears it, so bounds must be updated before
 * it to count in the same frame.
 */
#include "views/vNEVoxelAO.h"

#include <Arbor/KelRurInfiniteEnvironment.h>
#include <Arbor/KelSupport.h>
#include <Arbor/l_KelSupport.h>

#include <algorithm>

#include "model/vNEPassSwitches.h"
#include "viewdata/vNEViewpointRenderData.h"

namespace {

const KelRurVoxelAOData* FindSettings(const KelSupport& support) {
    const KelRurInfiniteEnvironment* const environment = support.GetLetter()->GetResultInfEnv();
    const auto* const data = environment ? environment->GetData() : nullptr;
    const auto* const lighting = data ? data->GetGlobalLighting() : nullptr;
    return lighting ? lighting->GetVoxelAOData() : nullptr;
}

}  // namespace

void vNEVoxelAO::Apply(vNEViewpointRenderData& data) {
    data.RunPasses(vNEPassSwitches::eVoxelAO, m_Invalid != 0);
    m_Invalid = 0;
}

void vNEVoxelAO::UpdateBounds(const KelSupport& support, vNEViewpointRenderData& data) {
    const KelRurVoxelAOData* const settings = FindSettings(support);
    if (settings == nullptr) {
        return;
    }
    using Double3 = ONK::vTVec3<double>;
    Double3 center(data.m_SceneCenter);
    double halfSize = data.m_SceneRadius;
    if (settings->m_SceneBox) {
        // A box from (0, 0, 0) to (4, 2, 6) has the halves 2, 1 and 3: the cube is centred on (2,
        // 1, 3) with half size 3 and runs from (-1, -2, 0) to (5, 4, 6).
        const Double3 half = (data.m_SceneBoxMax - data.m_SceneBoxMin) * 0.5;
        center = data.m_SceneBoxMin + half;
        halfSize = std::max({half.x, half.y, half.z});
    }
    std::array<double, 6> box;
    for (int axis = 0; axis < 3; ++axis) {
        box[axis] = center[axis] - halfSize;
        box[axis + 3] = center[axis] + halfSize;
        if (box[axis] == box[axis + 3]) {
            box[axis + 3] += 1;  // the map must have a size
        }
    }
    if (settings->m_AlwaysUpdate || box != data.m_VoxelAOBox) {
        m_Invalid = 1;
    }
    data.m_VoxelAOBox = box;
}
