#include "techniques/vNEScreenSpaceReflections.h"

void vNEScreenSpaceReflections::_GenerateSSR(KelSupport&, bool) {}
