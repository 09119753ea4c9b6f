/*
 * Keeps the current compositor as a borrowed pointer, null until SetInstance stores one.
 */
#include <Visor/vOpenXRCompositor.h>

namespace {
constinit vOpenXRCompositor* s_Compositor = nullptr;
}

vOpenXRCompositor* vOpenXRCompositor::GetInstance() {
    return s_Compositor;
}

void vOpenXRCompositor::SetInstance(vOpenXRCompositor* compositor) {
    s_Compositor = compositor;
}
