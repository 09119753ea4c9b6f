// Main function of the test programs. The engine starts once per process, so each case needs a process of its
// own: when several cases match the filter, the program starts itself once for each. A single one runs right
// here, for the debugger's sake.
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdio>
#include <filesystem>
#include <string>
#include <vector>

namespace {

std::vector<std::string> GetMatchingCases() {
    std::vector<std::string> cases;
    const std::string filter = GTEST_FLAG_GET(filter);
    const std::string command = "\"" + std::filesystem::read_symlink("/proc/self/exe").string() +
                                "\" --gtest_list_tests '--gtest_filter=" + filter + "'";
    FILE* const list = popen(command.c_str(), "r");
    if (list == nullptr) {
        return cases;
    }
    // Suites begin their line and end with a dot; the cases below are indented, some with a comment behind.
    std::string suite;
    char line[4096];
    while (std::fgets(line, sizeof(line), list) != nullptr) {
        const std::string text(line);
        const std::string name = text.substr(0, text.find_first_of("#\n"));
        const size_t first = name.find_first_not_of(' ');
        const size_t last = name.find_last_not_of(' ');
        if (first == 0 && name[last] == '.') {
            suite = name.substr(0, last + 1);
        } else if (first != 0 && first != std::string::npos) {
            cases.push_back(suite + name.substr(first, last + 1 - first));
        }
    }
    pclose(list);
    return cases;
}

bool RunAlone(char** arguments, const std::string& name) {
    const pid_t child = fork();
    if (child == 0) {
        std::vector<char*> own;
        for (; *arguments != nullptr; ++arguments) {
            own.push_back(*arguments);
        }
        std::string filter = "--gtest_filter=" + name;
        std::string brief = "--gtest_brief=1";
        own.insert(own.end(), {filter.data(), brief.data(), nullptr});
        execv("/proc/self/exe", own.data());
        _exit(127);
    }
    int status = 0;
    return child > 0 && waitpid(child, &status, 0) == child && WIFEXITED(status) && WEXITSTATUS(status) == 0;
}

}  // namespace

int main(int argumentCount, char** arguments) {
    std::vector<char*> given(arguments, arguments + argumentCount);
    given.push_back(nullptr);
    testing::InitGoogleTest(&argumentCount, arguments);
    const bool isOneCase = GTEST_FLAG_GET(filter).find_first_of("*?:-") == std::string::npos;
    if (isOneCase || GTEST_FLAG_GET(list_tests)) {
        return RUN_ALL_TESTS();
    }
    const std::vector<std::string> cases = GetMatchingCases();
    std::vector<std::string> failed;
    for (const std::string& name : cases) {
        if (!RunAlone(given.data(), name)) {
            failed.push_back(name);
        }
    }
    std::printf("%zu passed, %zu failed\n", cases.size() - failed.size(), failed.size());
    for (const std::string& name : failed) {
        std::printf("  %s\n", name.c_str());
    }
    return failed.empty() && !cases.empty() ? 0 : 1;
}
