/*
 * Checks that the three reporters record their channel, their texts and the place of the call.
 */
#include <Bedrock/KelReports.h>
#include <Trowel/KelChecks.h>
#include <gtest/gtest.h>

#include <string_view>

namespace {

// The first text holds printf directives on purpose: it must come back unchanged, not be
// formatted.
TEST(KelChecks, ReportTheirCallerAndTheTextsAsTheyAre) {
    KelReports::Clear();
    Check_TRUE_Failed__("a %s %n", "why");
    Check_Pointer_Failed__("pointer");
    CheckFailure__("what");
    // The three calls must stay directly above this, one a line, because report i is expected at
    // line - 3 + i.
    const auto line = std::source_location::current().line();

    const char* const expected[][3] = {{"Check_TRUE_Failed__", "a %s %n", "why"},
                                       {"Check_Pointer_Failed__", "pointer", ""},
                                       {"CheckFailure__", "", "what"}};
    const auto reports = KelReports::GetAll();
    ASSERT_EQ(reports.size(), 3u);
    for (unsigned i = 0; i < 3; ++i) {
        EXPECT_EQ(reports[i].channel, expected[i][0]);
        EXPECT_EQ(reports[i].text, expected[i][1]);
        EXPECT_EQ(reports[i].message, expected[i][2]);
        EXPECT_EQ(reports[i].place.line(), line - 3 + i);
        EXPECT_TRUE(std::string_view(reports[i].place.file_name()).ends_with("KelChecks_test.cpp"));
    }
}

}  // namespace
