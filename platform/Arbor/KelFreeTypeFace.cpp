#include <Arbor/KelFreeTypeFace.h>
#include <OndixKernel/vLog.h>
#include <fcntl.h>
#include <fontconfig/fontconfig.h>
#include <ft2build.h>
#include <unistd.h>
#include FT_FREETYPE_H
#include FT_GLYPH_H
#include FT_STROKER_H

#include <algorithm>
#include <cmath>
#include <cstring>
#include <limits>
#include <map>
#include <mutex>
#include <string>
#include <tuple>
#include <unordered_map>
#include <vector>

namespace {

int32_t CeilPixels(FT_Pos value) {
    return static_cast<int32_t>((value + 63) >> 6);
}

constexpr int kLoadFlags = FT_LOAD_NO_HINTING | FT_LOAD_NO_BITMAP;

// fontconfig reads its files once, two at a time, and would stay without fonts when they couldn't be opened.
bool CanOpenFiles() {
    int ends[2];
    if (pipe2(ends, O_CLOEXEC)) {
        return false;
    }
    close(ends[0]);
    close(ends[1]);
    return true;
}

// All installed fonts, those that fit best first: the family counts most, then slant and weight. Fonts of
// pictures come last.
FcFontSet* ListFonts(const std::string& family, uint32_t weight, bool isItalic) {
    FcPattern* const wanted =
        FcPatternBuild(nullptr, FC_FAMILY, FcTypeString, family.c_str(), FC_FAMILY, FcTypeString,
                       "DejaVu Sans", FC_SLANT, FcTypeInteger, isItalic ? FC_SLANT_ITALIC : FC_SLANT_ROMAN,
                       FC_WEIGHT, FcTypeInteger, FcWeightFromOpenType(static_cast<int>(weight)), FC_SCALABLE,
                       FcTypeBool, FcTrue, FC_COLOR, FcTypeBool, FcFalse, nullptr);
    FcConfigSubstitute(nullptr, wanted, FcMatchPattern);
    FcDefaultSubstitute(wanted);
    FcResult result;
    FcFontSet* const fonts = FcFontSort(nullptr, wanted, FcFalse, nullptr, &result);
    FcPatternDestroy(wanted);
    return fonts;
}

void ReportStandIn(const std::string& family, const FcPattern* font) {
    FcChar8* name;
    for (int i = 0; FcPatternGetString(font, FC_FAMILY, i, &name) == FcResultMatch; ++i) {
        if (!FcStrCmpIgnoreCase(name, reinterpret_cast<const FcChar8*>(family.c_str()))) {
            return;
        }
    }
    ONK::LogOnce(4, "There is no font named %s: another one stands in", family.c_str());
}

bool HasOutline(const FcPattern* font, uint16_t code) {
    FcBool hasOutlines;
    FcCharSet* characters;
    return FcPatternGetBool(font, FC_OUTLINE, 0, &hasOutlines) == FcResultMatch && hasOutlines &&
           FcPatternGetCharSet(font, FC_CHARSET, 0, &characters) == FcResultMatch &&
           FcCharSetHasChar(characters, code);
}

// Guards all open fonts: threads that make texts share them.
std::mutex s_Mutex;

// The fonts for one family, weight and slant. Each can take megabytes while it is open, so the faces of all
// sizes share them; they are closed with the last of these.
struct OpenFonts {
    explicit OpenFonts(FcFontSet* installed)
        : m_Installed(installed), m_Faces(installed ? static_cast<size_t>(installed->nfont) : 0) {
        FT_Init_FreeType(&m_Library);
    }
    OpenFonts(const OpenFonts&) = delete;
    OpenFonts& operator=(const OpenFonts&) = delete;
    ~OpenFonts() {
        if (m_Library) {
            FT_Done_FreeType(m_Library);  // with its faces
        }
        if (m_Installed) {
            FcFontSetDestroy(m_Installed);
        }
    }

