/*
 * Defines the scene's generation step; its body is empty, so it adds no passes.
 */
#include "factory/vNE3DScene.h"

void vNE3DScene::_Generate3DScene(KelSupport&, vNEPassSystemFactory::vTechnique::EType) {}
