/*
 * Keeps a bounded, process-wide list of reports behind one mutex and prints those that call for
 * attention to stderr. Add prints and stores under the same lock, so the list has the order of the
 * printed lines. AddOnce remembers texts in a set and passes new ones on to Add; once that set is
 * full, new texts are dropped instead.
 */
#include <Bedrock/KelReports.h>

#include <cstdio>
#include <deque>
#include <mutex>
#include <string>
#include <unordered_set>
#include <utility>

namespace {

constexpr size_t kCapacity = 10'000;

struct State {
    std::mutex mutex;
    std::deque<KelReport> reports;
    std::unordered_set<std::string> said;  // by AddOnce
    bool echo = true;
};

// Never destroyed: exit handlers report too.
State& GetState() {
    static auto& s_State = *new State;
    return s_State;
}

// What a start says of itself, and the calls that are only recorded, is nothing to act on.
bool IsWarning(const KelReport& report) {
    constexpr int warning = 4;
    if (report.kind == KelReport::Kind::Log)
        return report.level == warning || report.channel == "LogZefx";  // refused materials
    return report.kind != KelReport::Kind::Call;
}

void Print(const KelReport& report) {
    std::string line = report.channel + ": " + report.text;
    if (!report.message.empty())
        line += (report.text.empty() ? "" : ": ") + report.message;
    // The ": " put in above means that there is a last character to look at, even when all texts
    // are empty.
    if (line.back() == '\n')
        line.pop_back();
    if (report.kind == KelReport::Kind::Check || report.kind == KelReport::Kind::Fatal)
        line +=
            std::string(" (") + report.place.file_name() + ":" + std::to_string(report.place.line()) + ")";
    line += '\n';
    std::fwrite(line.data(), 1, line.size(), stderr);
}

}  // namespace

void KelReports::Add(KelReport report) {
    State& state = GetState();
    const std::lock_guard lock(state.mutex);
    if (state.echo && IsWarning(report))
        Print(report);
    if (state.reports.size() == kCapacity)
        state.reports.pop_front();
    state.reports.push_back(std::move(report));
}

void KelReports::AddOnce(KelReport report) {
    {
        // The lock ends with this block: Add takes the same mutex, which a thread can't lock
        // twice.
        State& state = GetState();
        const std::lock_guard lock(state.mutex);
        // Names from outside stand in the texts, so there may be any number of them.
        if (state.said.size() == kCapacity || !state.said.insert(report.text).second)
            return;
    }
    Add(std::move(report));
}

std::vector<KelReport> KelReports::GetAll() {
    State& state = GetState();
    const std::lock_guard lock(state.mutex);
    return {state.reports.begin(), state.reports.end()};
}

void KelReports::Clear() {
    State& state = GetState();
    const std::lock_guard lock(state.mutex);
    // `said` stays, so a text that AddOnce has passed on isn't reported again after a Clear.
    state.reports.clear();
}

void KelReports::SetEcho(bool echo) {
    State& state = GetState();
    const std::lock_guard lock(state.mutex);
    state.echo = echo;
}
