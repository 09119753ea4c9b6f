#include "techniques/vNEAmbientOcclusion.h"

void vNEAmbientOcclusion::_GenerateSSAO(KelSupport&, bool) {}
