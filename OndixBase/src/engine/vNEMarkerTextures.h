#pragma once
#include <cstdint>

class vTextureResource;

// Texture of a point marker, built from its bitmap: set pixels are white, the others dark. Comes without a
// reference; null when it can't be made.
vTextureResource* vNECreateMarkerTexture(uint32_t type);

// Scales the point size. Markers with another factor than 1 are plain squares, drawn without their texture.
float vNEGetMarkerFactor(uint32_t type);
