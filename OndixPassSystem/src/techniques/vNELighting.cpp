#include "techniques/vNELighting.h"

void vNELighting::_DeclareIBLTextures(KelSupport&) {}

void vNELighting::_SetLightingOptions(vNEEffectPass&, KelSupport&, bool) {}

void vNELighting::_SetLightingParameters(vNEMaterialPass&, KelSupport&, bool) {}

void vNELighting::_SetMaterialPassSceneOptions(KelSupport&, vNEMaterialPass&) {}
