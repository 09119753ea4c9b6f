/*
 * Parses JSON text into a flat table of entries and writes JSON text. ReadFile and ReadBuffer put
 * the text into m_Text, and _Parse has vJSONReader decode strings inside it and fill m_Entries,
 * with the root as entry 0 and the children of a container side by side. Find and the Read
 * overloads then work on entry indices and change their output only on success. For writing,
 * vJSONArray and vJSONObject collect finished text, which Serialize wraps in braces.
 */
#include "vJSON.h"

#include <Bedrock/KelFiles.h>

#include <algorithm>
#include <array>
#include <charconv>
#include <cmath>
#include <cstdio>
#include <cstring>
#include <memory>
#include <type_traits>

namespace ONK {

namespace {

// Keeps offsets into the text, sizes and entry indices within 32 bits, since every value takes at
// least one character.
constexpr size_t s_MaxTextSize = size_t(1) << 31;
// _ReadValue and _ReadContainer call each other, so this bounds the call stack. The root container
// has depth 1; the 257th nested one is refused.
constexpr uint32_t s_MaxDepth = 256;

// For every byte inside a string: 0 for one that is copied, the letter of its short escape, or 'u'.
constexpr std::array<char, 256> s_Escapes = [] {
    std::array<char, 256> table{};
    // Includes the zero byte, which is how the loops over strings stop at the terminator.
    for (int i = 0; i < 0x20; ++i) {
        table[i] = 'u';
    }
    table['\b'] = 'b';
    table['\f'] = 'f';
    table['\n'] = 'n';
    table['\r'] = 'r';
    table['\t'] = 't';
    table['"'] = '"';
    table['\\'] = '\\';
    return table;
}();

// All exact, so that a product or quotient of one with a whole number below 2^53 is rounded once, correctly.
constexpr double s_PowersOfTen[] = {1e0,  1e1,  1e2,  1e3,  1e4,  1e5,  1e6,  1e7,  1e8,  1e9,  1e10, 1e11,
                                    1e12, 1e13, 1e14, 1e15, 1e16, 1e17, 1e18, 1e19, 1e20, 1e21, 1e22};

bool IsDigit(char c) {
    // Characters below '0' wrap around to large values, so one comparison covers both ends: '/'
    // becomes 255.
    return static_cast<unsigned char>(c - '0') < 10;
}

}  // namespace

// One pass over the parser's zero-terminated copy. The terminator is no valid character anywhere, so that
// only strings and the end of the text have to ask whether a zero is the last one.
class vJSONReader {
public:
    using vEntry = vJSONParser::vEntry;

    vJSONReader(std::string& text, std::vector<vEntry>& entries)
        : m_Begin(text.data()), m_At(text.data()), m_End(text.data() + text.size()), m_Entries(entries) {}

    bool Run() {
        // Skips a UTF-8 byte order mark.
        if (m_End - m_At >= 3 && std::memcmp(m_At, "\xEF\xBB\xBF", 3) == 0) {
            m_At += 3;
        }
        // Most of what a pass text needs, so that the entries aren't moved again and again.
        constexpr size_t bytesPerEntry = 12;
        // Bounds the reservation for long texts that hold few values. A text of 1200 characters
        // reserves 101 entries.
        constexpr size_t maxReserved = size_t(1) << 20;
        m_Entries.reserve(std::min(static_cast<size_t>(m_End - m_Begin) / bytesPerEntry + 1, maxReserved));
        m_Entries.emplace_back();  // the root, known last
        m_Stack.emplace_back();
        _SkipSpace();
        if (!_ReadValue(0, 0)) {
            return false;
        }
        _SkipSpace();
        m_Entries.front() = m_Stack.front();
        // Compares places instead of looking for a zero, so that a zero byte inside the text, or
        // anything else after the root, is refused.
        return m_At == m_End;
    }

private:
    // Loops over characters move a place of their own: the compiler stores a member after every step, because
    // a char may be any object's.
    void _SkipSpace() {
        char* at = m_At;
        while (*at == ' ' || *at == '\n' || *at == '\r' || *at == '\t') {
            ++at;
        }
        m_At = at;
    }

