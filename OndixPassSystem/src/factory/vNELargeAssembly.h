#pragma once
#include "generation/vNEGenerator.h"

class KelSupport;

// The frame of scenes that are too large to be drawn at once: it accumulates over several frames. The
// viewpoint runs the group "LargeAsmInit" first, "LargeAsmDraw" for each portion of the scene, and
// "LargeAsmFinal" to show what there is.
class vNELargeAssembly final : public vNEGenerator {
public:
    using vNEGenerator::vNEGenerator;

    void _GenerateLargeAsmTechnique(vNEPassSystemFactory::vTechnique::EType technique, KelSupport& support);
    // Shows the layers of the picture side by side.
    void _GenerateLargeAsmComposition(KelSupport& support);
    // Runs the stage that m_Algo.LargeAsmStep names. Shadows stand for the ground and its mirror too.
    void _GenerateLargeAsmTransparency(KelSupport& support, bool withShadows, bool withEffects,
                                       vNELargeAsmTargets& targets);
    // What the stages accumulate in. The opaque targets keep their content.
    void _AcquireTemporaryTargets(bool opaque, bool transparent, bool other, vNELargeAsmTargets& targets);

private:
    void _DecideAlgorithms(KelSupport& support, vNEAlgoProperties::ELargeAsmStep step);
    void _Init(KelSupport& support);

    // What the layers consist of
    void _DrawSolids(KelSupport& support);
    void _DrawTransparentElements(KelSupport& support);
    void _DrawGround(KelSupport& support);

    // The steps of the stages
    void _DrawScene(KelSupport& support, bool withEffects);
    void _ComposeLayers(KelSupport& support, bool withShadows, bool withEffects,
                        const vNELargeAsmTargets& targets);
    void _ApplyEffects(KelSupport& support, const std::string& picture);
    void _CopyToOutput(const vNELargeAsmTargets& targets);
};
