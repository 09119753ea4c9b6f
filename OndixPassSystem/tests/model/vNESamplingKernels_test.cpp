/*
 * Seeds the sampling kernels with a fixed number and checks properties of the samples instead of a
 * stored list, so a kernel may place them differently as long as count, range, spacing and spread
 * still hold.
 */
#include "model/vNESamplingKernels.h"

#include <gtest/gtest.h>

#include <cmath>

TEST(vNESamplingKernels, PointsKeepTheirDistance) {
    vNESamplingKernels kernels;
    for (const auto& [count, distance] : {std::pair{36u, 0.1f}, {1000u, 0.02f}}) {
        kernels.Seed(16);
        const auto points = kernels.PoissonDisk2D(count);
        ASSERT_EQ(points.size(), count);
        float nearest = 1;
        for (size_t i = 0; i < points.size(); ++i) {
            EXPECT_TRUE(points[i][0] >= 0 && points[i][0] <= 1 && points[i][1] >= 0 && points[i][1] <= 1);
            for (size_t j = 0; j < i; ++j) {
                nearest =
                    std::min(nearest, std::hypot(points[i][0] - points[j][0], points[i][1] - points[j][1]));
            }
        }
        EXPECT_GT(nearest, distance);
        // Seeding again must bring back the very same points; they are compared exactly, without a
        // tolerance.
        kernels.Seed(16);
        EXPECT_EQ(kernels.PoissonDisk2D(count), points);
    }
    EXPECT_TRUE(kernels.PoissonDisk2D(0).empty());
}

TEST(vNESamplingKernels, DirectionsPointEverywhere) {
    vNESamplingKernels kernels;
    EXPECT_TRUE(kernels.RelaxedDirections(3).empty());
    for (const uint32_t count : {4u, 36u, 500u}) {
        kernels.Seed(16);
        const auto directions = kernels.RelaxedDirections(count);
        ASSERT_EQ(directions.size(), count);
        std::array<float, 3> sum = {};
        for (const auto& [x, y, z] : directions) {
            EXPECT_NEAR(std::hypot(x, y, z), 1.0f, 1e-5f);
            sum = {sum[0] + x, sum[1] + y, sum[2] + z};
        }
        // Directions that balance each other sum to nearly zero. About a tenth of the count is
        // allowed, so 500 directions may add up to a vector some 50 long.
        EXPECT_LE(std::hypot(sum[0], sum[1], sum[2]), 0.1001f * static_cast<float>(count));
    }
}
