#include "techniques/vNEDebugViews.h"

void vNEDebugViews::_GenerateTextureDebugView(vNEPassSystemFactory::vTechnique::EType, KelSupport&) {}
