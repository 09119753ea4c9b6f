/*
 * Pins down how KelUnicodeString decodes UTF-8, searches, reads numbers and lowers case. Expected
 * texts are spelled as UTF-8 bytes, so the results don't depend on the encoding of the source.
 */
#include <Spindle/KelUnicodeString.h>
#include <gtest/gtest.h>

namespace {

TEST(KelUnicodeString, ReadsUtf8AndReplacesWhatItCannotHold) {
    struct Case {
        std::string utf8;
        int length;
        std::string back;
    };
    // The UTF-8 form of U+FFFD. A well-formed character beyond 16 bits gives one of them, while
    // malformed input gives one for each bad byte: the two bytes of the cut-off case become two.
    const std::string lost = "\xEF\xBF\xBD";
    const Case cases[] = {
        {"", 0, ""},
        {"a\xC3\xA9\xE2\x82\xAC", 3, "a\xC3\xA9\xE2\x82\xAC"},
        {"\xF0\x9F\x98\x80!", 2, lost + "!"},     // beyond 16 bits
        {"\xE2\x82", 2, lost + lost},             // cut off
        {"\xC0\xAF", 2, lost + lost},             // longer than it should be
        {"\xED\xA0\x80", 3, lost + lost + lost},  // half of a pair
        {"\xFFz", 2, lost + "z"},                 // no lead byte at all
        {std::string("a\0b", 3), 3, std::string("a\0b", 3)},
    };
    for (const Case& c : cases) {
        const KelUnicodeString text(c.utf8);
        EXPECT_EQ(text.GetLengthInChar(), c.length) << c.utf8;
        EXPECT_EQ(text.ToUtf8(), c.back) << c.utf8;
    }
}

TEST(KelUnicodeString, SearchCountsFromOne) {
    const KelUnicodeString text("UvTransform, Uv");
    EXPECT_EQ(text.SearchSubString("Uv"), 1);
    // The second "Uv" begins at offset 13, hence position 14. A search from offset 14 starts at
    // its "v" and finds nothing.
    EXPECT_EQ(text.SearchSubString("Uv", 1), 14);
    EXPECT_EQ(text.SearchSubString("Uv", 0, 0), 14);
    EXPECT_EQ(text.SearchSubString("Uv", 14), 0);
    EXPECT_EQ(text.SearchSubString("Uv", 99), 0);
    EXPECT_EQ(text.SearchSubString(""), 1);
    EXPECT_EQ(KelUnicodeString().SearchSubString(""), 1);
}

TEST(KelUnicodeString, ConvertsTheLeadingNumberOnly) {
    // Serves as a marker: a failed conversion must leave it at 7.0.
    double value = 7.0;
    for (const char* text : {"", "abc", " ", "+", "+-1",
                             "\xE2\x82\xAC"
                             "1"}) {
        EXPECT_FALSE(KelUnicodeString(text).ConvertToNum(value, "%le")) << text;
        EXPECT_EQ(value, 7.0);
    }
    EXPECT_TRUE(KelUnicodeString(" +2.5e1 m").ConvertToNum(value, "%le"));
    EXPECT_EQ(value, 25.0);
    // The comma ends the number in every locale, so only -1 is read.
    EXPECT_TRUE(KelUnicodeString("-1,5").ConvertToNum(value, "%le"));
    EXPECT_EQ(value, -1.0);
}

TEST(KelUnicodeString, LowersBeyondAscii) {
    // The literals are split because a hex escape swallows all hex digits after it; "B1" would
    // otherwise join \x84.
    EXPECT_EQ(KelUnicodeString("\xC3\x84"
                               "B1")
                  .ToLower(),
              "\xC3\xA4"
              "b1");
}

}  // namespace
