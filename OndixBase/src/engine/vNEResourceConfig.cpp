/*
 * Decides where graphic resources are looked up and which loader serves each type, with one table
 * row per type. vNEResourceConfig_Configure drives the whole sequence: managers and table first,
 * then the Config type alone, then the configuration file found through it, and finally the shader
 * extension and the remaining types. The order matters because the configuration file is itself a
 * resource and the shader extension is read from the configuration. The table is a single shared
 * object behind s_Table, while the loaders are held apart from it and outlast it.
 */
#include "engine/vNEResourceConfig.h"

#include <Anvil/vDeviceManager.h>
#include <Anvil/vRenderEngineConfig.h>
#include <Bedrock/KelFiles.h>
#include <Bedrock/KelSystem.h>
#include <Kiln/vDebug.h>
#include <Kiln/vResourceLoaders.h>
#include <Kiln/vResourceManager.h>
#include <Kiln/vShaderBuilder.h>
#include <OndixBase/vNETextureLoader.h>
#include <OndixBase/vNETexturePOTLoader.h>
#include <OndixKernel/vLog.h>
#include <OndixKernel/vProfiler.h>
#include <Windows/HResult.h>

#include <algorithm>
#include <filesystem>
#include <string>
#include <string_view>

#include "vNERecording.h"
#include "vNESettings.h"

