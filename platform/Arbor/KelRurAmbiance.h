/*
 * Plain data: a kind of environment light and its image. The image is handed out whatever the type
 * says, so callers check the type themselves.
 */
#pragma once
#include <Arbor/IRurTexture.h>

#include <cstdint>

// The surroundings that a rendering style brings along.
class KelRurAmbiance {
public:
    class Image {
    public:
        IRurTexturePtr m_Texture;

        // Hands out the texture already held.
        IRurTexturePtr LoadIRurTexture() const { return m_Texture; }
    };

    uint32_t m_EnvironmentLightType = 0;  // 2 image
    Image m_EnvironmentLight;

    uint32_t GetEnvironmentLightType() const { return m_EnvironmentLightType; }
    const Image& GetEnvironmentLight() const { return m_EnvironmentLight; }
    Image& GetEnvironmentLight() { return m_EnvironmentLight; }
};
