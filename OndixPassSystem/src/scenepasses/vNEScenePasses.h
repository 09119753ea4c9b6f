#pragma once
#include "generation/vNEGenerator.h"

class KelSupport;

// The passes that draw the elements of the scene, by kind.
class vNEScenePasses final : public vNEGenerator {
public:
    using vNEGenerator::vNEGenerator;

    void _GenerateOpaquePass(KelSupport& support);
    void _GenerateSkinPass(KelSupport& support);
    void _GenerateAlphaTestPass(KelSupport& support);
    // Edges, or the outlines of solids.
    void _GenerateEdgePass(KelSupport& support, bool outline);
    void _GenerateWireframeOnMesh(KelSupport& support);
    // What is drawn over everything else; the depth is then as it was before.
    void _GenerateOnTopPasses(KelSupport& support);
    void _DeclareDebugBVHMap(KelSupport& support);
    void _GenerateDebugBVH(KelSupport& support);
    void _GenerateProfilingPass(KelSupport& support);

    // The technique that draws solids, without a suffix for their depth.
    const char* _GetOpaqueTechnique() const;

private:
    // The suffix is appended after those for the depth. Gives the technique in full.
    std::string _AddScenePass(vNEPassRenderSceneGraph& pass, std::string technique, const char* suffix = "");
    void _GenerateHiddenLinePass(const std::string& technique);
    void _SetEdgeTechnique(vNEPassRenderSceneGraph& pass, bool outline);
    void _DrawAlphaMap(const KelSupport& support, const std::string& map);
};
