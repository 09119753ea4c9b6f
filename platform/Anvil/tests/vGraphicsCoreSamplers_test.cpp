/*
 * Checks that equal sampler descriptions share one counted handle, which becomes invalid with the
 * last deletion and isn't given out again.
 */
#include <Anvil/vGraphicsCore.h>
#include <gtest/gtest.h>

#include <limits>

TEST(vGraphicsCoreSamplers, EqualDescriptionsShareAHandleUntilTheLastDeletion) {
    vSampler::Desc desc;
    // NaN is unequal to itself, so comparing the fields as floats would never find the existing
    // sampler.
    desc.LODBias = std::numeric_limits<float>::quiet_NaN();
    handletd<vSampler> first;
    handletd<vSampler> second;
    handletd<vSampler> other;
    EXPECT_TRUE(vGraphicsCore::CreateSampler(nullptr, desc, first));
    EXPECT_TRUE(vGraphicsCore::CreateSampler(nullptr, desc, second));
    EXPECT_TRUE(vGraphicsCore::CreateSampler(nullptr, {}, other));
    EXPECT_EQ(first, second);
    EXPECT_NE(first, other);

    vGraphicsCore::DeleteSampler(nullptr, first);
    EXPECT_NE(vGraphicsCore::GetSamplerDesc(second), nullptr);
    vGraphicsCore::DeleteSampler(nullptr, second);
    EXPECT_EQ(vGraphicsCore::GetSamplerDesc(second), nullptr);
    // One deletion more than there were creations has to be harmless.
    vGraphicsCore::DeleteSampler(nullptr, second);

    EXPECT_TRUE(vGraphicsCore::CreateSampler(nullptr, desc, second));
    // The old value in first must not reach the new sampler, though the description is the same.
    EXPECT_NE(first, second) << "a handle was given out twice";
}
