/*
 * Keeps a record for each glyph of a face and puts the glyphs' bitmaps into an atlas, from which
 * texts are drawn. FindImage makes the record, FindTexture renders and packs the glyph, and
 * CacheString does so for a whole text until all its glyphs are in the atlas together. The atlas
 * may be shared with other fonts and may start anew whenever something is packed, so a record's
 * coordinates count only while its generation is that of the atlas. Cached checks this for a text
 * without packing anything.
 */
#include <Arbor/RurTextureFactory.h>
#include <OndixBase/vTextureFont.h>

#include <algorithm>
#include <cmath>

namespace {

// Pixels around a glyph into which its distance field runs out.
constexpr uint32_t kFieldBorder = 6;
constexpr double kFieldScale = 16.0;

}  // namespace

vTextureFont::vTextureFont(vTextureAtlas* atlas, KelFreeTypeFace* face)
    : m_Atlas(atlas != nullptr ? KelReference(atlas)
                               : KelReference<vTextureAtlas>::Adopt(new vTextureAtlas)) {
    SetFace(face);
}

vTextureFont::vTextureFont(vTextureAtlas* atlas, const KelFreeTypeTextFormat& format)
    : vTextureFont(atlas, format.GetFace()) {
    m_FormatHint = format.GetFormatHint();
}

vTextureFont::~vTextureFont() = default;

void vTextureFont::SetFace(KelFreeTypeFace* face) {
    if (face == m_Face) {
        return;
    }
    m_Face = face;
    if (m_Face != nullptr) {
        m_Face->GetFontFamily(m_Family);
        m_Weight = m_Face->GetFontWeight();
        m_Style = m_Face->GetFontStyle();
        m_RenderMode = m_Face->GetRenderMode();
        m_Face->GetGlobalMetrics(m_GlobalMetrics);
    }
}

bool vTextureFont::IsFormatCompatible(const KelFreeTypeTextFormat* format) const {
    return format != nullptr && format->GetFontFamily() == m_Family && format->GetFontWeight() == m_Weight &&
           format->GetFontStyle() == m_Style && format->GetRenderMode() == m_RenderMode &&
           format->GetFormatHint() == m_FormatHint &&
           format->GetGlobalMetrics().m_Size == m_GlobalMetrics.m_Size;
}

// --- Glyphs

vTextureFont::Image* vTextureFont::FindImage(uint16_t code) {
    // m_Images stays sorted by code, so one search finds either the record or the place for a new
    // one. A new record holds only metrics until FindTexture packs it. Inserting may move other
    // records, so don't keep pointers from earlier calls.
    const auto place = std::lower_bound(m_Images.begin(), m_Images.end(), code,
                                        [](const Image& image, uint16_t c) { return image.m_Code < c; });
    if (place != m_Images.end() && place->m_Code == code) {
        return &*place;
    }
    KelFreeType::ImageMetrics metrics;
    if (m_Face == nullptr || FAILED(m_Face->GetGlyphMetrics(code, metrics))) {
        return nullptr;
    }
    return &*m_Images.insert(place, {.m_Code = code,
                                     .m_Width = metrics.m_Width,
                                     .m_Height = metrics.m_Height,
                                     .m_Depth = metrics.m_Depth,
                                     .m_TopBearing = metrics.m_TopBearing,
                                     .m_LeftBearing = metrics.m_LeftBearing});
}

// A glyph packed at generation 3 counts as lost both when the image is gone while TextureID still
// says 3, and when a new image has made it 4.
bool vTextureFont::_IsPacked(const Image& image) const {
    // An atlas that dropped its image keeps the generation until the next one.
    return m_Atlas->Texture() != nullptr && image.m_Generation == m_Atlas->TextureID();
}

const vTextureFont::Image* vTextureFont::_FindPacked(uint16_t code) {
    const Image* const image = FindImage(code);
    return image != nullptr && _IsPacked(*image) ? image : nullptr;
}

// Enlarges the buffer but never shrinks it, as the glyphs take turns in it. Bytes of an earlier
// glyph may still be there.
void vTextureFont::ReserveBuffer(uint64_t size) {
    if (m_Bitmap.size() < size) {
        m_Bitmap = {};  // nobody needs the old bytes
        m_Bitmap.resize(size);
    }
}

