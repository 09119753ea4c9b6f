#pragma once
#include "factory/vNEGenerator.h"

class KelSupport;

/// The frame of a graphic window on mobile hardware.
class vNEMobileFrame final : public vNEGenerator {
public:
    using vNEGenerator::vNEGenerator;

    void _GenerateMobileTechnique(vNEPassSystemFactory::vTechnique::EType technique, KelSupport& support);
    void _GenerateMobileBackground(KelSupport& support);
};
