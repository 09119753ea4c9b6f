#pragma once
#include "factory/vNEGenerator.h"

class KelSupport;

/// The scene mirrored in the ground.
class vNEMirrorMap final : public vNEGenerator {
public:
    using vNEGenerator::vNEGenerator;

    void _GenerateMirrorMap(KelSupport& support, vNEPassSystemFactory::vTechnique::EType technique);
};
