#include "techniques/vNEMirrorMap.h"

void vNEMirrorMap::_GenerateMirrorMap(KelSupport&, vNEPassSystemFactory::vTechnique::EType) {}
