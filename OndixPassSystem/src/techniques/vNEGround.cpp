/*
 * Gives the four generating steps of the ground empty bodies: they add no passes.
 */
#include "techniques/vNEGround.h"

void vNEGround::_GenerateGround(KelSupport&) {}

void vNEGround::_GenerateGroundZPrepass() {}

void vNEGround::_GenerateGroundWriteZ() {}

void vNEGround::_GenerateGroundZPass(KelSupport&, uint32_t, vNEFilter::EType) {}
