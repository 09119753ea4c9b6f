#pragma once
#include "factory/vNEGenerator.h"

class KelSupport;

/// Shadow maps of the scene's lights, and their use by passes.
class vNEShadowMaps final : public vNEGenerator {
public:
    using vNEGenerator::vNEGenerator;

    void _GenerateShadowMaps(KelSupport& support, bool clearTargets, bool renderMaps, bool filterMaps);
    void _BindShadowMaps(vNEEffectPass& pass);
    void _BindShadowMapParameters(vNEMaterialPass& pass);
    void _SetShadowOptions(vNEFilteredPass& pass);
    void _SetCloudShadowOptions(vNEEffectPass& pass);
};
