#pragma once

class KelPixelImage;
class vTextureResource;

// Textures whose texels come from an image that the host registered under a name, not from a file.

// By the extension, which is case-sensitive.
bool vNEIsProceduralName(const char* name);

// A texture of that name with the image's texels and all mip levels. Comes without a reference; null when it
// can't be made.
vTextureResource* vNECreateProceduralTexture(const KelPixelImage* image, const char* name);
