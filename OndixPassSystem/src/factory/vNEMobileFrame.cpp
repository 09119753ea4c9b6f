#include "factory/vNEMobileFrame.h"

void vNEMobileFrame::_GenerateMobileTechnique(vNEPassSystemFactory::vTechnique::EType, KelSupport&) {}

void vNEMobileFrame::_GenerateMobileBackground(KelSupport&) {}
