#pragma once
#include "generation/vNEGenerator.h"

class KelSupport;

// Decides which algorithms a technique group uses and fills m_Algo and what goes with it: the quality, the
// ray-traced algorithms in force and the suffixes of target names.
class vNEAlgorithmDecisions final : public vNEGenerator {
public:
    using vNEGenerator::vNEGenerator;

    // At the start of each group, before any pass. A group without passes for ray-traced effects gets what
    // these would replace.
    void _ComputeAlgoProperties(KelSupport& support, bool dynamic, bool hasRayTracedEffects = true);
    // Which maps follow from m_Algo; again after a change to it.
    void _ComputeRequiredMaps();

private:
    struct vInput;

    // In the order in which they are taken: later ones overrule earlier ones.
    void _DecideStereo(const vInput& input);
    void _DecideColors(const vInput& input);
    void _DecideOcclusionAndReflections(const vInput& input);
    void _DecideSamples(const vInput& input);
    void _DecideMotionBlur(const vInput& input);
    void _DecideResolution();
    void _DecideShadows(const vInput& input);
    void _DecideShading(const vInput& input);
    void _DecideCloudShadows(const vInput& input);
    void _DecideTransparency(const vInput& input);
    void _DecideHighlight(const vInput& input);
    void _DecideGround(const vInput& input);
    void _DecideDepth(const vInput& input);
    void _DecideClipping(const vInput& input);
    void _DecideRayTracedEffects(const vInput& input);
    void _DecideDebugBVH(const vInput& input);
    void _DecideRayTracing(const vInput& input);
    void _DecideOcclusionCulling();
};
