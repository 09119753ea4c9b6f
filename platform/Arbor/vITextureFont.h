#pragma once
#include <Arbor/IRurTexture.h>
#include <Bedrock/KelBaseUnknown.h>
#include <Spindle/KelUnicodeString.h>
#include <Windows/HResult.h>

#include <cstdint>
#include <vector>

// A font whose glyphs lie in a texture. The engine implements it.
class vITextureFont : public KelBaseUnknown {
public:
    struct Metrics {
        int32_t m_Height = 0;
        int32_t m_Descent = 0;
    };

    // Textured quads of the text: three floats a position and a texture coordinate.
    virtual void ComputeVertexAttributes(const KelUnicodeString& text, std::vector<float>& positions,
                                         std::vector<float>& uvs, std::vector<uint32_t>& indices) = 0;
    // Makes sure that every glyph of the text is in the texture.
    virtual HRESULT CacheString(const KelUnicodeString& text) = 0;
    virtual HRESULT GetStringSize(const KelUnicodeString& text, int& width, int& height) = 0;
    virtual HRESULT GetFontMetrics(Metrics& metrics) = 0;
    // A picture of the text; empty on failure.
    virtual IRurTexturePtr GetBitmap(const KelUnicodeString& text) = 0;
};
