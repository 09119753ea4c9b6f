/*
 * Builds JSON text in one growing buffer: room for the worst case is reserved, the text is printed
 * straight into it, and the new end is committed. Members run through _BeginMember and _EndMember.
 * An element that ends only notes that a comma and a line break are due; the next one to begin
 * writes them, so no comma stands before a closing bracket. Scopes set depth and layout until
 * their destructor prints the bracket, so the innermost must end first. Parameter values go into
 * the text or, given a store and a set name, into the store under the hash of a name that the text
 * mentions.
 */
#include "model/vNEPassSystemJSONWriter.h"

#include <Arbor/IRurTexture.h>
#include <Arbor/KelRurColor.h>
#include <OndixKernel/vJSON.h>

#include <algorithm>
#include <cfloat>
#include <charconv>
#include <cmath>
#include <cstring>

#include "model/vNEEngineTextures.h"
#include "model/vNEPassSystemDataSources.h"

// The "Put" functions write at `out`, where their caller has made room, and return the end of what they
// wrote.
namespace {

// A usual frame's text grows without a reallocation.
constexpr size_t s_InitialCapacity = 200000;
// Holds the longest number printed here: "-2147483648" takes 11 characters, "-3.40282e+38" takes
// 12, and the hexadecimal digits of a 64-bit pointer take all 16.
constexpr size_t s_NumberSize = 16;
// A control character takes six: \u001f.
constexpr size_t s_EscapedSize = 6;

char* Put(char* out, std::string_view text) {
    std::memcpy(out, text.data(), text.size());
    return out + text.size();
}

char* PutInteger(char* out, std::integral auto value) {
    return std::to_chars(out, out + s_NumberSize, value).ptr;
}

// "%g" of a value from 0.0001 to below 999999. Its 24 bits times a power of ten up to 10^9 fit in a double,
// so the six digits come from an exact product. std::to_chars takes more than three times as long (40 ns
// against 12), and the text of a large frame holds thousands of these.
char* PutCommonFloat(char* out, double value) {
    static constexpr double bounds[] = {1e-3, 1e-2, 1e-1, 1e0, 1e1, 1e2, 1e3, 1e4, 1e5};
    static constexpr double scales[] = {1e9, 1e8, 1e7, 1e6, 1e5, 1e4, 1e3, 1e2, 1e1, 1e0};
    int place = 0;  // of the first digit: 0 for the fourth behind the point, 4 for the units
    // Each bound passed moves the first digit one place, and the matching scale brings the value
    // to six digits before the point: 12.5 stops at place 5 and becomes 125000.
    while (place < 9 && value >= bounds[place]) {
        ++place;
    }
    const double scaled = value * scales[place];
    uint32_t digits = static_cast<uint32_t>(scaled);
    const double rest = scaled - digits;
    // Rounds to nearest with ties to the even digit, as "%g" does: 100000.5 stays 100000, while
    // 100001.5 becomes 100002.
    digits += rest > 0.5 || (rest == 0.5 && digits % 2 == 1);
    // Rounding can carry into a seventh digit. The float nearest 0.01 lies just below it, so it
    // scales to 999999.98 at place 1, rounds to 1000000 and goes on as 100000 at place 2.
    if (digits == 1000000) {
        digits = 100000;
        ++place;
    }
    char text[6];
    for (int i = 5; i >= 0; --i) {
        text[i] = static_cast<char>('0' + digits % 10);
        digits /= 10;
    }
    int count = 6;
    // Ends at the first digit at the latest, since that one is not zero: digits is at least 100000
    // here.
    while (text[count - 1] == '0') {
        --count;
    }
    const int whole = place - 3;  // digits before the point
    // Below 1 the prefix supplies the zeros behind the point: 0.05 has place 2, so whole is -1,
    // three characters of the prefix give "0.0", and the digit 5 follows.
    if (whole <= 0) {
        out = Put(out, std::string_view("0.000").substr(0, static_cast<size_t>(2 - whole)));
        return Put(out, {text, static_cast<size_t>(count)});
    }
    // The zeros dropped from count are still in text, so 100000.25, with one digit left and six
    // before the point, prints as 100000.
    out = Put(out, {text, static_cast<size_t>(whole)});
    if (count > whole) {
        *out++ = '.';
        out = Put(out, {text + whole, static_cast<size_t>(count - whole)});
    }
    return out;
}

// "%g", but always a number that JSON knows.
char* PutFloat(char* out, float value) {
    // JSON has neither NaN nor infinity: NaN becomes 0 and the infinities become the largest
    // finite floats.
    value = std::isnan(value) ? 0.0f : std::clamp(value, -FLT_MAX, FLT_MAX);
    // The sign bit also catches negative zero, which a comparison with 0 would miss; it prints as
    // "-0". From here on the value is not negative, as the unsigned conversion below needs.
    if (std::signbit(value)) {
        *out++ = '-';
        value = -value;
    }
    // At 999999 and above, rounding to six digits could reach 1000000, which "%g" prints with an
    // exponent. Below it, whole numbers have at most six digits and print exactly as integers.
    if (value < 999999.0f) {
        const uint32_t whole = static_cast<uint32_t>(value);
        if (static_cast<float>(whole) == value) {
            return PutInteger(out, whole);
        }
        if (value >= 1e-4f) {
            return PutCommonFloat(out, value);
        }
    }
    // Left over are values from 999999 up and fractions below 0.0001, where an exponent may be
    // needed: 1000000 prints as 1e+06.
    return std::to_chars(out, out + s_NumberSize, static_cast<double>(value), std::chars_format::general, 6)
        .ptr;
}

// Takes depth + 1 bytes, one space for each level; callers count on that size when they reserve
// room.
char* PutLineBreak(char* out, uint32_t depth) {
    *out++ = '\n';
    std::memset(out, ' ', depth);
    return out + depth;
}

// Names may come with their backslashes doubled already: those pairs stay.
std::string Escape(std::string_view text) {
    std::string escaped;
    // Pairs are taken from the left and copied as they are, and only the text between them is
    // escaped. Of three backslashes in a row, the first two form the pair and the third is escaped
    // on its own.
    for (size_t pair; (pair = text.find("\\\\")) != std::string_view::npos; text.remove_prefix(pair + 2)) {
        ONK::AppendJSONText(escaped, text.substr(0, pair));
        escaped += "\\\\";
    }
    ONK::AppendJSONText(escaped, text);
    return escaped;
}

// Copies and checks in one pass, as most of the cost would otherwise be a second look at each
// character. The caller must have room for s_EscapedSize bytes per character and two quotes.
char* PutString(char* out, std::string_view text) {
    *out++ = '"';
    bool plain = true;
    for (size_t i = 0; i < text.size(); ++i) {
        const unsigned char c = static_cast<unsigned char>(text[i]);
        out[i] = text[i];
        plain &= c >= 0x20 && c != '"' && c != '\\';
    }
    // `out` has not moved during the copy, so a text that needs escaping simply overwrites the raw
    // characters.
    out = plain ? out + text.size() : Put(out, Escape(text));
    *out++ = '"';
    return out;
}

// "[a, b]", each element printed by `put`.
template <typename T, typename F>
char* PutArray(char* out, std::span<const T> values, F put) {
    *out++ = '[';
    for (size_t i = 0; i < values.size(); ++i) {
        out = put(i ? Put(out, ", ") : out, values[i]);
    }
    *out++ = ']';
    return out;
}

std::array<float, 4> ToArray(const KelRurColorf& color) {
    return {color.m_Red, color.m_Green, color.m_Blue, color.m_Alpha};
}

// A null texture leaves the store untouched, although the caller has already printed the name of
// the data source.
void StoreTexture(vNEPassSystemDataSources& store, uint32_t hash,
                  const ONK::vSmartPtr<vTextureResource>& texture) {
    if (texture.Get()) {
        store.SetTexture(hash, texture);
    }
}

}  // namespace

