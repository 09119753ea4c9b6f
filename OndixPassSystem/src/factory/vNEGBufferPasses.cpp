/*
 * All three steps are empty, so calls add no passes.
 */
#include "factory/vNEGBufferPasses.h"

void vNEGBufferPasses::_GenerateZPrepass(KelSupport&) {}

void vNEGBufferPasses::_GenerateRTGBuffer(KelSupport&) {}

void vNEGBufferPasses::_GenerateRTGBufferTransparent(KelSupport&) {}
