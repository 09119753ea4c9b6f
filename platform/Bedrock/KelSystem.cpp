/*
 * Holds the process-wide environment lock, exit code, exit handler and development stage. KelExit
 * runs the handler, stores the code and then starts the ordinary exit, in which registered exit
 * functions can read the code through KelGetExitCode.
 */
#include <Bedrock/KelSystem.h>
#include <Spindle/KelUnicodeString.h>

#include <atomic>
#include <cstdlib>
#include <cstring>
#include <mutex>
#include <string>

namespace {

// The C library lets a reader run into a writer that moves the environment. Values, once set, stay in place.
constinit std::mutex s_Environment;

constinit std::atomic<int> s_ExitCode{0};
constinit std::atomic<void (*)(int)> s_ExitHandler{nullptr};
constinit std::atomic<int> s_DevelopmentStage{0};

}  // namespace

const char* KelGetEnv(const char* name) {
    const std::lock_guard lock(s_Environment);
    return std::getenv(name);
}

bool KelGetEnvValue(const char* name, KelUnicodeString& out) {
    const char* const value = KelGetEnv(name);
    if (value != nullptr)
        out = value;
    return value != nullptr;
}

void KelPutEnv(const char* assignment) {
    // The first "=" divides, so "A=b=c" sets A to "b=c"; an empty value is stored too.
    const char* const equals = std::strchr(assignment, '=');
    if (equals == nullptr || equals == assignment)
        return;
    const std::lock_guard lock(s_Environment);
    setenv(std::string(assignment, equals).c_str(), equals + 1, 1);
}

void KelExit(int code) {
    // A handler that throws leaves before the code is stored, so KelGetExitCode keeps its old
    // value.
    if (const auto handler = s_ExitHandler.load())
        handler(code);
    s_ExitCode = code;
    std::exit(code);
}

int KelGetExitCode() {
    return s_ExitCode;
}

void KelSetExitHandler(void (*handler)(int code)) {
    s_ExitHandler = handler;
}

int KelDevelopmentStage(int /*component*/) {
    return s_DevelopmentStage;
}

void KelSetDevelopmentStage(int stage) {
    s_DevelopmentStage = stage;
}
