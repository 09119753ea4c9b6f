#pragma once
#include "generation/vNEGenerator.h"

class KelSupport;

// Caps of cut solids, the remaining elements, picking on the GPU and section profiles.
class vNECappingPasses final : public vNEGenerator {
public:
    using vNEGenerator::vNEGenerator;

    void _GenerateCappingPostProcess();
    void _GenerateOtherPass(KelSupport& support);
    void _GenerateGPUPickingReadback(KelSupport& support, vNEPassSystemFactory::vTechnique::EType technique);
    void _GenerateGPUSectionProfile(KelSupport& support);
};
