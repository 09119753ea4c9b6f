/*
 * Checks how a viewpoint's render data sorts lights into lists by kind and turns those lists into
 * shader options, which passes it reports as skipped, and how the rasterizer counters get their
 * initial value. The counter tests depend on order: setting the environment variable has an effect
 * only before the configuration manager is created.
 */
#include "viewdata/vNEViewpointRenderData.h"

#include <Anvil/vRenderEngineConfig.h>
#include <Bedrock/KelSystem.h>
#include <gtest/gtest.h>

#include <stdexcept>

namespace {

TEST(vNEViewpointRenderData, KeepsLightsByKind) {
    vNEViewpointRenderData data;
    // A null light is accepted and leaves no entry: the counts below come from the seven real ones
    // alone.
    data.AddLight(nullptr);
    for (const uint32_t kind : {0u, 1u, 2u, 3u, 4u, 4u, 9u}) {
        const ONK::vSmartPtr<vLight> light(new vLight);
        light->m_Kind = kind;
        data.AddLight(light);
        data.AddIndexedLight(light, kind);
    }
    const auto getOption = [&](uint32_t option) {
        return vShaderOptions::GetValue(data.m_LightShaderOptions, option);
    };
    data.m_ProfileMapIndices = {0, 1};
    data.UpdateLightShaderOptions();
    EXPECT_EQ(data.m_ProfileLights.size(), 1u);
    EXPECT_EQ(data.m_AreaLights.size(), 2u);
    // Indexed lights aren't sorted by kind: the seven calls, kind 9 included, give seven entries.
    EXPECT_EQ(data.m_Shadow.m_ShadowLights.size(), 7u);
    EXPECT_EQ(getOption(3), 1);
    EXPECT_EQ(getOption(4), 2);
    EXPECT_EQ(getOption(5), 1);

    // A culled frame's copy keeps its lights when the viewpoint collects new ones.
    vNEViewpointRenderData copy;
    copy = data;
    data.ClearLights();
    data.UpdateLightShaderOptions();
    EXPECT_EQ(data.m_LightShaderOptions, vShaderOptions::Options());
    ASSERT_EQ(copy.m_SpotLights.size(), 1u);
    EXPECT_EQ(copy.m_SpotLights[0]->m_Kind, 2u);
}

TEST(vNEViewpointRenderData, TellsTheRendererWhichPassesToSkip) {
    vNEViewpointRenderData data;
    const auto type = [](uint32_t n) { return static_cast<vNEPassFilter::EType>(n); };
    data.RunPasses(vNEPassFilter::EType::None, false);
    EXPECT_TRUE(data.m_SkippedPasses.none());
    // Filter values count from 1 and pass bits from 0: 64 stands for bit 63 and 23 for bit 22. 65
    // would need bit 64 and throws, whereas asking about bit 64 just gives false.
    data.RunPasses(type(64), false);
    data.RunPasses(type(23), false);
    data.RunPasses(type(64), true);
    EXPECT_TRUE(data.IsPassSkipped(22));
    EXPECT_FALSE(data.IsPassSkipped(63));
    EXPECT_FALSE(data.IsPassSkipped(64));
    EXPECT_THROW(data.RunPasses(type(65), false), std::out_of_range);
}

TEST(vNEViewpointRenderData, CountsWhenAskedTo) {
    // On as long as nobody can know.
    EXPECT_EQ(vNEViewpointRenderData().m_RasterizerCounters, 1);
    vRenderEngineConfigManager::CreateInstance();
    EXPECT_EQ(vNEViewpointRenderData().m_RasterizerCounters, 0);
    KelPutEnv("RurRasterizerCounters=2");
    EXPECT_EQ(vNEViewpointRenderData().m_RasterizerCounters, 0);  // settled before
}

TEST(vNEViewpointRenderData, CountsByTheSettingWhateverTheConfiguration) {
    KelPutEnv("RurRasterizerCounters=2");
    vRenderEngineConfigManager::CreateInstance();
    EXPECT_EQ(vNEViewpointRenderData().m_RasterizerCounters, 1);
}

}  // namespace
