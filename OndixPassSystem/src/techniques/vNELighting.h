#pragma once
#include "generation/vNEGenerator.h"

class KelRurGlobalLightingEnvExtendedData;
class KelSupport;

// Textures of image-based lighting, and the lighting options of passes.
class vNELighting final : public vNEGenerator {
public:
    using vNEGenerator::vNEGenerator;

    void _DeclareIBLTextures(KelSupport& support);
    // Force sets the options also when lighting is off.
    void _SetLightingOptions(vNEEffectPass& pass, KelSupport& support, bool force);
    void _SetLightingParameters(vNEMaterialPass& pass, KelSupport& support, bool force);
    // Those of the passes over the scene, for a pass that traces rays through it.
    void _SetMaterialPassSceneOptions(KelSupport& support, vNEMaterialPass& pass);

private:
    using EBinding = vNEEffectPass::EBinding;
    // Gives the shaders of a pass a texture: parameter, resource, kind.
    using vBind = std::function<void(const char*, const std::string&, EBinding)>;

    // True when the file is compressed in a way that shaders must know.
    bool _DeclareIBLTexture(std::string& name, const char* baseName, const IRurTexturePtr& texture,
                            const KelString& file, bool generateMips);
    void _SetLighting(vNEFilteredPass& pass, const KelSupport& support, bool force, const vBind& bind);
    void _SetImageBasedLighting(vNEFilteredPass& pass, const KelRurGlobalLightingEnvExtendedData& data,
                                const vBind& bind);
};
