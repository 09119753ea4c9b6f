#include "techniques/vNERayTracedReflections.h"

void vNERayTracedReflections::_DeclareReflectionsOutput(KelSupport&) {}

void vNERayTracedReflections::_GenerateRTReflectionsRaygen(KelSupport&, bool) {}

void vNERayTracedReflections::_DrawRayTracerOutput(KelSupport&, bool) {}
