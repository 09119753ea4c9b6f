/*
 * The injection step is empty and ignores the point given.
 */
#include "factory/vNECustomPasses.h"

void vNECustomPasses::_InjectCustomPasses(KelSupport&, uint32_t) {}