    FT_Library m_Library = nullptr;  // null when that failed
    FcFontSet* const m_Installed;    // begins with the font itself, then come others for what it lacks
    std::vector<FT_Face> m_Faces;    // as m_Installed, null until needed
};

// Null while no file can be opened.
std::shared_ptr<OpenFonts> ShareFonts(const std::string& family, uint32_t weight, bool isItalic) {
    // Never destroyed: texts may be made during exit.
    static auto& s_Fonts = *new std::map<std::tuple<std::string, uint32_t, bool>, std::weak_ptr<OpenFonts>>;
    std::weak_ptr<OpenFonts>& known = s_Fonts[{family, weight, isItalic}];
    std::shared_ptr<OpenFonts> fonts = known.lock();
    if (!fonts && CanOpenFiles()) {
        fonts.reset(new OpenFonts(ListFonts(family, weight, isItalic)));
        known = fonts;
    }
    return fonts;
}

}  // namespace

// The shared fonts at the size of one face.
struct KelFreeTypeFace::Font {
    struct Character {
        int m_Font;
        FT_UInt m_Glyph;
        int32_t m_Advance;
    };

    // Has the owner's size until s_Mutex, which the caller holds, is unlocked. Null when the file can't be
    // opened.
    FT_Face Open(int index);
    const Character* Find(uint16_t code);
    bool Load(const Character& character, Glyph& glyph);

    const KelFreeTypeFace& m_Owner;
    const std::shared_ptr<OpenFonts> m_Shared;
    FT_Size_Metrics m_Metrics = {};
    // Those that were asked for: texts are measured in each frame.
    std::unordered_map<uint16_t, Character> m_Characters = {};
};

FT_Face KelFreeTypeFace::Font::Open(int index) {
    FT_Face& face = m_Shared->m_Faces[static_cast<size_t>(index)];
    const FcPattern* const installed = m_Shared->m_Installed->fonts[index];
    FcChar8* path;
    int number;  // of the face in the file, and above 16 bits that of a variable font's style
    if (!face && (FcPatternGetString(installed, FC_FILE, 0, &path) != FcResultMatch ||
                  FcPatternGetInteger(installed, FC_INDEX, 0, &number) != FcResultMatch ||
                  FT_New_Face(m_Shared->m_Library, reinterpret_cast<const char*>(path), number, &face))) {
        return nullptr;
    }
    FT_Set_Pixel_Sizes(face, 0, m_Owner.m_PixelSize);
    // Subpixels come from a wider picture, so that all glyph values are in subpixels too.
    FT_Matrix scale = {m_Owner.GetHorizontalSubpixels() * 0x10000L, 0, 0,
                       m_Owner.GetVerticalSubpixels() * 0x10000L};
    FT_Set_Transform(face, &scale, nullptr);
    return face;
}

const KelFreeTypeFace::Font::Character* KelFreeTypeFace::Font::Find(uint16_t code) {
    const auto known = m_Characters.find(code);
    if (known != m_Characters.end()) {
        return &known->second;
    }
    const std::lock_guard lock(s_Mutex);
    const FcFontSet& installed = *m_Shared->m_Installed;
    const bool isControl = code < 0x20 || (code >= 0x7F && code < 0xA0);
    const bool isPrivate = code >= 0xE000 && code < 0xF900;  // another sign in each font
    int font = 0;
    FT_UInt glyph = FT_Get_Char_Index(Open(font), isControl ? ' ' : code);
    for (int i = 1; !glyph && !isPrivate && i < installed.nfont; ++i) {
        if (HasOutline(installed.fonts[i], code)) {
            const FT_Face other = Open(i);
            if (!other) {
                return nullptr;
            }
            font = i;
            glyph = FT_Get_Char_Index(other, code);
        }
    }
    if (!glyph) {
        font = 0;  // its glyph 0 is the sign for that
        ONK::LogOnce(4, "There is no sign for the character U+%04X", code);
    }
    const FT_Face face = Open(font);
    if (FT_Load_Glyph(face, glyph, kLoadFlags)) {
        return nullptr;
    }
    const auto advance = static_cast<int32_t>(face->glyph->advance.x);
    return &m_Characters.emplace(code, Character{font, glyph, advance}).first->second;
}

struct KelFreeTypeFace::Glyph {
    FT_Glyph m_Glyph = nullptr;

