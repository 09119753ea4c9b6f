/*
 * Keeps a grid of GDI fonts, with the sizes of one style next to each other, and makes texture
 * fonts from it on demand. CreateFontIndex finds a size or adds one for all styles through
 * _InsertSize, which keeps the last characters in step with the grid. GenerateChar selects the
 * fonts for codes that are new and marks each code once for the whole grid. TextureFont builds the
 * shared atlas and the single texture fonts at first use; adding a size or assigning another font
 * drops them again.
 */
#include "text/vVolCharacterFont.h"

#include <Arbor/KelFreeTypeFace.h>
#include <Bedrock/KelSystem.h>

#include <new>

namespace {

constexpr size_t kCodeCount = 65536;
// Sizes this close to each other share their fonts.
constexpr float kSizeTolerance = 2;
constexpr float kLargestHeight = vTextureAtlas::kMaxSize;

// Runs `use` while the font is selected. The platform prepares a font when it is selected first.
template <class Use>
void WithFont(HFONT font, Use&& use) {
    const HFONT previous = SelectObject(KelCharacterFont::s_screenDC, font);
    use();
    // GDI can't properly delete a font that is still selected, so the former one goes back in.
    SelectObject(KelCharacterFont::s_screenDC, previous);
}

uint32_t ReadLastCharacter(HFONT font) {
    // Starts at zero, so that a failed read gives 0 as the last character.
    TEXTMETRICW metrics{};
    WithFont(font, [&] { GetTextMetricsW(KelCharacterFont::s_screenDC, &metrics); });
    return metrics.tmLastChar;
}

}  // namespace

constinit KelTrace vVolCharacterFont::s_VisuContextTrace("VisuContext", "Visu context management", 0,
                                                         "STDERR", 1024);

const KelMetaClass* vVolCharacterFont::MetaObject() {
    static const KelMetaClass meta("vVolCharacterFont", KelCharacterFont::MetaObject());
    return &meta;
}

vVolCharacterFont::vVolCharacterFont() : m_GeneratedCharacters(kCodeCount) {
    _Trace("Creation at");
    if (!s_screenDC) {
        s_screenDC = GetDC(nullptr);
    }
    // Has the order of m_Fonts: one index means the same font in both.
    m_LastCharacters.reserve(m_Fonts.size());
    for (FontEntry& font : m_Fonts) {
        font.m_Created = 1;
        m_LastCharacters.push_back(ReadLastCharacter(font.m_Font));
    }
}

vVolCharacterFont::vVolCharacterFont(const vVolCharacterFont& other)
    : vICharacterFont(other),
      m_LastCharacters(other.m_LastCharacters),
      m_GeneratedCharacters(other.m_GeneratedCharacters) {}

vVolCharacterFont& vVolCharacterFont::operator=(const vVolCharacterFont& other) {
    if (this != &other) {
        DestroyTextureFonts();
        vICharacterFont::operator=(other);
        m_LastCharacters = other.m_LastCharacters;
        m_GeneratedCharacters = other.m_GeneratedCharacters;
    }
    return *this;
}

vVolCharacterFont::~vVolCharacterFont() {
    _Trace("Destruction of");
}

void vVolCharacterFont::_Trace(const char* event) const {
    if (KelDevelopmentStage(0) && s_VisuContextTrace.IsActive()) {
        s_VisuContextTrace.Print("vVolCharacterFont : %s %zx\n", event, reinterpret_cast<size_t>(this));
    }
}

// --- The grid ---

int vVolCharacterFont::CreateFontIndex(float height) {
    // Ends as the last size not above `height`. Size 0 is the fallback and isn't compared, since
    // it stands outside the order.
    int nearest = 0;
    for (int size = 1; size < m_SizeCount; ++size) {
        if (static_cast<float>(m_Fonts[static_cast<size_t>(size)].m_Height) <= height) {
            nearest = size;
        }
    }
    // With heights 10 and 20 at sizes 1 and 2, 21.5 shares size 2, but 19 is 9 above size 1 and
    // gets its own fonts. A size 0 higher than asked gives a negative difference and is taken,
    // too.
    if (m_SizeCount > 0 &&
        height - static_cast<float>(m_Fonts[static_cast<size_t>(nearest)].m_Height) <= kSizeTolerance) {
        return nearest;
    }
    // Also for what isn't a number.
    if (!(height <= kLargestHeight)) {
        return -1;
    }

    // Collected apart from the grid, which stays as it was if one style fails.
    std::vector<FontEntry> fonts;
    std::vector<uint32_t> lastCharacters;
    for (int style = 0; style < kStyleCount; ++style) {
        fonts.push_back(_CreateFont(style, static_cast<int>(height)));
        if (!fonts.back().m_Created) {
            // Without metrics the size would have no place in the order.
            return -1;
        }
        lastCharacters.push_back(ReadLastCharacter(fonts.back().m_Font));
    }
    // Size 0 keeps its place once it exists; the others are sorted by height behind it.
    int place = m_SizeCount > 0 ? 1 : 0;
    for (int size = 1; size < m_SizeCount; ++size) {
        if (m_Fonts[static_cast<size_t>(size)].m_Height < fonts[0].m_Height) {
            place = size + 1;
        }
    }
    if (!_InsertSize(place, fonts, lastCharacters)) {
        return -1;
    }
    // GenerateChar skips codes that are already marked, so the new fonts have to catch up on them
    // here.
    for (size_t code = 0; code < kCodeCount && code <= lastCharacters[0]; ++code) {
        for (size_t style = 0; m_GeneratedCharacters[code] && style < fonts.size(); ++style) {
            WithFont(fonts[style].m_Font, [] {});
        }
    }
    return place;
}

