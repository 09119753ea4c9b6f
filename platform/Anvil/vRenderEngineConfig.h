#pragma once
#include <cstdint>
#include <memory>
#include <string>
#include <utility>

#include "Anvil/vSingleton.h"

// Values of the configuration file that goes with the graphics API. Usable before a file was loaded. Owned by
// vRenderEngineConfigManager.
class vRenderEngineConfig {
public:
    // Takes what the JSON file names: "GPUMarker", "Counter", "GammaCorrection" (booleans), "SLIMode"
    // (number) and "ShaderExtension" (text). All else stays; everything does for an empty path or an
    // unreadable file.
    void Load(const char* path);

    bool IsGPUMakerEnabled() const { return m_GPUMarker; }
    void SetGPUMakerEnabled(bool enabled) { m_GPUMarker = enabled; }
    bool IsCounterEnabled() const { return m_Counter; }
    void SetCounterEnabled(bool enabled) { m_Counter = enabled; }
    bool IsGammaCorrectionAvailable() const { return m_GammaCorrection; }
    void SetGammaCorrectionAvailable(bool available) { m_GammaCorrection = available; }
    // 1 = one GPU per eye
    int32_t GetSLIMode() const { return m_SLIMode; }
    void SetSLIMode(int32_t mode) { m_SLIMode = mode; }
    const char* ShaderExtension() const { return m_ShaderExtension.c_str(); }
    void SetShaderExtension(std::string extension) { m_ShaderExtension = std::move(extension); }

private:
    bool m_GPUMarker = false;
    bool m_Counter = false;
    bool m_GammaCorrection = false;
    int32_t m_SLIMode = 0;
    std::string m_ShaderExtension = ".glsl";
};

// Holds the configuration and where an installation wants another one to be read from (empty texts: nowhere
// else).
class vRenderEngineConfigManager : public vSingleton<vRenderEngineConfigManager> {
public:
    const std::string& GetOverrideConfigPath() const { return m_Path; }
    void SetOverrideConfigPath(std::string path) { m_Path = std::move(path); }
    // used in place of the other one by test runs
    const std::string& GetOverrideConfigPathQTS() const { return m_PathQTS; }
    void SetOverrideConfigPathQTS(std::string path) { m_PathQTS = std::move(path); }
    const std::string& GetOverrideConfigFileName() const { return m_FileName; }
    void SetOverrideConfigFileName(std::string name) { m_FileName = std::move(name); }

    // may be null
    vRenderEngineConfig* GetConfig() const { return m_Config.get(); }
    void SetConfig(std::unique_ptr<vRenderEngineConfig> config) { m_Config = std::move(config); }

private:
    std::string m_Path;
    std::string m_PathQTS;
    std::string m_FileName;
    std::unique_ptr<vRenderEngineConfig> m_Config = std::make_unique<vRenderEngineConfig>();
};
