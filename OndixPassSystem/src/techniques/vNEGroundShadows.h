#pragma once
#include "factory/vNEGenerator.h"

class KelSupport;

/// The shadows that the scene casts onto the ground, as maps of their own.
class vNEGroundShadows final : public vNEGenerator {
public:
    using vNEGenerator::vNEGenerator;

    void _GenerateGroundShadows(KelSupport& support);
};