bool vVolCharacterFont::_InsertSize(int place, const std::vector<FontEntry>& fonts,
                                    const std::vector<uint32_t>& lastCharacters) {
    // Room for both lists comes first: if it fails, nothing has been dropped or moved yet.
    try {
        m_Fonts.reserve(m_Fonts.size() + kStyleCount);
        m_LastCharacters.reserve(m_LastCharacters.size() + kStyleCount);
    } catch (const std::bad_alloc&) {
        return false;
    }
    // They use the faces, which follow the grid.
    DestroyTextureFonts();
    DestroyFreeTypeFaces();
    // From the last style to the first, so that places still to be used don't shift. With two
    // sizes and place 1, style 1 goes in at 3, then style 0 at 1, which moves the former to 4 = 1
    // * 3 + 1.
    for (int style = kStyleCount - 1; style >= 0; --style) {
        const auto row = static_cast<size_t>(style);
        const int index = style * m_SizeCount + place;
        m_Fonts.insert(m_Fonts.begin() + index, fonts[row]);
        m_LastCharacters.insert(m_LastCharacters.begin() + index, lastCharacters[row]);
    }
    ++m_SizeCount;
    return true;
}

void vVolCharacterFont::GenerateChar(const KelUnicodeString& text) {
    for (int i = 0; i < text.GetLengthInChar(); ++i) {
        // Sixteen bits, so it always fits the 65536 marks.
        const uint16_t code = text[i].ConvertToUC2Bytes();
        if (m_GeneratedCharacters[code]) {
            continue;
        }
        m_GeneratedCharacters[code] = 1;
        for (size_t font = 0; font < m_Fonts.size() && m_LastCharacters[font] >= code; ++font) {
            WithFont(m_Fonts[font].m_Font, [] {});
        }
    }
}

// --- Texture fonts ---

vVolTextureFont* vVolCharacterFont::TextureFont(uint32_t index) {
    if (index >= m_Fonts.size()) {
        return nullptr;
    }
    // Empty at first and after DestroyTextureFonts.
    if (m_TextureFonts.empty()) {
        CreateTextureFonts();
    }
    KelReference<vVolTextureFont>& font = m_TextureFonts[index];
    if (!font) {
        font = KelReference<vVolTextureFont>::Adopt(
            new vVolTextureFont(m_Atlas.Get(), GetFreeTypeFace(static_cast<int>(index))));
    }
    return font.Get();
}

vVolTextureFontManager* vVolCharacterFont::GetTextureFontManager() {
    if (!m_TextureFontManager) {
        m_TextureFontManager = KelReference<vVolTextureFontManager>::Adopt(new vVolTextureFontManager);
    }
    return m_TextureFontManager.Get();
}

void vVolCharacterFont::CreateTextureFonts() {
    constexpr uint32_t kAtlasSize = 2048;
    constexpr int kChannels = 4;
    if (!HasFreeTypeFaces()) {
        CreateFreeTypeFaces(_currentFontName);
    }
    m_Atlas = KelReference<vTextureAtlas>::Adopt(new vTextureAtlas(kAtlasSize, kAtlasSize, kChannels));
    // Samples between the pixels would show what lies beside a letter.
    m_Atlas->SetPaddingX(1);
    m_Atlas->SetPaddingY(1);
    // Empty slots, one for each font of the grid, which TextureFont fills one by one.
    m_TextureFonts.resize(m_Fonts.size());
}

void vVolCharacterFont::DestroyTextureFonts() {
    // The fonts were made with the atlas, so they go before it.
    m_TextureFonts.clear();
    m_Atlas = {};
}