    ~Glyph() {
        if (m_Glyph) {
            FT_Done_Glyph(m_Glyph);
        }
    }
    const FT_BitmapGlyphRec& Get() const { return *reinterpret_cast<FT_BitmapGlyph>(m_Glyph); }
};

bool KelFreeTypeFace::Font::Load(const Character& character, Glyph& glyph) {
    const std::lock_guard lock(s_Mutex);
    const FT_Face face = Open(character.m_Font);
    return face && !FT_Load_Glyph(face, character.m_Glyph, kLoadFlags) &&
           !FT_Get_Glyph(face->glyph, &glyph.m_Glyph);
}

KelFreeTypeFace::KelFreeTypeFace(const KelUnicodeString& family, uint32_t weight, uint32_t style,
                                 uint32_t renderMode, uint32_t pixelSize)
    : m_Family(family), m_Weight(weight), m_Style(style), m_RenderMode(renderMode), m_PixelSize(pixelSize) {}

KelFreeTypeFace::~KelFreeTypeFace() = default;

KelFreeTypeFace::Font* KelFreeTypeFace::_GetFont() const {
    if (m_Font) {
        return m_Font.get();
    }
    const std::string family = m_Family.ToUtf8();
    const std::lock_guard lock(s_Mutex);
    const std::shared_ptr<OpenFonts> shared = ShareFonts(family, m_Weight, (m_Style & eItalic) != 0);
    if (!shared) {
        return nullptr;
    }
    if (shared->m_Faces.empty()) {
        ONK::LogOnce(4, "There is no font: texts aren't drawn");
        return nullptr;
    }
    std::unique_ptr<Font> font(new Font{*this, shared});
    const FT_Face face = font->Open(0);
    if (!face) {
        return nullptr;
    }
    font->m_Metrics = face->size->metrics;
    ReportStandIn(family, shared->m_Installed->fonts[0]);
    m_Font = std::move(font);
    return m_Font.get();
}

KelFreeTypeFace* KelFreeTypeFace::Clone() const {
    auto* clone = new KelFreeTypeFace(m_Family, m_Weight, m_Style, m_RenderMode, m_PixelSize);
    clone->m_StrokeRadius = m_StrokeRadius;
    return clone;
}

HRESULT KelFreeTypeFace::GetFontFamily(KelUnicodeString& family) const {
    family = m_Family;
    return S_OK;
}

HRESULT KelFreeTypeFace::GetGlobalMetrics(KelFreeType::GlobalMetrics& metrics) const {
    // Tells texts apart also while there is no font.
    metrics.m_Size = static_cast<int32_t>(m_PixelSize);
    const Font* const font = _GetFont();
    if (!font) {
        return E_FAIL;
    }
    const FT_Size_Metrics& size = font->m_Metrics;
    metrics.m_Ascent = CeilPixels(size.ascender);
    metrics.m_MaxAdvance = CeilPixels(size.max_advance);
    metrics.m_Descent = CeilPixels(-size.descender);
    metrics.m_Height = metrics.m_Ascent + metrics.m_Descent;
    return S_OK;
}

bool KelFreeTypeFace::_GetOutline(uint16_t code, Glyph& glyph) const {
    Font* const font = _GetFont();
    const Font::Character* const character = font ? font->Find(code) : nullptr;
    if (!character || !font->Load(*character, glyph)) {
        return false;
    }
    if (m_StrokeRadius > 0.0f) {
        FT_Stroker stroker;
        if (FT_Stroker_New(font->m_Shared->m_Library, &stroker)) {
            return false;
        }
        FT_Stroker_Set(stroker, std::lround(m_StrokeRadius * 64.0f), FT_STROKER_LINECAP_ROUND,
                       FT_STROKER_LINEJOIN_ROUND, 0);
        const FT_Error error = FT_Glyph_StrokeBorder(&glyph.m_Glyph, stroker, 0, 1);
        FT_Stroker_Done(stroker);
        if (error) {
            return false;
        }
    }
    return true;
}

