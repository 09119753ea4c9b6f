/*
 * Formats in two passes, one to measure and one to write, so no fixed line length cuts the text.
 */
#include <Bedrock/KelReports.h>
#include <Bedrock/KelTrace.h>

#include <cstdarg>
#include <cstdio>
#include <utility>

void KelTrace::Print(const char* format, ...) const {
    if (!IsActive())
        return;
    std::va_list arguments;
    va_start(arguments, format);
    // The measuring pass uses up `arguments`, so the writing pass needs a copy.
    std::va_list again;
    va_copy(again, arguments);
    const int length = std::vsnprintf(nullptr, 0, format, arguments);
    std::string text(static_cast<size_t>(length > 0 ? length : 0), '\0');
    std::vsnprintf(text.data(), text.size() + 1, format, again);
    va_end(again);
    va_end(arguments);
    KelReports::Add({.kind = KelReport::Kind::Trace, .channel = m_Name, .text = std::move(text)});
}
