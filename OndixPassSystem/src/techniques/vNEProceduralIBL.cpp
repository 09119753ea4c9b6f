#include "techniques/vNEProceduralIBL.h"

void vNEProceduralIBL::_GenerateProceduralIBL(KelSupport&) {}
