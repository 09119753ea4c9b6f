#pragma once
#include <compare>
#include <cstdint>
#include <string>

// One character of a KelUnicodeString.
class KelUnicodeChar {
public:
    constexpr explicit KelUnicodeChar(char16_t code = 0) : m_Code(code) {}
    constexpr uint16_t ConvertToUC2Bytes() const { return m_Code; }

private:
    char16_t m_Code;
};

// The host's text of 16-bit characters (UCS-2), for everything that a user may have typed. 8-bit texts go in
// and out as UTF-8; what doesn't fit in 16 bits, or isn't UTF-8 at all, becomes U+FFFD.
class KelUnicodeString {
public:
    KelUnicodeString() = default;
    // Null counts as empty.
    KelUnicodeString(const char* utf8);
    KelUnicodeString(const std::string& utf8);

    std::string ToUtf8() const;
    KelUnicodeString ToLower() const;

    bool IsEmpty() const { return m_Text.empty(); }
    int GetLengthInChar() const { return static_cast<int>(m_Text.size()); }
    // Code 0 outside the text.
    KelUnicodeChar operator[](int index) const;
    // Shortens the text, or fills it up with blanks.
    void Resize(int length);

    // Position of `text`, counted from 1; 0 when it isn't there. Only places from the offset `from` (counted
    // from 0) on are looked at: the first one counts, or the last one when `forward` is 0.
    int SearchSubString(const KelUnicodeString& text, int from = 0, int forward = 1) const;
    // Reads the number that the text starts with, as scanf's "%le" does but with a decimal point in every
    // locale. Leaves `out` alone when there is none.
    bool ConvertToNum(double& out, const char* format = "%le") const;
    // Equal for equal texts, in every run; never 0.
    uint32_t ComputeHashKey() const;

    KelUnicodeString& operator+=(const KelUnicodeString& other);
    KelUnicodeString& operator+=(KelUnicodeChar character) {
        m_Text.push_back(character.ConvertToUC2Bytes());
        return *this;
    }
    friend bool operator==(const KelUnicodeString&, const KelUnicodeString&) = default;
    friend std::strong_ordering operator<=>(const KelUnicodeString&, const KelUnicodeString&) = default;

private:
    std::u16string m_Text;
};