// Makes sure that the atlas holds the glyph: renders it into m_Bitmap, turns it into a distance
// field if the format hint asks for one, and packs it. Other glyphs may lose their places on the
// way.
HRESULT vTextureFont::FindTexture(Image* image) {
    if (image == nullptr) {
        return E_FAIL;
    }
    if (_IsPacked(*image)) {
        return S_OK;
    }
    // No atlas takes a glyph of that size, so its bitmap isn't worth the memory.
    if (m_Face == nullptr || std::max(image->m_Width, image->m_Height) > vTextureAtlas::kMaxSize) {
        return E_FAIL;
    }
    // The 64-bit factor comes first so that the whole product is computed in 64 bits.
    ReserveBuffer(uint64_t{4} * image->m_Width * image->m_Height * image->m_Depth);
    HRESULT result = m_Face->GetBitmap(image->m_Code, m_Bitmap.data(), m_Bitmap.size());
    if (SUCCEEDED(result) && m_FormatHint == KelFreeTypeTextFormat::eDistanceField2) {
        result = ApplyDistanceTransform(*image);
    }
    if (SUCCEEDED(result)) {
        // Pack doubles the atlas once at most, which may be too little.
        const auto side = static_cast<float>(std::max(image->m_Width, image->m_Height));
        // A glyph 300 pixels high makes an atlas of 128 by 128 grow twice, to 256 and then 512, if
        // kMaxSize allows it. Once Grow fails, the loop ends and Pack decides.
        while (side > std::min(m_Atlas->Width(), m_Atlas->Height()) && SUCCEEDED(m_Atlas->Grow())) {
        }
        result = m_Atlas->Pack(m_Bitmap.data(), image->m_Width, image->m_Height, 0, 0, image->m_UV);
    }
    if (SUCCEEDED(result)) {
        // Read after Pack, which may have made a new image.
        image->m_Generation = m_Atlas->TextureID();
    }
    return result;
}

// Works from fresh metrics, so it can run again on the same record: a glyph of 20 by 30 becomes 32
// by 42 each time, where the record's own sizes would give 44 by 54 the second time.
HRESULT vTextureFont::ApplyDistanceTransform(Image& image) {
    // The sizes of the record may be those of an earlier field, with the border.
    KelFreeType::ImageMetrics metrics;
    const HRESULT result = m_Face->GetGlyphMetrics(image.m_Code, metrics);
    if (FAILED(result)) {
        return result;
    }
    const uint32_t width = metrics.m_Width + 2 * kFieldBorder;
    const uint32_t height = metrics.m_Height + 2 * kFieldBorder;
    std::vector<uint8_t> field(size_t{width} * height);
    // The field starts out as zeros, so the border stays empty. With a width of 32, row 0 of the
    // glyph begins at 6 * 32 + 6 = 198.
    for (size_t row = 0; row < metrics.m_Height; ++row) {
        std::copy_n(m_Bitmap.begin() + row * metrics.m_Width, metrics.m_Width,
                    field.begin() + (row + kFieldBorder) * width + kFieldBorder);
    }
    KelFreeTypeDistanceTransform transform;
    transform.SetScale(kFieldScale);
    transform.Apply(field.data(), width, height, field.data());
    m_Bitmap = std::move(field);

    image.m_Width = width;
    image.m_Height = height;
    // The bearings move by the border, so that the glyph itself stays where it was.
    image.m_TopBearing = metrics.m_TopBearing + static_cast<int>(kFieldBorder);
    image.m_LeftBearing = metrics.m_LeftBearing - static_cast<int>(kFieldBorder);
    return S_OK;
}

// --- Texts

bool vTextureFont::Cached(const KelUnicodeString& text) {
    for (int i = 0; i < text.GetLengthInChar(); ++i) {
        if (_FindPacked(text[i].ConvertToUC2Bytes()) == nullptr) {
            return false;
        }
    }
    return true;
}

HRESULT vTextureFont::CacheString(const KelUnicodeString& text) {
    // The atlas may start anew in the middle of the text, which loses the glyphs before. The second pass has
    // the atlas for itself; a text that doesn't fit even so needs a larger one.
    for (int pass = 1;; ++pass) {
        if (pass > 2 && FAILED(m_Atlas->Grow())) {
            return E_FAIL;
        }
        for (int i = 0; i < text.GetLengthInChar(); ++i) {
            const HRESULT result = FindTexture(FindImage(text[i].ConvertToUC2Bytes()));
            if (FAILED(result)) {
                return result;
            }
        }
        // Success for each glyph isn't enough, because a later one may have renewed the image that
        // held an earlier one.
        if (Cached(text)) {
            return S_OK;
        }
    }
}

