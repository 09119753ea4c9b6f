#pragma once
#include <Arbor/KelReference.h>
#include <Bedrock/KelBaseUnknown.h>
#include <OndixBase/vTextureAtlas.h>
#include <OndixBase/vTextureFont.h>

#include <cstdint>
#include <vector>

class KelFreeTypeTextFormat;

// A texture font of the volatile texts.
class vVolTextureFont : public vTextureFont {
public:
    using vTextureFont::vTextureFont;
};

// Finds the texture font for a text's format. Fonts of a kind share an atlas. Belongs to a character font.
// Main thread.
class vVolTextureFontManager : public KelBaseUnknown {
public:
    // How the glyphs of an atlas are drawn.
    enum Kind : uint32_t { eDefault = 0, eGamma = 1, eSubpixel = 2, eColor = 3, eOutline = 4 };

    // Belongs to the manager; empty without a format or its face.
    struct Resource {
        vVolTextureFont* m_Font = nullptr;
        vTextureAtlas* m_Atlas = nullptr;
        uint32_t m_Kind = eDefault;
    };

    vVolTextureFontManager();
    // A copy has atlases of its own and no fonts.
    vVolTextureFontManager(const vVolTextureFontManager& other);
    vVolTextureFontManager& operator=(const vVolTextureFontManager& other);
    ~vVolTextureFontManager() override;

    static const KelMetaClass* MetaObject();
    const KelMetaClass* GetMetaObject() const override { return MetaObject(); }

    Resource GetRenderingResource(const KelFreeTypeTextFormat* format);
    // Nobody else may hold a font then.
    void DestroyFonts();

private:
    struct AtlasEntry {
        KelReference<vTextureAtlas> m_Atlas;
        uint32_t m_FormatHint;
        uint32_t m_RenderModes;  // mask
        uint32_t m_Kind;
    };
    struct FontEntry {
        KelReference<vVolTextureFont> m_Font;
        uint32_t m_Atlas;  // index
    };

    void CreateMaterials();
    void DestroyMaterials();
    // Index of the atlas for texts of that format.
    uint32_t _ChooseAtlas(const KelFreeTypeTextFormat& format) const;

    std::vector<AtlasEntry> m_Atlases;
    std::vector<FontEntry> m_Fonts;
};
