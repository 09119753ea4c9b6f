/*
 * Keeps a grid of system fonts and measures text with it. The constructor fills the grid style by
 * style through _CreateFont, GetFontIndex picks an entry by pixel size and _currentFont, and the
 * other queries take that index. Measuring prefers FreeType faces, which are created one by one
 * behind const methods and lie in a list parallel to the grid; so whatever changes the grid has to
 * drop them.
 */
#include <Arbor/KelCharacterFont.h>
#include <Arbor/KelFreeTypeFace.h>

#include <algorithm>

namespace {

constexpr int kDefaultHeight = 12;
constexpr int kBold = 700;

// Close enough for names to grow evenly with the zoom. Printed titles have hundreds of pixels, and are as
// large on paper as on the screen. Names that somebody zooms in on grow until a letter is as high as a
// window; the letters of larger ones would take too much memory. The first size stands for all that can't be
// read, and is never drawn.
std::vector<int> MakeHeights() {
    constexpr int kFirst = 4;
    constexpr int kLast = 1518;
    std::vector<int> heights;
    // The step is a whole number: 1 up to height 66, 2 from 67 on, where 3 percent first reaches
    // 2.
    for (int height = kFirst; height <= kLast; height += std::max(1, height * 3 / 100)) {
        heights.push_back(height);
    }
    return heights;
}

}  // namespace

HDC KelCharacterFont::s_screenDC = nullptr;
KelString KelCharacterFont::_currentFontName = "DejaVu Sans";
int KelCharacterFont::_currentFont = 0;
bool KelCharacterFont::_sUseFreeType = true;
std::vector<int> KelCharacterFont::s_InitialHeights = MakeHeights();

const KelMetaClass* KelCharacterFont::MetaObject() {
    static const KelMetaClass meta("KelCharacterFont", KelBaseUnknown::MetaObject());
    return &meta;
}

KelCharacterFont::KelCharacterFont() : m_SizeCount(static_cast<int>(s_InitialHeights.size())) {
    // The style has to be the outer loop, as an index is divided by the number of sizes to get its
    // style back.
    for (int style = 0; style < kStyleCount; ++style) {
        for (const int height : s_InitialHeights) {
            m_Fonts.push_back(_CreateFont(style, height));
        }
    }
}

// Both grids then hold the same font handles. The faces have a single owner and can't be copied.
KelCharacterFont::KelCharacterFont(const KelCharacterFont& other)
    : KelBaseUnknown(other), m_SizeCount(other.m_SizeCount), m_Fonts(other.m_Fonts) {}

KelCharacterFont& KelCharacterFont::operator=(const KelCharacterFont& other) {
    if (this != &other) {
        DestroyFreeTypeFaces();
        m_SizeCount = other.m_SizeCount;
        m_Fonts = other.m_Fonts;
    }
    return *this;
}

// Defined here because deleting the faces needs their complete type, which the header only
// declares.
KelCharacterFont::~KelCharacterFont() = default;

// Styles 2 and 4 force bold, 3 and 4 italic; otherwise weight and slant are those of the system's
// caption font for style 1 and its message font for the rest. The name is always _currentFontName.
// On failure the entry keeps height 0 and isn't marked as created.
KelCharacterFont::FontEntry KelCharacterFont::_CreateFont(int style, int height) {
    if (!s_screenDC) {
        s_screenDC = GetDC(nullptr);
    }
    NONCLIENTMETRICSW system{};
    FontEntry entry;
    if (!SystemParametersInfoW(0x29, 504, &system, 0)) {
        return entry;
    }
    const LOGFONTW& look = style == 1 ? system.lfCaptionFont : system.lfMessageFont;
    const int weight = style == 2 || style == 4 ? kBold : look.lfWeight;
    const unsigned italic = style == 3 || style == 4 ? 1 : look.lfItalic;
    const std::string name = _currentFontName;
    entry.m_Font = CreateFontW(height, 0, 0, 0, weight, italic, 0, 0, look.lfCharSet, 4, 0, 3, 0,
                               std::u16string(name.begin(), name.end()).c_str());
    // Metrics are read from the font that is selected. The context is shared by all calls, so the
    // previous font goes back in afterwards.
    const HFONT previous = SelectObject(s_screenDC, entry.m_Font);
    TEXTMETRICW metrics{};
    if (GetTextMetricsW(s_screenDC, &metrics)) {
        entry.m_Created = 1;
        // The height that the system really gave, which can differ from the one asked for;
        // GetFontIndex compares with this one.
        entry.m_Height = metrics.tmHeight;
        entry.m_Descent = metrics.tmDescent;
        entry.m_InternalLeading = metrics.tmInternalLeading;
    }
    SelectObject(s_screenDC, previous);
    return entry;
}

