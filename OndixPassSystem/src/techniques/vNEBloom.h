#pragma once
#include "factory/vNEGenerator.h"

class KelSupport;

/// The glow around bright parts of the picture.
class vNEBloom final : public vNEGenerator {
public:
    using vNEGenerator::vNEGenerator;

    void _GenerateBloom(KelSupport& support);
};