    // Into an entry of the stack, where it was made: one that is copied as soon as its parts are written has
    // the processor wait for them.
    bool _ReadValue(size_t place, uint32_t depth) {
        // Valid only until the stack grows, which is why containers are handed the place and not
        // this reference.
        vEntry& entry = m_Stack[place];
        switch (*m_At) {
            case '"':
                entry.m_Type = vJSONParser::eString;
                return _ReadString(entry.m_Text, entry.m_Size);
            case '{':
                return _ReadContainer<true>(place, depth + 1);
            case '[':
                return _ReadContainer<false>(place, depth + 1);
            case 't':
                entry.m_Type = vJSONParser::eBoolean;
                entry.m_Boolean = true;
                return _ReadWord("true");
            case 'f':
                entry.m_Type = vJSONParser::eBoolean;
                entry.m_Boolean = false;
                return _ReadWord("false");
            case 'n':
                entry.m_Type = vJSONParser::eNull;
                return _ReadWord("null");
            default:
                entry.m_Type = vJSONParser::eNumber;
                return _ReadNumber(entry.m_Number);
        }
    }

    bool _ReadWord(std::string_view word) {
        // Looks at the beginning only. In "trues" the s is left over, and the caller refuses it
        // because it is no comma, bracket or end.
        if (std::string_view(m_At, m_End - m_At).substr(0, word.size()) != word) {
            return false;
        }
        m_At += word.size();
        return true;
    }

    // Children wait on the stack until their container ends, because those of inner containers come first.
    template <bool isObject>
    bool _ReadContainer(size_t place, uint32_t depth) {
        constexpr char close = isObject ? '}' : ']';
        if (depth > s_MaxDepth) {
            return false;
        }
        // In [1,[2,3]] the inner array ends first and moves 2 and 3 to entries 1 and 2. The outer
        // one then moves 1 and the inner array to entries 3 and 4, and the root gets m_First 3 and
        // m_Size 2.
        const size_t first = m_Stack.size();
        ++m_At;
        _SkipSpace();
        if (*m_At == close) {
            ++m_At;
        } else {
            for (;;) {
                vEntry& child = m_Stack.emplace_back();
                if constexpr (isObject) {
                    if (*m_At != '"' || !_ReadString(child.m_Key, child.m_KeySize)) {
                        return false;
                    }
                    _SkipSpace();
                    if (*m_At++ != ':') {
                        return false;
                    }
                    _SkipSpace();
                }
                // The call may make the stack grow and move its entries, so child must not be used
                // after it.
                if (!_ReadValue(m_Stack.size() - 1, depth)) {
                    return false;
                }
                _SkipSpace();
                const char next = *m_At++;
                if (next == close) {
                    break;
                }
                if (next != ',') {
                    return false;
                }
                // After a comma the loop demands another child, so [1,] fails: a closing bracket
                // starts no value.
                _SkipSpace();
            }
        }
        // Looked up only now, because the children may have moved the stack.
        vEntry& entry = m_Stack[place];
        entry.m_Type = isObject ? vJSONParser::eObject : vJSONParser::eArray;
        entry.m_Size = static_cast<uint32_t>(m_Stack.size() - first);
        entry.m_First = static_cast<uint32_t>(m_Entries.size());
        m_Entries.insert(m_Entries.end(), m_Stack.begin() + static_cast<ptrdiff_t>(first), m_Stack.end());
        m_Stack.resize(first);
        return true;
    }

    // Decodes in place, a decoded string is never longer, and puts a zero behind it.
    bool _ReadString(uint32_t& offset, uint32_t& size) {
        char* const begin = m_At + 1;
        char* out = begin;
        // Up to the first special byte nothing has to move, so a string without escapes is only
        // scanned.
        while (!s_Escapes[static_cast<unsigned char>(*out)]) {
            ++out;
        }
        m_At = out;
        while (*m_At != '"') {
            if (*m_At == '\\') {
                _ReadEscape(out);
            } else if (s_Escapes[static_cast<unsigned char>(*m_At)]) {
                return false;  // a control character, or the end of the text
            } else {
                *out++ = *m_At++;
            }
        }
        // Step over the quote before writing the zero: in a string without escapes the zero
        // replaces that very quote.
        ++m_At;
        *out = '\0';
        offset = static_cast<uint32_t>(begin - m_Begin);
        size = static_cast<uint32_t>(out - begin);
        return true;
    }

    void _ReadEscape(char*& out) {
        static constexpr std::string_view letters = "\"\\/bfnrt";
        static constexpr std::string_view meanings = "\"\\/\b\f\n\r\t";
        const char letter = m_At[1];
        if (letter == 'u' && _ReadCodePoint(out)) {
            return;
        }
        // An unknown or broken escape is kept as text: the backslash is copied alone and the main
        // loop reads on behind it, so \q stays two characters.
        const size_t index = letters.find(letter);
        if (letter != '\0' && index != std::string_view::npos) {
            *out++ = meanings[index];
            m_At += 2;
        } else {
            *out++ = *m_At++;
        }
    }

