/*
 * Turns failed checks into entries of KelReports. Each public function passes its own name as the
 * channel to Report, together with the caller's place.
 */
#include <Bedrock/KelReports.h>
#include <Trowel/KelChecks.h>

#include <new>

namespace {

// Only std::bad_alloc is caught; anything else thrown here would end the process, because the
// function is noexcept.
void Report(const char* channel, const char* text, const char* message, std::source_location place) noexcept {
    try {
        KelReports::Add({.kind = KelReport::Kind::Check,
                         .channel = channel,
                         .text = text != nullptr ? text : "",
                         .message = message != nullptr ? message : "",
                         .place = place});
    } catch (const std::bad_alloc&) {
        // Without memory the report is lost; the caller still goes on.
    }
}

}  // namespace

void Check_TRUE_Failed__(const char* expression, const char* message, std::source_location place) noexcept {
    Report("Check_TRUE_Failed__", expression, message, place);
}

void Check_Pointer_Failed__(const char* pointerName, const char* message,
                            std::source_location place) noexcept {
    Report("Check_Pointer_Failed__", pointerName, message, place);
}

// There is no expression to show, so the null passed on ends up as an empty text.
void CheckFailure__(const char* message, std::source_location place) noexcept {
    Report("CheckFailure__", nullptr, message, place);
}
