#pragma once
#include <cstdint>

class vTextureResource;

// Texture of a point marker, built from its bitmap: set pixels are white, the others dark. Comes without a
// reference; null when it can't be made.
vTextureResource* vNECreateMarkerTexture(std::uint32_t type);

// Scales the point size. Types other than 1 are drawn as plain squares, without their texture.
float vNEGetMarkerFactor(std::uint32_t type);
