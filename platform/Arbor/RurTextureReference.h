#pragma once
#include <Arbor/IRurTexture.h>

// The host's record of a texture, which may not have been loaded.
class RurTextureReference {
public:
    RurTextureReference() = default;
    explicit RurTextureReference(IRurTexturePtr texture) : m_Texture(std::move(texture)) {}

    IRurTexturePtr GetGPUTexture() const { return m_Texture; }

private:
    IRurTexturePtr m_Texture;
};
