/*
 * The bodies are empty: a pass handed in by reference comes back with the options it had, and
 * _ApplyCustomPassClear adds no clear to the frame. The order in which callers use these methods
 * therefore makes no difference.
 */
#include "factory/vNEScenePassOptions.h"

void vNEScenePassOptions::_SetSceneEffectOptions(vNEPassRenderSceneGraph&, KelSupport&, vNEFilter::EType,
                                                 bool) {}

void vNEScenePassOptions::_SetCustomPassSceneOptions(vNEPassRenderSceneGraph&, KelSupport&) {}

void vNEScenePassOptions::_SetHighlightPassOptions(vNEPassRenderSceneGraph&) {}

void vNEScenePassOptions::_SetClippingOptions(vNEPassRenderSceneGraph&) {}

void vNEScenePassOptions::_SetCappingOptions(vNEPassRenderSceneGraph&) {}

void vNEScenePassOptions::_SetGPUSectionProfileOptions(vNEPassRenderSceneGraph&) {}

void vNEScenePassOptions::_SetDepthOffsetOptions(vNEPassRenderSceneGraph&) {}

void vNEScenePassOptions::_ApplyCustomPassClear(const CustomPassClearDesc&) {}
