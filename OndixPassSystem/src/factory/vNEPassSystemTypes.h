#pragma once
#include "generation/vNEGenerator.h"

class KelSupport;

// Generates the pass groups of each type of pass system, by the generators that are made for them.
class vNEPassSystemTypes final : public vNEGenerator {
public:
    using vNEGenerator::vNEGenerator;

    void _GenerateType(KelSupport& support, vNEPassSystemFactory::EType type);

private:
    void _GenerateBackground(const KelSupport& support);
    void _GenerateWindow(KelSupport& support);
    void _GenerateLargeAssembly(KelSupport& support);
};
