#pragma once
#include <string>

class vNEFrame;

// Prints a finished frame as the texts that the renderer and the viewpoint read.
class vNEPassSystemTexts {
public:
    // Only once a frame: the passes complete their names. With an updater, values that can change become
    // data sources of it.
    static std::string WritePasses(vNEFrame& frame);
    static std::string WriteTextures(const vNEFrame& frame);
    static std::string WriteCameras(const vNEFrame& frame);
    // The names of the scene's filters; the same for all frames.
    static std::string WriteFilters();
};
