#pragma once
#include <source_location>
#include <string>
#include <vector>

// One thing that the layer has to say.
struct KelReport {
    enum class Kind { Log, Check, Fatal, Trace, MessageBox, Call };

    Kind kind = Kind::Log;
    std::string channel = {};  // the function or trace that speaks
    int level = 0;
    std::string text = {};     // what is logged, traced or shown; of a check, the failed expression
    std::string message = {};  // a check's explanation, a message box's title
    std::source_location place = std::source_location::current();
};

// The one place where the layer says something, so that a person can read it and a test can look it up. Safe
// from any thread, before main and during exit.
class KelReports {
public:
    static void Add(KelReport report);
    // For what every frame would say again: the same text comes once in a process.
    static void AddOnce(KelReport report);
    // The last 10,000, oldest first.
    static std::vector<KelReport> GetAll();
    static void Clear();
    // Whether warnings and failures are also printed to stderr; they are at first.
    static void SetEcho(bool echo);
};
