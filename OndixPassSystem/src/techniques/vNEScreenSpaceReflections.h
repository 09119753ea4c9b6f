#pragma once
#include "factory/vNEGenerator.h"

class KelSupport;

/// Reflections found in the picture itself.
class vNEScreenSpaceReflections final : public vNEGenerator {
public:
    using vNEGenerator::vNEGenerator;

    void _GenerateSSR(KelSupport& support, bool dynamic);
};