// Runs after the opening bracket is committed. The layout of the surrounding element is kept for
// _End to restore. Only a block adds a level and puts its first member on a new line; an inline
// object does neither.
vNEPassSystemJSONWriter::vScope::vScope(vNEPassSystemJSONWriter& writer, char close, bool inlined)
    : m_Writer(writer), m_Close(close), m_Inline(inlined), m_OuterInline(writer.m_Inline) {
    m_Writer.m_Inline = inlined;
    m_Writer.m_LineBreakPending = !inlined;
    m_Writer.m_Depth += !inlined;
}

// The buffer starts uninitialized: only its first m_Size bytes ever hold text.
vNEPassSystemJSONWriter::vNEPassSystemJSONWriter(vNEPassSystemDataSources* dataSources)
    : m_DataSources(dataSources),
      m_Text(std::make_unique_for_overwrite<char[]>(s_InitialCapacity)),
      m_Capacity(s_InitialCapacity) {}

// Returns the write position with at least `size` bytes behind it, without counting them as text.
// A call may move the buffer, so pointers from before it are void, and each element must ask for
// all its room at once.
char* vNEPassSystemJSONWriter::_Reserve(size_t size) {
    if (m_Capacity - m_Size < size) {
        // Doubling keeps the copying rare, and the second term covers a single large element: with
        // 150000 of 200000 bytes used, a request for 300000 gives 450000, not 400000.
        m_Capacity = std::max(m_Capacity * 2, m_Size + size);
        auto text = std::make_unique_for_overwrite<char[]>(m_Capacity);
        std::memcpy(text.get(), m_Text.get(), m_Size);
        m_Text = std::move(text);
    }
    return m_Text.get() + m_Size;
}

