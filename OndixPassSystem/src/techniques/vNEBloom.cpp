#include "techniques/vNEBloom.h"

void vNEBloom::_GenerateBloom(KelSupport&) {}
