/*
 * Both methods return at once and leave the frame unchanged.
 */
#include "factory/vNERayTracedScene.h"

void vNERayTracedScene::_GenerateRayTracingScenePass(KelSupport&, const char*) {}

void vNERayTracedScene::_DrawRayTracingResultInScene(KelSupport&, bool) {}
