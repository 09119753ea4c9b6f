#include "techniques/vNESkyEffects.h"

void vNESkyEffects::_GenerateIBLReflexionMap(KelSupport&) {}

void vNESkyEffects::_GenerateSkyScattering(KelSupport&) {}
