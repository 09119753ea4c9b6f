#pragma once
#include <Arbor/KelFreeTypeFace.h>
#include <Arbor/KelRurColor.h>
#include <Arbor/KelTexturePixelImage.h>
#include <Spindle/KelUnicodeString.h>

#include <cstdint>
#include <vector>

// Font and look of a text. The face isn't owned.
class KelFreeTypeTextFormat {
public:
    enum FormatHint : uint32_t { eScreenText = 0, eDistanceField1 = 1, eDistanceField2 = 2 };

    const KelUnicodeString& GetFontFamily() const { return m_Family; }
    uint32_t GetFontWeight() const { return m_Weight; }
    uint32_t GetFontStyle() const { return m_Style; }
    uint32_t GetFormatHint() const { return m_FormatHint; }
    uint32_t GetRenderMode() const { return m_RenderMode; }
    const KelFreeType::GlobalMetrics& GetGlobalMetrics() const { return m_GlobalMetrics; }
    // May be null.
    KelFreeTypeFace* GetFace() const { return m_Face; }
    // Takes family, weight, style, render mode and metrics from the face too.
    void SetFace(KelFreeTypeFace* face) {
        m_Face = face;
        if (face) {
            face->GetFontFamily(m_Family);
            m_Weight = face->GetFontWeight();
            m_Style = face->GetFontStyle();
            m_RenderMode = face->GetRenderMode();
            face->GetGlobalMetrics(m_GlobalMetrics);
        }
    }

    KelUnicodeString m_Family;
    uint32_t m_Weight = 0;
    uint32_t m_Style = 0;
    uint32_t m_FormatHint = eScreenText;
    uint32_t m_RenderMode = 0;  // bit mask
    KelFreeType::GlobalMetrics m_GlobalMetrics;

private:
    KelFreeTypeFace* m_Face = nullptr;
};

// The texture that a text's glyphs lie in.
class KelFreeTypeTextureFont {
public:
    // May be null. Not owned.
    KelTexturePixelImage* GetTexturePixelImage() const { return m_Image; }

    KelTexturePixelImage* m_Image = nullptr;
};

// A text that is drawn as a graphic primitive. Set by the host side; format and texture font aren't owned.
class KelFreeTypeTextGP {
public:
    struct Position {
        float x = 0.0f;
        float y = 0.0f;
        float z = 0.0f;
    };
    // 26.6 fixed point
    struct PenPoint {
        int32_t x = 0;
        int32_t y = 0;
    };

    const KelUnicodeString& GetString() const { return m_String; }
    const Position& GetPosition() const { return m_Position; }
    const KelFreeTypeTextFormat* GetTextFormat() const { return m_TextFormat; }
    // One for each character, or null: the pen goes by the font's advances.
    const PenPoint* GetBasePoints() const { return m_BasePoints.empty() ? nullptr : m_BasePoints.data(); }
    int GetShadow() const { return m_Shadow; }
    const KelRurColorf& GetShadowColor() const { return m_ShadowColor; }
    const Position& GetShadowOffset() const { return m_ShadowOffset; }
    int GetOutline() const { return m_Outline; }
    float GetOutlineRadius() const { return m_OutlineRadius; }
    const KelRurColorf& GetOutlineColor() const { return m_OutlineColor; }
    KelFreeTypeTextureFont* GetTextureFont() const { return m_TextureFont; }

    KelUnicodeString m_String;
    Position m_Position;
    const KelFreeTypeTextFormat* m_TextFormat = nullptr;
    std::vector<PenPoint> m_BasePoints;
    int m_Shadow = 0;  // 1: on
    KelRurColorf m_ShadowColor;
    Position m_ShadowOffset;
    int m_Outline = 0;             // 1: on, with eDistanceField2 alone
    float m_OutlineRadius = 0.0f;  // some 12 are a pixel of the font
    KelRurColorf m_OutlineColor;
    KelFreeTypeTextureFont* m_TextureFont = nullptr;
};
