#pragma once

namespace ONK {

// The engine's logs: printf-style, written to KelReports with the function's name as channel. Usable at any
// time, during static initialisation and at exit too. A name or path is always an argument, never the format.
// Levels: 3 start-up facts, 4 warnings and refusals, 5 information.
[[gnu::format(printf, 2, 3)]] void LogDefault(int level, const char* format, ...);
[[gnu::format(printf, 2, 3)]] void LogAbendTrace(int level, const char* format, ...);
[[gnu::format(printf, 2, 3)]] void LogZefx(int level, const char* format, ...);

// LogDefault for what can't be drawn, which every frame would say again: the same text comes once in a
// process.
[[gnu::format(printf, 2, 3)]] void LogOnce(int level, const char* format, ...);

}  // namespace ONK