HRESULT KelFreeTypeFace::GetGlyphMetrics(uint16_t code, KelFreeType::ImageMetrics& metrics) const {
    Glyph glyph;
    if (!_GetOutline(code, glyph)) {
        return E_FAIL;
    }
    FT_BBox box;  // of the bitmap, which needn't be made for that
    FT_Glyph_Get_CBox(glyph.m_Glyph, FT_GLYPH_BBOX_PIXELS, &box);
    metrics.m_Width = static_cast<uint32_t>(box.xMax - box.xMin);
    metrics.m_Height = static_cast<uint32_t>(box.yMax - box.yMin);
    metrics.m_Depth = 1;
    metrics.m_TopBearing = static_cast<int32_t>(box.yMax);
    metrics.m_LeftBearing = static_cast<int32_t>(box.xMin);
    return S_OK;
}

HRESULT KelFreeTypeFace::GetBitmap(uint16_t code, uint8_t* buffer, uint64_t size) const {
    Glyph glyph;
    if (!_GetOutline(code, glyph) || FT_Glyph_To_Bitmap(&glyph.m_Glyph, FT_RENDER_MODE_NORMAL, nullptr, 1)) {
        return E_FAIL;
    }
    const FT_Bitmap& bitmap = glyph.Get().bitmap;
    if (uint64_t{bitmap.width} * bitmap.rows > size) {
        return E_INVALIDARG;
    }
    for (unsigned row = 0; row < bitmap.rows; ++row) {
        std::memcpy(buffer + size_t{bitmap.rows - 1 - row} * bitmap.width,
                    bitmap.buffer + std::ptrdiff_t{bitmap.pitch} * row, bitmap.width);
    }
    return S_OK;
}

int32_t KelFreeTypeFace::GetAdvance(uint16_t code) const {
    Font* const font = _GetFont();
    const Font::Character* const character = font ? font->Find(code) : nullptr;
    return character ? character->m_Advance : 0;
}

HRESULT KelFreeTypeFace::GetStringSize(const KelUnicodeString& text, int& width, int& height) const {
    KelFreeType::GlobalMetrics metrics;
    const HRESULT result = GetGlobalMetrics(metrics);
    if (FAILED(result)) {
        return result;
    }
    FT_Pos advance = 0;
    for (int i = 0; i < text.GetLengthInChar(); ++i) {
        advance += GetAdvance(text[i].ConvertToUC2Bytes());
    }
    width = CeilPixels(advance / GetHorizontalSubpixels());
    height = text.IsEmpty() ? 0 : metrics.m_Height;
    return S_OK;
}

void KelFreeTypePen::Next(int) {
    if (m_Face && m_Index >= 0 && m_Index < m_Text.GetLengthInChar()) {
        // The pen of an endless text stops at the edge of what it can tell.
        const int64_t x = int64_t{m_X} + m_Face->GetAdvance(m_Text[m_Index].ConvertToUC2Bytes());
        m_X = static_cast<int32_t>(std::min<int64_t>(x, std::numeric_limits<int32_t>::max()));
    }
    ++m_Index;
}

namespace {

constexpr float kFar = 1e20f;

// For every pixel the nearest seed.
class NearestSeeds {
public:
    template <class IsSeed>
    NearestSeeds(size_t width, size_t height, IsSeed&& isSeed)
        : m_Squares(width * height), m_Seeds(width * height) {
        for (size_t i = 0; i < m_Squares.size(); ++i) {
            m_Squares[i] = isSeed(i) ? 0.0f : kFar;
            m_Seeds[i] = i;
        }
        const size_t longest = std::max(width, height);
        m_Line.resize(longest);
        m_LineSeeds.resize(longest);
        m_Parabolas.resize(longest);
        m_Borders.resize(longest);
        for (size_t x = 0; x < width; ++x) {
            _TransformLine(x, height, width);
        }
        for (size_t y = 0; y < height; ++y) {
            _TransformLine(y * width, width, 1);
        }
    }

