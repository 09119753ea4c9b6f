#pragma once
#include "factory/vNEGenerator.h"

class KelSupport;

/// The pass systems of supports that just draw their scene: plain 3D and 2D, and pictures within documents.
class vNEMainSceneGraph final : public vNEGenerator {
public:
    using vNEGenerator::vNEGenerator;

    void _GenerateMainSceneGraphSystem(KelSupport& support, vNEPassSystemFactory::EType type);
};
