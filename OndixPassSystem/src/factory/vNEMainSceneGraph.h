#pragma once
#include "generation/vNEGenerator.h"

class KelSupport;

// The pass systems of supports that just draw their scene: plain 3D and 2D, and pictures within documents.
class vNEMainSceneGraph final : public vNEGenerator {
public:
    using vNEGenerator::vNEGenerator;

    void _GenerateMainSceneGraphSystem(KelSupport& support, vNEPassSystemFactory::EType type);

private:
    using EType = vNEPassSystemFactory::EType;
    using EDepths = vNEPassSystemFactory::EDepths;

    void _GenerateView(KelSupport& support, EType type, uint32_t sampleCount);
    void _ClearDepthOfViewport();
    void _GenerateMultisampled(KelSupport& support, EType type, uint32_t sampleCount);
    void _DrawScene(KelSupport& support, EType type);
    void _DrawDocument();
    void _DrawPreHighlight();
};
