#pragma once
#include "factory/vNEGenerator.h"

class KelSupport;

/// Decides which algorithms a technique group uses and fills m_Algo and what goes with it.
class vNEAlgorithmDecisions final : public vNEGenerator {
public:
    using vNEGenerator::vNEGenerator;

    /// At the start of each group, before any pass.
    void _ComputeAlgoProperties(KelSupport& support, bool dynamic);
    /// Which maps follow from m_Algo; again after a change to it.
    void _ComputeRequiredMaps();
};
