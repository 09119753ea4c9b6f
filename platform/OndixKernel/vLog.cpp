#include <Bedrock/KelReports.h>
#include <OndixKernel/vLog.h>

#include <cstdarg>
#include <cstdio>
#include <string>

namespace ONK {

namespace {

std::string _Format(const char* format, va_list arguments) {
    va_list measured;
    va_copy(measured, arguments);
    const int length = std::vsnprintf(nullptr, 0, format, measured);
    va_end(measured);
    if (length < 0) {
        return format;
    }
    std::string text(static_cast<size_t>(length), '\0');
    std::vsnprintf(text.data(), text.size() + 1, format, arguments);
    return text;
}

KelReport _MakeReport(const char* channel, int level, const char* format, va_list arguments) {
    KelReport report;
    report.channel = channel;
    report.level = level;
    report.text = _Format(format, arguments);
    return report;
}

void _Log(const char* channel, int level, const char* format, va_list arguments) {
    KelReports::Add(_MakeReport(channel, level, format, arguments));
}

}  // namespace

void LogDefault(int level, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    _Log("LogDefault", level, format, arguments);
    va_end(arguments);
}

void LogAbendTrace(int level, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    _Log("LogAbendTrace", level, format, arguments);
    va_end(arguments);
}

void LogZefx(int level, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    _Log("LogZefx", level, format, arguments);
    va_end(arguments);
}

void LogOnce(int level, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    KelReports::AddOnce(_MakeReport("LogDefault", level, format, arguments));
    va_end(arguments);
}

}  // namespace ONK