// `end` must point into the current buffer, that is, stem from the latest _Reserve.
void vNEPassSystemJSONWriter::_Commit(const char* end) {
    m_Size = static_cast<size_t>(end - m_Text.get());
}

// Writes what the last element left due. The caller then has `room` bytes, and as many again as a line break
// takes.
char* vNEPassSystemJSONWriter::_BeginElement(size_t room) {
    // A comma, a line feed and the indentation take m_Depth + 2 bytes. The second share serves
    // callers that put a bracket or a matrix on a line below the key.
    char* out = _Reserve(room + 2 * (m_Depth + 2));
    if (m_CommaDue) {
        *out++ = ',';
        m_CommaDue = false;
    }
    if (m_LineBreakPending) {
        out = PutLineBreak(out, m_Depth);
        m_LineBreakPending = false;
    }
    return out;
}

char* vNEPassSystemJSONWriter::_BeginMember(std::string_view key, size_t room) {
    // Worst case for the key, in which every character is escaped, plus four bytes for its two
    // quotes and the ": " behind it.
    char* const out = _BeginElement(s_EscapedSize * key.size() + 4 + room);
    return Put(PutString(out, key), ": ");
}

// Leaves the comma to the next element, since only that one proves that it is needed. In an inline
// object no line break becomes due, so the next key follows the comma directly.
void vNEPassSystemJSONWriter::_EndMember(const char* end) {
    _Commit(end);
    m_CommaDue = true;
    m_LineBreakPending = !m_Inline;
}

vNEPassSystemJSONWriter::vScope vNEPassSystemJSONWriter::BeginObject(std::string_view key) {
    // With a key, the brace goes on the next line at the depth of the key; without one, it takes
    // the place of the element itself.
    char* out = key.empty() ? _BeginElement(1) : PutLineBreak(_BeginMember(key, 1), m_Depth);
    *out++ = '{';
    _Commit(out);
    return vScope(*this, '}', false);
}

