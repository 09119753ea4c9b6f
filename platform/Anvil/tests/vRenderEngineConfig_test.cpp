/*
 * Loads small configuration texts from a temporary file and checks that a setting changes just
 * when a readable file gives it a value of the right type.
 */
#include <Anvil/vRenderEngineConfig.h>
#include <gtest/gtest.h>

#include <fstream>

TEST(vRenderEngineConfig, TakesWhatTheFileNamesAndKeepsTheRest) {
    const std::string path = testing::TempDir() + "vRenderEngineConfig_test.js";
    vRenderEngineConfig config;
    config.SetShaderExtension(".spv");
    const auto load = [&](const char* text) {
        std::ofstream(path) << text;
        config.Load(path.c_str());
    };
    // The number for the extension has the wrong type, so the one set before stays while its
    // neighbours are taken.
    load(R"({"GammaCorrection": true, "SLIMode": 1, "ShaderExtension": 5})");
    EXPECT_TRUE(config.IsGammaCorrectionAvailable());
    EXPECT_EQ(config.GetSLIMode(), 1);
    EXPECT_STREQ(config.ShaderExtension(), ".spv");

    // The text breaks off after a valid SLIMode of 0. Nothing of it may be taken, so the mode is
    // still 1, also after the empty, null and missing paths.
    load(R"({"SLIMode": 0, "GammaCorrection": )");
    config.Load("");
    config.Load(nullptr);
    config.Load((path + ".missing").c_str());
    EXPECT_EQ(config.GetSLIMode(), 1);
}
