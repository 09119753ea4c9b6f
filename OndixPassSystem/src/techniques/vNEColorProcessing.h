#pragma once
#include "generation/vNEGenerator.h"

class KelRurInfiniteEnvironmentExtendedData;
class KelSupport;

// Gives the finished picture the colours that the environment and the screen ask for.
class vNEColorProcessing final : public vNEGenerator {
public:
    using vNEGenerator::vNEGenerator;

    // Fills a pass that maps the scene's colours to the output's: exposure, bloom, tone mapping, vignetting.
    void _SetupColorProcessing(const KelRurInfiniteEnvironmentExtendedData& environment,
                               const std::string& source, vNEPassRenderFullscreen& pass);
    // Grading, and the colour profile of the screen.
    void _CorrectColors(const KelSupport& support);
};