vNEPassSystemJSONWriter::vScope vNEPassSystemJSONWriter::BeginInlineObject(std::string_view key) {
    // The brace stays on the line of the key here, unlike in BeginObject.
    char* out = key.empty() ? _BeginElement(1) : _BeginMember(key, 1);
    *out++ = '{';
    _Commit(out);
    return vScope(*this, '}', true);
}

vNEPassSystemJSONWriter::vScope vNEPassSystemJSONWriter::BeginArray(std::string_view key) {
    char* out = PutLineBreak(_BeginMember(key, 1), m_Depth);
    *out++ = '[';
    _Commit(out);
    return vScope(*this, ']', false);
}

void vNEPassSystemJSONWriter::_End(const vScope& scope) {
    // Lowered before the line break, so that the closing bracket lines up with the opening one.
    m_Depth -= !scope.m_Inline;
    char* out = _Reserve(m_Depth + 2);
    // Only a boolean leaves a line break behind it in an inline object.
    if (!scope.m_Inline || m_LineBreakPending) {
        out = PutLineBreak(out, m_Depth);
    }
    *out++ = scope.m_Close;
    _Commit(out);
    // Members added after a nested scope go back to the layout of the element around it.
    m_Inline = scope.m_OuterInline;
    m_CommaDue = true;
    m_LineBreakPending = true;
}

void vNEPassSystemJSONWriter::AddString(std::string_view key, std::string_view value) {
    // Room for a value in which every character is escaped, and for its quotes.
    char* const out = _BeginMember(key, s_EscapedSize * value.size() + 2);
    _EndMember(PutString(out, value));
}

// The value must be escaped already. It bypasses PutString, which would escape it again or keep
// backslash pairs that are part of the real text.
void vNEPassSystemJSONWriter::_AddEscapedString(std::string_view key, std::string_view value) {
    char* out = _BeginMember(key, value.size() + 2);
    *out++ = '"';
    out = Put(out, value);
    *out++ = '"';
    _EndMember(out);
}

void vNEPassSystemJSONWriter::AddInt(std::string_view key, int value) {
    _EndMember(PutInteger(_BeginMember(key, s_NumberSize), value));
}

void vNEPassSystemJSONWriter::AddFloat(std::string_view key, float value) {
    _EndMember(PutFloat(_BeginMember(key, s_NumberSize), value));
}

void vNEPassSystemJSONWriter::AddBool(std::string_view key, bool value) {
    _EndMember(Put(_BeginMember(key, 5), value ? "true" : "false"));
    m_LineBreakPending = true;  // inside inline objects too: readers compare whole texts
}

void vNEPassSystemJSONWriter::AddColor(std::string_view key, const KelRurColorf& value) {
    AddFloatArray(key, ToArray(value));
}

void vNEPassSystemJSONWriter::AddPath(std::string_view key, std::string_view path) {
    std::string turned(path);
    // Has to come before the escaping, so that the separators turned here are escaped like those
    // already there. Unlike in AddString, two backslashes in a row count as two characters, not as
    // one escaped already.
    std::replace(turned.begin(), turned.end(), '/', '\\');
    std::string escaped;
    ONK::AppendJSONText(escaped, turned);
    _AddEscapedString(key, escaped);
}

void vNEPassSystemJSONWriter::AddMatrix(std::string_view key, const float* matrix) {
    if (!matrix) {
        return;
    }
    // Each number has room for a ", ". The six line breaks, one before each bracket and one before
    // each row, take at most m_Depth + 2 bytes, which leaves six spare bytes for the two brackets.
    char* out = _BeginMember(key, 16 * (s_NumberSize + 2) + 6 * (m_Depth + 3));
    out = PutLineBreak(out, m_Depth);
    *out++ = '[';
    for (int i = 0; i < 16; ++i) {
        if (i % 4 == 0) {
            out = PutLineBreak(out, m_Depth + 1);
        }
        out = PutFloat(out, matrix[i]);
        // The separator is also written at the end of the first three rows, so those lines end
        // with a space.
        if (i < 15) {
            out = Put(out, ", ");
        }
    }
    out = PutLineBreak(out, m_Depth);
    *out++ = ']';
    _EndMember(out);
}