HRESULT vTextureFont::GetStringSize(const KelUnicodeString& text, int& width, int& height) {
    width = 0;
    height = 0;
    return m_Face != nullptr ? m_Face->GetStringSize(text, width, height) : E_FAIL;
}

// The height of the tallest glyph, including the border of a distance field, or 0 unless the whole
// text is packed.
uint32_t vTextureFont::GetStringHeight(const KelUnicodeString& text) {
    uint32_t height = 0;
    for (int i = 0; i < text.GetLengthInChar(); ++i) {
        const Image* const image = _FindPacked(text[i].ConvertToUC2Bytes());
        if (image == nullptr) {
            return 0;
        }
        height = std::max(height, image->m_Height);
    }
    return height;
}

HRESULT vTextureFont::GetFontMetrics(Metrics& metrics) {
    metrics = {};
    KelFreeType::GlobalMetrics global;
    const HRESULT result = m_Face != nullptr ? m_Face->GetGlobalMetrics(global) : E_FAIL;
    if (SUCCEEDED(result)) {
        metrics = {global.m_Height, global.m_Descent};
    }
    return result;
}

// The font stays in m_OutlineFonts and owns its cloned face, so the caller only borrows the
// pointer. It shares the atlas of this font.
vTextureFont* vTextureFont::GetOutlineFont(float radius) {
    for (const auto& font : m_OutlineFonts) {
        if (font->m_OwnFace->GetStrokeRadius() == radius) {
            return font.Get();
        }
    }
    // A radius that isn't a number would equal none, and make a font each time.
    std::unique_ptr<KelFreeTypeFace> face(m_Face != nullptr && std::isfinite(radius) ? m_Face->Clone()
                                                                                     : nullptr);
    if (!face) {
        return nullptr;
    }
    face->SetStrokeRadius(radius);
    auto font = KelReference<vTextureFont>::Adopt(new vTextureFont(m_Atlas.Get(), face.get()));
    font->m_OwnFace = std::move(face);
    return m_OutlineFonts.emplace_back(std::move(font)).Get();
}

// Needs a text that is already cached, as it packs nothing itself. The result is also empty for a
// text without width or height.
IRurTexturePtr vTextureFont::GetBitmap(const KelUnicodeString& text) {
    int width = 0;
    int height = 0;
    KelFreeType::GlobalMetrics metrics;
    if (!Cached(text) || m_Face == nullptr || m_Atlas->Texture() == nullptr ||
        FAILED(m_Face->GetStringSize(text, width, height)) || width == 0 || height == 0 ||
        FAILED(m_Face->GetGlobalMetrics(metrics))) {
        return {};
    }
    const int margin = metrics.m_Descent;
    const auto bitmap = KelReference<KelPixelImage>::Adopt(new KelPixelImage(margin + width, height, R_8BIT));

    std::vector<float> positions;
    std::vector<float> uvs;
    std::vector<uint32_t> indices;
    // As the text is cached, this leaves the atlas alone, so the coordinates belong to the image
    // that is read below.
    ComputeVertexAttributes(text, positions, uvs, indices);
    // Texture coordinates come back as whole pixels only when they are rounded.
    const auto toPixels = [](float part, float size) { return static_cast<int>(std::lround(part * size)); };
    const float atlasWidth = m_Atlas->Width();
    const float atlasHeight = m_Atlas->Height();
    constexpr size_t kFloatsPerQuad = 12;
    // A quad has four corners of three floats. The second and third corners, at offsets 3 and 6,
    // are the lower left and the upper right, so uv[0] and uv[1] belong to one, uv[3] and uv[4] to
    // the other.
    for (size_t quad = 0; quad < positions.size(); quad += kFloatsPerQuad) {
        // From the lower left corner to the upper right one.
        const float* const uv = &uvs[quad + 3];
        const auto glyph = KelReference<KelPixelImage>::Adopt(
            m_Atlas->Texture()->Extract(toPixels(uv[0], atlasWidth), toPixels(uv[1], atlasHeight),
                                        toPixels(uv[3], atlasWidth), toPixels(uv[4], atlasHeight)));
        if (glyph) {
            bitmap->CopyFrom(*glyph, static_cast<int>(positions[quad + 3]) + margin,
                             static_cast<int>(positions[quad + 4]) + margin);
        }
    }

    IRurTexturePtr texture = RurTextureFactory::CreateTexture(bitmap.Get(), true, false);
    if (texture) {
        texture->Prepare();
    }
    return texture;
}
