/*
 * Holds the process-wide pointer to the running record, and its software levels by name.
 */
#include <Satchel/KelRecord.h>

#include <atomic>

namespace {
// Initialised at compile time, so GetMain gives null even when a load-time object calls it.
constinit std::atomic<KelRecord*> s_Main{nullptr};
}

KelRecord* KelRecord::GetMain() {
    return s_Main;
}

void KelRecord::SetMain(KelRecord* record) {
    s_Main = record;
}

void KelRecord::SetSoftwareRecordLevel(const char* name, int level) {
    m_Levels.insert_or_assign(name, level);
}

void KelRecord::GetSoftwareRecordLevel(const char* name, int& level) const {
    if (const auto found = m_Levels.find(name); found != m_Levels.end())
        level = found->second;
}
