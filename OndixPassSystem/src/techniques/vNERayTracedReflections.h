#pragma once
#include "generation/vNEGenerator.h"

class KelSupport;

// Ray-traced reflections, and the picture of the host's ray tracer.
class vNERayTracedReflections final : public vNEGenerator {
public:
    using vNEGenerator::vNEGenerator;

    void _DeclareReflectionsOutput(KelSupport& support);
    void _GenerateRTReflectionsRaygen(KelSupport& support, bool dynamic);
    void _DrawRayTracerOutput(KelSupport& support, bool dynamic);

private:
    // The picture of the dynamic passes, which those of the static group read, also in later frames.
    const std::string& _DeclareDynamicColor();
};
