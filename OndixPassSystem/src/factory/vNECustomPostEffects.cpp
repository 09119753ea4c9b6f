/*
 * Both effect steps are empty and leave the picture unchanged.
 */
#include "factory/vNECustomPostEffects.h"

void vNECustomPostEffects::_GenerateCustomPostEffects(KelSupport&) {}

void vNECustomPostEffects::_ApplySceneCustomPostEffects(int32_t) {}
