#pragma once
#include <Arbor/vITextureFont.h>
#include <Bedrock/KelBaseUnknown.h>
#include <Spindle/KelString.h>
#include <Spindle/KelUnicodeString.h>
#include <Windows/WindowsFonts.h>

#include <cstdint>
#include <memory>
#include <vector>

class KelFreeTypeFace;

// The host's font model: a grid of fonts, a few sizes in each of five styles. A font index is
// style * number of sizes + size, the sizes in ascending order.
class KelCharacterFont : public KelBaseUnknown {
public:
    static constexpr int kStyleCount = 5;

    // Builds the fonts of the sizes in s_InitialHeights.
    KelCharacterFont();
    // A copy has the same fonts and makes its own faces.
    KelCharacterFont(const KelCharacterFont& other);
    KelCharacterFont& operator=(const KelCharacterFont& other);
    ~KelCharacterFont() override;

    static const KelMetaClass* MetaObject();
    const KelMetaClass* GetMetaObject() const override { return MetaObject(); }

    static HDC s_screenDC;
    static KelString _currentFontName;  // counts until the first text is measured or drawn
    // Style that GetFontIndex answers for: 2 bold, 3 italic, 4 both. Callers save and restore it.
    static int _currentFont;
    static bool _sUseFreeType;
    // Sizes that a new character font starts with, ascending.
    static std::vector<int> s_InitialHeights;

    int GetSizeCount() const { return m_SizeCount; }
    // The largest font that isn't higher than the given size. 0 means that there is none; for size 0 it is a
    // readable default.
    int GetFontIndex(float pixelSize) const;
    // These answer 0 for an index outside the grid.
    int GetFontHeight(int index) const;
    int GetFontOffset(int index) const;
    void GetStringSize(const KelUnicodeString& text, int* width, int* height, int* descent, int index) const;
    void GetStringSize(const KelUnicodeString& text, int& width, int& height, int& descent, int index) const {
        GetStringSize(text, &width, &height, &descent, index);
    }
    virtual int GetFontHeightFast(const KelUnicodeString& text, int index) const;

protected:
    struct FontEntry {
        HFONT m_Font = nullptr;
        uint32_t m_Created = 0;
        int m_Height = 0;
        int m_Descent = 0;
        int m_InternalLeading = 0;
    };

    // The font of one style at a height, with its metrics, read through the screen's context.
    static FontEntry _CreateFont(int style, int height);

    bool HasFreeTypeFaces() const { return !m_Faces.empty(); }
    // Each of them is made when it is first asked for: it takes time and memory, and most are never used.
    void CreateFreeTypeFaces(const KelString& fontName) const;
    void DestroyFreeTypeFaces() const;
    // Null outside the grid and without faces.
    KelFreeTypeFace* GetFreeTypeFace(int index) const;

    // The grid. Who adds a size destroys the faces, which follow it.
    int m_SizeCount = 0;
    std::vector<FontEntry> m_Fonts;

private:
    // As the grid, or empty. Made when first needed, also by queries.
    mutable std::vector<std::unique_ptr<KelFreeTypeFace>> m_Faces;
    mutable KelUnicodeString m_FaceFamily;
};

// A character font that can also draw: what the engine adds to the host's fonts.
class vICharacterFont : public KelCharacterFont {
public:
    // Index of a font of about this height, made when missing; -1 on failure.
    virtual int CreateFontIndex(float height) = 0;
    virtual void GenerateChar(const KelUnicodeString& text) = 0;
    // Null outside the grid.
    virtual vITextureFont* GetTextureFont(uint32_t index) = 0;
};
