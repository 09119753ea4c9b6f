#pragma once
#include "generation/vNEGenerator.h"

// Declares the buffer and the targets of the shadow maps, for vNEShadowMaps.
class vNEShadowMapResources final : public vNEGenerator {
public:
    using vNEGenerator::vNEGenerator;

    // Their names go to m_Targets.m_Shadows; those without a use stay empty.
    void _DeclareShadowMaps();

private:
    void _DeclareExponentialTargets();
    void _DeclarePointTargets();
    void _DeclareMaxDepthTargets();
    void _DeclareTransparentTargets();
    vNEPassSystemTextureDesc _Describe(vTextureFormat::Type format, uint32_t layers) const;
    std::string _AcquireScratch(const char* name, vTextureFormat::Type format, uint32_t samples);
    std::string _AcquireCubeView(const char* name, const std::string& map);
};
