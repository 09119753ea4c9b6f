#include "techniques/vNEShadowMaps.h"

void vNEShadowMaps::_GenerateShadowMaps(KelSupport&, bool, bool, bool) {}

void vNEShadowMaps::_BindShadowMaps(vNEEffectPass&) {}

void vNEShadowMaps::_BindShadowMapParameters(vNEMaterialPass&) {}

void vNEShadowMaps::_SetShadowOptions(vNEFilteredPass&) {}

void vNEShadowMaps::_SetCloudShadowOptions(vNEEffectPass&) {}