int KelCharacterFont::GetFontIndex(float pixelSize) const {
    // Sizes come from projections, which round them a little differently in each view.
    constexpr float kRounding = 0.01f;
    // A size of 20.995 becomes 21.005 and so still gets the font of height 21.
    const float wanted = (pixelSize == 0.0f ? static_cast<float>(kDefaultHeight) : pixelSize) + kRounding;
    int size = 0;
    // Searches the sizes of style 0 on behalf of all styles, and stops at the first that is too
    // high, so they must ascend.
    while (size + 1 < m_SizeCount &&
           static_cast<float>(m_Fonts[static_cast<size_t>(size + 1)].m_Height) <= wanted) {
        ++size;
    }
    // Too small to read is 0 whatever the style. Size 0 asks for the default and keeps its style
    // even if the first size is all there is.
    if (size == 0 && pixelSize != 0.0f) {
        return 0;
    }
    return std::clamp(_currentFont, 0, kStyleCount - 1) * m_SizeCount + size;
}

int KelCharacterFont::GetFontHeight(int index) const {
    // A negative index turns into a huge one, so one comparison covers both ends.
    const auto i = static_cast<size_t>(index);
    return i < m_Fonts.size() ? m_Fonts[i].m_Height : 0;
}

int KelCharacterFont::GetFontOffset(int index) const {
    const auto i = static_cast<size_t>(index);
    // Shifted by one, so that 0 can mean no font.
    return i < m_Fonts.size() && m_Fonts[i].m_Created ? index + 1 : 0;
}

// Empty text and an index outside the grid measure 0. If a face is missing or fails, the estimate
// at the end replaces all three values: 3 characters at height 13 are (39 + 1) / 2 = 20 wide,
// rounded up from 19.5.
void KelCharacterFont::GetStringSize(const KelUnicodeString& text, int* width, int* height, int* descent,
                                     int index) const {
    *width = *height = *descent = 0;
    const auto i = static_cast<size_t>(index);
    if (i >= m_Fonts.size() || text.IsEmpty()) {
        return;
    }
    if (_sUseFreeType) {
        if (!HasFreeTypeFaces()) {
            CreateFreeTypeFaces(_currentFontName);
        }
        KelFreeType::GlobalMetrics metrics;
        const KelFreeTypeFace* face = GetFreeTypeFace(index);
        if (face && SUCCEEDED(face->GetGlobalMetrics(metrics)) &&
            SUCCEEDED(face->GetStringSize(text, *width, *height))) {
            *descent = metrics.m_Descent;
            return;
        }
    }
    // Without faces: the usual width of a character, half its height.
    *height = m_Fonts[i].m_Height;
    *width = (*height * text.GetLengthInChar() + 1) / 2;
    *descent = m_Fonts[i].m_Descent;
}

// With FreeType on, this measures the whole text, and empty text has height 0; without it, the
// text doesn't matter.
int KelCharacterFont::GetFontHeightFast(const KelUnicodeString& text, int index) const {
    if (!_sUseFreeType) {
        return GetFontHeight(index);
    }
    int width, height, descent;
    GetStringSize(text, width, height, descent, index);
    return height;
}

void KelCharacterFont::CreateFreeTypeFaces(const KelString& fontName) const {
    // Resizing alone would keep faces of the previous family.
    DestroyFreeTypeFaces();
    m_FaceFamily = KelUnicodeString(fontName.c_str());
    m_Faces.resize(m_Fonts.size());
}

void KelCharacterFont::DestroyFreeTypeFaces() const {
    m_Faces.clear();
}

KelFreeTypeFace* KelCharacterFont::GetFreeTypeFace(int index) const {
    const auto i = static_cast<size_t>(index);
    if (i >= m_Faces.size()) {
        return nullptr;
    }
    // The grid keeps ownership: the pointer is valid until the faces are destroyed. Bold and
    // italic follow the same styles as in _CreateFont, and a font that couldn't be created, with
    // height 0, gets a face of height 1.
    if (!m_Faces[i]) {
        const int style = index / m_SizeCount;
        const bool bold = style == 2 || style == 4;
        const bool italic = style == 3 || style == 4;
        m_Faces[i] = std::make_unique<KelFreeTypeFace>(
            m_FaceFamily, bold ? kBold : 400, italic ? KelFreeTypeFace::eItalic : KelFreeTypeFace::eRegular,
            0, static_cast<uint32_t>(std::max(m_Fonts[i].m_Height, 1)));
    }
    return m_Faces[i].get();
}
