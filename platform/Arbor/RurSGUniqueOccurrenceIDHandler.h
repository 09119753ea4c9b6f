#pragma once
#include <cstdint>
#include <set>
#include <unordered_map>

class RurSGOccurrenceNode;
class RurSGOccurrenceObserver;

// Numbers the occurrences of a support for picking on the GPU. Owned by the host. Main thread.
class RurSGUniqueOccurrenceIDHandler {
public:
    // Never 0; a known occurrence gets its id again.
    uint32_t Push(RurSGOccurrenceObserver* observer, RurSGOccurrenceNode* occurrence);
    void Remove(uint32_t id);

    void RegisterObserverForCompiledRep(RurSGOccurrenceObserver* observer) { m_Observers.insert(observer); }
    void UnregisterObserverForCompiledRep(RurSGOccurrenceObserver* observer) { m_Observers.erase(observer); }
    const std::set<RurSGOccurrenceObserver*>& GetObservers() const { return m_Observers; }

private:
    // By the occurrences' own identifiers, which are never used again.
    std::unordered_map<uint32_t, uint32_t> m_Ids;
    std::unordered_map<uint32_t, uint32_t> m_Identifiers;  // the other way round
    uint32_t m_LastId = 0;
    std::set<RurSGOccurrenceObserver*> m_Observers;
};
