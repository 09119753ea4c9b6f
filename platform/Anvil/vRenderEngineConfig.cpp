#include "Anvil/vRenderEngineConfig.h"

#include <OndixKernel/vJSON.h>

#include "Anvil/vSingletonDefinition.h"

template class vSingleton<vRenderEngineConfigManager>;

void vRenderEngineConfig::Load(const char* path) {
    ONK::vJSONParser parser;
    if (path == nullptr || *path == '\0' || !parser.ReadFile(path)) {
        return;
    }
    // Names that are missing or of another type leave their value as it is.
    parser.Read(parser.Find(0, "GPUMarker"), m_GPUMarker);
    parser.Read(parser.Find(0, "Counter"), m_Counter);
    parser.Read(parser.Find(0, "GammaCorrection"), m_GammaCorrection);
    parser.Read(parser.Find(0, "SLIMode"), m_SLIMode);
    parser.Read(parser.Find(0, "ShaderExtension"), m_ShaderExtension);
}
