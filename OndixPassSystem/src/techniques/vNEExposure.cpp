#include "techniques/vNEExposure.h"

void vNEExposure::_GenerateExposure(KelSupport&) {}
