#pragma once
#include <Spindle/KelString.h>

#include <array>
#include <string>

// Makes a cube map of six picture files known to the renderer, unless it is already, and gives its resource
// name. When it can't be built, the log says why and the name stands for nothing.
std::string vNEDeclareBackgroundCubeMap(const std::array<KelString, 6>& faces);
