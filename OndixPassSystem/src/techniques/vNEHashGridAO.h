#pragma once
#include "factory/vNEGenerator.h"

class KelSupport;

/// Ray-traced ambient occlusion and shadows that gather in a hash grid over the surfaces.
class vNEHashGridAO final : public vNEGenerator {
public:
    using vNEGenerator::vNEGenerator;

    void _GenerateHRTAO(KelSupport& support, bool dynamic);
    void _GenerateHRTAODebugViews(KelSupport& support);
};
