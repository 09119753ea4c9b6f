#include "factory/vNEHMDComposition.h"

void vNEHMDComposition::_GenerateOpenVRSubmit(KelSupport&, const std::string&, const std::string&,
                                              const std::string&, const std::string&) {}

void vNEHMDComposition::_GenerateOpenVRMirror(KelSupport&) {}
