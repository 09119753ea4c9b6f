/*
 * All the map steps here have empty bodies: a call returns at once, adds no pass and leaves the
 * frame's targets and state as it found them.
 */
#include "factory/vNEAuxiliaryMaps.h"

void vNEAuxiliaryMaps::_GenerateNormalMap(KelSupport&) {}

void vNEAuxiliaryMaps::_GenerateUVMap(KelSupport&) {}

void vNEAuxiliaryMaps::_GenerateGPUPickingMap(KelSupport&) {}

void vNEAuxiliaryMaps::_GenerateF0RoughnessMap(KelSupport&) {}

void vNEAuxiliaryMaps::_GenerateMotionVectorMap(KelSupport&) {}

void vNEAuxiliaryMaps::_GenerateCappingMaps() {}

void vNEAuxiliaryMaps::_GenerateGPUSectionProfileData() {}

void vNEAuxiliaryMaps::_BeginViewportRendering(vNEFrameState::EViewportMode) {}
