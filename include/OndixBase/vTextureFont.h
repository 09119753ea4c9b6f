#pragma once
#include <Arbor/KelFreeTypeTextGP.h>
#include <Arbor/KelReference.h>
#include <Arbor/vITextureFont.h>
#include <OndixBase/Export.h>
#include <OndixBase/vTextureAtlas.h>

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

class l_KelVisuVIDBuffer;
struct KelVIDDrawState;
struct KelVIDRendererMatrices;
struct KelVIDTransformation;

// Draws text from a texture atlas: packs the glyphs of one font face when a text needs them and turns texts
// into textured quads. Shared by count; the face must outlive it. Main thread only.
class ONDIXBASE_API vTextureFont : public vITextureFont {
public:
    // One glyph. Sizes are in pixels, or in subpixels where the face renders them.
    struct Image {
        uint16_t m_Code = 0;
        uint32_t m_Generation = 0;  // of the atlas that it was packed in; 0: never
        float m_UV[4] = {};         // left, bottom, right, top
        uint32_t m_Width = 0;
        uint32_t m_Height = 0;
        uint32_t m_Depth = 0;
        int32_t m_TopBearing = 0;   // from the pen line up to the top edge
        int32_t m_LeftBearing = 0;  // from the pen to the left edge
    };
    using PenPoint = KelFreeTypeTextGP::PenPoint;

    // Without an atlas the font makes one of its own.
    vTextureFont(vTextureAtlas* atlas, KelFreeTypeFace* face);
    // With the face of the format, and distance fields for glyphs when it hints at them.
    vTextureFont(vTextureAtlas* atlas, const KelFreeTypeTextFormat& format);
    vTextureFont(const vTextureFont&) = delete;
    vTextureFont& operator=(const vTextureFont&) = delete;
    ~vTextureFont() override;

    vTextureAtlas* GetAtlas() const { return m_Atlas.Get(); }
    KelFreeTypeFace* GetFace() const { return m_Face; }
    // The known glyphs stay: the new face shows the same font.
    void SetFace(KelFreeTypeFace* face);
    bool IsFormatCompatible(const KelFreeTypeTextFormat* format) const;

    // Null when the face has no such glyph. Valid until the next call that looks a character up.
    Image* FindImage(uint16_t code);
    // Makes sure that the glyph is in the atlas.
    HRESULT FindTexture(Image* image);
    void ClearCache() { m_Images.clear(); }
    // Room for the bitmap of a glyph.
    void ReserveBuffer(uint64_t size);

    // True when every glyph of the text is in the atlas.
    bool Cached(const KelUnicodeString& text);
    HRESULT CacheString(const KelUnicodeString& text) override;

    HRESULT GetStringSize(const KelUnicodeString& text, int& width, int& height) override;
    // Height of the highest glyph; 0 unless the text is cached.
    uint32_t GetStringHeight(const KelUnicodeString& text);
    HRESULT GetFontMetrics(Metrics& metrics) override;

    // The same font, in the same atlas, drawn as wide as if a pen of this radius had gone round the glyphs.
    // Belongs to this font; null on failure.
    vTextureFont* GetOutlineFont(float radius);

    // Draws from what is cached.
    IRurTexturePtr GetBitmap(const KelUnicodeString& text) override;
    void ComputeVertexAttributes(const KelUnicodeString& text, std::vector<float>& positions,
                                 std::vector<float>& uvs, std::vector<uint32_t>& indices) override;

    // Append the quads of a text that begins at (x, y). They write nothing when the text can't be cached.
    // Pen points, in 26.6 fixed point, place each character; without any the pen goes by the font's advances.
    // `flip` is for a y axis that points down.

    // The indices count from the first vertex of the text.
    void TesselateStringWithStripsInBuffer(const KelUnicodeString& text, float x, float y,
                                           std::span<const PenPoint> penPoints, bool flip,
                                           std::vector<float>& positions, std::vector<float>& uvs,
                                           std::vector<uint32_t>& indices);
    // Takes the draw states that concern text out of the list and gives them back to their pool.
    void TesselateStringWithStripsInBuffer(const KelUnicodeString& text, float x, float y,
                                           std::span<const PenPoint> penPoints, bool flip,
                                           std::vector<KelVIDDrawState*>& drawStates,
                                           l_KelVisuVIDBuffer& buffer,
                                           const KelVIDTransformation& transformation,
                                           const KelVIDRendererMatrices& matrices);

    // Turns a range of subpixels, n of them a pixel, into the whole pixels that hold it with a margin of two
    // subpixels on both sides. The corrections, in units of `scale` a subpixel, move its texture coordinates.
    static void SnapSubpixelQuadToPixels(int n, int& start, int& length, float scale, float& startCorrection,
                                         float& endCorrection);

private:
    struct Quad;

    bool _IsPacked(const Image& image) const;
    // Null unless the glyph is in the atlas.
    const Image* _FindPacked(uint16_t code);
    // Replaces the bitmap of a glyph, and its sizes, by a distance field with a border.
    HRESULT ApplyDistanceTransform(Image& image);

    bool _CanTesselate(const KelUnicodeString& text, std::span<const PenPoint> penPoints);
    // Calls `visit` with each character's quad, until it answers false.
    template <class Visitor>
    void _VisitQuads(const KelUnicodeString& text, float x, float y, std::span<const PenPoint> penPoints,
                     bool flip, Visitor&& visit);
    Quad _ComputeQuad(const Image& image, int64_t penX, int64_t penY, bool flip) const;

    KelReference<vTextureAtlas> m_Atlas;
    KelFreeTypeFace* m_Face = nullptr;
    std::vector<uint8_t> m_Bitmap;
    std::vector<Image> m_Images;  // sorted by code
    KelUnicodeString m_Family;
    uint32_t m_Weight = 0;
    uint32_t m_Style = 0;
    uint32_t m_RenderMode = 0;
    KelFreeType::GlobalMetrics m_GlobalMetrics;
    uint32_t m_FormatHint = KelFreeTypeTextFormat::eScreenText;
    std::vector<KelReference<vTextureFont>> m_OutlineFonts;
    std::unique_ptr<KelFreeTypeFace> m_OwnFace;  // of an outline font
};
