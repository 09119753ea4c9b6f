#include "factory/vNEMainRendering.h"

void vNEMainRendering::_GenerateMainRendering(KelSupport&, bool, uint32_t, const vTargetNames&) {}

std::string vNEMainRendering::_ResolveMotionVectors() {
    return {};
}

void vNEMainRendering::_SetHighResView(bool) {}
