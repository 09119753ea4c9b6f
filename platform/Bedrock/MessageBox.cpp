/*
 * Records a message box as a report instead of showing it, with null texts as empty, and returns
 * 1.
 */
#include <Bedrock/KelReports.h>
#include <Windows/Windows.h>

int MessageBoxA(HWND /*owner*/, const char* text, const char* title, unsigned /*type*/) {
    KelReports::Add({.kind = KelReport::Kind::MessageBox,
                     .channel = "MessageBoxA",
                     .text = text != nullptr ? text : "",
                     .message = title != nullptr ? title : ""});
    return 1;
}
