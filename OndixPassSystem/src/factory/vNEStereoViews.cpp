#include "factory/vNEStereoViews.h"

void vNEStereoViews::_GenerateStereo(KelSupport&, bool, bool) {}

void vNEStereoViews::_GenerateStereoSinglePass(KelSupport&, bool, bool) {}

void vNEStereoViews::_GenerateViveSLIVR(KelSupport&, bool, uint32_t, bool) {}

void vNEStereoViews::_GenerateStereoHighRes(KelSupport&, bool, bool, bool) {}
