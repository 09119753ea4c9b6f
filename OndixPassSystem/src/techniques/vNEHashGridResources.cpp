#include "techniques/vNEHashGridResources.h"

void vNEHashGridResources::_DeclareHRTAOResources(KelSupport&, bool) {}

void vNEHashGridResources::_SetHRTAOOptions(const RurRTAOInfo&, vNEMaterialPass&) {}

void vNEHashGridResources::_SetCutpointParameters(const RurRTAOInfo&, vNEMaterialPass&) {}
