#pragma once
#include "factory/vNEGenerator.h"

class KelSupport;

/// Depth prepass and the maps of surfaces that ray-traced effects start from.
class vNEGBufferPasses final : public vNEGenerator {
public:
    using vNEGenerator::vNEGenerator;

    void _GenerateZPrepass(KelSupport& support);
    void _GenerateRTGBuffer(KelSupport& support);
    void _GenerateRTGBufferTransparent(KelSupport& support);
};
