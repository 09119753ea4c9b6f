/*
 * Both background steps are empty, so calling them changes nothing.
 */
#include "factory/vNEBackground.h"

void vNEBackground::_GenerateBackground(KelSupport&) {}

void vNEBackground::_GenerateSectionAndClipping() {}
