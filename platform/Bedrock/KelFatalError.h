#pragma once
#include <source_location>

// Stops the program after a failure that nothing can mend. The text is "AssertionFailed:" and the failed
// expression.
[[noreturn]] void KelFatalError(const char* text,
                                std::source_location place = std::source_location::current());

// Called before the program stops; the handler may throw to keep it alive. An exception can't leave a
// destructor.
void KelSetFatalErrorHandler(void (*handler)(const char* text));
