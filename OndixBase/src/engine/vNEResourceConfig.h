#pragma once
#include <array>
#include <cstddef>
#include <string>

// Where each type of resource lies below the host's installation, and which files and loaders serve it.
struct vNEResourceConfig {
    struct Type {
        const char* m_Name;
        std::string m_Extension;
        const char* m_Folder;
        const char* m_AlternativeFolder;  // null when there is none
    };

    static constexpr size_t s_TypeCount = 13;

    std::string m_GraphicRoot;
    std::array<Type, s_TypeCount> m_Types;
};

bool vNEResourceConfig_Create();
bool vNEResourceConfig_Destroy();
vNEResourceConfig* vNEResourceConfig_Get();

// Tells the resource manager one type: its loader, its extension and its folders below every installation
// root. The roots are separated by ';'.
void vNEResourceConfig_RegisterLoaders(const vNEResourceConfig& table, size_t type, const char* roots);
void vNEResourceConfig_RegisterImageExtensions(const vNEResourceConfig& table);
// The shaders' extension depends on the back end, so it is known only after the configuration was loaded.
void vNEResourceConfig_SetShaderAccess(vNEResourceConfig& table);

// The whole step at the engine's start: table, configuration file, registrations.
bool vNEResourceConfig_Configure();
