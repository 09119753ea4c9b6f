#pragma once
#include "factory/vNEGenerator.h"

class KelSupport;

/// Outlines, halos and the like around selected elements.
class vNEHighlight final : public vNEGenerator {
public:
    enum EKind : uint32_t { eHighlight, ePreHighlight };

    using vNEGenerator::vNEGenerator;

    void _GenerateHighlight(KelSupport& support, EKind kind);
};