void vNEPassSystemJSONWriter::AddFloatArray(std::string_view key, std::span<const float> values) {
    // Two bytes for the separator of each number and two for the brackets; an empty array uses
    // just the brackets.
    char* const out = _BeginMember(key, values.size() * (s_NumberSize + 2) + 2);
    _EndMember(PutArray(out, values, PutFloat));
}

void vNEPassSystemJSONWriter::AddFloatArray(std::string_view key, std::initializer_list<float> values) {
    AddFloatArray(key, std::span(values.begin(), values.size()));
}

void vNEPassSystemJSONWriter::AddFloat4Array(std::string_view key,
                                             std::span<const std::array<float, 4>> values) {
    // Reads the arrays as one run of floats, so two elements print as eight numbers on one level.
    // An empty span has no front element to take the address of.
    AddFloatArray(key, std::span(values.empty() ? nullptr : values.front().data(), values.size() * 4));
}

void vNEPassSystemJSONWriter::AddIntArray(std::string_view key, std::span<const int> values) {
    char* const out = _BeginMember(key, values.size() * (s_NumberSize + 2) + 2);
    _EndMember(PutArray(out, values, PutInteger<int>));
}

void vNEPassSystemJSONWriter::AddIntArray(std::string_view key, std::initializer_list<int> values) {
    AddIntArray(key, std::span(values.begin(), values.size()));
}

void vNEPassSystemJSONWriter::AddUIntArray(std::string_view key, std::span<const uint32_t> values) {
    char* const out = _BeginMember(key, values.size() * (s_NumberSize + 2) + 2);
    _EndMember(PutArray(out, values, PutInteger<uint32_t>));
}

void vNEPassSystemJSONWriter::AddStringArray(std::string_view key, std::span<const std::string> values) {
    if (!values.empty()) {
        AddStringArrayOrEmpty(key, values);
    }
}

void vNEPassSystemJSONWriter::AddStringArrayOrEmpty(std::string_view key,
                                                    std::span<const std::string> values) {
    size_t room = 2;
    for (const std::string& value : values) {
        // Each text may need its escapes, two quotes and a separator.
        room += s_EscapedSize * value.size() + 4;
    }
    _EndMember(PutArray(_BeginMember(key, room), values, PutString));
}

std::string vNEPassSystemJSONWriter::MakeDataSourceName(std::string_view given) {
    std::string name(given);
    if (name.empty()) {
        name = "DataSource";
        // The counter belongs to this writer and moves only for unnamed passes: the first is
        // "DataSource0", the next "DataSource1". The names therefore depend on the order of the
        // calls.
        AppendUInt(name, m_DataSourceCounter++);
    }
    return name;
}

// Prints the "DataSource" member and returns the hash under which the caller must then store the
// value. No result means that nothing was printed and the caller has to print the value itself.
std::optional<uint32_t> vNEPassSystemJSONWriter::_DeclareDataSource(const char* set,
                                                                    std::string_view parameter) {
    if (!m_DataSources || !set) {
        return std::nullopt;
    }
    // Escaped so that a reader decodes exactly the name that is hashed.
    const std::string name = vNEPassSystemDataSources::ComposeName(set, parameter);
    std::string escaped;
    ONK::AppendJSONText(escaped, name);
    _AddEscapedString("DataSource", escaped);
    return vNEPassSystemDataSources::Hash(name);
}

void vNEPassSystemJSONWriter::AddIntValue(int value, const char* set, std::string_view parameter) {
    // The pattern of all these value methods: with a hash, the text holds only the name, so a new
    // value changes the store but not the text.
    if (const auto hash = _DeclareDataSource(set, parameter)) {
        m_DataSources->SetInt(*hash, value);
    } else {
        AddInt("Value", value);
    }
}

