#include <Bedrock/KelReports.h>

#include <cstdio>
#include <deque>
#include <mutex>
#include <utility>

namespace {

constexpr size_t kCapacity = 10'000;

struct State {
    std::mutex mutex;
    std::deque<KelReport> reports;
    bool echo = true;
};

// Never destroyed: exit handlers report too.
State& GetState() {
    static auto& s_State = *new State;
    return s_State;
}

void Print(const KelReport& report) {
    std::string line = report.channel + ": " + report.text;
    if (!report.message.empty())
        line += (report.text.empty() ? "" : ": ") + report.message;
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
    if (state.echo)
        Print(report);
    if (state.reports.size() == kCapacity)
        state.reports.pop_front();
    state.reports.push_back(std::move(report));
}

std::vector<KelReport> KelReports::GetAll() {
    State& state = GetState();
    const std::lock_guard lock(state.mutex);
    return {state.reports.begin(), state.reports.end()};
}

void KelReports::Clear() {
    State& state = GetState();
    const std::lock_guard lock(state.mutex);
    state.reports.clear();
}

void KelReports::SetEcho(bool echo) {
    State& state = GetState();
    const std::lock_guard lock(state.mutex);
    state.echo = echo;
}
