/*
 * Checks reports, traces, fatal errors, the environment and the process's end. What they share is
 * process-wide and the tests leave it changed: the echo is switched off, handlers stay set,
 * reports pile up. A test that expects a first state, such as a single report or an exit code of
 * 0, therefore relies on what ran before it in the same process.
 */
#include <Bedrock/KelFatalError.h>
#include <Bedrock/KelReports.h>
#include <Bedrock/KelSystem.h>
#include <Bedrock/KelTrace.h>
#include <Bedrock/exit_callback.h>
#include <Spindle/KelUnicodeString.h>
#include <gtest/gtest.h>

#include <cstdio>
#include <cstdlib>
#include <stdexcept>
#include <thread>

namespace {

// Runs before main, as the library's load-time objects do.
const bool s_ReportedEarly = [] {
    KelReports::Add({.channel = "early"});
    return true;
}();

TEST(KelReports, WorksBeforeMainAndKeepsTheLastOnes) {
    ASSERT_TRUE(s_ReportedEarly);
    ASSERT_EQ(KelReports::GetAll().size(), 1u);
    // The loop below counts its levels up from 0, and level 4 would be printed as a warning.
    KelReports::SetEcho(false);
    std::thread other([] {
        for (int i = 0; i < 6000; ++i)
            KelReports::Add({.channel = "other"});
    });
    for (int i = 0; i < 6000; ++i)
        KelReports::Add({.channel = "main", .level = i});
    other.join();
    KelReports::Add({.channel = "last"});
    const auto reports = KelReports::GetAll();
    // 1 early, 2 x 6000 and 1 last make 12,002, of which the newest 10,000 stay.
    ASSERT_EQ(reports.size(), 10'000u);
    EXPECT_EQ(reports.back().channel, "last");
}

TEST(KelReports, PrintsWhatNeedsAttention) {
    testing::internal::CaptureStderr();
    KelReports::Add({.channel = "LogDefault", .level = 5, .text = "started"});
    KelReports::Add({.kind = KelReport::Kind::Call, .channel = "a call"});
    KelReports::Add({.channel = "LogDefault", .level = 4, .text = "missing"});
    KelReports::Add({.channel = "LogZefx", .level = 5, .text = "refused"});
    EXPECT_EQ(testing::internal::GetCapturedStderr(), "LogDefault: missing\nLogZefx: refused\n");
}

TEST(KelTrace, SpeaksOnlyWhenActive) {
    KelTrace trace("Channel", "what it is for", 0, "STDERR", 1024);
    KelReports::Clear();
    trace.Print("%s", "unheard");
    trace.SetActive(true);
    // Longer than the 1024 given above, which the trace ignores.
    trace.Print("%s at %d\n", std::string(3000, 'x').c_str(), 7);
    const auto reports = KelReports::GetAll();
    ASSERT_EQ(reports.size(), 1u);
    EXPECT_EQ(reports[0].channel, "Channel");
    EXPECT_EQ(reports[0].text, std::string(3000, 'x') + " at 7\n");
}

TEST(KelFatalError, HandlerMayKeepTheProgramAlive) {
    KelSetFatalErrorHandler([](const char* text) { throw std::runtime_error(text); });
    EXPECT_THROW(KelFatalError("AssertionFailed: a"), std::runtime_error);
    EXPECT_EQ(KelReports::GetAll().back().kind, KelReport::Kind::Fatal);
    KelSetFatalErrorHandler([](const char*) {});
    // A handler that returns doesn't prevent the abort. The text expected on stderr comes from the
    // printed report.
    EXPECT_EXIT(KelFatalError("AssertionFailed: b"), testing::KilledBySignal(SIGABRT), "AssertionFailed: b");
}

TEST(KelSystem, EnvironmentIsTheProcessOwn) {
    KelUnicodeString value("before");
    EXPECT_EQ(KelGetEnv("KEL_TEST"), nullptr);
    EXPECT_FALSE(KelGetEnvValue("KEL_TEST", value));
    EXPECT_EQ(value, "before");
    {
        const std::string assignment = "KEL_TEST=a=b";
        KelPutEnv(assignment.c_str());
    }
    EXPECT_STREQ(std::getenv("KEL_TEST"), "a=b");
    KelPutEnv("KEL_TEST=");
    // Without "=" or without a name the text is ignored, so the variable keeps its empty value.
    KelPutEnv("KEL_TEST");
    KelPutEnv("=x");
    EXPECT_TRUE(KelGetEnvValue("KEL_TEST", value));
    EXPECT_TRUE(value.IsEmpty());
}

// What the engine's start does: the list before its handler, and the object gone before the process ends.
void InstallExitCallback() {
    static std::vector<int> s_Ids;
    const orv::internal::exit_callback callback(
        [](int code) {
            std::fprintf(stderr, "called: %d\n", code);
            return code;
        },
        2);
    EXPECT_FALSE(callback.is_installed());
    // Exit work runs in reverse order, so this handler runs before `s_Ids` is destroyed.
    std::atexit([] { orv::internal::exit_callback::call(s_Ids); });
    // Ids that were never given out are passed over.
    s_Ids = {callback.id(), 12345, -1};
}

TEST(KelSystem, ExitCallbacksGetTheCode) {
    const auto exitBy = [](auto exit) {
        InstallExitCallback();
        exit();
    };
    EXPECT_EXIT(exitBy([] { KelExit(3); }), testing::ExitedWithCode(3), "called: 3");
    // std::exit goes past KelExit, so the code read is the initial 0.
    EXPECT_EXIT(exitBy([] { std::exit(0); }), testing::ExitedWithCode(0), "called: 0");
}

TEST(KelSystem, ExitHandlerMayKeepTheProcess) {
    KelSetExitHandler([](int code) { throw code; });
    EXPECT_THROW(KelExit(5), int);
    // The handler threw before KelExit stored the 5.
    EXPECT_EQ(KelGetExitCode(), 0);
}

}  // namespace