void vNEPassSystemJSONWriter::AddBoolValue(bool value, const char* set, std::string_view parameter) {
    if (const auto hash = _DeclareDataSource(set, parameter)) {
        m_DataSources->SetBool(*hash, value);
    } else {
        AddBool("Value", value);
    }
}

void vNEPassSystemJSONWriter::AddFloatValue(float value, const char* set, std::string_view parameter) {
    if (const auto hash = _DeclareDataSource(set, parameter)) {
        m_DataSources->SetFloat(*hash, value);
    } else {
        AddFloat("Value", value);
    }
}

void vNEPassSystemJSONWriter::AddFloat2Value(const std::array<float, 2>& value, const char* set,
                                             std::string_view parameter) {
    if (const auto hash = _DeclareDataSource(set, parameter)) {
        m_DataSources->SetFloat2(*hash, value.data());
    } else {
        AddFloatArray("Value", value);
    }
}

void vNEPassSystemJSONWriter::AddFloat3Value(const std::array<float, 3>& value, const char* set,
                                             std::string_view parameter) {
    if (const auto hash = _DeclareDataSource(set, parameter)) {
        m_DataSources->SetFloat3(*hash, value.data());
    } else {
        AddFloatArray("Value", value);
    }
}

void vNEPassSystemJSONWriter::AddFloat4Value(const std::array<float, 4>& value, const char* set,
                                             std::string_view parameter) {
    if (const auto hash = _DeclareDataSource(set, parameter)) {
        m_DataSources->SetFloat4(*hash, value.data());
    } else {
        AddFloatArray("Value", value);
    }
}

void vNEPassSystemJSONWriter::AddColorValue(const KelRurColorf& value, const char* set,
                                            std::string_view parameter) {
    // Stored or printed as red, green, blue and alpha, in that order.
    AddFloat4Value(ToArray(value), set, parameter);
}

void vNEPassSystemJSONWriter::AddTextureValue(const IRurTexturePtr& texture, const char* set,
                                              std::string_view parameter) {
    // Checked before the declaration, so that a null texture leaves no "DataSource" member behind.
    if (!texture.Get()) {
        return;
    }
    const auto hash = _DeclareDataSource(set, parameter);
    if (!hash) {
        // Without a store there is no name to print for a texture object, so the member stays with
        // an empty text.
        AddString("Value", "");
    } else if (vNEEngineTextures* const textures = vNEEngineTextures::GetInstance()) {
        StoreTexture(*m_DataSources, *hash, textures->GetResource(texture));
    }
}

void vNEPassSystemJSONWriter::AddNamedTextureValue(const char* name, const char* set,
                                                   std::string_view parameter) {
    const auto hash = _DeclareDataSource(set, parameter);
    if (!hash) {
        // The name is printed as text here, so it must not be null on this path.
        AddString("Value", name);
    } else if (vNEEngineTextures* const textures = vNEEngineTextures::GetInstance()) {
        StoreTexture(*m_DataSources, *hash, textures->CreateTexture(name));
    }
}

void vNEPassSystemJSONWriter::AppendInt(std::string& text, int value) {
    char buffer[s_NumberSize];
    // PutInteger returns the end of the digits, which closes the range to append; the buffer has
    // no terminating zero.
    text.append(buffer, PutInteger(buffer, value));
}

void vNEPassSystemJSONWriter::AppendUInt(std::string& text, uint32_t value) {
    char buffer[s_NumberSize];
    text.append(buffer, PutInteger(buffer, value));
}

void vNEPassSystemJSONWriter::AppendFloat(std::string& text, float value) {
    char buffer[s_NumberSize];
    text.append(buffer, PutFloat(buffer, value));
}

void vNEPassSystemJSONWriter::AppendPointer(std::string& text, const void* value) {
    char buffer[s_NumberSize];
    text += "0x";
    // Prints lower-case digits without leading zeros, so a null pointer gives "0x0".
    text.append(buffer,
                std::to_chars(buffer, buffer + s_NumberSize, reinterpret_cast<uintptr_t>(value), 16).ptr);
}
