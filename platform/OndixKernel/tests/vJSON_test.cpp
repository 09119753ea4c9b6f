/*
 * Tests the JSON parser and the objects and arrays that write JSON. A parser holds the entries of
 * its last text by number: 0 is the root, and GetChild and Find lead on from there. A failed Read
 * must leave its target alone, so targets are preset with a value such as 7 that would reveal a
 * write. A refused text or file must also drop what was read before.
 */
#include <OndixKernel/vJSON.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <array>
#include <bit>
#include <cfloat>
#include <filesystem>
#include <fstream>
#include <limits>
#include <random>

using ONK::vJSONArray;
using ONK::vJSONObject;
using ONK::vJSONParser;

namespace {

// Two levels give "[[]]".
std::string Nested(size_t levels) {
    return std::string(levels, '[') + std::string(levels, ']');
}

// Neither result is checked: when the text is refused or has another type, the caller gets its
// fallback back and sees the failure in the comparison.
template <typename T>
T ReadAs(std::string_view text, T otherwise) {
    vJSONParser parser;
    parser.ReadBuffer(text);
    parser.Read(0, otherwise);
    return otherwise;
}

}  // namespace

TEST(vJSONParser, KeepsOrderNestingAndRepeatedKeys) {
    vJSONParser parser(0);
    ASSERT_TRUE(parser.ReadBuffer(R"( {"a": {"x": [1, [2, 3], null]}, "F": true, "F": "last", "": {}} )"));
    ASSERT_EQ(parser.GetType(0), vJSONParser::eObject);
    ASSERT_EQ(parser.GetCount(0), 4u);
    const uint32_t x = parser.Find(parser.GetChild(0, 0), "x");
    ASSERT_EQ(parser.GetCount(x), 3u);
    EXPECT_EQ(parser.GetCount(parser.GetChild(x, 1)), 2u);
    EXPECT_EQ(parser.GetType(parser.GetChild(x, 2)), vJSONParser::eNull);
    EXPECT_EQ(parser.GetKey(parser.GetChild(0, 2)), "F");
    // Find gives the first of the repeated keys, the boolean. The second remains reachable by its
    // index 2.
    EXPECT_EQ(parser.GetType(parser.Find(0, "F")), vJSONParser::eBoolean);
    EXPECT_EQ(parser.GetType(parser.GetChild(0, 2)), vJSONParser::eString);
    EXPECT_EQ(parser.GetCount(parser.Find(0, "")), 0u);
}

TEST(vJSONParser, MissingEntriesAnswerNothing) {
    vJSONParser parser;
    ASSERT_TRUE(parser.ReadBuffer("[1]"));
    // Four ways to miss: a key looked up in an array, an index past the end, a child of entry 1,
    // and a number past the two entries.
    for (const uint32_t entry : {parser.Find(0, "1"), parser.GetChild(0, 1), parser.GetChild(1, 0), 2u}) {
        int value = 7;
        EXPECT_EQ(parser.GetType(entry), vJSONParser::eNone);
        EXPECT_EQ(parser.GetCount(entry), 0u);
        // Even a missing key must have a terminated string behind data().
        EXPECT_STREQ(parser.GetKey(entry).data(), "");
        EXPECT_FALSE(parser.Read(entry, value));
        EXPECT_EQ(value, 7);
    }
}

TEST(vJSONParser, ReadsOnlyTheRightType) {
    vJSONParser parser;
    ASSERT_TRUE(parser.ReadBuffer(R"([[1, 2.5], [1, "2"], 2.5, 2147483648, -2147483648, 3.0, 1e300, "t"])"));
    const auto child = [&](uint32_t index) { return parser.GetChild(0, index); };
    std::array<float, 2> pair{7, 7};
    // The number of elements must match exactly: an array of two isn't read as one.
    EXPECT_FALSE(parser.Read(child(0), pair.data(), 1));
    EXPECT_FALSE(parser.Read(child(1), pair.data(), 2));
    // In the second array the 1 fits and the "2" doesn't. Writing while checking would have left 1
    // in the first place.
    EXPECT_EQ(pair, (std::array<float, 2>{7, 7}));
    EXPECT_TRUE(parser.Read(child(0), pair.data(), 2));
    EXPECT_EQ(pair, (std::array<float, 2>{1, 2.5f}));

    int whole = 7;
    // 2.5 has a fraction and 2147483648 is one more than an int can hold, while -2147483648 just
    // fits. 3.0 counts as whole despite its point.
    EXPECT_FALSE(parser.Read(child(2), whole));
    EXPECT_FALSE(parser.Read(child(3), whole));
    EXPECT_EQ(whole, 7);
    EXPECT_TRUE(parser.Read(child(4), whole));
    EXPECT_EQ(whole, INT32_MIN);
    EXPECT_TRUE(parser.Read(child(5), whole));
    EXPECT_EQ(whole, 3);

    float single = 7;
    // 1e300 is a valid double but beyond the range of a float, so it's refused and not turned into
    // infinity.
    EXPECT_FALSE(parser.Read(child(6), single));
    bool flag = true;
    EXPECT_FALSE(parser.Read(child(7), flag));
    std::string text = "kept";
    EXPECT_FALSE(parser.Read(child(2), text));
    EXPECT_EQ(text, "kept");
}

