#pragma once
#include "factory/vNEGenerator.h"

class KelSupport;

/// Ambient occlusion from a coarse volume of the scene.
class vNEVoxelAO final : public vNEGenerator {
public:
    using vNEGenerator::vNEGenerator;

    void _GenerateVoxelMap(KelSupport& support);
    void _GenerateVoxelAO(KelSupport& support, bool dynamic);
};