namespace {

vNEResourceConfig* s_Table = nullptr;

constexpr const char* s_GraphicRoot = "resources\\graphic\\";
// Places in the table.
constexpr size_t s_TextureType = 3;
constexpr size_t s_TexturePOTType = 4;
constexpr size_t s_ShaderType = 8;
constexpr size_t s_ConfigType = 9;

constexpr std::array s_ImageExtensions{".tiff", ".tif", ".rgb", ".jpeg", ".jpg",
                                       ".bmp",  ".png", ".hdr", ".tga"};

// A row's position is its type number, and the constants above and the array in GetLoader rely on
// the same order. Config, for instance, is row 9, which is s_ConfigType, and its loader entry
// there is null. Inserting a row means moving all three together and raising s_TypeCount.
vNEResourceConfig MakeTable() {
    return {.m_GraphicRoot = s_GraphicRoot,
            .m_Types = {{
                {"Material", ".js", "materials", nullptr},
                {"Effect", ".xml", "effects_xml", nullptr},
                {"ConstantBuffer", ".xml", "constantBuffers_xml", nullptr},
                {"Texture", ".dds", "textures", nullptr},
                {"TexturePOT", ".dds", "textures", nullptr},
                {"Schema", ".xsd", "schema", nullptr},
                {"SceneEffect", ".xml", "sceneEffects_xml", nullptr},
                {"ResourceDeclarations", ".xml", "resourceDeclarations_xml", nullptr},
                {"Shader", "", "shaders_package", "shaders"},
                {"Config", ".js", "config", nullptr},
                {"Algo", ".js", "algos", nullptr},
                {"PZEFX_0", ".xml", "pzefx0", nullptr},
                {"PZEFX_1", ".xml", "pzefx1", nullptr},
            }}};
}

template <class Loader>
vResourceLoader* MakeLoader() {
    auto* loader = new Loader;
    loader->AddRef();
    return loader;
}

// By type; null where files are only looked up, never loaded. They live as long as the process, since the
// resource manager keeps them over an engine stop.
vResourceLoader* GetLoader(size_t type) {
    // Filled on the first call, whichever type is asked for, so registering Config already creates
    // every loader. The index isn't checked and must be below s_TypeCount.
    static const std::array<vResourceLoader*, vNEResourceConfig::s_TypeCount> s_Loaders{
        MakeLoader<vMaterialLoader>(),
        MakeLoader<vEffectXMLLoader>(),
        MakeLoader<vConstantBufferXMLLoader>(),
        MakeLoader<vNETextureLoader>(),
        MakeLoader<vNETexturePOTLoader>(),
        nullptr,
        MakeLoader<vSceneEffectLoader>(),
        MakeLoader<vResourceDeclarationsLoader>(),
        nullptr,
        nullptr,
        nullptr,
        MakeLoader<vPZEFX0Loader>(),
        MakeLoader<vPZEFX1Loader>()};
    return s_Loaders[type];
}

void RegisterFolder(vResourceManager& resources, const vNEResourceConfig& table, const char* typeName,
                    const char* folder, std::string_view roots) {
    while (!roots.empty()) {
        // Without a further ';' find gives npos, and min turns that into the rest of the string.
        // For "C:\A;C:\B" end is 4, the materials path becomes "C:\A\resources\graphic\materials\"
        // and 5 characters are dropped. The second round has end 4 again, and the min below drops
        // only 4, since remove_prefix must not go past the end. Empty entries, as in "A;;B", have
        // end 0 and are skipped.
        const size_t end = std::min(roots.find(';'), roots.size());
        if (end > 0) {
            const std::string path =
                std::string(roots.substr(0, end)) + "\\" + table.m_GraphicRoot + folder + "\\";
            resources.RegisterPath(typeName, path.c_str());
        }
        roots.remove_prefix(std::min(end + 1, roots.size()));
    }
}

void CheckFolders(const vNEResourceConfig& table, std::string_view roots) {
    while (!roots.empty()) {
        const size_t end = std::min(roots.find(';'), roots.size());
        const std::string folder =
            KelNativePath(std::string(roots.substr(0, end)) + "\\" + table.m_GraphicRoot);
        // The overload with an error code doesn't throw; a folder that can't be examined counts as
        // missing and is only logged.
        std::error_code error;
        if (end > 0 && !std::filesystem::is_directory(folder, error)) {
            ONK::LogOnce(4, "KelInstallPath names a folder without resources: there is no %s",
                         folder.c_str());
        }
        roots.remove_prefix(std::min(end + 1, roots.size()));
    }
}

bool IsTestRun() {
    return vNEIsCapturingOrReplaying() || vNESettings::IsPresent("BVK_QTS_UUID");
}

// Empty when the file isn't there: the configuration then keeps its values.
std::string FindConfiguration(const vResourceManager& resources, const std::string& overrideName) {
    std::string path;
    const auto find = [&](const char* name) {
        return SUCCEEDED(resources.FindResourceW("Config", name, path));
    };
    // The two Vulkan settings each look for one fixed name and ignore the result, so neither the
    // override file nor an OpenGL configuration stands in for them.
    if (vNESettings::Equals("RurRasterizer", "Vulkan")) {
        find("VulkanConfig");
    } else if (vNESettings::Equals("RurRasterizer", "VulkanInterop")) {
        find("VulkanInteropConfig");
    } else if (!find(overrideName.c_str())) {
        // A test run takes its own file unless the setting starts with '1', which brings back the
        // ordinary one.
        const bool forTests = IsTestRun() && !vNESettings::StartsWith("RurForceLightingDefaultValues", '1');
        find(forTests ? "OpenGLConfigForQTS" : "OpenGLConfig");
    }
    return path;
}

void LoadConfiguration(vRenderEngineConfig& config, const std::string& path) {
    config.Load(path.c_str());
    if (config.IsGPUMakerEnabled()) {
        vDebug::__Internal::s_GPUMakerActivation = 1;
    }
    if (config.IsCounterEnabled()) {
        if (auto* profiler = ONK::vProfilerManager::GetInstance()) {
            constexpr uint32_t rasterizerCounters = 2;
            // Or-ed in so that modes already switched on stay: mode 1 becomes 3, and mode 2
            // remains 2.
            profiler->SetProfilingMode(profiler->GetProfilingMode() | rasterizerCounters);
        }
    }
}

}  // namespace

bool vNEResourceConfig_Create() {
    // A second call keeps the existing table, including a shader extension already written into
    // it.
    if (s_Table == nullptr) {
        s_Table = new vNEResourceConfig(MakeTable());
    }
    return true;
}

bool vNEResourceConfig_Destroy() {
    if (s_Table == nullptr) {
        return false;
    }
    delete s_Table;
    // Cleared so that a later Create builds a new table. Pointers handed out by
    // vNEResourceConfig_Get are invalid from here on.
    s_Table = nullptr;
    return true;
}

vNEResourceConfig* vNEResourceConfig_Get() {
    return s_Table;
}