TEST(vJSONParser, DecodesStrings) {
    const std::pair<std::string_view, std::string_view> cases[] = {
        {R"("\"\\\/\b\f\n\r\t")", "\"\\/\b\f\n\r\t"},
        {R"("A\u0041\u00e9\u20AC\ud83d\ude00")", "AA\xC3\xA9\xE2\x82\xAC\xF0\x9F\x98\x80"},
        {R"("a\u0000b")", std::string_view("a\0b", 3)},
        // What is no escape stays as it is: paths of older files were never escaped.
        {R"("C:\Users\users\x")", R"(C:\Users\users\x)"},
        {R"("\ud83d \ude00 \ud83d\u0041")", R"(\ud83d \ude00 \ud83dA)"},
    };
    for (const auto& [json, text] : cases) {
        EXPECT_EQ(ReadAs<std::string>(json, "refused"), text) << json;
    }
}

TEST(vJSONParser, RoundsNumbersAsTheStandardLibraryDoes) {
    // Includes hard cases for rounding and overflow: 9007199254740993 is 2^53 + 1, halfway between
    // two doubles, and 18446744073709551617 is 2^64 + 1, which would wrap to 1 in a 64-bit
    // integer.
    for (const char* text :
         {"0", "-0", "0.1", "-12.5e-3", "1E+2", "123456789012345678901234567890", "9007199254740993",
          "0.000000000000000000000000000001", "1.7976931348623157e308", "4.9e-324", "1e23", "8.5e-23",
          "0e99999", "18446744073709551617", "3.40282e+38", "1.00000000000000000000000000000000001"}) {
        // Compares bits, because == would take -0 for 0.
        EXPECT_EQ(std::bit_cast<uint64_t>(ReadAs(text, 7.0)),
                  std::bit_cast<uint64_t>(std::strtod(text, nullptr)))
            << text;
    }
    // Too small a number becomes 0, whereas one too large, like 1e999 below, makes the text
    // malformed.
    EXPECT_EQ(ReadAs("1e-400", 7.0), 0.0);
    EXPECT_EQ(ReadAs("0." + std::string(400, '0') + "1", 7.0), 0.0);
}

TEST(vJSONParser, RefusesMalformedTexts) {
    using namespace std::string_view_literals;
    vJSONParser parser;
    // The sv suffix keeps zero bytes inside the texts: "1\0"sv has length 2, while a plain C
    // string would end after the 1 and be valid.
    for (const std::string_view text : {""sv,         " "sv,         "{"sv,          "}"sv,
                                        "[1,]"sv,     "[,1]"sv,      "[1 2]"sv,      "[1}"sv,
                                        "{\"a\"}"sv,  "{\"a\":}"sv,  "{\"a\":1,}"sv, "{a:1}"sv,
                                        "{1:1}"sv,    "{\"a\" 1}"sv, "1 2"sv,        "[1]]"sv,
                                        "tru"sv,      "nul"sv,       "True"sv,       "nan"sv,
                                        "-inf"sv,     "+1"sv,        "01"sv,         "-01"sv,
                                        ".5"sv,       "1."sv,        "1.e2"sv,       "1e"sv,
                                        "1e+"sv,      "-"sv,         "1e999"sv,      "-1e999"sv,
                                        "0x10"sv,     "\""sv,        "\"a"sv,        "\"a\\"sv,
                                        "\"a\\\""sv,  "\"\\u"sv,     "\"\\u12"sv,    "\"\\ud83d\\u"sv,
                                        "\"a\nb\""sv, "\"a\0b\""sv,  "1\0"sv,        "\0"sv,
                                        "[1\0]"sv,    "'a'"sv,       "/**/1"sv,      "\xEF\xBB\xBF"sv,
                                        "\xEF\xBB"sv}) {
        // Loads a good text first, so that eNone below proves that the refusal cleared it.
        ASSERT_TRUE(parser.ReadBuffer("[1]"));
        EXPECT_FALSE(parser.ReadBuffer(text)) << text;
        EXPECT_EQ(parser.GetType(0), vJSONParser::eNone) << text;
    }
    // The limit is 256 levels. It also bounds the stack that a recursive parser would need for the
    // million brackets below.
    EXPECT_TRUE(parser.ReadBuffer(Nested(256)));
    EXPECT_FALSE(parser.ReadBuffer(Nested(257)));
    EXPECT_FALSE(parser.ReadBuffer(std::string(1000000, '[')));
}

