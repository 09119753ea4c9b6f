#pragma once
#include <source_location>

// Reporters of failed checks. They write to KelReports under their own name and return: the caller goes on as
// it can. They never throw, and never read a text as a format.

void Check_TRUE_Failed__(const char* expression, const char* message = nullptr,
                         std::source_location place = std::source_location::current()) noexcept;
void Check_Pointer_Failed__(const char* pointerName, const char* message = nullptr,
                            std::source_location place = std::source_location::current()) noexcept;
void CheckFailure__(const char* message,
                    std::source_location place = std::source_location::current()) noexcept;
