#include "batching/vVolMaterialParams.h"

void vVolGeometryMaterialParams::Apply(vMaterial*) const {}
void vVolTexturedMaterialParams::Apply(vMaterial*) const {}
void vVolMarkerMaterialParams::Apply(vMaterial*) const {}
void vVolText3DMaterialParams::Apply(vMaterial*) const {}
void vVolImageMaterialParams::Apply(vMaterial*) const {}
void vVolTextMaterialParams::Apply(vMaterial*) const {}
void vVolTextGammaMaterialParams::Apply(vMaterial*) const {}
void vVolTextOutlineMaterialParams::Apply(vMaterial*) const {}
void vVolTextColorMaterialParams::Apply(vMaterial*) const {}
