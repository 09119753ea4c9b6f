#pragma once
#include "factory/vNEGenerator.h"

class KelSupport;

/// Shows render targets over the frame.
class vNEDebugViews final : public vNEGenerator {
public:
    using vNEGenerator::vNEGenerator;

    void _GenerateTextureDebugView(vNEPassSystemFactory::vTechnique::EType technique, KelSupport& support);
};
