#pragma once
#include "factory/vNEGenerator.h"

class KelSupport;

/// Textures of image-based lighting, and the lighting options of passes.
class vNELighting final : public vNEGenerator {
public:
    using vNEGenerator::vNEGenerator;

    void _DeclareIBLTextures(KelSupport& support);
    /// Force sets the options also when lighting is off.
    void _SetLightingOptions(vNEEffectPass& pass, KelSupport& support, bool force);
    void _SetLightingParameters(vNEMaterialPass& pass, KelSupport& support, bool force);
    void _SetMaterialPassSceneOptions(KelSupport& support, vNEMaterialPass& pass);
};
