#pragma once
#include "factory/vNEGenerator.h"

class KelSupport;

/// Blurs what is out of focus.
class vNEDepthOfField final : public vNEGenerator {
public:
    using vNEGenerator::vNEGenerator;

    void _GenerateDepthOfField(KelSupport& support);
};
