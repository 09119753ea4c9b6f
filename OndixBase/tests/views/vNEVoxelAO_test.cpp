/*
 * Checks that the pass for the map is let through once after new bounds or an invalidation, in
 * each refresh if the settings demand it, and is skipped otherwise.
 */
#include "views/vNEVoxelAO.h"

#include <Arbor/KelRurInfiniteEnvironment.h>
#include <Arbor/KelSupport.h>
#include <Arbor/l_KelSupport.h>
#include <gtest/gtest.h>

#include "viewdata/vNEViewpointRenderData.h"

TEST(vNEVoxelAO, DrawsTheMapOnceForNewBounds) {
    KelRurInfiniteEnvironment environment;
    KelRurVoxelAOData& settings = environment.m_Data->m_GlobalLighting.m_VoxelAO.emplace();
    KelSupport support(100, 100, nullptr);
    support.GetLetter()->m_Settings.m_Environment = &environment;
    vNEViewpointRenderData data;
    vNEVoxelAO voxels;
    const auto refresh = [&] {
        voxels.UpdateBounds(support, data);
        voxels.Apply(data);
        return !data.IsPassSkipped(22);
    };
    using Box = std::array<double, 6>;

    EXPECT_TRUE(refresh());
    EXPECT_EQ(data.m_VoxelAOBox, (Box{0, 0, 0, 1, 1, 1}));
    EXPECT_FALSE(refresh());
    settings.m_SceneBox = 1;
    data.m_SceneBoxMin = {-5, -1, -2};
    data.m_SceneBoxMax = {5, 1, 2};
    EXPECT_TRUE(refresh());
    // The box becomes a cube around its centre with the longest side: 10 x 2 x 4 gives half of 10,
    // so all axes run from -5 to 5.
    EXPECT_EQ(data.m_VoxelAOBox, (Box{-5, -5, -5, 5, 5, 5}));
    EXPECT_FALSE(refresh());
    voxels.Invalidate();
    EXPECT_TRUE(refresh());
    settings.m_AlwaysUpdate = 1;
    EXPECT_TRUE(refresh());
    EXPECT_TRUE(refresh());
}
