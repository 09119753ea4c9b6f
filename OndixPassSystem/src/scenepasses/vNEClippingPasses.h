#pragma once
#include "generation/vNEGenerator.h"

// Has the renderer prepare what cuts the scene: section profiles, clipping volumes and curves.
class vNEClippingPasses final : public vNEGenerator {
public:
    using vNEGenerator::vNEGenerator;

    void _GenerateSectionAndClipping();

private:
    // Once per group.
    void _GenerateCurveClippingData();
};
