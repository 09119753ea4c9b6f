#pragma once
#include "generation/vNEGenerator.h"

class KelSupport;

// Builds the structure that rays are traced in, and shows what the host's ray tracer made.
class vNERayTracedScene final : public vNEGenerator {
public:
    using vNEGenerator::vNEGenerator;

    void _GenerateRayTracingScenePass(KelSupport& support, const std::string& accelerationStructure);
    void _DrawRayTracingResultInScene(KelSupport& support, bool dynamic);
};
