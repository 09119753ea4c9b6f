/*
 * Defines both voxel steps with empty bodies, adding no passes.
 */
#include "techniques/vNEVoxelAO.h"

void vNEVoxelAO::_GenerateVoxelMap(KelSupport&) {}

void vNEVoxelAO::_GenerateVoxelAO(KelSupport&, bool) {}
