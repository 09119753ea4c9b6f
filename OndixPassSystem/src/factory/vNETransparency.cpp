/*
 * The bodies are empty, so a call to one of these generators adds no pass and leaves the frame
 * unchanged.
 */
#include "factory/vNETransparency.h"

void vNETransparency::_GenerateTransparency(KelSupport&) {}

void vNETransparency::_GenerateOIT(KelSupport&, vNEPassRenderSceneGraph&, bool) {}

void vNETransparency::_GenerateDecalTransparency(KelSupport&, vNEPassRenderSceneGraph&) {}

void vNETransparency::_GenerateDecalTransparencyInit(KelSupport&) {}

void vNETransparency::_GenerateMotionMap(KelSupport&, const std::string&, const std::string&) {}
