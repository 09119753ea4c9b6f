#pragma once
#include "generation/vNEGenerator.h"

struct KelRurColorGradingLUTData;
class KelRurInfiniteEnvironment;

// The colour grading of an environment.
class vNEColorGrading final : public vNEGenerator {
public:
    using vNEGenerator::vNEGenerator;

    // Nothing without an environment.
    void _GenerateColorSMH(KelRurInfiniteEnvironment* environment);
    void _GenerateColorLookupTable(const KelRurColorGradingLUTData& data);
};