    // \uXXXX, or the two of a surrogate pair, as UTF-8. A surrogate alone is no escape.
    bool _ReadCodePoint(char*& out) {
        uint32_t code = 0;
        if (!_ReadHex(m_At, code) || (code >= 0xDC00 && code < 0xE000)) {
            return false;
        }
        size_t length = 6;
        if (code >= 0xD800 && code < 0xDC00) {
            uint32_t low = 0;
            if (!_ReadHex(m_At + 6, low) || low < 0xDC00 || low >= 0xE000) {
                return false;
            }
            // D83D and DE00 give 0x10000 + 0xF400 + 0x200 = 0x1F600.
            code = 0x10000 + ((code - 0xD800) << 10) + (low - 0xDC00);
            length = 12;
        }
        m_At += length;
        if (code < 0x80) {
            *out++ = static_cast<char>(code);
            return true;
        }
        // The number of continuation bytes, each with 6 bits. 0x1F600 needs three and becomes F0
        // 9F 98 80. Six characters of text give at most 3 bytes and twelve give 4, so out never
        // overtakes m_At.
        const int more = code < 0x800 ? 1 : code < 0x10000 ? 2 : 3;
        constexpr uint32_t leads[] = {0, 0xC0, 0xE0, 0xF0};
        *out++ = static_cast<char>(leads[more] | (code >> (6 * more)));
        for (int i = more - 1; i >= 0; --i) {
            *out++ = static_cast<char>(0x80 | ((code >> (6 * i)) & 0x3F));
        }
        return true;
    }

    // "\uXXXX" at that place.
    bool _ReadHex(const char* at, uint32_t& code) const {
        if (m_End - at < 6 || at[0] != '\\' || at[1] != 'u') {
            return false;
        }
        // Stops at the first character that is no hex digit, so the end must be checked to demand
        // all four.
        const auto [end, error] = std::from_chars(at + 2, at + 6, code, 16);
        return error == std::errc() && end == at + 6;
    }

    // Gathers all digits in one whole number and moves the decimal point into the exponent:
    // 12.50e3 gives mantissa 1250 and exponent -2 + 3 = 1, hence 12500. The grammar is checked on
    // the way: a leading zero as in 01, a point without digits behind it and an empty exponent are
    // refused.
    bool _ReadNumber(double& value) {
        const char* const begin = m_At;
        const bool negative = *m_At == '-';
        m_At += negative;
        const char* const digits = m_At;
        uint64_t mantissa = 0;  // overflows beyond 19 digits, which the slow path sees to
        while (IsDigit(*m_At)) {
            mantissa = mantissa * 10 + static_cast<uint64_t>(*m_At++ - '0');
        }
        ptrdiff_t digitCount = m_At - digits;
        if (digitCount == 0 || (*digits == '0' && digitCount > 1)) {
            return false;
        }
        int64_t exponent = 0;
        if (*m_At == '.') {
            const char* const fraction = ++m_At;
            while (IsDigit(*m_At)) {
                mantissa = mantissa * 10 + static_cast<uint64_t>(*m_At++ - '0');
            }
            if (m_At == fraction) {
                return false;
            }
            exponent = fraction - m_At;
            // exponent is minus the number of fraction digits here, so this adds them.
            digitCount -= exponent;
        }
        if (*m_At == 'e' || *m_At == 'E') {
            ++m_At;
            const bool negativeExponent = *m_At == '-';
            m_At += negativeExponent || *m_At == '+';
            if (!IsDigit(*m_At)) {
                return false;
            }
            int64_t written = 0;
            while (IsDigit(*m_At)) {
                // The cap prevents an overflow and still exceeds the number of digits a text can
                // hold, so no long fraction can bring a capped exponent back into range.
                written = std::min<int64_t>(written * 10 + (*m_At++ - '0'), int64_t(1) << 40);
            }
            exponent += negativeExponent ? -written : written;
        }
        constexpr int64_t maxPower = std::size(s_PowersOfTen) - 1;
        // 19 digits always fit in 64 bits, so the mantissa hasn't wrapped. Up to 2^53 it is also
        // exact as a double, which leaves a single rounding in the line below.
        if (digitCount <= 19 && mantissa <= (uint64_t(1) << 53) && exponent >= -maxPower &&
            exponent <= maxPower) {
            const double whole = static_cast<double>(mantissa);
            value = exponent < 0 ? whole / s_PowersOfTen[-exponent] : whole * s_PowersOfTen[exponent];
            // Applied last, so that -0 keeps its sign.
            value = negative ? -value : value;
            return true;
        }
        return _ReadHardNumber(begin, digits, value, exponent);
    }

