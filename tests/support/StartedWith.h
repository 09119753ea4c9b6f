#pragma once
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdlib>
#include <string>
#include <string_view>

// For settings that are read when the library is loaded. True in a process that was started with the setting;
// elsewhere it runs the current test in such a process, takes over its result and gives false.
inline bool StartedWith(const char* variable, const char* value) {
    const char* const current = std::getenv(variable);
    if (current != nullptr && std::string_view(current) == value) {
        return true;
    }
    const testing::TestInfo& test = *testing::UnitTest::GetInstance()->current_test_info();
    const std::string filter = std::string("--gtest_filter=") + test.test_suite_name() + "." + test.name();
    const pid_t child = fork();
    if (child == 0) {
        setenv(variable, value, 1);
        execl("/proc/self/exe", "test", filter.c_str(), nullptr);
        _exit(127);
    }
    int status = -1;
    waitpid(child, &status, 0);
    EXPECT_EQ(status, 0) << "with " << variable << "=" << value;
    return false;
}
