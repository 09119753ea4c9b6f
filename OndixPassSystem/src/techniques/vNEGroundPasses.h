#pragma once
#include "generation/vNEGenerator.h"

class KelSupport;

// The ground plane.
class vNEGroundPasses final : public vNEGenerator {
public:
    using vNEGenerator::vNEGenerator;

    void _GenerateGround(KelSupport& support);
    // Only its depth, before the scene.
    void _GenerateGroundZPrepass();
    // Its part of the ray-tracing G-buffer.
    void _GenerateGroundWriteZ();
    // The layers of the grid.
    void _GenerateGroundZPass(KelSupport& support, uint32_t passFilterType, vNEFilter::EType filter);

private:
    void _SetShadows(vNEPassRenderSceneGraph& pass);
    void _SetGroundShadows(vNEPassRenderSceneGraph& pass);
    void _SetHashGridResults(vNEPassRenderSceneGraph& pass);
    // The variant for the current frame buffer.
    std::string _GetTechnique(std::string name, bool withoutPolygonOffset) const;
    void _AddGroundPass(vNEPassRenderSceneGraph& pass, std::string technique);
};
