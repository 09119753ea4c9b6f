#pragma once
#include "factory/vNEGenerator.h"

class KelSupport;

/// Ambient occlusion from the depth of the picture.
class vNEAmbientOcclusion final : public vNEGenerator {
public:
    using vNEGenerator::vNEGenerator;

    void _GenerateSSAO(KelSupport& support, bool dynamic);
};
