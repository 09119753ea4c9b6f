/*
 * Makes host visu textures as vNETextureIdWrapper objects, and gives null instead of throwing when
 * the allocation fails.
 */
#include "textures/vNETextureContextFactory.h"

#include <new>

#include "textures/vNETextureIdWrapper.h"

KelVisuTexture* vNETextureContextFactory::NewVisuTexture(uint32_t width, uint32_t height,
                                                         KelTextureFormat format, int mode) {
    return new (std::nothrow) vNETextureIdWrapper(width, height, format, mode);
}
