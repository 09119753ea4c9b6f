#pragma once

#include <array>
#include <atomic>
#include <chrono>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace ONK {

// The engine's profiler: modes, times and the state values that the frames publish. Off at first; nothing
// that is measured changes a result. Every function may be called from any thread.
class vProfilerManager {
public:
    enum EMode : uint32_t { eProfiling = 1, eRasterizerCounters = 2 };

    // Never null; lives as long as the process.
    static vProfilerManager* GetInstance() { return &s_Instance; }

    void SetProfilingMode(uint32_t flags) { m_Mode = flags; }
    uint32_t GetProfilingMode() const { return m_Mode; }
    // Also switches the scopes.
    bool IsProfilingEnabled() const { return (m_Mode.load(std::memory_order_relaxed) & eProfiling) != 0; }

    // 0 or 1, flipped by every drawn window.
    void SetFrameParity(int parity) { m_FrameParity = parity; }
    int GetFrameParity() const { return m_FrameParity; }

    // States 40 to 43 count what the culling rejected (frustum, screen size, occlusion, clipping), 46 to 58
    // are the scene's statistics.
    void RegisterStateValue(int state, uint32_t value);
    // 0 when nothing was registered.
    uint32_t GetStateValue(int state) const;

    void SetCullingRenderTimeEnabled(bool enabled) { m_CullingRenderTimeEnabled = enabled; }
    bool IsCullingRenderTimeEnabled() const { return m_CullingRenderTimeEnabled; }
    void SetCullingRenderTime(float seconds) { m_CullingRenderTime = seconds; }
    float GetCullingRenderTime() const { return m_CullingRenderTime; }

private:
    static vProfilerManager s_Instance;

    std::atomic<uint32_t> m_Mode{0};
    std::atomic<int> m_FrameParity{0};
    std::atomic<bool> m_CullingRenderTimeEnabled{false};
    std::atomic<float> m_CullingRenderTime{0.0f};
    std::array<std::atomic<uint32_t>, 64> m_StateValues{};
};

namespace Profiler {

// The sums of one name. Names are never forgotten.
struct vNameRecord {
    std::atomic<uint64_t> m_Calls{0};
    std::atomic<int64_t> m_Nanoseconds{0};
};
using vNameId = vNameRecord*;

// The same id for the same text. A call site keeps it in a static.
vNameId RegisterName(std::string_view text);

// Ties scopes on different threads together. Never 0.
uint64_t GenerateNewFlowID();

struct vTotal {
    std::string name;
    uint64_t calls;
    double seconds;
};
// Of the names that were measured at least once.
std::vector<vTotal> GetTotals();

// Measures its own lifetime for its name while profiling is on; else it costs one test.
class vProfiler2 {
public:
    // An unnamed scope marks a place in the code and has no total.
    vProfiler2() = default;
    explicit vProfiler2(vNameId name)
        : m_Name(vProfilerManager::GetInstance()->IsProfilingEnabled() ? name : nullptr) {
        if (m_Name) {
            m_Start = Clock::now();
        }
    }
    // The flow is for tools that draw scopes on a time line; the totals don't need it.
    vProfiler2(vNameId name, const char* /*flowName*/, uint64_t /*flowId*/, uint64_t /*flowId2*/ = 0)
        : vProfiler2(name) {}
    ~vProfiler2() {
        if (m_Name) {
            _AddToTotal();
        }
    }
    vProfiler2(const vProfiler2&) = delete;
    vProfiler2& operator=(const vProfiler2&) = delete;

private:
    using Clock = std::chrono::steady_clock;

    void _AddToTotal() const;

    vNameId m_Name = nullptr;
    Clock::time_point m_Start;
};

}  // namespace Profiler

}  // namespace ONK
