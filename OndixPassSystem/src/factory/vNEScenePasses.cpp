/*
 * Each of these methods returns at once without reading the support, so a call adds no pass and
 * declares no map, whatever the scene holds.
 */
#include "factory/vNEScenePasses.h"

void vNEScenePasses::_GenerateOpaquePass(KelSupport&) {}

void vNEScenePasses::_GenerateSkinPass(KelSupport&) {}

void vNEScenePasses::_GenerateAlphaTestPass(KelSupport&) {}

void vNEScenePasses::_GenerateEdgePass(KelSupport&, bool) {}

void vNEScenePasses::_GenerateWireframeOnMesh(KelSupport&) {}

void vNEScenePasses::_GenerateOnTopPasses(KelSupport&) {}

void vNEScenePasses::_DeclareDebugBVHMap(KelSupport&) {}

void vNEScenePasses::_GenerateDebugBVH(KelSupport&) {}

void vNEScenePasses::_GenerateProfilingPass(KelSupport&) {}
