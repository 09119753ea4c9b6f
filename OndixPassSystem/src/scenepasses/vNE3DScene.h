#pragma once
#include "generation/vNEGenerator.h"

class KelSupport;

// All passes of a 3D scene, in order: maps, ground, opaque and transparent elements, effects.
class vNE3DScene final : public vNEGenerator {
public:
    using vNEGenerator::vNEGenerator;

    // Detaches the auxiliary maps from the current frame buffer on its way.
    void _Generate3DScene(KelSupport& support, vNEPassSystemFactory::vTechnique::EType technique);

private:
    // The parts of the scene, in their order
    void _GenerateEmptyMaps(KelSupport& support);
    void _GenerateBackground(KelSupport& support);
    void _GenerateAuxiliaryMaps(KelSupport& support);
    void _GenerateRayTracedMaps(KelSupport& support, bool dynamic);
    void _GenerateRayTracedElements(KelSupport& support, bool dynamic);
    void _GenerateSolids(KelSupport& support);
    void _GenerateGroundAndOcclusion(KelSupport& support, bool dynamic);
    void _GenerateEdges(KelSupport& support);
    void _GenerateReflections(KelSupport& support, bool dynamic);
    void _GenerateTransparency(KelSupport& support);
    void _GenerateOverlays(KelSupport& support, vNEPassSystemFactory::vTechnique::EType technique);

    void _GenerateSparseTexturePrepass(KelSupport& support);
    void _GenerateOpaqueElements(KelSupport& support);
    bool _IsRightEye() const;
    std::string& _GetOcclusionDepth();  // of the current eye
    void _CopyDepthForOcclusion();
    void _GenerateDebugBVH(KelSupport& support);
    void _DetachMap(vNERequiredMap::EType map);

    // While the host's ray tracer draws a part of the scene: leaves out what that part shows.
    vNEScope m_WithoutRayTraced;
};
