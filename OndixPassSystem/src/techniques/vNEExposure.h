#pragma once
#include "factory/vNEGenerator.h"

class KelSupport;

/// Exposure that follows the brightness of the picture.
class vNEExposure final : public vNEGenerator {
public:
    using vNEGenerator::vNEGenerator;

    void _GenerateExposure(KelSupport& support);
};
