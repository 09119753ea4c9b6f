#pragma once
#include "factory/vNEGenerator.h"

class KelSupport;

/// Computes the maps of image-based lighting from a picture or from the background.
class vNEProceduralIBL final : public vNEGenerator {
public:
    using vNEGenerator::vNEGenerator;

    void _GenerateProceduralIBL(KelSupport& support);
};
