#pragma once
#include "generation/vNEGenerator.h"

class KelSupport;

// The background as reflections see it, and light scattered by the sky.
class vNESkyEffects final : public vNEGenerator {
public:
    using vNEGenerator::vNEGenerator;

    // Stays attached to the current frame buffer: scene passes add to it.
    void _GenerateIBLReflexionMap(KelSupport& support);
    void _GenerateSkyScattering(KelSupport& support);

private:
    void _BlitBackgroundIntoIBL();
};
