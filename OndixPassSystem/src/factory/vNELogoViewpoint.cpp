#include "factory/vNELogoViewpoint.h"

void vNELogoViewpoint::_GenerateLogoViewpoint() {}
