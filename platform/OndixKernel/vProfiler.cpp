#include <OndixKernel/vProfiler.h>

#include <functional>
#include <map>
#include <mutex>

namespace ONK {

constinit vProfilerManager vProfilerManager::s_Instance;

void vProfilerManager::RegisterStateValue(int state, uint32_t value) {
    if (static_cast<size_t>(state) < m_StateValues.size()) {
        m_StateValues[static_cast<size_t>(state)] = value;
    }
}

uint32_t vProfilerManager::GetStateValue(int state) const {
    return static_cast<size_t>(state) < m_StateValues.size()
               ? m_StateValues[static_cast<size_t>(state)].load()
               : 0;
}

namespace Profiler {

namespace {

struct Names {
    std::mutex m_Mutex;
    std::map<std::string, vNameRecord, std::less<>> m_Records;
};

Names& _GetNames() {
    // Never destroyed: call sites keep the addresses of the records and may run during exit.
    static auto& names = *new Names;
    return names;
}

}  // namespace

vNameId RegisterName(std::string_view text) {
    Names& names = _GetNames();
    const std::lock_guard lock(names.m_Mutex);
    const auto found = names.m_Records.find(text);
    return found != names.m_Records.end() ? &found->second : &names.m_Records[std::string(text)];
}

uint64_t GenerateNewFlowID() {
    static constinit std::atomic<uint64_t> last = 0;
    return ++last;
}

std::vector<vTotal> GetTotals() {
    Names& names = _GetNames();
    const std::lock_guard lock(names.m_Mutex);
    std::vector<vTotal> totals;
    for (const auto& [name, record] : names.m_Records) {
        if (const uint64_t calls = record.m_Calls) {
            totals.push_back({name, calls, static_cast<double>(record.m_Nanoseconds) * 1e-9});
        }
    }
    return totals;
}

void vProfiler2::_AddToTotal() const {
    const auto time = std::chrono::duration_cast<std::chrono::nanoseconds>(Clock::now() - m_Start);
    m_Name->m_Nanoseconds.fetch_add(time.count(), std::memory_order_relaxed);
    m_Name->m_Calls.fetch_add(1, std::memory_order_relaxed);
}

}  // namespace Profiler

}  // namespace ONK
