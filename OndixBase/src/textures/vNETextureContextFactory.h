/*
 * Lets the host create visu textures through its KelVisuContextFactory interface, without knowing
 * the concrete class.
 */
#pragma once
#include <Arbor/KelVisuTexture.h>

// Makes the host's visu textures.
class vNETextureContextFactory : public KelVisuContextFactory {
public:
    KelVisuTexture* NewVisuTexture(uint32_t width, uint32_t height, KelTextureFormat format,
                                   int mode) override;
};
