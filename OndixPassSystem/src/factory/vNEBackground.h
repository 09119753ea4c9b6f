#pragma once
#include "factory/vNEGenerator.h"

class KelSupport;

/// What lies behind the scene, and how sections and clipping cut it.
class vNEBackground final : public vNEGenerator {
public:
    using vNEGenerator::vNEGenerator;

    void _GenerateBackground(KelSupport& support);
    void _GenerateSectionAndClipping();
};
