#pragma once
#include <Arbor/RurShadowSettings.h>

#include <utility>
#include <vector>

#include "generation/vNEGenerator.h"

class KelSupport;
struct vNEShadowLayer;

// Shadow maps of the scene's lights, and their use by passes.
class vNEShadowMaps final : public vNEGenerator {
public:
    using vNEGenerator::vNEGenerator;

    // The stages can run in groups of their own. The last one makes the ground's shadows too.
    void _GenerateShadowMaps(KelSupport& support, bool clearTargets, bool renderMaps, bool filterMaps);
    void _BindShadowMaps(vNEEffectPass& pass);
    void _BindShadowMapParameters(vNEMaterialPass& pass);
    void _SetShadowOptions(vNEFilteredPass& pass);
    void _SetCloudShadowOptions(vNEEffectPass& pass);

private:
    using vRasterization = RurShadowSettings::Rasterization;

    void _ClearMaps();
    void _ClearLayers(const std::string& color, const std::string& depth, const KelRurColorf& value,
                      bool layered);

    void _RenderMaps(bool resolve);
    vNEPassRenderShadowMap _MakeShadowPass() const;
    void _RenderLayer(vNEPassRenderShadowMap& pass, const vNEShadowLayer& layer);
    vNEScope _PushLayer(const vNEShadowLayer& layer, const std::string& color, const std::string& pointColor);
    void _AddElements(vNEPassRenderShadowMap& pass, const vNEShadowLayer& layer);
    void _ResolveLayer(const vNEShadowLayer& layer);

    void _FilterMaps();
    void _BlurLayers(const std::string& map, const std::string& temporary, bool transparent);
    void _FindMaxDepth();
    void _AddFilterPass(const char* material, const std::string& source, const std::string& target,
                        const vNEFilteredPass::vShaderOptions& options);
    void _RenderTransparentMaps();

    // The maps that shaders read, by the parameters that take them.
    std::vector<std::pair<const char*, const std::string*>> _GetReadMaps() const;
};
