#include "techniques/vNEHashGridAO.h"

void vNEHashGridAO::_GenerateHRTAO(KelSupport&, bool) {}

void vNEHashGridAO::_GenerateHRTAODebugViews(KelSupport&) {}