    // Leaves the rounding to from_chars, which gives no value when the number is out of range.
    // Then the place of the first nonzero digit decides: 1e-400 has 1 digit and 1 - 400 <= 0, so
    // it becomes 0, while 1e400 gives 401 and fails.
    bool _ReadHardNumber(const char* begin, const char* digits, double& value, int64_t exponent) {
        if (std::from_chars(begin, m_At, value).ec == std::errc()) {
            return true;
        }
        // Out of range: too near to 0 counts as 0, too large is refused.
        const char* first = digits;
        int64_t digitCount = 0;
        for (; first != m_At && *first != 'e' && *first != 'E'; ++first) {
            if (IsDigit(*first) && (digitCount || *first != '0')) {
                ++digitCount;
            }
        }
        value = *begin == '-' ? -0.0 : 0.0;
        return digitCount + exponent <= 0;
    }

    // Base of the offsets in the entries. The text must not be resized while the reader exists.
    char* const m_Begin;
    char* m_At;
    // Points at the terminator, which may be read.
    char* const m_End;
    std::vector<vEntry>& m_Entries;
    std::vector<vEntry> m_Stack;
};

bool vJSONParser::ReadFile(const char* path) {
    // Cleared before anything can fail, because old entries would point into a text that is being
    // replaced.
    m_Entries.clear();
    const std::unique_ptr<FILE, void (*)(FILE*)> file(KelFOpen(path, "rb"), [](FILE* opened) {
        if (opened) {
            KelFClose(opened);
        }
    });
    if (!file) {
        return false;
    }
    const size_t size = KelFSize(file.get());
    if (size > s_MaxTextSize) {
        return false;
    }
    m_Text.resize(size);
    return std::fread(m_Text.data(), 1, size, file.get()) == size && _Parse();
}

bool vJSONParser::ReadBuffer(std::string_view text) {
    m_Entries.clear();
    if (text.size() > s_MaxTextSize) {
        return false;
    }
    // A copy, since decoding overwrites the text and relies on the terminator behind it.
    m_Text.assign(text);
    return _Parse();
}

bool vJSONParser::_Parse() {
    if (vJSONReader(m_Text, m_Entries).Run()) {
        return true;
    }
    // A failed run leaves entries of the containers it had finished.
    m_Entries.clear();
    return false;
}

std::string_view vJSONParser::GetKey(uint32_t entry) const {
    if (entry >= m_Entries.size() || m_Entries[entry].m_KeySize == 0) {
        return "";
    }
    return {m_Text.data() + m_Entries[entry].m_Key, m_Entries[entry].m_KeySize};
}

uint32_t vJSONParser::Find(uint32_t object, std::string_view key) const {
    if (GetType(object) == eObject) {
        const uint32_t first = m_Entries[object].m_First;
        // A linear search, in which the first of several equal keys wins.
        for (uint32_t entry = first; entry < first + m_Entries[object].m_Size; ++entry) {
            if (GetKey(entry) == key) {
                return entry;
            }
        }
    }
    return s_NoEntry;
}

bool vJSONParser::Read(uint32_t entry, bool& out) const {
    if (GetType(entry) != eBoolean) {
        return false;
    }
    out = m_Entries[entry].m_Boolean;
    return true;
}

bool vJSONParser::Read(uint32_t entry, int& out) const {
    double number = 0.0;
    // Goes by the value and not the spelling: 1e3 and 2.0 are accepted, 1.5 and 3e9 are not. The
    // range must be checked before the cast, which is undefined outside of it.
    if (!Read(entry, number) || number != std::trunc(number) || number < INT32_MIN || number > INT32_MAX) {
        return false;
    }
    out = static_cast<int>(number);
    return true;
}

bool vJSONParser::Read(uint32_t entry, float& out) const {
    // Treats the entry itself as a row of one number.
    return _CopyNumbers(entry, &out, 1);
}

bool vJSONParser::Read(uint32_t entry, double& out) const {
    return _CopyNumbers(entry, &out, 1);
}

bool vJSONParser::Read(uint32_t entry, std::string& out) const {
    std::string_view text;
    if (!Read(entry, text)) {
        return false;
    }
    out = text;
    return true;
}

bool vJSONParser::Read(uint32_t entry, std::string_view& out) const {
    if (GetType(entry) != eString) {
        return false;
    }
    // Refers to the parser's own text, so it ends with the parser or its next text.
    out = {m_Text.data() + m_Entries[entry].m_Text, m_Entries[entry].m_Size};
    return true;
}

bool vJSONParser::Read(uint32_t entry, float* out, uint32_t count) const {
    // Elements lie side by side from m_First on, so they can be read as one row.
    return GetType(entry) == eArray && GetCount(entry) == count &&
           _CopyNumbers(m_Entries[entry].m_First, out, count);
}

bool vJSONParser::Read(uint32_t entry, double* out, uint32_t count) const {
    return GetType(entry) == eArray && GetCount(entry) == count &&
           _CopyNumbers(m_Entries[entry].m_First, out, count);
}

template <typename T>
bool vJSONParser::_CopyNumbers(uint32_t first, T* out, uint32_t count) const {
    for (uint32_t i = 0; i < count; ++i) {
        // Tested after the conversion: 1e39 is a valid double but becomes infinite as a float and
        // is refused. The values are written in a second loop, so a bad one leaves out untouched.
        if (GetType(first + i) != eNumber || !std::isfinite(static_cast<T>(m_Entries[first + i].m_Number))) {
            return false;
        }
    }
    for (uint32_t i = 0; i < count; ++i) {
        out[i] = static_cast<T>(m_Entries[first + i].m_Number);
    }
    return true;
}

void AppendJSONText(std::string& out, std::string_view text) {
    const char* copied = text.data();
    const char* const end = copied + text.size();
    for (const char* at = copied; at != end; ++at) {
        const char escape = s_Escapes[static_cast<unsigned char>(*at)];
        if (!escape) {
            continue;
        }
        // Copies the plain run before this byte in one piece. For a, line feed, b the output is a,
        // then \n, then b.
        out.append(copied, at);
        copied = at + 1;
        out += '\\';
        out += escape;
        if (escape == 'u') {
            out += "00";
            out += "0123456789abcdef"[*at >> 4];
            out += "0123456789abcdef"[*at & 15];
        }
    }
    out.append(copied, end);
}

namespace {

void AppendComma(std::string& out) {
    // Every element and member adds at least one character, so empty text means that this is the
    // first.
    if (!out.empty()) {
        out += ',';
    }
}

// The shortest text that reads back to the same value.
template <typename T>
void AppendNumber(std::string& out, T value) {
    if constexpr (std::is_floating_point_v<T>) {
        // JSON has no infinity and no NaN; both are written as 0.
        value = std::isfinite(value) ? value : T(0);
    }
    if constexpr (std::is_same_v<T, float>) {
        // Readers round to a double first. Of all floats only this one then comes back as its neighbour.
        if (std::abs(value) == 7.038531e-26f) {
            return AppendNumber(out, static_cast<double>(value));
        }
    }
    // The longest results, such as -1.7976931348623157e+308, have 24 characters, so to_chars can't
    // run out of room.
    char buffer[32];
    out.append(buffer, std::to_chars(std::begin(buffer), std::end(buffer), value).ptr);
}

}  // namespace

void vJSONArray::Push(float value) {
    AppendComma(m_Elements);
    AppendNumber(m_Elements, value);
}

void vJSONArray::Push(double value) {
    AppendComma(m_Elements);
    AppendNumber(m_Elements, value);
}

// One value must follow each call. Keys aren't compared with earlier ones, so a repeated key is
// written twice.
void vJSONObject::_PushKey(std::string_view key) {
    AppendComma(m_Members);
    m_Members += '"';
    AppendJSONText(m_Members, key);
    m_Members += "\":";
}

void vJSONObject::Push(std::string_view key, const vJSONObject& value) {
    _PushKey(key);
    m_Members += '{';
    // Copies the text as it is now; later changes to value don't show here.
    m_Members += value.m_Members;
    m_Members += '}';
}

void vJSONObject::Push(std::string_view key, const vJSONArray& value) {
    _PushKey(key);
    m_Members += '[';
    m_Members += value.m_Elements;
    m_Members += ']';
}

void vJSONObject::Push(std::string_view key, std::string_view value) {
    _PushKey(key);
    m_Members += '"';
    AppendJSONText(m_Members, value);
    m_Members += '"';
}

void vJSONObject::Push(std::string_view key, bool value) {
    _PushKey(key);
    m_Members += value ? "true" : "false";
}

void vJSONObject::Push(std::string_view key, int value) {
    _PushKey(key);
    AppendNumber(m_Members, value);
}

void vJSONObject::Push(std::string_view key, float value) {
    _PushKey(key);
    AppendNumber(m_Members, value);
}

void vJSONObject::Push(std::string_view key, double value) {
    _PushKey(key);
    AppendNumber(m_Members, value);
}

void vJSONObject::Serialize(std::string& out) const {
    // Replaces what out held. An object without members gives {}.
    out = '{' + m_Members + '}';
}

}  // namespace ONK
