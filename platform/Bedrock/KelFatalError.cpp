/*
 * Records the failure before the handler runs, so a handler that throws leaves a report behind. A
 * handler that returns, or none, ends in the abort.
 */
#include <Bedrock/KelFatalError.h>
#include <Bedrock/KelReports.h>

#include <atomic>
#include <cstdlib>

namespace {
constinit std::atomic<void (*)(const char*)> s_Handler{nullptr};
}

void KelFatalError(const char* text, std::source_location place) {
    KelReports::Add(
        {.kind = KelReport::Kind::Fatal, .channel = "KelFatalError", .text = text, .place = place});
    if (const auto handler = s_Handler.load())
        handler(text);
    std::abort();
}

void KelSetFatalErrorHandler(void (*handler)(const char* text)) {
    s_Handler = handler;
}
