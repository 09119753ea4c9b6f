#pragma once
#include <source_location>

// Whether this is the thread that loaded the library.
bool vNEIsMainThread();

// Stops the program on any thread but the one that loaded the library.
void vNECheckMainThread(std::source_location place = std::source_location::current());

// For the end of a support or a view, which the host may bring about on any thread by mistake: says so once.
void vNEReportEndElsewhere();
