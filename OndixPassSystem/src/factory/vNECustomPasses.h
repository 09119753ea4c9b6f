#pragma once
#include "factory/vNEGenerator.h"

class KelSupport;

/// Passes that the host puts into the frame at given points.
class vNECustomPasses final : public vNEGenerator {
public:
    using vNEGenerator::vNEGenerator;

    void _InjectCustomPasses(KelSupport& support, uint32_t point);
};
