#pragma once
#include <Spindle/KelUnicodeString.h>
#include <Windows/HResult.h>

#include <cstdint>
#include <memory>

// Measures of fonts and glyphs.
struct KelFreeType {
    // Of the whole font, in pixels.
    struct GlobalMetrics {
        int32_t m_Size = 0;
        int32_t m_Ascent = 0;
        int32_t m_MaxAdvance = 0;
        int32_t m_Height = 0;   // ascent and descent
        int32_t m_Descent = 0;  // below the pen line, positive
    };

    // Of one glyph's bitmap, in pixels, or in subpixels where the face renders them.
    struct ImageMetrics {
        uint32_t m_Width = 0;
        uint32_t m_Height = 0;
        uint32_t m_Depth = 1;
        int32_t m_TopBearing = 0;   // from the pen line up to the top edge
        int32_t m_LeftBearing = 0;  // from the pen to the left edge
    };
};

// One font face at one size: glyph metrics and bitmaps of an installed font. When the family isn't installed,
// another font stands in; without any font every query fails. Used by one thread at a time.
class KelFreeTypeFace {
public:
    enum Style : uint32_t { eRegular = 0, eItalic = 1 };
    // Bits of the render mode that ask for three subpixels a pixel.
    enum RenderMode : uint32_t { eHorizontalSubpixels = 32 | 64, eVerticalSubpixels = 128 | 256 };

    KelFreeTypeFace(const KelUnicodeString& family, uint32_t weight, uint32_t style, uint32_t renderMode,
                    uint32_t pixelSize);
    ~KelFreeTypeFace();
    KelFreeTypeFace(const KelFreeTypeFace&) = delete;
    KelFreeTypeFace& operator=(const KelFreeTypeFace&) = delete;

    HRESULT GetFontFamily(KelUnicodeString& family) const;
    uint32_t GetFontWeight() const { return m_Weight; }
    uint32_t GetFontStyle() const { return m_Style; }
    uint32_t GetRenderMode() const { return m_RenderMode; }
    HRESULT GetGlobalMetrics(KelFreeType::GlobalMetrics& metrics) const;
    // Every character has a glyph: what the font lacks comes from another one, what no font has is the font's
    // sign for that, and what controls the text is a space.
    HRESULT GetGlyphMetrics(uint16_t code, KelFreeType::ImageMetrics& metrics) const;
    // 8-bit coverage, packed rows, the bottom row first. Never writes beyond `size`: fails when the glyph
    // doesn't fit.
    HRESULT GetBitmap(uint16_t code, uint8_t* buffer, uint64_t size) const;
    HRESULT GetStringSize(const KelUnicodeString& text, int& width, int& height) const;
    // Way of the pen over one character, in 26.6 fixed point.
    int32_t GetAdvance(uint16_t code) const;

    bool GetSubpixel() const { return GetHorizontalSubpixels() > 1 || GetVerticalSubpixels() > 1; }
    int GetHorizontalSubpixels() const { return m_RenderMode & eHorizontalSubpixels ? 3 : 1; }
    int GetVerticalSubpixels() const { return m_RenderMode & eVerticalSubpixels ? 3 : 1; }
    // Above 0 the glyphs are drawn as wide as if a pen of this radius had gone round them.
    float GetStrokeRadius() const { return m_StrokeRadius; }
    void SetStrokeRadius(float radius) { m_StrokeRadius = radius; }

    // A face of its own, deleted by the caller.
    KelFreeTypeFace* Clone() const;

private:
    struct Font;
    struct Glyph;

    // Opened when first needed. Null when that fails; the next call tries again, as files may be free then.
    Font* _GetFont() const;
    bool _GetOutline(uint16_t code, Glyph& glyph) const;

    KelUnicodeString m_Family;
    uint32_t m_Weight;
    uint32_t m_Style;
    uint32_t m_RenderMode;
    uint32_t m_PixelSize;
    float m_StrokeRadius = 0.0f;
    mutable std::unique_ptr<Font> m_Font;
};

// Walks the pen along a text: after each Next it stands where that character begins.
class KelFreeTypePen {
public:
    // Both must outlive the pen.
    KelFreeTypePen(const KelFreeTypeFace* face, const KelUnicodeString& text) : m_Face(face), m_Text(text) {}

    void Next(int);
    // 26.6 fixed point
    int32_t X() const { return m_X; }
    int32_t Y() const { return 0; }

private:
    const KelFreeTypeFace* m_Face;
    const KelUnicodeString& m_Text;
    int m_Index = -1;
    int32_t m_X = 0;
};

// Turns 8-bit coverage into a distance field: 128 at the outline, more inside, less outside.
class KelFreeTypeDistanceTransform {
public:
    // Steps of the result for one pixel of distance.
    void SetScale(double scale) { m_Scale = scale; }
    // The destination may be the source.
    void Apply(const uint8_t* source, uint32_t width, uint32_t height, uint8_t* destination) const;

private:
    double m_Scale = 16.0;
};
