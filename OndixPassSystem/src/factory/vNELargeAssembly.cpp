#include "factory/vNELargeAssembly.h"

void vNELargeAssembly::_GenerateLargeAsmTechnique(vNEPassSystemFactory::vTechnique::EType, KelSupport&) {}

void vNELargeAssembly::_GenerateLargeAsmComposition(KelSupport&) {}

void vNELargeAssembly::_GenerateLargeAsmTransparency(KelSupport&, bool, bool, vNELargeAsmTargets&) {}

void vNELargeAssembly::_AcquireTemporaryTargets(bool, bool, bool, vNELargeAsmTargets&) {}
