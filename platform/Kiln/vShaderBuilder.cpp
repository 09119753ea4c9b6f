#include "Kiln/vShaderBuilder.h"

vShaderBuilder& vShaderBuilder::Instance() {
    // Never destroyed: the engine may stop while the process ends.
    static vShaderBuilder& s_Instance = *new vShaderBuilder;
    return s_Instance;
}

void vShaderBuilder::SetShaderAccessConfig(const char* extension, const char* const* folders,
                                           uint32_t count) {
    Instance().m_Extension = extension != nullptr ? extension : "";
    Instance().m_Folders.assign(folders, folders + count);
}
