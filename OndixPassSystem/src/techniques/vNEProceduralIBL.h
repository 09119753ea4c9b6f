#pragma once
#include "generation/vNEGenerator.h"

class KelSupport;
struct KelRurProceduralIBLData;

// Computes the maps of image-based lighting from a picture or from the background.
class vNEProceduralIBL final : public vNEGenerator {
public:
    using vNEGenerator::vNEGenerator;

    // They become the frame's textures of image-based lighting.
    void _DeclareProceduralIBLTargets(const KelRurProceduralIBLData& data);
    void _GenerateProceduralIBL(KelSupport& support);

private:
    void _GenerateProceduralIBLSource(const KelRurProceduralIBLData& data, KelSupport& support);
    void _PrefilterProceduralDiffuseIBL(const KelRurProceduralIBLData& data);
    // One of the layers, each for another model of reflection; with a level for each roughness.
    void _PrefilterProceduralSpecularIBL(const KelRurProceduralIBLData& data, uint32_t layer);

    // The background, as a cube around a point of the scene.
    std::string _CaptureBackground(const KelRurProceduralIBLData& data, KelSupport& support);
    void _ConvertToDualParaboloid(const KelRurProceduralIBLData& data, const std::string& capture);
    void _ClearMaps(const KelRurProceduralIBLData& data);
    vNEPassRenderFullscreen _MakeFilterPass(const KelRurProceduralIBLData& data, const char* material,
                                            const char* technique) const;
};
