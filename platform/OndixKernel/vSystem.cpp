/*
 * Answers what processor the engine runs on and keeps two process-wide settings, a replacement for
 * that answer and the draw order switch. Both settings are constant-initialised atomics, so they
 * hold their values before any dynamic initialisation starts and can be set and read from
 * different threads. The debugging calls end as reports in KelReports.
 */
#include <Bedrock/KelReports.h>
#include <OndixKernel/vSystem.h>

#include <algorithm>
#include <atomic>
#include <cstdio>
#include <thread>

namespace ONK {

namespace {

// Without processors: not replaced.
constinit std::atomic<vCPUInfos> s_ReplacedCPUInfos{vCPUInfos{0, 0}};
constinit std::atomic<bool> s_DrawOrderActivated{false};

vCPUInfos _DetectCPUInfos() {
    vCPUInfos infos;
    // hardware_concurrency returns 0 when it can't tell, and a count of 0 means "not replaced" in
    // s_ReplacedCPUInfos.
    infos.m_ProcessorCount = std::max(1u, std::thread::hardware_concurrency());
#ifdef __x86_64__
    __builtin_cpu_init();  // may run before the runtime's own initialisation
    if (__builtin_cpu_supports("avx")) {
        infos.m_Features |= vCPUInfos::s_256BitVectors;
    }
#endif
    return infos;
}

void _ReportCall(const char* function, const char* arguments) {
    KelReport report;
    report.kind = KelReport::Kind::Call;
    report.channel = function;
    report.text = arguments;
    KelReports::Add(std::move(report));
}

}  // namespace

void GetCPUInfos(vCPUInfos& out) {
    static const vCPUInfos detected = _DetectCPUInfos();
    // Copied once, so that the test and the answer use the same value while another thread calls
    // SetCPUInfos.
    const vCPUInfos replaced = s_ReplacedCPUInfos;
    out = replaced.m_ProcessorCount != 0 ? replaced : detected;
}

void SetCPUInfos(const vCPUInfos* infos) {
    s_ReplacedCPUInfos = infos ? *infos : vCPUInfos{0, 0};
}

bool IsDrawOrderActivated() {
    return s_DrawOrderActivated;
}

void SetDrawOrderActivated(bool activated) {
    s_DrawOrderActivated = activated;
}

void AttachAllDebuggers() {
    _ReportCall("AttachAllDebuggers", "");
}

void SetCustomExceptionFilter(uint32_t code, int action) {
    // The longest text is 10 characters of code, 2 of separator, 11 of number and the final zero,
    // 24 in all.
    char arguments[32];
    std::snprintf(arguments, sizeof(arguments), "0x%08X, %d", code, action);
    _ReportCall("SetCustomExceptionFilter", arguments);
}

}  // namespace ONK
