#pragma once
#include <atomic>

// Creation mode of a trace; only 0 occurs.
using KelTraMode = int;

// A named channel for diagnostics that stays silent until it is switched on. It writes to KelReports,
// whatever output and line length it was made for.
class KelTrace {
public:
    constexpr KelTrace(const char* name, const char* /*description*/, KelTraMode /*mode*/,
                       const char* /*output*/, int /*lineLength*/)
        : m_Name(name) {}

    const char* GetName() const { return m_Name; }

    bool IsActive() const { return m_Active.load(std::memory_order_relaxed); }
    void SetActive(bool active) { m_Active.store(active, std::memory_order_relaxed); }
    [[gnu::format(printf, 2, 3)]] void Print(const char* format, ...) const;

private:
    const char* m_Name;
    std::atomic<bool> m_Active{false};
};
