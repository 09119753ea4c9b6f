#pragma once
#include "generation/vNEGenerator.h"

class KelSupport;
struct KelRurBackgroundEnvExtendedData;

// The frame of a graphic window on mobile hardware: one pass for each kind of element, no post effects.
class vNEMobileFrame final : public vNEGenerator {
public:
    using vNEGenerator::vNEGenerator;

    void _GenerateMobileTechnique(vNEPassSystemFactory::vTechnique::EType technique, KelSupport& support);
    void _GenerateMobileBackground(KelSupport& support);

private:
    std::string _AcquireTarget(const std::string& name, vTextureFormat::Type format, uint32_t samples);
    // With a sprite buffer the picture is drawn there first, and from there to the output.
    void _GeneratePicture(KelSupport& support, const std::string& spriteBuffer);
    void _DrawMap(const std::string& map, uint32_t clearFlags);

    // The scene, in this order
    void _DrawSolids(KelSupport& support);
    void _DrawGround();
    void _DrawTransparentElements(KelSupport& support);
    void _DrawOtherElements();
    void _DrawOverlays(KelSupport& support, vNEPassSystemFactory::vTechnique::EType technique);

    void _DrawSky(const KelRurBackgroundEnvExtendedData& background);
    void _DrawColor(const KelSupport& support);
    void _DrawGradient(const KelRurColorf& color);
};
