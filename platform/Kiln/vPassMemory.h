#pragma once
#include <cstdint>
#include <map>
#include <utility>

// What a view has found out and needs again in its next passes. What no pass has asked for in a long time is
// forgotten. kLongest: that a value waits, in passes
template <class Key, class Value, uint64_t kLongest = 16>
class vPassMemory {
public:
    void BeginPass() {
        if (++m_Pass % kLongest == 0) {
            std::erase_if(m_Entries,
                          [&](const auto& entry) { return entry.second.first + kLongest < m_Pass; });
        }
    }
    // A new one for a key that isn't known. It stays where it is until a pass begins.
    Value& Get(const Key& key) {
        auto& [lastPass, value] = m_Entries[key];
        lastPass = m_Pass;
        return value;
    }

private:
    std::map<Key, std::pair<uint64_t, Value>> m_Entries;
    uint64_t m_Pass = 0;
};
