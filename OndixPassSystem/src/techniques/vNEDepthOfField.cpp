#include "techniques/vNEDepthOfField.h"

void vNEDepthOfField::_GenerateDepthOfField(KelSupport&) {}
