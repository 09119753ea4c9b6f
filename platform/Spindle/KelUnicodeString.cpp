/*
 * Turns UTF-8 into text of 16-bit characters and back, and searches, lowers, parses and hashes
 * that text. Decoding makes one char16_t of each character and no surrogate pairs; what doesn't
 * fit becomes U+FFFD, which ToUtf8 can't turn back. Positions found by a search count from 1, with
 * 0 for none, whereas operator[] counts from 0.
 */
#include <Spindle/KelUnicodeString.h>
#include <locale.h>
#include <wctype.h>

#include <algorithm>
#include <charconv>
#include <string_view>
#include <system_error>

namespace {

// Stands for a stray byte as well as for a valid character above U+FFFF.
constexpr char16_t kReplacement = 0xFFFD;

// Takes one character off the front of a UTF-8 text that isn't empty. A byte that starts no valid sequence is
// taken alone.
char16_t TakeCharacter(std::string_view& text) {
    struct Form {
        uint8_t mask, lead;
        char32_t least;  // below it, the sequence is longer than it should be
    };
    static constexpr Form kForms[] = {
        {0x80, 0x00, 0}, {0xE0, 0xC0, 0x80}, {0xF0, 0xE0, 0x800}, {0xF8, 0xF0, 0x10000}};

    const auto first = static_cast<uint8_t>(text.front());
    const auto* form = std::find_if(std::begin(kForms), std::end(kForms),
                                    [&](const Form& f) { return (first & f.mask) == f.lead; });
    // The place in kForms gives the length: 0xC3 fits the second form, so 2 bytes. A byte such as
    // 0x80 fits none and ends up below.
    const auto length = static_cast<size_t>(form - kForms) + 1;
    if (form != std::end(kForms) && length <= text.size()) {
        char32_t code = first & static_cast<uint8_t>(~form->mask);
        bool valid = true;
        for (size_t i = 1; i < length; ++i) {
            const auto next = static_cast<uint8_t>(text[i]);
            valid = valid && (next & 0xC0) == 0x80;
            code = code << 6 | (next & 0x3Fu);
        }
        const bool surrogate = code >= 0xD800 && code <= 0xDFFF;
        // Turns down overlong forms, too: C0 80 gives code 0, which is below the 0x80 that two
        // bytes must reach.
        if (valid && code >= form->least && code <= 0x10FFFF && !surrogate) {
            text.remove_prefix(length);
            return code <= 0xFFFF ? static_cast<char16_t>(code) : kReplacement;
        }
    }
    // Only the first byte goes, so that decoding picks up again at the next: E2 82 41 gives two
    // replacements and then A.
    text.remove_prefix(1);
    return kReplacement;
}

std::u16string Decode(std::string_view utf8) {
    std::u16string text;
    text.reserve(utf8.size());
    while (!utf8.empty())
        text.push_back(TakeCharacter(utf8));
    return text;
}

}  // namespace

KelUnicodeString::KelUnicodeString(const char* utf8) : m_Text(Decode(utf8 != nullptr ? utf8 : "")) {}

KelUnicodeString::KelUnicodeString(const std::string& utf8) : m_Text(Decode(utf8)) {}

std::string KelUnicodeString::ToUtf8() const {
    std::string utf8;
    utf8.reserve(m_Text.size());
    for (const char16_t code : m_Text) {
        if (code < 0x80) {
            utf8.push_back(static_cast<char>(code));
        } else if (code < 0x800) {
            utf8.push_back(static_cast<char>(0xC0 | code >> 6));
            utf8.push_back(static_cast<char>(0x80 | (code & 0x3F)));
        } else {
            // U+20AC, for example, becomes E2 82 AC.
            utf8.push_back(static_cast<char>(0xE0 | code >> 12));
            utf8.push_back(static_cast<char>(0x80 | (code >> 6 & 0x3F)));
            utf8.push_back(static_cast<char>(0x80 | (code & 0x3F)));
        }
    }
    return utf8;
}

KelUnicodeString KelUnicodeString::ToLower() const {
    // The user's locale must not decide how names compare.
    static const locale_t s_Locale = newlocale(LC_CTYPE_MASK, "C.UTF-8", nullptr);
    // Each character is replaced by exactly one, so the length stays. Without the locale only A to
    // Z are lowered.
    KelUnicodeString lower = *this;
    for (char16_t& code : lower.m_Text) {
        if (s_Locale != nullptr)
            code = static_cast<char16_t>(towlower_l(code, s_Locale));
        else if (code >= u'A' && code <= u'Z')
            code = static_cast<char16_t>(code - u'A' + u'a');
    }
    return lower;
}

// An index outside the text gives the null character.
KelUnicodeChar KelUnicodeString::operator[](int index) const {
    const bool inside = index >= 0 && index < GetLengthInChar();
    return KelUnicodeChar(inside ? m_Text[static_cast<size_t>(index)] : u'\0');
}

// Growing fills up with spaces; a negative length empties the text.
void KelUnicodeString::Resize(int length) {
    m_Text.resize(static_cast<size_t>(std::max(length, 0)), u' ');
}

int KelUnicodeString::SearchSubString(const KelUnicodeString& text, int from, int forward) const {
    const auto start = static_cast<size_t>(std::max(from, 0));
    const size_t found = forward != 0 ? m_Text.find(text.m_Text, start) : m_Text.rfind(text.m_Text);
    // Backwards, the last occurrence in the whole text counts, unless it starts before `from`. In
    // "abcab", "ab" from 1 gives 4 in both directions, and from 4 it gives 0.
    return found == std::u16string::npos || found < start ? 0 : static_cast<int>(found) + 1;
}

bool KelUnicodeString::ConvertToNum(double& out, const char* /*format*/) const {
    const std::string text = ToUtf8();
    const char* const end = text.data() + text.size();
    const char* begin =
        std::find_if_not(text.data(), end, [](char c) { return c == ' ' || (c >= '\t' && c <= '\r'); });
    // from_chars takes neither leading blanks nor a plus sign, so both are skipped first. The plus
    // of "+-5" stays, which makes it fail.
    if (end - begin > 1 && begin[0] == '+' && begin[1] != '-')
        ++begin;
    double value = 0.0;
    // What follows the number is ignored: "12 mm" gives 12. When there is no number or it is out
    // of range, `out` keeps its value.
    if (std::from_chars(begin, end, value).ec != std::errc())
        return false;
    out = value;
    return true;
}

uint32_t KelUnicodeString::ComputeHashKey() const {
    uint32_t key = 2166136261u;
    for (const char16_t code : m_Text) {
        // FNV-1a over the two bytes of each character, the low one first, whatever the byte order
        // of the machine.
        key = (key ^ (code & 0xFFu)) * 16777619u;
        key = (key ^ static_cast<uint32_t>(code >> 8)) * 16777619u;
    }
    // 0 is never returned; a text that hashes to 0 shares the key 1.
    return key != 0 ? key : 1;
}

KelUnicodeString& KelUnicodeString::operator+=(const KelUnicodeString& other) {
    m_Text += other.m_Text;
    return *this;
}
