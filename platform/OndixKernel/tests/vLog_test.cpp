/*
 * Sends two formatted messages through the log functions and compares the number, channels, levels
 * and text of what KelReports recorded.
 */
#include <Bedrock/KelReports.h>
#include <OndixKernel/vLog.h>
#include <gtest/gtest.h>

#include <string>

namespace {

TEST(vLog, WritesWholeTextsToTheReports) {
    // Long and full of percent signs, so a cut or a second formatting would show.
    const std::string path(100000, '%');
    KelReports::SetEcho(false);
    ONK::LogDefault(4, "Can't read %s (%d)\n", path.c_str(), 3);
    ONK::LogZefx(5, "plain");

    const std::vector<KelReport> reports = KelReports::GetAll();
    ASSERT_EQ(reports.size(), 2u);
    EXPECT_EQ(reports[0].channel, "LogDefault");
    EXPECT_EQ(reports[0].level, 4);
    EXPECT_EQ(reports[0].text, "Can't read " + path + " (3)\n");
    EXPECT_EQ(reports[1].channel, "LogZefx");
}

}  // namespace
