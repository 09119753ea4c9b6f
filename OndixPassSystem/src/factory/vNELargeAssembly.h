#pragma once
#include "factory/vNEGenerator.h"

class KelSupport;

/// The frame of scenes that are too large to be drawn at once: it accumulates over several frames.
class vNELargeAssembly final : public vNEGenerator {
public:
    using vNEGenerator::vNEGenerator;

    void _GenerateLargeAsmTechnique(vNEPassSystemFactory::vTechnique::EType technique, KelSupport& support);
    void _GenerateLargeAsmComposition(KelSupport& support);
    /// Runs the stage that m_Algo.LargeAsmStep names.
    void _GenerateLargeAsmTransparency(KelSupport& support, bool withShadows, bool withEffects,
                                       vNELargeAsmTargets& targets);
    void _AcquireTemporaryTargets(bool opaque, bool transparent, bool other, vNELargeAsmTargets& targets);
};
