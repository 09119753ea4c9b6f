/*
 * Takes its description and flag and returns, leaving the frame unchanged.
 */
#include "factory/vNEPostEffects.h"

void vNEPostEffects::_ApplyPostEffect(const vNEPostEffectDesc&, bool) {}
