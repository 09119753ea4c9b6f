#pragma once
#include "factory/vNEGenerator.h"

class KelSupport;

/// All passes of a 3D scene, in order: maps, ground, opaque and transparent elements, effects.
class vNE3DScene final : public vNEGenerator {
public:
    using vNEGenerator::vNEGenerator;

    /// Detaches the auxiliary maps from the current frame buffer on its way.
    void _Generate3DScene(KelSupport& support, vNEPassSystemFactory::vTechnique::EType technique);
};
