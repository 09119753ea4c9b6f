#pragma once
#include <Arbor/KelCharacterFont.h>
#include <Arbor/KelReference.h>
#include <Bedrock/KelTrace.h>

#include <cstdint>
#include <vector>

#include "text/vVolTextureFontManager.h"

// The engine's character font: adds to the host's grid of fonts one texture font for each of them, made when
// first needed. The volatile controller owns the one that all windows share. Main thread.
class vVolCharacterFont final : public vICharacterFont {
public:
    vVolCharacterFont();
    // A copy makes texture fonts and manager of its own.
    vVolCharacterFont(const vVolCharacterFont& other);
    vVolCharacterFont& operator=(const vVolCharacterFont& other);

    // Tells in development when such fonts come and go.
    static KelTrace s_VisuContextTrace;

    static const KelMetaClass* MetaObject();
    const KelMetaClass* GetMetaObject() const override { return MetaObject(); }

    void DestroyOGLCharacterFont() { delete this; }

    // A new size drops all texture fonts: fetch them afterwards.
    int CreateFontIndex(float height) override;
    void GenerateChar(const KelUnicodeString& text) override;

    vITextureFont* GetTextureFont(uint32_t index) override { return TextureFont(index); }
    // Null outside the grid. Belongs to this font.
    vVolTextureFont* TextureFont(uint32_t index);
    vVolTextureFontManager* GetTextureFontManager();

private:
    ~vVolCharacterFont() override;

    void _Trace(const char* event) const;
    void CreateTextureFonts();
    void DestroyTextureFonts();
    // False when there is no memory for one more size; then nothing has changed.
    bool _InsertSize(int place, const std::vector<FontEntry>& fonts,
                     const std::vector<uint32_t>& lastCharacters);

    std::vector<KelReference<vVolTextureFont>> m_TextureFonts;  // as the grid, null until used; or empty
    KelReference<vTextureAtlas> m_Atlas;                        // theirs
    KelReference<vVolTextureFontManager> m_TextureFontManager;
    std::vector<uint32_t> m_LastCharacters;      // as the grid
    std::vector<uint8_t> m_GeneratedCharacters;  // by code
};
