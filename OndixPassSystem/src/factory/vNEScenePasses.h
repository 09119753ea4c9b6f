/*
 * Gives each kind of scene element a method of its own, so that a caller decides which are drawn
 * and in what order. KelSupport is only declared here, as the methods take it by reference.
 */
#pragma once
#include "factory/vNEGenerator.h"

class KelSupport;

/// The passes that draw the elements of the scene, by kind.
class vNEScenePasses final : public vNEGenerator {
public:
    using vNEGenerator::vNEGenerator;

    void _GenerateOpaquePass(KelSupport& support);
    void _GenerateSkinPass(KelSupport& support);
    void _GenerateAlphaTestPass(KelSupport& support);
    void _GenerateEdgePass(KelSupport& support, bool outline);
    void _GenerateWireframeOnMesh(KelSupport& support);
    void _GenerateOnTopPasses(KelSupport& support);
    void _DeclareDebugBVHMap(KelSupport& support);
    void _GenerateDebugBVH(KelSupport& support);
    void _GenerateProfilingPass(KelSupport& support);
};