void vNEResourceConfig_RegisterLoaders(const vNEResourceConfig& table, size_t type, const char* roots) {
    // The roots become a string_view further down, so they must not be null.
    vResourceLoader* loader = GetLoader(type);
    auto* resources = vResourceManager::GetInstance();
    if (resources == nullptr) {
        return;
    }
    const vNEResourceConfig::Type& entry = table.m_Types[type];
    resources->RegisterLoader(entry.m_Name, loader);
    resources->RegisterExtension(entry.m_Name, entry.m_Extension.c_str());
    RegisterFolder(*resources, table, entry.m_Name, entry.m_Folder, roots);
    if (entry.m_AlternativeFolder != nullptr) {
        RegisterFolder(*resources, table, entry.m_Name, entry.m_AlternativeFolder, roots);
    }
}

void vNEResourceConfig_RegisterImageExtensions(const vNEResourceConfig& table) {
    auto* resources = vResourceManager::GetInstance();
    if (resources == nullptr) {
        return;
    }
    for (const char* extension : s_ImageExtensions) {
        resources->RegisterExtension(table.m_Types[s_TextureType].m_Name, extension);
        resources->RegisterExtension(table.m_Types[s_TexturePOTType].m_Name, extension);
    }
}

void vNEResourceConfig_SetShaderAccess(vNEResourceConfig& table) {
    const auto* manager = vRenderEngineConfigManager::GetInstance();
    const vRenderEngineConfig* config = manager != nullptr ? manager->GetConfig() : nullptr;
    // Stays null when the manager, the configuration or its extension is missing. The table then
    // stores an empty string, while the shader builder is passed the null itself.
    const char* extension = config != nullptr ? config->ShaderExtension() : nullptr;

    vNEResourceConfig::Type& shaders = table.m_Types[s_ShaderType];
    shaders.m_Extension = extension != nullptr ? extension : "";
    const std::string packaged = table.m_GraphicRoot + shaders.m_Folder;
    const std::string loose = table.m_GraphicRoot + shaders.m_AlternativeFolder;
    // These pointers refer to the two strings above, which therefore have to be named variables
    // that live through the call.
    const std::array folders{packaged.c_str(), loose.c_str()};
    vShaderBuilder::SetShaderAccessConfig(extension, folders.data(), folders.size());
}

bool vNEResourceConfig_Configure() {
    const bool devices = vDeviceManager::CreateInstance();
    const bool created = vRenderEngineConfigManager::CreateInstance() && devices;
    // Create comes first in the condition, so the table exists even when a manager failed and the
    // function returns false.
    if (!vNEResourceConfig_Create() || !created) {
        return false;
    }
    vNEResourceConfig& table = *s_Table;
    const char* roots = KelGetEnv("KelInstallPath");
    if (roots == nullptr) {
        ONK::LogOnce(4, "KelInstallPath isn't set: without effects nothing is drawn");
        return false;
    }
    CheckFolders(table, roots);
    // The configuration is looked up as a resource itself, so its folders come first.
    vNEResourceConfig_RegisterLoaders(table, s_ConfigType, roots);

    auto* resources = vResourceManager::GetInstance();
    // Still a success: the table is usable, but no configuration was loaded and no type
    // registered.
    if (resources == nullptr) {
        return true;
    }
    // Read by the graphics driver when the back end starts.
    KelPutEnv("GL_NVX_LINKED_GPU_MULTICAST=1");
    const vRenderEngineConfigManager& manager = *vRenderEngineConfigManager::GetInstance();
    if (!manager.GetOverrideConfigPathQTS().empty()) {
        resources->RegisterPath("Config", manager.GetOverrideConfigPathQTS().c_str());
    }
    // Both override folders have to be known before the lookup below, which can then find the
    // configuration in them.
    resources->RegisterPath("Config", manager.GetOverrideConfigPath().c_str());
    const std::string path = FindConfiguration(*resources, manager.GetOverrideConfigFileName());
    if (vRenderEngineConfig* config = manager.GetConfig()) {
        LoadConfiguration(*config, path);
    }
    // Has to stand between loading and the loop: it reads the extension from the loaded
    // configuration, and the loop registers the Shader row with it.
    vNEResourceConfig_SetShaderAccess(table);
    for (size_t type = 0; type < vNEResourceConfig::s_TypeCount; ++type) {
        if (type != s_ConfigType) {
            vNEResourceConfig_RegisterLoaders(table, type, roots);
        }
    }
    vNEResourceConfig_RegisterImageExtensions(table);
    return true;
}
