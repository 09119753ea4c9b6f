#pragma once

class KelUnicodeString;

// The process's own environment. Null when the variable is unset; an empty value counts as set.
const char* KelGetEnv(const char* name);
// Whether the variable is set; `out` is left alone when it isn't.
bool KelGetEnvValue(const char* name, KelUnicodeString& out);
// "NAME=value"; the text is copied. A text without a name or "=" is ignored.
void KelPutEnv(const char* assignment);

// Ends the process in order, exit handlers included.
[[noreturn]] void KelExit(int code);
// The code that KelExit ends the process with; 0 before, and in a process that ends by itself.
int KelGetExitCode();
// Called by KelExit before anything else, so that tests can see the exit; the handler may throw to stay
// alive.
void KelSetExitHandler(void (*handler)(int code));

// Development stage of a component: above 0, it may trace more. 0 unless it was set.
int KelDevelopmentStage(int component);
void KelSetDevelopmentStage(int stage);
