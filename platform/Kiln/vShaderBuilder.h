#pragma once
#include <cstdint>
#include <string>
#include <vector>

// Cache of compiled shaders. Nothing is compiled here; it counts what it was asked for.
class vShaderBuilder {
public:
    static vShaderBuilder& Instance();

    virtual void Rebuild() { ++m_RebuildCount; }  // the graphics API's context came back
    virtual void Clean() { ++m_CleanCount; }      // the render engine stops

    // Where the shaders' files lie. The extension may be null.
    static void SetShaderAccessConfig(const char* extension, const char* const* folders, uint32_t count);

    uint32_t GetRebuildCount() const { return m_RebuildCount; }
    uint32_t GetCleanCount() const { return m_CleanCount; }
    const std::string& GetExtension() const { return m_Extension; }
    const std::vector<std::string>& GetFolders() const { return m_Folders; }

protected:
    ~vShaderBuilder() = default;

private:
    uint32_t m_RebuildCount = 0;
    uint32_t m_CleanCount = 0;
    std::string m_Extension;
    std::vector<std::string> m_Folders;
};