TEST(vJSONParser, SurvivesDamagedTexts) {
    const std::string good =
        R"({"Default": [{"Action": "Clear\u00e9\"", "Color": [0.5, -1e-3, 12], "Deep": {"a": [[], {}, null, true]}}]})";
    // The fixed seed gives the same texts in each run, so a failure can be repeated.
    std::mt19937 random(1);
    vJSONParser parser;
    for (int i = 0; i < 20000; ++i) {
        std::string text = good;
        for (int damage = 0; damage < 3; ++damage) {
            // Replacements come from the good text itself, which keeps the damage close to JSON
            // syntax and gets deeper into the parser than random bytes would.
            text[random() % text.size()] = good[random() % good.size()];
        }
        text.resize(text.size() - random() % 20);
        // Some damaged texts are still valid. Either answer is fine, but an accepted text must
        // have a root.
        if (parser.ReadBuffer(text)) {
            EXPECT_NE(parser.GetType(0), vJSONParser::eNone);
        }
    }
}

TEST(vJSONParser, ReadsFiles) {
    // The process number keeps test processes that run at the same time from sharing a file.
    const std::filesystem::path path = testing::TempDir() + std::to_string(getpid()) + ".json";
    vJSONParser parser;
    // The temporary stream closes at the end of this statement, so the file is complete before
    // it's read. The byte order mark in front must be skipped, though a text of nothing else is
    // refused.
    std::ofstream(path) << "\xEF\xBB\xBF{\"a\": 1}";
    EXPECT_TRUE(parser.ReadFile(path.c_str()));
    EXPECT_EQ(parser.GetCount(0), 1u);
    // Grows the file with zero bytes to 2^31 + 1, more than a signed 32-bit size can hold.
    std::filesystem::resize_file(path, (uintmax_t(1) << 31) + 1);
    EXPECT_FALSE(parser.ReadFile(path.c_str()));
    std::filesystem::remove(path);
    EXPECT_FALSE(parser.ReadFile(path.c_str()));
    // A directory can be opened on some systems, yet must not count as a readable file.
    EXPECT_FALSE(parser.ReadFile(path.parent_path().c_str()));
    EXPECT_EQ(parser.GetType(0), vJSONParser::eNone);
}

TEST(vJSONObject, ReadsBackWhatWasWritten) {
    // The largest float, the smallest one above 0 and values without a short decimal form show
    // whether enough digits are written to get the same float back.
    const std::array<float, 6> numbers{0.1f, -1.0f / 3.0f, FLT_MAX, FLT_TRUE_MIN, 16777216.0f, 7.038531e-26f};
    vJSONArray array;
    for (const float number : numbers) {
        array.Push(number);
    }
    vJSONObject inner, root;
    inner.Push("Text", "a\"\\\n\x01/\xC3\xA9");
    inner.Push("Flag", true);
    root.Push("Ke\"y", inner);
    root.Push("Numbers", array);
    root.Push("Half", 0.1);
    // JSON has no notation for NaN and infinity; both must be written as something that reads back
    // as 0.
    root.Push("Nan", std::numeric_limits<float>::quiet_NaN());
    root.Push("Infinite", -std::numeric_limits<double>::infinity());
    root.Push("Empty", vJSONObject());
    // Serialize must replace this word. If it appended instead, ReadBuffer would refuse the text.
    std::string text = "replaced";
    root.Serialize(text);

    vJSONParser parser;
    ASSERT_TRUE(parser.ReadBuffer(text)) << text;
    std::string read;
    EXPECT_TRUE(parser.Read(parser.Find(parser.Find(0, "Ke\"y"), "Text"), read));
    EXPECT_EQ(read, "a\"\\\n\x01/\xC3\xA9");
    std::array<float, 6> readNumbers{};
    EXPECT_TRUE(parser.Read(parser.Find(0, "Numbers"), readNumbers.data(), 6));
    EXPECT_EQ(readNumbers, numbers);
    double half = 0, none = 7;
    EXPECT_TRUE(parser.Read(parser.Find(0, "Half"), half));
    EXPECT_EQ(half, 0.1);
    for (const char* key : {"Nan", "Infinite"}) {
        EXPECT_TRUE(parser.Read(parser.Find(0, key), none));
        EXPECT_EQ(none, 0.0);
    }
    // Index 5 is the sixth Push, so members keep the order in which they were added.
    EXPECT_EQ(parser.GetKey(parser.GetChild(0, 5)), "Empty");
}
