/*
 * Both methods ignore their arguments and leave the frame unchanged.
 */
#include "factory/vNESparseTextures.h"

void vNESparseTextures::_GenerateSparseTexturePrepassAlgo(KelSupport&, uint32_t, uint32_t) {}

void vNESparseTextures::_GenerateSparseTextureRenderPass(KelSupport&, uint32_t, uint32_t) {}
