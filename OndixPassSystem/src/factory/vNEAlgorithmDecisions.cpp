#include "factory/vNEAlgorithmDecisions.h"

void vNEAlgorithmDecisions::_ComputeAlgoProperties(KelSupport&, bool) {}

void vNEAlgorithmDecisions::_ComputeRequiredMaps() {}