    bool IsSeed(size_t pixel) const { return m_Squares[pixel] == 0.0f; }
    size_t GetSeed(size_t pixel) const { return m_Seeds[pixel]; }

private:
    // Squared distances along one line to the nearest of its points, each of which starts at its own squared
    // distance: the lower envelope of the parabolas that stand on them.
    void _TransformLine(size_t first, size_t count, size_t stride) {
        for (size_t i = 0; i < count; ++i) {
            m_Line[i] = m_Squares[first + i * stride];
            m_LineSeeds[i] = m_Seeds[first + i * stride];
        }
        const auto meet = [this](size_t a, size_t b) {
            const auto fa = static_cast<float>(a);
            const auto fb = static_cast<float>(b);
            return (m_Line[b] + fb * fb - m_Line[a] - fa * fa) / (2 * (fb - fa));
        };
        size_t last = 0;
        m_Parabolas[0] = 0;
        m_Borders[0] = -std::numeric_limits<float>::infinity();
        for (size_t i = 1; i < count; ++i) {
            float border = meet(m_Parabolas[last], i);
            while (last > 0 && border <= m_Borders[last]) {
                --last;
                border = meet(m_Parabolas[last], i);
            }
            ++last;
            m_Parabolas[last] = i;
            m_Borders[last] = border;
        }
        size_t current = 0;
        for (size_t i = 0; i < count; ++i) {
            while (current < last && m_Borders[current + 1] < static_cast<float>(i)) {
                ++current;
            }
            const size_t nearest = m_Parabolas[current];
            const float way = static_cast<float>(i) - static_cast<float>(nearest);
            m_Squares[first + i * stride] = way * way + m_Line[nearest];
            m_Seeds[first + i * stride] = m_LineSeeds[nearest];
        }
    }

    std::vector<float> m_Squares;
    std::vector<size_t> m_Seeds;
    std::vector<float> m_Line;
    std::vector<size_t> m_LineSeeds;
    std::vector<size_t> m_Parabolas;
    std::vector<float> m_Borders;
};

}  // namespace

void KelFreeTypeDistanceTransform::Apply(const uint8_t* source, uint32_t width, uint32_t height,
                                         uint8_t* destination) const {
    if (width == 0 || height == 0) {
        return;
    }
    const NearestSeeds covered(width, height, [source](size_t i) { return source[i] > 0; });
    const NearestSeeds open(width, height, [source](size_t i) { return source[i] < 255; });
    // The coverage of a pixel on the outline tells how far its centre lies inside, and the way to it is
    // longer or shorter by that: so the field is smooth where the outline is. A neighbour of the nearest such
    // pixel can be the nearer one then.
    const auto getDepth = [](uint8_t coverage) { return coverage / 255.0f - 0.5f; };
    const auto getDistance = [=](size_t pixel, const NearestSeeds& seeds, float sign) {
        const auto x = static_cast<int64_t>(pixel % width);
        const auto y = static_cast<int64_t>(pixel / width);
        const auto seedX = static_cast<int64_t>(seeds.GetSeed(pixel) % width);
        const auto seedY = static_cast<int64_t>(seeds.GetSeed(pixel) / width);
        float distance = kFar;
        for (int64_t row = std::max<int64_t>(seedY - 1, 0); row <= std::min<int64_t>(seedY + 1, height - 1);
             ++row) {
            for (int64_t column = std::max<int64_t>(seedX - 1, 0);
                 column <= std::min<int64_t>(seedX + 1, width - 1); ++column) {
                const size_t other = row * width + column;
                if (seeds.IsSeed(other)) {
                    const float way = std::hypot(static_cast<float>(column - x), static_cast<float>(row - y));
                    distance = std::min(distance, way + sign * getDepth(source[other]));
                }
            }
        }
        return distance;
    };
    std::vector<uint8_t> result(size_t{width} * height);
    for (size_t i = 0; i < result.size(); ++i) {
        const float depth = source[i] == 0     ? -getDistance(i, covered, -1.0f)
                            : source[i] == 255 ? getDistance(i, open, 1.0f)
                                               : getDepth(source[i]);
        result[i] = static_cast<uint8_t>(std::clamp(128.0 + m_Scale * depth, 0.0, 255.0));
    }
    std::copy(result.begin(), result.end(), destination);
}
