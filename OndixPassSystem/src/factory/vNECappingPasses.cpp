/*
 * These steps have empty bodies, so calls to them return at once without adding passes.
 */
#include "factory/vNECappingPasses.h"

void vNECappingPasses::_GenerateCappingPostProcess() {}

void vNECappingPasses::_GenerateOtherPass(KelSupport&) {}

void vNECappingPasses::_GenerateGPUPickingReadback(KelSupport&, vNEPassSystemFactory::vTechnique::EType) {}

void vNECappingPasses::_GenerateGPUSectionProfile(KelSupport&) {}
