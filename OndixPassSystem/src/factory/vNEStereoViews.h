#pragma once
#include "factory/vNEGenerator.h"

class KelSupport;

/// The views of both eyes, and of a headset's inner displays.
class vNEStereoViews final : public vNEGenerator {
public:
    using vNEGenerator::vNEGenerator;

    void _GenerateStereo(KelSupport& support, bool dynamic, bool declareViews);
    void _GenerateStereoSinglePass(KelSupport& support, bool dynamic, bool declareViews);
    void _GenerateViveSLIVR(KelSupport& support, bool dynamic, uint32_t view, bool declareViews);
    void _GenerateStereoHighRes(KelSupport& support, bool dynamic, bool inner, bool declareViews);
};
