#include "factory/vNEMainSceneGraph.h"

void vNEMainSceneGraph::_GenerateMainSceneGraphSystem(KelSupport&, vNEPassSystemFactory::EType) {}
