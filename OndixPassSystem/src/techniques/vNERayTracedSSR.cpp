#include "techniques/vNERayTracedSSR.h"

void vNERayTracedSSR::_GenerateRTXSSR(KelSupport&, bool) {}

void vNERayTracedSSR::_GenerateRTSSRRaygen(KelSupport&, bool) {}

void vNERayTracedSSR::_GenerateSSRRTDraw(const std::string&, bool) {}
