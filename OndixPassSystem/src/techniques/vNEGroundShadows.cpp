#include "techniques/vNEGroundShadows.h"

void vNEGroundShadows::_GenerateGroundShadows(KelSupport&) {}
