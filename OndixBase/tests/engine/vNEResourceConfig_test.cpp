/*
 * Checks how the engine picks its configuration file and registers resource folders from the
 * install path. Configure sets KelInstallPath, runs vNEResourceConfig_Configure and returns the
 * ShaderExtension that ended up in the render engine's configuration. WriteConfigurations stores a
 * file's own name in that value, so the returned string tells which file was read. Environment
 * variables, the main record and the managers are shared by the whole process, so a setting made
 * by one test can reach the next.
 */
#include "engine/vNEResourceConfig.h"

#include <Anvil/vRenderEngineConfig.h>
#include <Kiln/vResourceManager.h>
#include <Satchel/KelRecord.h>
#include <Windows/HResult.h>
#include <gtest/gtest.h>

#include <cstdlib>

#include "Installation.h"

namespace {

// Every configuration file names itself in the value that can be asked for afterwards.
void WriteConfigurations(const Installation& installation) {
    for (const std::string name :
         {"VulkanConfig", "VulkanInteropConfig", "OpenGLConfig", "OpenGLConfigForQTS", "OverrideConfig"}) {
        installation.Write("config/" + name + ".js", "{\"ShaderExtension\": \"." + name + "\"}");
    }
}

class ResourceConfig : public testing::Test {
protected:
    ResourceConfig() { vResourceManager::CreateInstance(); }

    std::string Configure(const std::string& roots) {
        setenv("KelInstallPath", roots.c_str(), 1);
        EXPECT_TRUE(vNEResourceConfig_Configure());
        return vRenderEngineConfigManager::GetInstance()->GetConfig()->ShaderExtension();
    }

    Installation m_Installation;
};

TEST_F(ResourceConfig, ChoosesTheConfigurationFile) {
    struct Case {
        const char* rasterizer;
        const char* overrideName;
        bool testRun;
        const char* forceLighting;
        const char* chosen;
    };
    // A rasterizer name counts only in its exact spelling, so "vulkan" falls through to the
    // override, and an override without a file falls back to OpenGLConfig. A test run takes
    // OpenGLConfigForQTS unless RurForceLightingDefaultValues is "1".
    constexpr Case cases[] = {
        {"Vulkan", "OverrideConfig", false, nullptr, ".VulkanConfig"},
        {"VulkanInterop", "OverrideConfig", false, nullptr, ".VulkanInteropConfig"},
        {"vulkan", "OverrideConfig", false, nullptr, ".OverrideConfig"},
        {"vulkan", "Missing", false, nullptr, ".OpenGLConfig"},
        {nullptr, "", false, nullptr, ".OpenGLConfig"},
        {nullptr, "", true, nullptr, ".OpenGLConfigForQTS"},
        {nullptr, "", true, "0", ".OpenGLConfigForQTS"},
        {nullptr, "", true, "1", ".OpenGLConfig"},
    };
    WriteConfigurations(m_Installation);
    vRenderEngineConfigManager::CreateInstance();
    KelRecord replay(KelRecord::Mode::Replay);
    const auto set = [](const char* name, const char* value) {
        // Null has to remove the variable, or the value of the previous row would still apply.
        value != nullptr ? setenv(name, value, 1) : unsetenv(name);
    };
    for (const Case& item : cases) {
        set("RurRasterizer", item.rasterizer);
        set("RurForceLightingDefaultValues", item.forceLighting);
        KelRecord::SetMain(item.testRun ? &replay : nullptr);
        vRenderEngineConfigManager::GetInstance()->SetOverrideConfigFileName(item.overrideName);
        EXPECT_EQ(Configure(m_Installation.GetPath()), item.chosen);
    }
    // replay is a local, so the global pointer to it has to go before the test returns.
    KelRecord::SetMain(nullptr);
}

TEST_F(ResourceConfig, SearchesTheRootsInOrder) {
    const Installation second;
    WriteConfigurations(second);
    m_Installation.Write("shaders/a.OpenGLConfig", "");
    second.Write("shaders_package/a.OpenGLConfig", "");
    second.Write("textures/b.png", "");
    // The doubled semicolon makes an empty root, which must not hide the one after it. Only the
    // second root has configurations, so its OpenGLConfig supplies the extension for "a".
    Configure(m_Installation.GetPath() + ";;" + second.GetPath());

    auto& resources = *vResourceManager::GetInstance();
    std::string path;
    // Both roots' packages come before any loose shader, and shaders carry the configuration's extension.
    ASSERT_TRUE(SUCCEEDED(resources.FindResourceW("Shader", "a", path)));
    EXPECT_TRUE(path.starts_with(second.GetPath())) << path;
    EXPECT_TRUE(SUCCEEDED(resources.FindResourceW("TexturePOT", "b", path)));
}

TEST_F(ResourceConfig, RegistersNothingWithoutInstallation) {
    unsetenv("KelInstallPath");
    EXPECT_FALSE(vNEResourceConfig_Configure());
    EXPECT_FALSE(vResourceManager::GetInstance()->IsTypeRegistered("Config"));
    EXPECT_NE(vNEResourceConfig_Get(), nullptr);
}

// A file that is damaged or not there leaves the values as they are, and the engine comes up with them.
TEST_F(ResourceConfig, KeepsItsValuesWithoutAReadableFile) {
    EXPECT_EQ(Configure(m_Installation.GetPath()), ".glsl");
    // The JSON ends before its value, so the file is found but can't be parsed; Configure still
    // expects success.
    m_Installation.Write("config/OpenGLConfig.js", "{\"ShaderExtension\": ");
    EXPECT_EQ(Configure(m_Installation.GetPath()), ".glsl");
}

}  // namespace
