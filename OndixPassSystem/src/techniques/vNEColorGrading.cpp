#include "techniques/vNEColorGrading.h"

void vNEColorGrading::_GenerateColorSMH(KelRurInfiniteEnvironment*) {}

void vNEColorGrading::_GenerateColorLookupTable(const KelRurColorGradingLUTData&) {}
