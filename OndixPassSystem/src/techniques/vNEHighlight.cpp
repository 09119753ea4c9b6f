#include "techniques/vNEHighlight.h"

void vNEHighlight::_GenerateHighlight(KelSupport&, EKind) {}
